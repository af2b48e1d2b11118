/** O que sai daqui para todos os espectadores juntos. */
export interface EstatisticasDaTransmissao {
  viewers: number;
  /** Em bits por segundo, desde a leitura anterior. */
  videoBps: number;
  audioBps: number;
  fps: number;
  width: number;
  height: number;
  /** O pior caminho: a ida e volta em milissegundos, e quanto se perde, em %. */
  rtt: number;
  loss: number;
  /** O que segura a qualidade: `cpu`, `bandwidth` ou `none`. */
  limitation: string;
  encoder: string;
}

/** O navegador conta mais do que o tipo diz. */
type Saida = RTCOutboundRtpStreamStats & { encoderImplementation?: string };
interface Retorno extends RTCStats {
  kind: string;
  roundTripTime?: number;
  fractionLost?: number;
}

/** Lê as conexões de uma transmissão e guarda a leitura anterior, de que saem as taxas. */
export function criarEstatisticas() {
  let antes = new Map<string, { timestamp: number; bytes: number }>();

  return {
    esquecer: () => antes.clear(),
    async ler(conexoes: ReadonlyMap<string, RTCPeerConnection>): Promise<EstatisticasDaTransmissao | null> {
      if (conexoes.size === 0) return null;
      const soma: EstatisticasDaTransmissao = {
        viewers: conexoes.size,
        videoBps: 0,
        audioBps: 0,
        fps: 0,
        width: 0,
        height: 0,
        rtt: 0,
        loss: 0,
        limitation: 'none',
        encoder: '',
      };
      const agora: typeof antes = new Map();

      function somarSaida(id: string, saida: Saida): void {
        const { kind, ssrc, timestamp, bytesSent: bytes = 0 } = saida;
        const chave = `${id} ${kind} ${ssrc}`;
        const anterior = antes.get(chave);
        agora.set(chave, { timestamp, bytes });
        if (anterior && timestamp > anterior.timestamp) {
          const bps = (8000 * (bytes - anterior.bytes)) / (timestamp - anterior.timestamp);
          soma[kind === 'video' ? 'videoBps' : 'audioBps'] += bps;
        }
        if (kind !== 'video') return;
        soma.fps = Math.max(soma.fps, saida.framesPerSecond ?? 0);
        soma.width = Math.max(soma.width, saida.frameWidth ?? 0);
        soma.height = Math.max(soma.height, saida.frameHeight ?? 0);
        soma.limitation = saida.qualityLimitationReason || soma.limitation;
        soma.encoder = saida.encoderImplementation || soma.encoder;
      }
      function somarRetorno({ kind, roundTripTime = 0, fractionLost = 0 }: Retorno): void {
        if (kind !== 'video') return;
        soma.rtt = Math.max(soma.rtt, roundTripTime * 1000);
        soma.loss = Math.max(soma.loss, fractionLost * 100);
      }

      const relatorios = await Promise.all(
        Array.from(conexoes, async ([id, pc]) => ({ id, relatorio: await pc.getStats().catch(() => null) })),
      );
      for (const { id, relatorio } of relatorios) {
        for (const linha of relatorio?.values() ?? []) {
          if (linha.type === 'outbound-rtp') somarSaida(id, linha);
          else if (linha.type === 'remote-inbound-rtp') somarRetorno(linha);
        }
      }
      antes = agora;
      return soma;
    },
  };
}
