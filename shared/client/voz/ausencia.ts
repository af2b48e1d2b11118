const LIMITE_MS = 600_000;
const CONFERIR_MS = 5000;
const ESPACO_MS = 1000;
const GESTOS = ['pointermove', 'pointerdown', 'keydown', 'wheel', 'touchstart', 'focus'] as const;

interface OpcoesDaAusencia {
  /** Conta aos outros; falso quando não deu. */
  avisar: (ausente: boolean) => boolean;
  emVoz: () => boolean;
  /** Há quantos segundos ninguém mexe no computador. O navegador não sabe. */
  ociosoDoSistema?: () => Promise<number>;
}

/** Quem está na voz e não mexe em nada por dez minutos fica ausente para os outros; qualquer gesto a traz de volta. */
export function criarAusencia({ avisar, emVoz, ociosoDoSistema }: OpcoesDaAusencia) {
  let ultima = Date.now();
  let ultimoGesto = 0;
  let ausente = false;

  function mudar(agora: boolean): void {
    // O que não deu para contar agora vai na próxima conferida.
    if (agora !== ausente && avisar(agora)) ausente = agora;
  }

  function interagiu(): void {
    ultima = Date.now();
    mudar(false);
  }

  function aoGesto(): void {
    const agora = Date.now();
    if (!ausente && agora - ultimoGesto < ESPACO_MS) return;
    ultimoGesto = agora;
    interagiu();
  }

  async function conferir(): Promise<void> {
    if (emVoz() && ociosoDoSistema) {
      const segundos = await ociosoDoSistema().catch(() => Number.NaN);
      if (Number.isFinite(segundos) && segundos >= 0) ultima = Math.max(ultima, Date.now() - segundos * 1000);
    }
    // Fora da voz ninguém está ausente, e o servidor já esqueceu.
    if (emVoz()) mudar(Date.now() - ultima >= LIMITE_MS);
    else ausente = false;
  }

  for (const gesto of GESTOS) window.addEventListener(gesto, aoGesto, { passive: true, capture: true });
  setInterval(conferir, CONFERIR_MS);

  return {
    interagiu,
    /** Quem entra, ou volta depois de uma queda, está presente: o servidor também começa assim. */
    entrou(): void {
      ultima = Date.now();
      ausente = false;
    },
  };
}
