import { createRequire } from 'node:module';
import type * as Pilha from 'node-datachannel';
import type { ServidorIce } from '../../shared/ice.ts';
import type { Candidato } from '../../shared/protocolo/sinais-de-voz.ts';

export interface ConfiguracaoIce {
  iceServers: ServidorIce[];
  iceTransportPolicy?: 'all' | 'relay';
}

interface Avisos {
  aoCandidato: (candidato: Candidato) => void;
  /** Os estados têm os nomes do navegador. */
  aoEstado: (estado: string) => void;
}

/** Uma conexão que só manda som, e que aceita o RTP já pronto. */
export interface Ligacao {
  /** O texto da oferta. */
  ofertar(): string;
  responder(sdp: string): void;
  candidato(candidato: Candidato): void;
  enviar(rtp: Buffer): void;
  fechar(): void;
}

export type Ligar = (ice: ConfiguracaoIce, avisos: Avisos) => Ligacao;

/** O emissor que a oferta anuncia: a pilha manda cada pacote como ele vem, e um de outro emissor não se ouve. */
export const SSRC = 1_000_001;

const TIPO_DO_SOM = 111;
const OPUS = 'minptime=10;useinbandfec=1;stereo=1;sprop-stereo=1';

/** O usuário do TURN tem dois-pontos no meio: num endereço só, ele se partiria em dois. */
function servidores({ urls, username, credential }: ServidorIce): (string | Pilha.IceServer)[] {
  return urls.map((url) => {
    const [, esquema = '', hostname = '', porta, transporte] =
      url.match(/^(\w+):(\[[^\]]+\]|[^:?]+)(?::(\d+))?(?:\?transport=(\w+))?$/) ?? [];
    if (!esquema.startsWith('turn')) return url;
    const relayType = esquema === 'turns' ? 'TurnTls' : transporte === 'tcp' ? 'TurnTcp' : 'TurnUdp';
    const port = Number(porta ?? (esquema === 'turns' ? 5349 : 3478));
    return { hostname, port, username, password: credential, relayType };
  });
}

/**
 * A pilha WebRTC do servidor. Vem com um binário, que pode faltar numa máquina: carregada aqui, e não num `import`, a
 * falta dele deixa o servidor sem bot, e não sem servidor.
 */
export function carregarWebrtc(): Ligar {
  const { Audio, PeerConnection } = createRequire(import.meta.url)('node-datachannel') as typeof Pilha;
  return ({ iceServers, iceTransportPolicy = 'all' }, { aoCandidato, aoEstado }) => {
    const pc = new PeerConnection('bot-musica', {
      iceServers: iceServers.flatMap(servidores),
      iceTransportPolicy,
      disableAutoNegotiation: true,
    });
    const som = new Audio('0', 'SendOnly');
    som.addOpusCodec(TIPO_DO_SOM, OPUS);
    som.addSSRC(SSRC, 'bot-musica', 'musica', 'som');
    const trilha = pc.addTrack(som);
    // Vem como linha do SDP, e as páginas esperam só o candidato.
    pc.onLocalCandidate((linha, sdpMid) => aoCandidato({ candidate: linha.replace(/^a=/, ''), sdpMid }));
    pc.onStateChange(aoEstado);
    return {
      ofertar() {
        pc.setLocalDescription('offer');
        return pc.localDescription()?.sdp ?? '';
      },
      responder: (sdp) => pc.setRemoteDescription(sdp, 'answer'),
      candidato: ({ candidate = '', sdpMid }) => pc.addRemoteCandidate(candidate, sdpMid ?? '0'),
      enviar(rtp) {
        if (trilha.isOpen()) trilha.sendMessageBinary(rtp);
      },
      fechar: () => pc.close(),
    };
  };
}
