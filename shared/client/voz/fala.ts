const CONFERIR_MS = 200;
/** Acima do barulho de um microfone parado, na média de 0 a 255. */
const FALANDO = 12;
/**
 * O medidor não toca nada, e uma saída de som aberta custa um décimo da chamada. Onde isto não existe, ele abre uma.
 * Sem ninguém a ouvir, o som pode vir em blocos maiores, que custam muito menos do que os de 3 ms.
 */
const SEM_SAIDA: AudioContextOptions & { sinkId: object } = { sinkId: { type: 'none' }, latencyHint: 0.05 };

interface Medidor {
  fonte: MediaStreamAudioSourceNode;
  analisador: AnalyserNode;
}

/** Quem fala agora, pelo som de cada um. `aoMudar` só é chamada quando alguém começa ou para. */
export function criarFala(aoMudar: (falando: ReadonlySet<string>) => void) {
  const medidores = new Map<string, Medidor>();
  const niveis = new Uint8Array(256);
  let falando = new Set<string>();
  let contexto: AudioContext | null = null;
  let relogio: ReturnType<typeof setInterval> | undefined;

  function conferir(): void {
    const agora = new Set<string>();
    for (const [chave, { analisador }] of medidores) {
      analisador.getByteFrequencyData(niveis);
      let soma = 0;
      for (const nivel of niveis) soma += nivel;
      if (soma / niveis.length > FALANDO) agora.add(chave);
    }
    if (agora.size === falando.size && [...agora].every((chave) => falando.has(chave))) return;
    falando = agora;
    aoMudar(falando);
  }

  function largar(chave: string): void {
    const medidor = medidores.get(chave);
    if (!medidor) return;
    medidores.delete(chave);
    medidor.fonte.disconnect();
    conferir();
  }

  return {
    medir(chave: string, fluxo: MediaStream): void {
      largar(chave);
      try {
        contexto ??= new AudioContext(SEM_SAIDA);
        if (contexto.state === 'suspended') contexto.resume().catch(() => {});
        const analisador = new AnalyserNode(contexto, { fftSize: 512, smoothingTimeConstant: 0.25 });
        const fonte = new MediaStreamAudioSourceNode(contexto, { mediaStream: fluxo });
        fonte.connect(analisador);
        medidores.set(chave, { fonte, analisador });
      } catch {
        // Sem como medir, a chamada funciona e ninguém se acende.
        return;
      }
      relogio ??= setInterval(conferir, CONFERIR_MS);
    },
    largar,
    parar(): void {
      clearInterval(relogio);
      relogio = undefined;
      medidores.clear();
      contexto?.close().catch(() => {});
      contexto = null;
      if (falando.size === 0) return;
      falando = new Set();
      aoMudar(falando);
    },
  };
}
