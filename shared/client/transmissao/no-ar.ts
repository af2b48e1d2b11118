import type { Transmissao } from '../../protocolo/registros.ts';
import { falha, type Resultado } from '../../protocolo/resultado.ts';
import type { ObterIce } from '../ice.ts';
import type { Ligacao } from '../nucleo/ligacao.ts';
import type { AjustesDeCodificacao } from './qualidade.ts';
import { createHostSession } from './transmissor.ts';

interface OpcoesDoNoAr {
  ligacao: Ligacao;
  getRtcConfig: ObterIce;
  getSettings: () => AjustesDeCodificacao;
  getScaleDownBy?: () => number;
  onViewerCount?: (quantos: number) => void;
  /** Alguém abriu a transmissão, ou deixou de assistir. */
  aoMovimento?: (movimento: 'entrou' | 'saiu') => void;
  /** O servidor a encerrou, ou não a devolveu depois de uma queda. Aqui ela já acabou. */
  aoPerder: (porque: 'encerrada' | 'nao-voltou') => void;
}

/** Da tela e da câmera, com as mesmas palavras: só há um aviso por vez, e as duas podem não voltar. */
export const NAO_VOLTOU = 'O que você transmitia saiu do ar: a conexão demorou a voltar.';

export type PedidoDeTransmissao = { salaId: string; titulo: string; fonte: string; tipo?: 'camera' };

interface MinhaTransmissao {
  transmissao: Transmissao;
  tokenRetomada: string;
}

export const pararTrilhas = (fluxo: MediaStream | null): void => {
  for (const trilha of fluxo?.getTracks() ?? []) trilha.stop();
};

/**
 * A tela ou a câmera desta pessoa no ar: o servidor sabe dela, cada espectador recebe a sua cópia, e ela volta sozinha
 * depois de uma queda.
 */
export function criarNoAr({ ligacao, aoPerder, aoMovimento, ...codificacao }: OpcoesDoNoAr) {
  let minha: MinhaTransmissao | null = null;
  /** A última que a pessoa encerrou. Numa linha ruim o servidor pode não ter sabido, e quem assiste espera por ela. */
  let encerrada: MinhaTransmissao | null = null;
  let fluxo: MediaStream | null = null;
  const sessao = createHostSession({
    ...codificacao,
    ligacao,
    getStream: () => minha && fluxo,
    getTid: () => minha?.transmissao.id ?? null,
  });
  const eMinha = (id: string) => id === minha?.transmissao.id;
  const retomar = ({ transmissao: { id }, tokenRetomada }: MinhaTransmissao) =>
    ligacao.perguntar('stream:retomar', { id, tokenRetomada });

  /** Fecha tudo o que esta transmissão abriu, e só depois diz ao servidor. */
  function encerrar({ avisarServidor = true } = {}): Transmissao | null {
    const transmissao = minha?.transmissao ?? null;
    if (transmissao && avisarServidor) encerrada = minha;
    minha = null;
    sessao.closeAll();
    pararTrilhas(fluxo);
    fluxo = null;
    if (transmissao && avisarServidor) ligacao.contar('stream:encerrar', { id: transmissao.id });
    return transmissao;
  }

  ligacao.ouvir('stream:espectador-entrou', ({ id, socketEspectador, usuario }) => {
    if (!eMinha(id)) return;
    sessao.addViewer(socketEspectador);
    // Sem o nome, é alguém que já assistia antes de uma queda.
    if (usuario) aoMovimento?.('entrou');
  });
  ligacao.ouvir('stream:espectador-saiu', ({ id, socketEspectador }) => {
    if (!eMinha(id)) return;
    sessao.removeViewer(socketEspectador);
    aoMovimento?.('saiu');
  });
  ligacao.ouvir('stream:encerrada', ({ id }) => {
    if (!eMinha(id)) return;
    encerrar({ avisarServidor: false });
    aoPerder('encerrada');
  });
  ligacao.aoConectar(async () => {
    if (encerrada) {
      const { id } = encerrada.transmissao;
      // Só quem transmite encerra.
      retomar(encerrada).then(({ ok }) => ok && ligacao.contar('stream:encerrar', { id }));
      encerrada = null;
    }
    if (!minha) return;
    const { id } = minha.transmissao;
    // O servidor anuncia de novo quem ainda assiste: quem saiu ou foi tirado durante a queda não fica com a imagem.
    sessao.closeAll();
    const resposta = await retomar(minha);
    // Outra queda no meio: a próxima volta pergunta de novo.
    if (resposta.ok || !eMinha(id) || !ligacao.conectada() || 'caiu' in resposta) return;
    encerrar({ avisarServidor: false });
    aoPerder('nao-voltou');
  });

  return {
    sessao,
    get transmissao() {
      return minha?.transmissao ?? null;
    },
    get fluxo() {
      return fluxo;
    },
    encerrar,
    handleSignal: sessao.handleSignal,
    /** Outra imagem ou outro som no lugar do que `antes` leva, sem que ninguém os perca. Falso quando ele já saiu do ar. */
    async trocarTrilha(antes: MediaStream, trilha: MediaStreamTrack): Promise<boolean> {
      if (!minha || fluxo !== antes) {
        trilha.stop();
        return false;
      }
      const antigas = antes.getTracks().filter(({ kind }) => kind === trilha.kind);
      for (const antiga of antigas) {
        antes.removeTrack(antiga);
        antiga.stop();
      }
      // O mesmo fluxo: o próximo espectador já o encontra assim.
      antes.addTrack(trilha);
      if (antigas.length > 0) await sessao.replaceTrackEverywhere(trilha.kind as 'audio' | 'video', trilha);
      else {
        sessao.addTrackEverywhere(trilha, antes);
        sessao.scheduleReneg();
      }
      return true;
    },
    /** Põe a captura no ar. Ela passa a ser daqui, e para se a transmissão não começar. */
    async iniciar(captura: MediaStream, pedido: PedidoDeTransmissao): Promise<Resultado<{ transmissao: Transmissao }>> {
      pararTrilhas(fluxo);
      fluxo = captura;
      const resposta = await ligacao.perguntar('stream:iniciar', pedido, (resposta) => {
        if (!resposta.ok) return;
        const { transmissao, tokenRetomada } = resposta;
        const viva = captura.getVideoTracks().some(({ readyState }) => readyState === 'live');
        if (fluxo === captura && viva) minha = { transmissao, tokenRetomada };
        // A pessoa já desistiu: o servidor começou uma transmissão de ninguém.
        else ligacao.contar('stream:encerrar', { id: transmissao.id });
      });
      if (fluxo === captura && minha) return { ok: true, transmissao: minha.transmissao };
      pararTrilhas(captura);
      if (fluxo === captura) fluxo = null;
      return resposta.ok ? falha('') : resposta;
    },
  };
}

export type NoAr = ReturnType<typeof criarNoAr>;
