/** Quanto uma pessoa pode dever e ainda ter atendido na hora o que pede em tempo real. */
const FOLGA_MS = 50;
/** Quanto se atende em cada volta do laço: tanto quanto o resto dela levou, entre um mínimo e um máximo. */
const VOLTA_MS = { minimo: 2, maximo: 10 } as const;
const POR_VOLTA_MAX = 50;
/** Quantas conexões novas seguidas passam na frente dos pedidos que já esperam, e por quanto tempo. */
const CHEGADAS_MAX = { quantas: 50, ms: 100 } as const;
/** Quanto quem não entrou fica atrás de quem entrou. */
const SEM_CONTA_MS = 20;

interface Turno {
  semConta: boolean;
  /** Depois de cada pedido, a pessoa deve por tanto tempo quanto ele levou. */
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
  /** Quem espera, ou ainda deve tempo. */
  const turnos = new Map<string, Turno>();
  /** Quanto teria gasto quem esperasse desde sempre, com o tempo repartido por igual: quem chega começa daqui. */
  const parteDeCadaUm = { comConta: 0, semConta: 0 };
  /** Todos os que não têm conta, juntos, esperam como uma pessoa só. */
  const semConta = { gasto: 0, esperando: 0 };
  let esperando = 0;
  let andando = false;
  let atual: { turno: Turno; desde: number; comConta: number; semConta: number } | null = null;
  let chegou = false;
  let chegadas = 0;
  /** A última volta em que se atendeu alguém. */
  let atendeuEm = 0;
  let fimDaVolta = 0;
  /** O tempo que ainda há nesta volta. */
  let resta = 0;

  function turnoDe(quem: string, anonimo = false): Turno {
    const turno = turnos.get(quem) ?? { semConta: anonimo, livreEm: 0, gasto: 0, espera: [] };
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
    const comeco = turno.semConta ? parteDeCadaUm.semConta : parteDeCadaUm.comConta;
    if (turno.espera.length === 0) turno.gasto = Math.max(turno.gasto, comeco);
    if (turno.semConta && semConta.esperando++ === 0) {
      semConta.gasto = Math.max(semConta.gasto, parteDeCadaUm.comConta + SEM_CONTA_MS);
    }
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
    const agora = performance.now();
    // Atrás de uma conexão nova costuma haver outras.
    const esperamPorElas = chegou && chegadas < CHEGADAS_MAX.quantas && agora - atendeuEm < CHEGADAS_MAX.ms;
    chegou = false;
    if (esperamPorElas) {
      chegadas++;
      resta = 0;
      return;
    }
    chegadas = 0;
    atendeuEm = agora;
    resta = Math.min(Math.max(agora - fimDaVolta, VOLTA_MS.minimo), VOLTA_MS.maximo);
  }

  function atender(): void {
    if (resta <= 0) return;
    const agora = performance.now();
    const esperam = { comConta: 0, semConta: 0 };
    let daConta: Turno | undefined;
    let daRua: Turno | undefined;
    for (const [quem, turno] of turnos) {
      if (turno.espera.length === 0) {
        if (turno.livreEm <= agora) turnos.delete(quem);
      } else if (turno.semConta) {
        esperam.semConta++;
        if (!daRua || turno.gasto < daRua.gasto) daRua = turno;
      } else {
        esperam.comConta++;
        if (!daConta || turno.gasto < daConta.gasto) daConta = turno;
      }
    }
    const proximo = daRua && (!daConta || semConta.gasto < daConta.gasto) ? daRua : daConta;
    if (!proximo) return;
    esperando--;
    if (proximo.semConta) semConta.esperando--;
    atual = { turno: proximo, desde: agora, ...esperam };
    proximo.espera.shift()?.();
  }

  function acertar(): void {
    if (!atual) return;
    const levou = cobrar(atual.turno, atual.desde);
    parteDeCadaUm.comConta += levou / (atual.comConta + Math.min(atual.semConta, 1));
    if (atual.turno.semConta) {
      semConta.gasto += levou;
      parteDeCadaUm.semConta += levou / atual.semConta;
    }
    resta -= levou;
    atual = null;
  }

  function fecharVolta(): void {
    fimDaVolta = performance.now();
    andando = esperando > 0;
    if (andando) darVolta();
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
    /** Para o que é curto e tem de ficar em ordem com o resto: corre na hora, e só espera se a pessoa deve tempo. */
    naHora(quem: string, trabalho: () => void): void {
      const turno = turnoDe(quem);
      if (turno.espera.length > 0 || turno.livreEm - performance.now() > FOLGA_MS) {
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
