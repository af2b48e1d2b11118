/** Quanto uma pessoa pode dever quando mais um pedido dela começa: quem pede pouco nunca espera. */
const FOLGA_MS = 50;
/** Quanto se atende em cada volta do laço: tanto quanto o resto dela levou, entre um mínimo e um máximo. */
const VOLTA_MS = { minimo: 2, maximo: 10 } as const;
const POR_VOLTA_MAX = 50;
/** Quantas conexões novas seguidas passam na frente dos pedidos que já esperam. */
const CHEGADAS_MAX = 50;
/** Cada pedido que espera ocupa memória. */
const ESPERANDO_MAX = 2000;

/** Quanto quem não entrou fica atrás de quem entrou. */
const SEM_CONTA_MS = 20;

interface Turno {
  semConta: boolean;
  /** Depois de cada pedido, os outros da pessoa esperam tanto tempo quanto ele levou. */
  livreEm: number;
  /** Quanto já gastou: passa na frente quem tem menos. */
  gasto: number;
  espera: (() => void)[];
}

/**
 * A vez de cada pessoa: por muito que algumas peçam, quem gastou menos tempo passa na frente.
 *
 * As voltas do laço são curtas porque o Node aceita só uma conexão nova em cada uma: atrás de centenas de pedidos
 * atendidos numa volta só, quem chega esperaria segundos até ser ouvido.
 */
export function criarTurnos() {
  /** Quem espera ou deve tempo. */
  const turnos = new Map<string, Turno>();
  /** Quanto teria gasto quem esperasse desde sempre, com o tempo repartido por igual: quem chega começa daqui. */
  let parteDeCadaUm = 0;
  let esperando = 0;
  let andando = false;
  let atual: { turno: Turno; desde: number; partes: number } | null = null;
  let chegou = false;
  let chegadas = 0;
  let fimDaVolta = 0;
  /** O tempo que ainda há nesta volta. */
  let resta = 0;
  let andou = false;

  const deve = ({ livreEm }: Turno): number => livreEm - performance.now();

  function turnoDe(quem: string, semConta = false): Turno {
    const turno = turnos.get(quem) ?? { semConta, livreEm: 0, gasto: 0, espera: [] };
    turnos.set(quem, turno);
    return turno;
  }

  function cobrar(turno: Turno, desde: number): number {
    const levou = performance.now() - desde;
    turno.gasto += levou;
    turno.livreEm = Math.max(turno.livreEm, desde) + 2 * levou;
    return levou;
  }

  function esperar(turno: Turno, vez: () => void): void {
    const comeco = parteDeCadaUm + (turno.semConta ? SEM_CONTA_MS : 0);
    if (turno.espera.length === 0) turno.gasto = Math.max(turno.gasto, comeco);
    turno.espera.push(vez);
    esperando++;
    if (andando) return;
    andando = true;
    darVolta();
  }

  function darVolta(): void {
    setImmediate(abrirVolta);
    for (let n = Math.min(esperando, POR_VOLTA_MAX); n > 0; n--) {
      // O que o pedido faz sem esperar ninguém, também em promessas, acontece todo entre um e outro.
      setImmediate(atender);
      setImmediate(acertar);
    }
    setImmediate(fecharVolta);
  }

  function abrirVolta(): void {
    const oResto = performance.now() - fimDaVolta;
    // Atrás de uma conexão nova costuma haver outras.
    chegadas = chegou && chegadas < CHEGADAS_MAX ? chegadas + 1 : 0;
    chegou = false;
    resta = chegadas > 0 ? 0 : Math.min(Math.max(oResto, VOLTA_MS.minimo), VOLTA_MS.maximo);
    andou = chegadas > 0;
  }

  function atender(): void {
    if (resta <= 0) return;
    let proximo: Turno | undefined;
    let comConta = 0;
    let semConta = 0;
    for (const [quem, turno] of turnos) {
      if (turno.espera.length === 0 && deve(turno) <= 0) turnos.delete(quem);
      if (turno.espera.length === 0 || deve(turno) > FOLGA_MS) continue;
      if (turno.semConta) semConta = 1;
      else comConta++;
      if (!proximo || turno.gasto < proximo.gasto) proximo = turno;
    }
    if (!proximo) return;
    esperando--;
    atual = { turno: proximo, desde: performance.now(), partes: comConta + semConta };
    proximo.espera.shift()?.();
  }

  function acertar(): void {
    if (!atual) return;
    const levou = cobrar(atual.turno, atual.desde);
    parteDeCadaUm += levou / atual.partes;
    resta -= levou;
    andou = true;
    atual = null;
  }

  function fecharVolta(): void {
    fimDaVolta = performance.now();
    andando = esperando > 0;
    // Numa volta sem ninguém atendido, todos os que esperam devem tempo.
    if (andando && andou) darVolta();
    else if (andando) setTimeout(darVolta, 1);
  }

  return {
    /**
     * Acaba quando chega a vez de quem pede. Quem não tem conta divide com os outros sem conta a parte de uma pessoa só:
     * endereços se inventam aos milhares.
     */
    vez: (quem: string, semConta?: boolean): Promise<void> =>
      new Promise((vez) => esperar(turnoDe(quem, semConta), vez)),
    /** O servidor acaba de aceitar uma conexão. */
    aoChegar(): void {
      chegou = true;
    },
    /** Se a pessoa já tem pedidos demais esperando. */
    cheio: (quem: string): boolean => (turnos.get(quem)?.espera.length ?? 0) >= ESPERANDO_MAX,
    /** Para o que é curto e tem de ficar em ordem com o resto: corre na hora, e só espera se a pessoa deve tempo. */
    naHora(quem: string, trabalho: () => void): void {
      const turno = turnoDe(quem);
      if (turno.espera.length > 0 || deve(turno) > FOLGA_MS) {
        esperar(turno, trabalho);
        return;
      }
      const desde = performance.now();
      trabalho();
      cobrar(turno, desde);
    },
  };
}

export type Turnos = ReturnType<typeof criarTurnos>;
