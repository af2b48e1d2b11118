/** Menos que isto, entre apertar e soltar, é um clique. */
const FOLGA_PX = 6;
/** A faixa perto das bordas em que a coluna rola sozinha. */
const BORDA_PX = 44;
const ROLAGEM_MAX = 14;
const LADO_PX = 12;
const LADO = 0.35;
/** Quanto a bolha passa do primeiro e do último lugar, em lugares. */
const ALEM = 0.4;
const POUSO_MS = 200;
const ENTRE_BOLHAS_PX = 10;

interface Arrasto {
  bolha: HTMLElement;
  ponteiro: number;
  x0: number;
  y0: number;
  x: number;
  y: number;
  situacao: 'apertada' | 'voando' | 'pousando';
  /** As bolhas na ordem de quando começou. */
  bolhas: HTMLElement[];
  origem: number;
  destino: number;
  /** A distância entre um lugar e o seguinte. */
  passo: number;
  rolagem0: number;
  quadro: number;
  pouso: number;
}

const entre = (valor: number, minimo: number, maximo: number) => Math.min(Math.max(valor, minimo), maximo);
/** Para longe do zero: para perto dele, a rolagem pararia na beira da faixa. */
const paraFora = (valor: number) => Math.sign(valor) * Math.ceil(Math.abs(valor));

const deslocar = (bolha: HTMLElement, x: number, y: number) => {
  bolha.style.translate = x || y ? `${x}px ${y}px` : '';
};

export interface OpcoesDoArrasto {
  lista: HTMLElement;
  /** Quem rola a lista. */
  rolagem: HTMLElement;
  aoComecar: () => void;
  /** A bolha já está no lugar novo. */
  aoMudar: (bolha: HTMLElement, indice: number) => void;
}

/**
 * Reordenar as bolhas arrastando: a apertada segue o ponteiro e as outras abrem o lugar em que ela vai cair. A ordem
 * só muda depois do pouso, e nenhuma bolha é refeita.
 */
export function criarArrasto({ lista, rolagem, aoComecar, aoMudar }: OpcoesDoArrasto) {
  let arrasto: Arrasto | null = null;
  let engolirClique = false;

  /** O navegador ainda manda um clique com o soltar de um arrasto, mesmo desfeito: ele não é para abrir a sala. */
  function engolirOClique(): void {
    engolirClique = true;
    const depois = () =>
      setTimeout(() => {
        engolirClique = false;
      });
    window.addEventListener('pointerup', depois, { once: true });
  }

  function comecar(a: Arrasto): void {
    a.bolhas = [...lista.querySelectorAll<HTMLElement>(':scope > [data-sala-id]')];
    a.origem = a.destino = a.bolhas.indexOf(a.bolha);
    const [primeira, segunda] = a.bolhas;
    a.passo =
      primeira && segunda
        ? segunda.getBoundingClientRect().top - primeira.getBoundingClientRect().top
        : a.bolha.offsetHeight + ENTRE_BOLHAS_PX;
    a.rolagem0 = rolagem.scrollTop;
    a.situacao = 'voando';
    aoComecar();
    lista.classList.add('reordenando');
    for (const bolha of a.bolhas) bolha.classList.add('assentada');
    a.bolha.classList.add('voando');
    document.body.classList.add('arrastando-bolha');
  }

  function colocar(a: Arrasto): void {
    const { bolha, bolhas, origem, passo } = a;
    const ultimo = bolhas.length - 1;
    const andou = a.y - a.y0 + rolagem.scrollTop - a.rolagem0;
    const y = entre(andou, -(origem + ALEM) * passo, (ultimo - origem + ALEM) * passo);
    deslocar(bolha, entre((a.x - a.x0) * LADO, -LADO_PX, LADO_PX), y);
    const destino = entre(origem + Math.round(y / passo), 0, ultimo);
    if (destino === a.destino) return;
    a.destino = destino;
    for (const [posicao, outra] of bolhas.entries()) {
      if (outra === bolha) continue;
      const sobe = origem < posicao && posicao <= destino;
      const desce = destino <= posicao && posicao < origem;
      deslocar(outra, 0, sobe ? -passo : desce ? passo : 0);
    }
  }

  function rolarNaBorda(a: Arrasto): void {
    a.quadro = 0;
    if (a !== arrasto || a.situacao !== 'voando') return;
    const { top, bottom } = rolagem.getBoundingClientRect();
    const dentro = Math.min(a.y - top - BORDA_PX, 0) + Math.max(a.y - bottom + BORDA_PX, 0);
    if (dentro === 0) return;
    const antes = rolagem.scrollTop;
    rolagem.scrollTop += entre(paraFora(dentro / 4), -ROLAGEM_MAX, ROLAGEM_MAX);
    if (rolagem.scrollTop === antes) return;
    colocar(a);
    a.quadro = requestAnimationFrame(() => rolarNaBorda(a));
  }

  function mover(evento: PointerEvent): void {
    const a = arrasto;
    if (a?.ponteiro !== evento.pointerId || a.situacao === 'pousando') return;
    const { clientX: x, clientY: y } = evento;
    if (a.situacao === 'apertada') {
      if (Math.hypot(x - a.x0, y - a.y0) < FOLGA_PX) return;
      comecar(a);
    }
    evento.preventDefault();
    Object.assign(a, { x, y });
    colocar(a);
    if (!a.quadro) a.quadro = requestAnimationFrame(() => rolarNaBorda(a));
  }

  function soltar({ pointerId }: PointerEvent): void {
    const a = arrasto;
    if (a?.ponteiro !== pointerId || a.situacao === 'pousando') return;
    if (a.situacao === 'apertada') {
      arrasto = null;
      return;
    }
    engolirOClique();
    a.situacao = 'pousando';
    a.bolha.classList.replace('voando', 'pousando');
    deslocar(a.bolha, 0, (a.destino - a.origem) * a.passo);
    a.pouso = window.setTimeout(concluir, POUSO_MS, true);
  }

  /** Termina o arrasto; sem `valer`, cada bolha volta para o lugar dela. */
  function concluir(valer: boolean): void {
    const a = arrasto;
    arrasto = null;
    if (!a || a.situacao === 'apertada') return;
    if (a.situacao === 'voando') engolirOClique();
    clearTimeout(a.pouso);
    cancelAnimationFrame(a.quadro);
    document.body.classList.remove('arrastando-bolha');
    lista.classList.add('sem-transicao');
    lista.classList.remove('reordenando');
    for (const bolha of a.bolhas) deslocar(bolha, 0, 0);
    a.bolha.classList.remove('voando', 'pousando');
    if (valer && a.destino !== a.origem && a.bolha.parentElement === lista) {
      const outras = a.bolhas.filter((bolha) => bolha !== a.bolha);
      lista.insertBefore(a.bolha, outras[a.destino] ?? null);
      aoMudar(a.bolha, a.destino);
    }
    // Tudo se assenta antes de as transições voltarem, e nada pula.
    lista.getBoundingClientRect();
    lista.classList.remove('sem-transicao');
  }

  document.addEventListener(
    'keydown',
    (evento) => {
      if (evento.key !== 'Escape' || arrasto?.situacao !== 'voando') return;
      // Este Esc é só do arrasto: outro ouvinte levaria a pessoa ao Início.
      evento.stopImmediatePropagation();
      concluir(false);
    },
    true,
  );

  return {
    /** Com o dedo não se arrasta: ele rola a coluna. */
    preparar(bolha: HTMLElement): void {
      bolha.addEventListener('pointerdown', ({ button, pointerType, pointerId, clientX: x, clientY: y }) => {
        engolirClique = false;
        if (arrasto || button !== 0 || pointerType === 'touch') return;
        arrasto = {
          bolha,
          ponteiro: pointerId,
          ...{ x0: x, y0: y, x, y },
          situacao: 'apertada',
          bolhas: [],
          ...{ origem: 0, destino: 0, passo: 0, rolagem0: 0, quadro: 0, pouso: 0 },
        };
        try {
          bolha.setPointerCapture(pointerId);
        } catch {
          // O ponteiro já se foi; o soltar dele também não vem.
        }
      });
      bolha.addEventListener('pointermove', mover);
      bolha.addEventListener('pointerup', soltar);
      bolha.addEventListener('pointercancel', ({ pointerId }) => {
        if (arrasto?.ponteiro === pointerId) concluir(false);
      });
    },
    concluir,
    emCurso: () => arrasto !== null,
    engoleClique: () => engolirClique,
  };
}
