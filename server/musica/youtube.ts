import type { spawn } from 'node:child_process';
import { tmpdir } from 'node:os';
import type { Log } from '../../shared/log.ts';
import { ehRegistro, lista } from '../../shared/protocolo/campos.ts';
import { cortar } from '../../shared/regras/texto.ts';
import { umaLinha } from '../../shared/salas/texto.ts';
import { BUSCA, enderecoDoVideo, lerDados, MAX_DURACAO_S, type Programa, rodar } from '../../shared/yt-dlp.ts';
import { Download } from './download.ts';
import { mensagemDeErro, SEM_YTDLP } from './erros.ts';
import type { Espaco } from './espaco.ts';
import { CANCELADO, descartar, type Faixa, faixaDe } from './faixas.ts';
import { conhecerYtdlp } from './programa.ts';
import { lugarTemporario } from './temporario.ts';
import { interpretar } from './textos.ts';

const PRAZO_DA_LISTA_MS = 30_000;
const MAX_PLAYLIST = 50;

interface Opcoes {
  binario?: Programa;
  /** Um arquivo de cookies no formato do Netscape. */
  cookies?: string;
  /** A pasta temporária do sistema. */
  temporaria?: string;
  espaco: Espaco;
  log: Log;
  lancar?: typeof spawn;
}

export interface Achado {
  faixas: Faixa[];
  /** O título, quando o que se pediu foi uma playlist. */
  playlist?: string;
}

/** O YouTube, pelo yt-dlp do servidor. Toda falha tem o texto que se mostra a quem pediu. */
export interface Youtube {
  buscar(texto: string, desistencia?: AbortSignal): Promise<Achado>;
  /** O caminho do som da faixa, que começa a ser baixado se ainda não foi. */
  preparar(faixa: Faixa): Promise<string>;
  descartar(faixa: Faixa | null | undefined): void;
}

const sumida = (titulo: string): boolean => /^\[(private|deleted)/i.test(titulo);

/** As que ainda se podem tocar, na ordem da lista. */
function faixasDa(entradas: unknown): Faixa[] {
  return lista(entradas).flatMap((entrada) => {
    if (!ehRegistro(entrada) || !entrada.id || !entrada.title || sumida(String(entrada.title))) return [];
    const faixa = faixaDe(entrada, enderecoDoVideo(String(entrada.id)));
    return faixa.duracao < MAX_DURACAO_S ? [faixa] : [];
  });
}

export function criarYoutube({
  binario = 'yt-dlp',
  cookies = '',
  temporaria = tmpdir(),
  espaco,
  log,
  lancar,
}: Opcoes): Youtube {
  const pasta = espaco.abrirPasta(lugarTemporario('quorbel-musica', temporaria));
  const ytdlp = conhecerYtdlp({ binario, cookies, temporaria, log, lancar });
  const baixar = (consulta: string, soDados = false) =>
    new Download({ ytdlp, pasta, espaco, log }, { consulta, soDados });

  async function listar(url: string, desistencia?: AbortSignal): Promise<Achado> {
    let matar = () => {};
    let cancelada = false;
    const vez = {
      cancelar() {
        cancelada = true;
        matar();
        espaco.sair(vez);
      },
    };
    desistencia?.addEventListener('abort', vez.cancelar, { once: true });
    // Com os cookies, as listas privadas da conta deles se abririam a qualquer um.
    const base = await ytdlp.argumentos(false);
    await espaco.entrar(vez);
    let saida = '';
    const argumentos = [...base, '--flat-playlist', '-J', '--playlist-end', String(MAX_PLAYLIST), '--', url];
    const rodada = rodar(ytdlp.binario, argumentos, {
      ...ytdlp,
      aoLinha: (linha) => {
        saida += linha;
      },
    });
    matar = rodada.matar;
    const prazo = setTimeout(matar, PRAZO_DA_LISTA_MS).unref();
    if (cancelada) matar();
    const fim = await rodada.fim;
    clearTimeout(prazo);
    espaco.sair(vez);
    if (cancelada) throw new Error(CANCELADO);

    if (fim.naoAbriu) throw new Error(SEM_YTDLP);
    const documento = fim.status === 0 ? lerDados(saida) : null;
    if (!documento) {
      log('warn', 'yt-dlp falhou (playlist)', { status: fim.status, erro: cortar(fim.ultima, 300) });
      throw new Error(mensagemDeErro(fim.erro));
    }
    const faixas = faixasDa(documento.entries);
    if (faixas.length === 0) throw new Error('Essa playlist está vazia (ou é privada).');
    return { faixas, playlist: cortar(umaLinha(documento.title), 100) || 'playlist' };
  }

  return {
    async buscar(texto, desistencia) {
      const pedido = interpretar(texto);
      if (pedido.tipo === 'invalido') throw new Error(pedido.erro);
      if (pedido.tipo === 'link' && pedido.playlist) return listar(pedido.url, desistencia);
      // Sem lugar para mais um download, o som vem quando a vez da faixa chegar.
      const soDados = espaco.cheio;
      const download = baixar(pedido.tipo === 'link' ? pedido.url : BUSCA + pedido.termo, soDados);
      desistencia?.addEventListener('abort', () => download.cancelar(), { once: true });
      const faixa = await download.dados;
      return { faixas: [{ ...faixa, download: soDados ? null : download }] };
    },
    async preparar(faixa) {
      faixa.download ??= baixar(faixa.url);
      return faixa.download.arquivo;
    },
    descartar,
  };
}
