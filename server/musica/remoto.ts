import { randomBytes } from 'node:crypto';
import { appendFileSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type Log, mensagemDe } from '../../shared/log.ts';
import { type Lido, ler, numero, soTexto, texto } from '../../shared/protocolo/campos.ts';
import { cortar } from '../../shared/regras/texto.ts';
import { umaLinha } from '../../shared/salas/texto.ts';
import { BUSCA, consultaPermitida, enderecoDoVideo, MAX_DURACAO_S } from '../../shared/yt-dlp.ts';
import { type Resposta, recusar } from '../resposta.ts';
import type { Espaco } from './espaco.ts';
import { CANCELADO, type DownloadDaFaixa, type Faixa, faixaDe, prometer } from './faixas.ts';
import type { GanchosDoBot } from './ganchos.ts';

const PRAZO_DADOS_MS = 45_000;
const PRAZO_ARQUIVO_MS = 300_000;
const MAX_BYTES = 300 * 1024 ** 2;
/** Quanto um aplicativo que deixou um pedido vencer fica de fora, até para o dono dele. */
const DESCANSO_MS = 300_000;
const ERRO_MAX = 200;

interface Opcoes {
  /** Onde ficam os sons que chegam. */
  raiz: string;
  espaco: Espaco;
  emitir: GanchosDoBot['emitirPara'];
  log: Log;
  agora: () => number;
}

interface App {
  usuarioId: string;
  /** Quando deixou um pedido vencer. Depois de descansar, só a própria pessoa ainda espera por ele. */
  demorouEm: number | null;
}

interface Pedido extends Pick<App, 'usuarioId'> {
  socketId: string;
  dados: ReturnType<typeof prometer<Faixa>>;
  arquivo: ReturnType<typeof prometer<string>>;
  temDados: boolean;
  bytes: number;
  temporario: string;
  relogio: NodeJS.Timeout | undefined;
}

type Recebida = { recebido: number } | { ok: true };

interface Parte {
  /** Quantos bytes vieram antes desta, como o cabeçalho diz. */
  posicao: string | undefined;
  final: boolean;
  pedaco: Buffer;
}

const DADOS = { id: soTexto, title: texto, uploader: texto, channel: texto, duration: numero, webpage_url: soTexto };
type DadosDoApp = Lido<typeof DADOS>;

/** A página do vídeo. O servidor vai baixar dela se o aplicativo falhar: não pode ser outro endereço. */
function enderecoDe({ id, webpage_url: pagina }: DadosDoApp): string | null {
  if (pagina && !pagina.startsWith(BUSCA) && consultaPermitida(pagina)) return new URL(pagina).href;
  return id && /^[\w-]{6,20}$/.test(id) ? enderecoDoVideo(id) : null;
}

/** A faixa que um aplicativo diz ter achado; nada quando não é uma. */
export function faixaDoApp(recebidos: unknown): Faixa | null {
  const dados = ler(DADOS, recebidos);
  const url = enderecoDe(dados);
  if (!url) return null;
  const faixa = faixaDe(dados, url);
  return { ...faixa, duracao: Math.min(Math.max(faixa.duracao, 0), MAX_DURACAO_S) };
}

/**
 * O YouTube às vezes recusa o servidor, e nunca a casa de quem está na sala: o aplicativo de alguém busca a música e
 * manda o som em partes.
 */
export class BaixadorRemoto {
  private readonly pasta: string;
  private readonly espaco: Espaco;
  private readonly emitir: Opcoes['emitir'];
  private readonly log: Log;
  private readonly agora: () => number;
  private readonly apps = new Map<string, App>();
  private readonly pedidos = new Map<string, Pedido>();

  constructor({ raiz, espaco, emitir, log, agora }: Opcoes) {
    this.pasta = espaco.abrirPasta(raiz);
    this.espaco = espaco;
    this.emitir = emitir;
    this.log = log;
    this.agora = agora;
  }

  registrar(socketId: string, usuarioId: string): void {
    this.apps.set(socketId, { usuarioId, demorouEm: null });
  }

  /** A conexão do aplicativo caiu. */
  remover(socketId: string): void {
    this.apps.delete(socketId);
    for (const [id, pedido] of this.pedidos) {
      if (pedido.socketId === socketId) this.falhar(id, 'O app de quem estava baixando desconectou.');
    }
  }

  /** O aplicativo de alguém, para uma música dela ou de outra pessoa. */
  socketDe(usuarioId: string, { paraOutra = false } = {}): string | null {
    const serve = ({ demorouEm }: App) => demorouEm === null || (!paraOutra && this.agora() - demorouEm >= DESCANSO_MS);
    const achado = [...this.apps].find(([, app]) => app.usuarioId === usuarioId && serve(app));
    return achado?.[0] ?? null;
  }

  baixar(socketId: string, consulta: string): DownloadDaFaixa {
    const id = randomBytes(12).toString('hex');
    const pedido: Pedido = {
      socketId,
      usuarioId: this.apps.get(socketId)?.usuarioId ?? '',
      dados: prometer(),
      arquivo: prometer(),
      temDados: false,
      bytes: 0,
      temporario: join(this.pasta, `${id}.parte`),
      relogio: undefined,
    };
    this.pedidos.set(id, pedido);
    this.darPrazo(id, pedido, PRAZO_DADOS_MS, 'O app demorou demais para responder.');
    this.emitir(socketId, 'musica:baixar', { pedido: id, consulta });
    return {
      dados: pedido.dados.promessa,
      arquivo: pedido.arquivo.promessa,
      remoto: true,
      cancelar: () => {
        this.desistir(id, CANCELADO);
        rmSync(this.pronto(id), { force: true });
      },
    };
  }

  aoDados(socketId: string, { pedido: id, dados }: { pedido: string; dados?: unknown }): void {
    const pedido = this.pedidos.get(id);
    if (pedido?.socketId !== socketId || pedido.temDados) return;
    const faixa = faixaDoApp(dados);
    if (!faixa) {
      this.desistir(id, 'O app mandou dados de música inválidos.');
      return;
    }
    pedido.temDados = true;
    this.darPrazo(id, pedido, PRAZO_ARQUIVO_MS, 'O app demorou demais para enviar a música.');
    pedido.dados.cumprir(faixa);
  }

  aoFalhar(socketId: string, { pedido: id, erro }: { pedido: string; erro?: string }): void {
    if (this.pedidos.get(id)?.socketId !== socketId) return;
    this.falhar(id, cortar(umaLinha(erro), ERRO_MAX) || 'O app não conseguiu baixar a música.');
  }

  /** Um pedaço do som, na ordem. Gravado sem espera: dois iguais não passam pela mesma conferência. */
  receberParte(usuarioId: string, id: string, { posicao, final, pedaco }: Parte): Resposta | Recebida {
    const pedido = this.pedidos.get(id);
    if (pedido?.usuarioId !== usuarioId || !pedido.temDados) return recusar(404, 'Pedido não encontrado.');
    const largar = (status: number, erro: string, porque: string): Resposta => {
      this.falhar(id, porque);
      return recusar(status, erro);
    };
    if (!posicao || Number(posicao) !== pedido.bytes) {
      return largar(409, 'Fora de ordem.', 'O envio da música saiu de ordem.');
    }
    if (pedido.bytes + pedaco.length > MAX_BYTES || !this.espaco.cabe(pedaco.length)) {
      return largar(413, 'Grande demais.', 'A música é grande demais.');
    }
    try {
      // O sistema limpa a pasta temporária do que passa dias parado.
      mkdirSync(this.pasta, { recursive: true });
      appendFileSync(pedido.temporario, pedaco);
      pedido.bytes += pedaco.length;
      if (!final) return { recebido: pedido.bytes };
      if (pedido.bytes === 0) return largar(400, 'Vazio.', 'O app mandou um arquivo vazio.');
      renameSync(pedido.temporario, this.pronto(id));
    } catch (erro) {
      this.log('error', 'bot de música: falha ao gravar o áudio do app', { err: mensagemDe(erro) });
      return largar(500, 'Não consegui guardar.', 'Não consegui guardar a música.');
    }
    this.fechar(id);
    pedido.arquivo.cumprir(this.pronto(id));
    return { ok: true };
  }

  encerrar(): void {
    for (const id of [...this.pedidos.keys()]) this.desistir(id, CANCELADO);
  }

  private pronto(id: string): string {
    return join(this.pasta, `${id}.audio`);
  }

  private darPrazo(id: string, pedido: Pedido, prazoMs: number, texto: string): void {
    clearTimeout(pedido.relogio);
    pedido.relogio = setTimeout(() => {
      const app = this.apps.get(pedido.socketId);
      if (app) app.demorouEm = this.agora();
      this.desistir(id, texto);
    }, prazoMs).unref();
  }

  private fechar(id: string): Pedido | undefined {
    const pedido = this.pedidos.get(id);
    this.pedidos.delete(id);
    clearTimeout(pedido?.relogio);
    return pedido;
  }

  private falhar(id: string, texto: string): void {
    const pedido = this.fechar(id);
    if (!pedido) return;
    rmSync(pedido.temporario, { force: true });
    pedido.dados.falhar(texto);
    pedido.arquivo.falhar(texto);
  }

  /** Quem desiste é o servidor: o aplicativo não continua a baixar para ninguém. */
  private desistir(id: string, texto: string): void {
    const pedido = this.pedidos.get(id);
    if (!pedido) return;
    this.emitir(pedido.socketId, 'musica:cancelar', { pedido: id });
    this.falhar(id, texto);
  }
}
