import type { Transmissao } from '../../protocolo/registros.ts';
import { falha, type Resultado } from '../../protocolo/resultado.ts';
import { origemDe } from '../../protocolo/sinais-de-voz.ts';
import type { ObterIce } from '../ice.ts';
import type { Ligacao } from '../nucleo/ligacao.ts';
import { anotarFalha } from './falhas.ts';
import { copiarDaOferta } from './sdp.ts';
import { lerSinal, type SinalDeTransmissao } from './sinais.ts';

/** Trocar de janela por um instante não é deixar de olhar. */
const ESPERA_SUMIU_MS = 3000;
/** Quanto o servidor espera por quem transmitia. */
const GRACA_MS = 45_000;
const PERGUNTAR_DE_NOVO_MS = 1500;
/** Quem transmite procura outro caminho até aqui por uns 40 s, e não diz quando desiste. */
const SEM_CAMINHO_MS = 45_000;
/** Depois da própria queda, estas recusas querem dizer que quem transmite ainda não voltou. */
const AINDA_NAO = ['O transmissor está reconectando.', 'Transmissão não encontrada.'];

const INSTAVEL = 'conexão instável — reconectando…';
const SITUACOES: Partial<Record<RTCPeerConnectionState, string>> = {
  connected: 'ao vivo',
  disconnected: INSTAVEL,
  failed: INSTAVEL,
  closed: 'conexão encerrada',
};

interface OpcoesDoEspectador {
  ligacao: Pick<Ligacao, 'contar' | 'perguntar' | 'conectada'>;
  videoEl: HTMLVideoElement;
  setStatus: (texto: string) => void;
  getRtcConfig: ObterIce;
}

interface Conexao {
  /** Nada enquanto a lista de servidores vem. */
  pc: RTCPeerConnection | null;
  /** Um sinal por vez, também os que chegam antes de a conexão existir. */
  fila: Promise<void>;
}

/** Quem assiste: uma transmissão, mostrada num vídeo. Diz a quem transmite se alguém está olhando. */
export function createViewer({ ligacao, videoEl, setStatus, getRtcConfig }: OpcoesDoEspectador) {
  let conexao: Conexao | null = null;
  let transmissaoId: string | null = null;
  let hostSocket: string | null = null;
  /** A conexão com o servidor caiu, e ele já não conta esta página entre quem assiste. */
  let perdido = false;
  let voltas = 0;
  let naTela = true;
  let vendo = true;
  let sumiu: ReturnType<typeof setTimeout> | undefined;
  let vigia: AbortController | null = null;
  /** Corre desde que a imagem parou de chegar. */
  let semCaminho: ReturnType<typeof setInterval> | undefined;

  function enviar(dados: SinalDeTransmissao): void {
    if (!hostSocket) return;
    const comId = { ...dados, ...(transmissaoId !== null && { tid: transmissaoId }) };
    ligacao.contar('signal', { para: hostSocket, dados: comId });
  }

  function fechar(): void {
    const pc = conexao?.pc;
    conexao = null;
    pc?.close();
  }

  function vigiarCaminho(falta: boolean): void {
    clearInterval(semCaminho);
    const pedir = () => {
      // Depois da própria queda, quem pede é a volta.
      if (transmissaoId && !perdido) ligacao.perguntar('stream:assistir', { id: transmissaoId });
    };
    semCaminho = falta ? setInterval(pedir, SEM_CAMINHO_MS) : undefined;
  }

  function abrir(): void {
    fechar();
    // Uma conexão nova tem o prazo inteiro.
    if (semCaminho) vigiarCaminho(true);
    const nova: Conexao = { pc: null, fila: Promise.resolve() };
    conexao = nova;
    nova.fila = getRtcConfig().then((configuracao) => {
      if (conexao !== nova) return;
      const pc = new RTCPeerConnection(configuracao);
      nova.pc = pc;
      pc.ontrack = ({ track, streams: [fluxo = new MediaStream([track])] }) => {
        if (conexao !== nova) return;
        if (videoEl.srcObject !== fluxo) videoEl.srcObject = fluxo;
        // Depois de um corte, a oferta chega pelo servidor, e a imagem ainda não.
        if (!semCaminho) setStatus('ao vivo');
      };
      pc.onicecandidate = ({ candidate }) => {
        if (candidate && conexao === nova) enviar({ type: 'ice', candidate: candidate.toJSON() });
      };
      pc.onconnectionstatechange = () => {
        const situacao = SITUACOES[pc.connectionState];
        if (!situacao || conexao !== nova) return;
        if (!semCaminho || situacao !== INSTAVEL) vigiarCaminho(situacao === INSTAVEL);
        setStatus(situacao);
      };
    });
  }

  function naFila(fazer: (pc: RTCPeerConnection) => Promise<void>): void {
    const esta = conexao;
    if (!esta) return;
    esta.fila = esta.fila.then(async () => {
      if (conexao === esta && esta.pc) await fazer(esta.pc);
    });
  }

  async function responder(pc: RTCPeerConnection, oferta: RTCSessionDescriptionInit): Promise<void> {
    const antiga = pc.remoteDescription;
    // Quem transmite começou outra conexão: esta aceitaria a oferta e ficaria parada.
    if (antiga && origemDe(antiga) !== origemDe(oferta)) {
      abrir();
      naFila((nova) => responder(nova, oferta));
      return;
    }
    try {
      await pc.setRemoteDescription(oferta);
      const { sdp = '' } = await pc.createAnswer();
      await pc.setLocalDescription({ type: 'answer', sdp: copiarDaOferta(sdp, oferta.sdp ?? '') });
      if (pc.localDescription) enviar({ type: 'answer', sdp: pc.localDescription.toJSON(), oferta: origemDe(oferta) });
      // Uma conexão nova do outro lado começa mandando imagem.
      if (!vendo) enviar({ type: 'vendo', vendo });
    } catch (erro) {
      if (conexao?.pc === pc) anotarFalha('não consegui responder a ela', erro);
    }
  }

  const olhando = () =>
    document.pictureInPictureElement === videoEl || (naTela && document.visibilityState === 'visible');
  function contarSeVe(agora: boolean): void {
    if (agora === vendo) return;
    vendo = agora;
    if (transmissaoId) enviar({ type: 'vendo', vendo });
  }
  function conferirOlhar(): void {
    clearTimeout(sumiu);
    if (olhando()) contarSeVe(true);
    else if (vendo) sumiu = setTimeout(() => contarSeVe(olhando()), ESPERA_SUMIU_MS);
  }
  function vigiarOlhar(): void {
    if (vigia) return;
    vigia = new AbortController();
    const { signal } = vigia;
    const observador = new IntersectionObserver((entradas) => {
      naTela = entradas.at(-1)?.isIntersecting ?? naTela;
      conferirOlhar();
    });
    observador.observe(videoEl);
    signal.addEventListener('abort', () => observador.disconnect());
    document.addEventListener('visibilitychange', conferirOlhar, { signal });
    for (const nome of ['enterpictureinpicture', 'leavepictureinpicture']) {
      videoEl.addEventListener(nome, conferirOlhar, { signal });
    }
  }

  function largar(): void {
    vigia?.abort();
    vigia = null;
    clearTimeout(sumiu);
    vigiarCaminho(false);
    naTela = true;
    vendo = true;
    perdido = false;
    voltas++;
    fechar();
    videoEl.srcObject = null;
    hostSocket = null;
    transmissaoId = null;
  }

  return {
    get transmissaoId() {
      return transmissaoId;
    },
    get ativo() {
      return conexao !== null;
    },
    async assistir(id: string): Promise<Resultado<{ transmissao: Transmissao }>> {
      transmissaoId = id;
      hostSocket = null;
      vigiarOlhar();
      // A oferta pode chegar antes da resposta a este pedido, e já encontra a conexão.
      abrir();
      const resposta = await ligacao.perguntar('stream:assistir', { id }, (resposta) => {
        if (!resposta.ok || transmissaoId !== id) return;
        hostSocket ??= resposta.hostSocket;
        if (conexao?.pc?.connectionState !== 'connected') setStatus('conectando…');
      });
      if (resposta.ok) return { ok: true, transmissao: resposta.transmissao };
      const erro = resposta.erro || 'Não consegui entrar na transmissão.';
      if (transmissaoId === id) {
        largar();
        setStatus(erro);
      }
      return falha(erro);
    },
    /** Verdadeiro quando o sinal era desta transmissão. */
    handleSignal(de: string, dados: unknown): boolean {
      const sinal = lerSinal(dados);
      if (!conexao || !sinal || (sinal.tid !== undefined && sinal.tid !== transmissaoId)) return false;
      if (sinal.type === 'offer') {
        // Antes da resposta do servidor, só o id prova que a oferta é desta transmissão.
        if (hostSocket ? de !== hostSocket : sinal.tid === undefined) return false;
        hostSocket = de;
        naFila((pc) => responder(pc, sinal.sdp));
        return true;
      }
      if (sinal.type !== 'ice' || de !== hostSocket) return false;
      naFila((pc) => pc.addIceCandidate(sinal.candidate).catch(() => {}));
      return true;
    },
    handleHostCaiu(gracaMs = GRACA_MS): void {
      setStatus(`transmissor caiu — aguardando reconexão (até ${Math.round(gracaMs / 1000)}s)`);
    },
    handleHostVoltou(socketId: string | null): void {
      if (!transmissaoId) return;
      perdido = false;
      hostSocket = socketId;
      setStatus('transmissor reconectou — restabelecendo…');
      abrir();
    },
    /** A conexão desta página com o servidor caiu. */
    caiu(): void {
      if (!transmissaoId) return;
      perdido = true;
      voltas++;
      setStatus(INSTAVEL);
    },
    /** De volta ao canal de voz, pede a transmissão de novo. Falso quando ela não é mais para esta pessoa. */
    async voltar(): Promise<boolean> {
      const id = transmissaoId;
      if (!perdido || !id) return true;
      const esta = ++voltas;
      const eDeAgora = () => perdido && esta === voltas;
      const ate = Date.now() + GRACA_MS;
      hostSocket = null;
      abrir();
      for (;;) {
        const resposta = await ligacao.perguntar('stream:assistir', { id }, (resposta) => {
          if (!resposta.ok || !eDeAgora()) return;
          perdido = false;
          hostSocket ??= resposta.hostSocket;
        });
        if (resposta.ok || !eDeAgora() || !ligacao.conectada()) return true;
        if (!AINDA_NAO.includes(resposta.erro) || Date.now() > ate) return false;
        await new Promise((pronto) => setTimeout(pronto, PERGUNTAR_DE_NOVO_MS));
        if (!eDeAgora()) return true;
      }
    },
    /** A transmissão acabou, ou o servidor já sabe que ninguém assiste aqui. */
    handleEncerrada(): void {
      setStatus('a transmissão terminou');
      largar();
    },
    parar(): void {
      if (transmissaoId) ligacao.contar('stream:parar', { id: transmissaoId });
      largar();
    },
  };
}

export type Viewer = ReturnType<typeof createViewer>;
