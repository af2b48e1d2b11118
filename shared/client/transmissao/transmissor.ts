import { respondeA } from '../../protocolo/sinais-de-voz.ts';
import type { ObterIce } from '../ice.ts';
import type { Ligacao } from '../nucleo/ligacao.ts';
import { criarEstatisticas } from './estatisticas.ts';
import { anotarFalha } from './falhas.ts';
import { type AjustesDeCodificacao, bitratePorEspectador } from './qualidade.ts';
import { mungeSdp, preferCodec, semDicas } from './sdp.ts';
import { lerSinal, type SinalDeTransmissao } from './sinais.ts';

/** Uma oscilação de um ou dois segundos se cura sozinha. */
const ESPERA_DESCONECTADO_MS = 4000;
const PRAZO_RECONEXAO_MS = 10_000;
const MAX_RECONEXOES = 3;
/** Quem chega e quem sai vêm em levas: as taxas se refazem uma vez para todos. */
const DEPOIS_DE_ENTRAR_MS = 400;
const DEPOIS_DE_MUDAR_MS = 300;
const JUNTAR_OFERTAS_MS = 350;

interface OpcoesDoTransmissor {
  ligacao: Pick<Ligacao, 'contar'>;
  getRtcConfig: ObterIce;
  /** Lidos a cada vez: quem os muda é seguido na próxima oferta. */
  getSettings: () => AjustesDeCodificacao;
  /** O que vai ao ar; nada enquanto não há transmissão. */
  getStream: () => MediaStream | null;
  /** O id da transmissão. */
  getTid: () => string | null;
  getScaleDownBy?: () => number;
  onViewerCount?: (quantos: number) => void;
}

interface Espectador {
  pc: RTCPeerConnection;
  vendo: boolean;
  /** Quantas vezes já se procurou outro caminho desde que a conexão esteve de pé. */
  tentativas: number;
  relogio: ReturnType<typeof setTimeout> | undefined;
  /** Mudou algo enquanto uma oferta esperava resposta. */
  ofertarDeNovo: boolean;
  fim: Promise<void>;
  acabar: () => void;
}

/**
 * Quem transmite: uma conexão com cada espectador, e cada um com a sua cópia. A subida se divide entre os que recebem
 * imagem.
 */
export function createHostSession(opcoes: OpcoesDoTransmissor) {
  const { ligacao, getRtcConfig, getSettings, getStream, getTid, onViewerCount } = opcoes;
  const peers = new Map<string, Espectador>();
  const chegando = new Map<string, symbol>();
  const estatisticas = criarEstatisticas();
  let relogioDasTaxas: ReturnType<typeof setTimeout> | undefined;
  let relogioDasOfertas: ReturnType<typeof setTimeout> | undefined;
  /** As taxas que ainda não começaram a ser aplicadas; quem pede agora vai junto. */
  let aplicacao: Promise<void> | null = null;
  let aplicando = Promise.resolve();
  let renegociando = Promise.resolve();

  const eDeAgora = (id: string, espectador: Espectador) => peers.get(id) === espectador;
  const taxa = () => bitratePorEspectador(getSettings(), [...peers.values()].filter(({ vendo }) => vendo).length);

  function enviar(para: string, dados: SinalDeTransmissao): void {
    const tid = getTid();
    ligacao.contar('signal', { para, dados: { ...dados, ...(tid !== null && { tid }) } });
  }

  function codificacao(vendo: boolean): RTCRtpEncodingParameters {
    const { maxFramerate, scaleDownBy } = getSettings();
    return {
      active: vendo,
      maxBitrate: taxa() * 1000,
      maxFramerate,
      scaleResolutionDownBy: opcoes.getScaleDownBy?.() ?? scaleDownBy,
      priority: 'high',
      networkPriority: 'high',
    };
  }

  async function ofertar(id: string, espectador: Espectador, { iceRestart = false } = {}): Promise<void> {
    const { pc } = espectador;
    // A resposta de uma oferta não serve para a seguinte.
    if (!iceRestart && pc.signalingState === 'have-local-offer') {
      espectador.ofertarDeNovo = true;
      return;
    }
    espectador.ofertarDeNovo = false;
    const ajustes = getSettings();
    preferCodec(pc, ajustes);
    const { sdp = '' } = await pc.createOffer({ iceRestart });
    // O máximo da oferta vale até a próxima: a parte de cada um, que muda com quem chega e sai, fica só nas taxas.
    const startBitrate = Math.min(ajustes.startBitrate, taxa());
    const pedida = mungeSdp(semDicas(sdp), { ...ajustes, startBitrate });
    await pc.setLocalDescription({ type: 'offer', sdp: pedida });
    if (pc.localDescription && eDeAgora(id, espectador)) {
      enviar(id, { type: 'offer', sdp: pc.localDescription.toJSON() });
    }
  }

  async function addViewer(id: string): Promise<void> {
    if (!getStream()) return;
    const [vez, tid] = [Symbol(id), getTid()];
    chegando.set(id, vez);
    const configuracao = await getRtcConfig();
    // Enquanto a lista vinha, a pessoa pode ter ido embora, e a transmissão, acabado.
    if (chegando.get(id) !== vez) return;
    chegando.delete(id);
    const fluxo = getStream();
    if (!fluxo || tid !== getTid()) return;
    // Depois de uma queda de quem transmite, o servidor anuncia de novo cada espectador.
    removeViewer(id);

    const pc = new RTCPeerConnection(configuracao);
    let acabar = () => {};
    const fim = new Promise<void>((pronto) => {
      acabar = pronto;
    });
    const espectador: Espectador = {
      pc,
      vendo: true,
      tentativas: 0,
      relogio: undefined,
      ofertarDeNovo: false,
      fim,
      acabar,
    };
    peers.set(id, espectador);
    onViewerCount?.(peers.size);
    for (const trilha of fluxo.getTracks()) {
      const lugar: RTCRtpTransceiverInit = { direction: 'sendonly', streams: [fluxo] };
      // Um quadro que sai antes de a taxa ser conhecida encolhe a imagem por muitos segundos: a dela espera a conexão.
      if (trilha.kind === 'video') pc.addTransceiver('video', { ...lugar, sendEncodings: [codificacao(true)] });
      else pc.addTransceiver(trilha, lugar);
    }
    pc.onicecandidate = ({ candidate }) => {
      if (candidate && eDeAgora(id, espectador)) enviar(id, { type: 'ice', candidate: candidate.toJSON() });
    };
    pc.onconnectionstatechange = () => vigiar(id, espectador);
    try {
      await ofertar(id, espectador);
    } catch (erro) {
      anotarFalha('um espectador ficou sem ela', erro);
      if (eDeAgora(id, espectador)) removeViewer(id);
      return;
    }
    agendarTaxas(DEPOIS_DE_ENTRAR_MS);
  }

  function removeViewer(id: string): void {
    chegando.delete(id);
    const espectador = peers.get(id);
    if (!espectador) return;
    peers.delete(id);
    clearTimeout(espectador.relogio);
    espectador.pc.close();
    espectador.acabar();
    onViewerCount?.(peers.size);
    // O que sobrou da subida vai para quem fica.
    if (peers.size > 0) agendarTaxas(DEPOIS_DE_MUDAR_MS);
  }

  function agendarTaxas(esperaMs: number): void {
    clearTimeout(relogioDasTaxas);
    relogioDasTaxas = setTimeout(applyLiveEncoding, esperaMs);
  }

  /** Tudo o que muda sem uma oferta nova. Duas mudanças ao mesmo tempo se anulariam: uma espera pela outra. */
  function applyLiveEncoding(): Promise<void> {
    if (!aplicacao) {
      aplicacao = aplicando.then(async () => {
        aplicacao = null;
        await Promise.all([...peers.values()].map(aplicarTaxas));
      });
      aplicando = aplicacao;
    }
    return aplicacao;
  }
  async function aplicarTaxas({ pc, vendo }: Espectador): Promise<void> {
    const { degradation, audioBitrate } = getSettings();
    for (const { sender, receiver, direction } of pc.getTransceivers()) {
      if (direction === 'stopped' || pc.signalingState === 'closed') continue;
      const parametros = sender.getParameters();
      const [primeira = {}] = parametros.encodings;
      const daImagem = receiver.track.kind === 'video';
      Object.assign(primeira, daImagem ? codificacao(vendo) : { maxBitrate: Math.round(audioBitrate * 1000) });
      parametros.encodings = [primeira];
      if (daImagem) Object.assign(parametros, { degradationPreference: degradation });
      await sender.setParameters(parametros).catch((erro) => {
        // Há navegadores que não deixam mexer na taxa do som.
        if (daImagem && pc.signalingState !== 'closed') anotarFalha('a imagem ficou com as taxas de antes', erro);
      });
    }
  }

  /** Dois cliques seguidos na qualidade fariam duas ofertas ao mesmo tempo na mesma conexão. */
  function renegotiateAll(): Promise<void> {
    renegociando = renegociando.then(async () => {
      for (const [id, espectador] of [...peers]) {
        if (!eDeAgora(id, espectador)) continue;
        const ofertada = ofertar(id, espectador).catch((erro) =>
          anotarFalha('um espectador ficou com a oferta de antes', erro),
        );
        // A oferta a quem sai no meio dela nunca termina, e os outros esperariam para sempre.
        await Promise.race([ofertada, espectador.fim]);
      }
      setTimeout(applyLiveEncoding, DEPOIS_DE_MUDAR_MS);
    });
    return renegociando;
  }

  function vigiar(id: string, espectador: Espectador): void {
    if (!eDeAgora(id, espectador)) return;
    const { connectionState: estado } = espectador.pc;
    if (estado === 'connected') {
      clearTimeout(espectador.relogio);
      espectador.relogio = undefined;
      espectador.tentativas = 0;
      mostrarImagem(espectador);
    } else if (estado === 'failed') procurarCaminho(id, espectador);
    else if (estado === 'disconnected' && espectador.relogio === undefined) {
      espectador.relogio = setTimeout(procurarCaminho, ESPERA_DESCONECTADO_MS, id, espectador);
    }
  }

  async function mostrarImagem({ pc }: Espectador): Promise<void> {
    const lugar = pc.getTransceivers().find(({ receiver }) => receiver.track.kind === 'video');
    if (!lugar || lugar.sender.track) return;
    const [trilha = null] = getStream()?.getVideoTracks() ?? [];
    await lugar.sender.replaceTrack(trilha).catch((erro) => anotarFalha('a imagem não saiu', erro));
    await applyLiveEncoding();
  }

  async function procurarCaminho(id: string, espectador: Espectador): Promise<void> {
    if (!eDeAgora(id, espectador)) return;
    clearTimeout(espectador.relogio);
    espectador.relogio = undefined;
    if (espectador.pc.connectionState === 'connected') return;
    if (espectador.tentativas >= MAX_RECONEXOES) {
      removeViewer(id);
      return;
    }
    espectador.tentativas++;
    espectador.relogio = setTimeout(procurarCaminho, PRAZO_RECONEXAO_MS, id, espectador);
    await ofertar(id, espectador, { iceRestart: true }).catch((erro) =>
      anotarFalha('outro caminho até um espectador', erro),
    );
  }

  async function aoResponderem(id: string, espectador: Espectador, sdp: RTCSessionDescriptionInit): Promise<void> {
    try {
      await espectador.pc.setRemoteDescription(sdp);
      if (espectador.ofertarDeNovo && eDeAgora(id, espectador)) await ofertar(id, espectador);
    } catch (erro) {
      if (eDeAgora(id, espectador)) anotarFalha('a resposta de um espectador', erro);
    }
  }

  return {
    get size() {
      return peers.size;
    },
    addViewer,
    removeViewer,
    applyLiveEncoding,
    renegotiateAll,
    /** Verdadeiro quando o sinal era desta transmissão. */
    handleSignal(de: string, dados: unknown): boolean {
      const espectador = peers.get(de);
      const sinal = lerSinal(dados);
      if (!espectador || !sinal || sinal.type === 'offer') return false;
      // Páginas antigas não dizem de que transmissão falam.
      if (sinal.tid !== undefined && getTid() !== null && sinal.tid !== getTid()) return false;
      if (sinal.type === 'answer') {
        // A resposta a uma conexão que já se refez deixaria esta parada.
        if (respondeA(espectador.pc.localDescription, sinal)) aoResponderem(de, espectador, sinal.sdp);
      } else if (sinal.type === 'ice') espectador.pc.addIceCandidate(sinal.candidate).catch(() => {});
      else if (sinal.type === 'vendo' && sinal.vendo !== espectador.vendo) {
        espectador.vendo = sinal.vendo;
        applyLiveEncoding();
      }
      return true;
    },
    collectStats: () => estatisticas.ler(new Map(Array.from(peers, ([id, { pc }]) => [id, pc]))),
    scheduleReneg(): void {
      clearTimeout(relogioDasOfertas);
      relogioDasOfertas = setTimeout(renegotiateAll, JUNTAR_OFERTAS_MS);
    },
    /** Troca a imagem ou o som de todos, sem oferta nova. */
    async replaceTrackEverywhere(tipo: 'audio' | 'video', trilha: MediaStreamTrack): Promise<void> {
      const trocas = [...peers.values()].flatMap(({ pc }) =>
        pc
          .getTransceivers()
          // Quem ainda não se conectou recebe a trilha de agora quando se conectar.
          .filter(({ sender, receiver }) => {
            return receiver.track.kind === tipo && (sender.track !== null || pc.connectionState === 'connected');
          })
          .map(({ sender }) =>
            sender.replaceTrack(trilha).catch((erro) => anotarFalha('um espectador ficou com a trilha de antes', erro)),
          ),
      );
      await Promise.all(trocas);
    },
    /** Uma trilha que a captura ainda não tinha. Só chega aos espectadores com uma oferta nova. */
    addTrackEverywhere(trilha: MediaStreamTrack, fluxo: MediaStream): void {
      for (const { pc } of peers.values()) pc.addTransceiver(trilha, { direction: 'sendonly', streams: [fluxo] });
    },
    closeAll(): void {
      clearTimeout(relogioDasOfertas);
      for (const id of [...chegando.keys(), ...peers.keys()]) removeViewer(id);
      clearTimeout(relogioDasTaxas);
      estatisticas.esquecer();
    },
  };
}

export type HostSession = ReturnType<typeof createHostSession>;
