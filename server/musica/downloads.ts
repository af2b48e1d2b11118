import { type Log, mensagemDe } from '../../shared/log.ts';
import type { Voz } from '../../shared/voz.ts';
import { BUSCA } from '../../shared/yt-dlp.ts';
import { CANCELADO, type Faixa } from './faixas.ts';
import type { BaixadorRemoto } from './remoto.ts';
import type { PedidoDeMusica } from './textos.ts';
import type { Achado, Youtube } from './youtube.ts';

export type OQueBuscar = Exclude<PedidoDeMusica, { tipo: 'invalido' }>;

/** Quem espera pela música, e onde. */
interface Quem {
  usuarioId: string;
  canalId: string;
  /** Ninguém mais a espera: o que a busca ocupa fica livre na hora. */
  desistencia: AbortSignal;
}

interface Opcoes {
  voz: Voz;
  youtube: Youtube;
  remoto: BaixadorRemoto;
  log: Log;
}

/** Quem busca cada música: primeiro um aplicativo de quem está na sala, e o servidor quando não há ou ele falha. */
export function criarDownloads({ voz, youtube, remoto, log }: Opcoes) {
  /** O de quem pediu; na falta dele, o de alguém que está ouvindo. */
  function ajudante(usuarioId: string, canalId: string | null): string | null {
    const proprio = remoto.socketDe(usuarioId);
    if (proprio || !canalId) return proprio;
    for (const pessoa of voz.doCanal(canalId)) {
      const socketId = pessoa.bot ? null : remoto.socketDe(pessoa.usuarioId, { paraOutra: true });
      if (socketId) return socketId;
    }
    return null;
  }

  return {
    async buscar(oQue: OQueBuscar, { usuarioId, canalId, desistencia }: Quem): Promise<Achado> {
      const texto = oQue.tipo === 'link' ? oQue.url : oQue.termo;
      // Uma playlist se lista sem tocar nos vídeos dela, e isso o YouTube não recusa a ninguém.
      const app = oQue.tipo === 'link' && oQue.playlist ? null : ajudante(usuarioId, canalId);
      if (app) {
        const download = remoto.baixar(app, oQue.tipo === 'link' ? texto : BUSCA + texto);
        desistencia.addEventListener('abort', download.cancelar, { once: true });
        try {
          return { faixas: [{ ...(await download.dados), download }] };
        } catch (erro) {
          if (mensagemDe(erro) === CANCELADO) throw erro;
          log('info', 'bot de música: o app não achou; tentando pelo servidor', { erro: mensagemDe(erro) });
        }
      }
      try {
        return await youtube.buscar(texto, desistencia);
      } catch (erro) {
        if (app || !mensagemDe(erro).includes('bloqueou o servidor')) throw erro;
        throw new Error(
          'O YouTube está bloqueando o servidor. Peça a música pelo app desktop do Quorbel — ele busca pela sua internet.',
        );
      }
    },

    /** O arquivo de uma faixa. Quem o espera desde antes de o aplicativo falhar fica com o mesmo download do servidor. */
    async preparar(faixa: Faixa, canalId: string | null): Promise<string> {
      if (!faixa.download && faixa.pedidoPor) {
        const app = ajudante(faixa.pedidoPor.id, canalId);
        if (app) faixa.download = remoto.baixar(app, faixa.url);
      }
      const { download } = faixa;
      try {
        return await youtube.preparar(faixa);
      } catch (erro) {
        // Sem download, a faixa foi largada enquanto isso.
        if (!download?.remoto || mensagemDe(erro) === CANCELADO || !faixa.download) throw erro;
        if (faixa.download === download) {
          log('info', 'bot de música: o app não baixou; tentando pelo servidor', { erro: mensagemDe(erro) });
          faixa.download = null;
        }
        return youtube.preparar(faixa);
      }
    },
  };
}

export type Downloads = ReturnType<typeof criarDownloads>;
