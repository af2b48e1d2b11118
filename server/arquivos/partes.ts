import { randomBytes } from 'node:crypto';
import { appendFileSync, renameSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import type { Request } from 'express';
import { DISCO_CHEIO, type Lugar, MENOR_ARQUIVO } from '../../shared/arquivos.ts';
import { type ArquivoLimpo, limparArquivo } from '../../shared/formatos/index.ts';
import { type Log, mensagemDe } from '../../shared/log.ts';
import type { Limites } from '../limites.ts';
import { type Resposta, recusar } from '../resposta.ts';
import type { SemSessao } from './receber.ts';

const ENVIO_PARADO_MS = 600_000;
const ENVIOS_POR_PESSOA = 4;
/** Depois disto, o envio de que nada mais chega dá o lugar a um novo: quem desistiu dele não avisa. */
const DESISTIU_MS = 30_000;
const NAO_GUARDEI = 'Não consegui guardar o arquivo.';

interface Envio {
  dono: string;
  chave: string;
  temporario: string;
  bytes: number;
  /** Quanto havia antes da última parte. */
  antes: number;
  visto: number;
}

/** Um envio que terminou, para quem não ouviu a resposta. */
interface Terminado extends Pick<Envio, 'dono' | 'chave' | 'visto'> {
  resposta: Promise<Resposta | object>;
}

/** Para onde vai um arquivo que chega em partes. */
export interface Destino {
  /** O lugar do envio, que não muda de uma parte para a outra. */
  chave: string;
  temporario: () => string;
  /** O maior arquivo que ainda se aceita, que muda com o que chega ao mesmo tempo. */
  lugar: (temporario: string) => Lugar;
  /** Se o disco ainda recebe mais estes bytes. */
  cabe: (bytes: number) => boolean;
  /** Por que o que chega não serve, pelo começo do arquivo. */
  confere?: (temporario: string) => string | null;
  /** Por que um envio novo não pode começar. */
  recusa?: string | null;
  /** Fica com o arquivo inteiro e responde por ele. */
  concluir: (limpo: ArquivoLimpo) => Resposta | object;
}

interface Opcoes {
  limites: Pick<Limites, 'envio'>;
  semSessao: SemSessao;
  log: Log;
  agora?: () => number;
}

/** Um arquivo grande leva tempo para sair do disco. Sem o nome de quem o mandava, já não ocupa o lugar dela. */
function largar(temporario: string): void {
  const largado = `${temporario}.largado`;
  try {
    renameSync(temporario, largado);
  } catch {
    return;
  }
  rm(largado, { force: true }).catch(() => {});
}

/**
 * Um arquivo que chega numa série de pedidos pequenos: um proxy na frente costuma recusar corpos grandes, e assim
 * o tamanho dele não importa.
 */
export function criarEnviosEmPartes({ limites, semSessao, log, agora = () => performance.now() }: Opcoes) {
  const envios = new Map<string, Envio>();
  const terminados = new Map<string, Terminado>();

  function descartar(id: string): void {
    const envio = envios.get(id);
    envios.delete(id);
    if (envio) largar(envio.temporario);
  }

  function varrer(): void {
    for (const [id, { visto }] of envios) if (agora() - visto > ENVIO_PARADO_MS) descartar(id);
    for (const [id, { visto }] of terminados) if (agora() - visto > ENVIO_PARADO_MS) terminados.delete(id);
  }

  function abrir(dono: string, { chave, temporario, recusa }: Destino): Resposta | string {
    if (recusa) return recusar(404, recusa);
    const abertos = [...envios].filter(([, envio]) => envio.dono === dono);
    const [maisParado] = abertos.toSorted(([, um], [, outro]) => um.visto - outro.visto);
    if (maisParado && abertos.length >= ENVIOS_POR_PESSOA) {
      const [id, { visto }] = maisParado;
      if (agora() - visto < DESISTIU_MS) return recusar(429, 'Muitos envios seguidos. Espere um pouco.');
      descartar(id);
    }
    const cheio = limites.envio(dono);
    if (cheio) return cheio;
    const id = randomBytes(16).toString('hex');
    envios.set(id, { dono, chave, temporario: temporario(), bytes: 0, antes: 0, visto: agora() });
    return id;
  }

  /** Alguém pode ter esvaziado a pasta no meio do envio. */
  function estaInteiro({ temporario, bytes }: Envio): boolean {
    return (statSync(temporario, { throwIfNoEntry: false })?.size ?? 0) === bytes;
  }

  async function terminar(req: Request, { temporario }: Envio, { concluir }: Destino): Promise<Resposta | object> {
    try {
      const limpo = await limparArquivo(temporario);
      const recusa = semSessao(req);
      if (recusa) largar(temporario);
      return recusa ?? concluir(limpo);
    } catch (erro) {
      log('error', 'falha ao terminar envio', { err: mensagemDe(erro) });
      largar(temporario);
      return recusar(500, NAO_GUARDEI);
    }
  }

  /** O lugar que há para mais estes bytes. Se falta, o que a pessoa largou no meio deixa o dele. */
  function conseguirLugar(dono: string, bytes: number, lugar: () => Lugar, este?: string): Lugar {
    const agoraMesmo = lugar();
    if (bytes <= agoraMesmo.livre) return agoraMesmo;
    for (const [id, envio] of envios) {
      if (envio.dono === dono && id !== este && agora() - envio.visto >= DESISTIU_MS) descartar(id);
    }
    return lugar();
  }

  return {
    varrer,
    conseguirLugar,
    async receber(req: Request, dono: string, parte: Buffer, destino: Destino): Promise<Resposta | object> {
      varrer();
      const id = req.get('x-envio') || abrir(dono, destino);
      if (typeof id !== 'string') return id;
      const ehDele = (envio?: Pick<Envio, 'dono' | 'chave'>) => envio?.dono === dono && envio.chave === destino.chave;
      // A linha caiu antes da resposta, e a mesma parte vem de novo.
      const repetida = req.get('x-repetida') === '1';
      const terminado = terminados.get(id);
      if (repetida && terminado && ehDele(terminado)) return terminado.resposta;
      const envio = envios.get(id);
      const perdido = () => recusar(404, 'O envio se perdeu no caminho. Tente de novo.');
      if (!envio || !ehDele(envio)) return perdido();

      const desistir = (status: number, erro: string) => {
        descartar(id);
        return recusar(status, erro);
      };
      const posicao = Number(req.get('x-posicao') ?? 0);
      if (repetida && posicao === envio.antes && posicao + parte.length === envio.bytes) {
        envio.visto = agora();
        return { envio: id, recebido: envio.bytes };
      }
      if (posicao !== envio.bytes) {
        return desistir(409, 'O envio saiu de ordem. Tente de novo.');
      }
      const { lugar, cabe, confere } = destino;
      const bytes = envio.bytes + parte.length;
      const { livre, cheio } = conseguirLugar(dono, bytes, () => lugar(envio.temporario), id);
      if (bytes > livre) return desistir(413, cheio);
      if (!cabe(parte.length)) return desistir(507, DISCO_CHEIO);
      if (!estaInteiro(envio)) {
        descartar(id);
        return perdido();
      }
      try {
        appendFileSync(envio.temporario, parte);
      } catch (erro) {
        log('error', 'falha ao gravar pedaço de envio', { err: mensagemDe(erro) });
        return desistir(500, NAO_GUARDEI);
      }
      const comecou = envio.bytes < MENOR_ARQUIVO && envio.bytes + parte.length >= MENOR_ARQUIVO;
      const recusa = comecou && confere?.(envio.temporario);
      if (recusa) return desistir(400, recusa);
      envio.antes = envio.bytes;
      envio.bytes += parte.length;
      envio.visto = agora();
      if (req.get('x-final') !== '1') return { envio: id, recebido: envio.bytes };
      if (!estaInteiro(envio)) {
        descartar(id);
        return perdido();
      }
      envios.delete(id);
      const resposta = terminar(req, envio, destino);
      terminados.set(id, { dono, chave: envio.chave, visto: agora(), resposta });
      return resposta;
    },
  };
}
