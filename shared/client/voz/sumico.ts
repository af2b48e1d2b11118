/** Quem passa disto sem chamada já não conta com ela: o microfone não volta ao ar sozinho. */
const LIMITE_MS = 600_000;
const BATIDA_MS = 1000;

interface OpcoesDoSumico {
  /** A pessoa está na chamada, e a linha de pé. */
  viva: () => boolean;
  aoSumir: () => void;
}

/**
 * Percebe a chamada que ficou parada por muito tempo, porque o computador dormiu ou porque a linha não volta. Um
 * computador que dormiu só nota a queda depois de acordar: quanto tempo passou, só se sabe pela batida que faltou.
 */
export function criarSumico({ viva, aoSumir }: OpcoesDoSumico) {
  let vivaEm = 0;
  let relogio: ReturnType<typeof setInterval> | undefined;

  function parar(): void {
    clearInterval(relogio);
    relogio = undefined;
  }
  /** Verdadeiro quando a chamada acabou aqui. */
  function conferir(): boolean {
    if (relogio === undefined) return false;
    const agora = Date.now();
    if (agora - vivaEm > LIMITE_MS) {
      parar();
      aoSumir();
      return true;
    }
    if (viva()) vivaEm = agora;
    return false;
  }

  return {
    comecar(): void {
      parar();
      vivaEm = Date.now();
      relogio = setInterval(conferir, BATIDA_MS);
    },
    conferir,
    parar,
  };
}
