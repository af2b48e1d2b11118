import { el } from './dom.ts';
import { gravarTextoLocal, lerTextoLocal } from './guardado.ts';
import type { Nucleo } from './nucleo/nucleo.ts';

/** Uma coluna cuja beira se arrasta. As larguras são em pixels. */
export interface ColunaAjustavel {
  id: string;
  el: HTMLElement;
  /** A propriedade da grade de onde sai a largura da coluna. */
  variavel: string;
  /** A beira que se arrasta. */
  lado: 'direita' | 'esquerda';
  min: number;
  max: number;
}

export interface OpcoesDasColunas {
  grade: HTMLElement | null | undefined;
  /** A coluna que fica com o resto, ou como saber qual é ela agora. */
  centro?: HTMLElement | null | (() => HTMLElement | null | undefined);
  colunas: readonly ColunaAjustavel[];
  centroMin?: number;
  desligado?: () => boolean;
}

const DICA = 'Arraste para ajustar a largura (duplo clique volta ao padrão)';
const PASSO_PX = 16;
/** Da beira da coluna ao começo da alça, que tem 7 px. */
const MEIA_ALCA_PX = 3;

const chaveDe = (id: string) => `quorbel.coluna.${id}`;

export function larguraSalva(id: string): number | null {
  const largura = Number.parseInt(lerTextoLocal(chaveDe(id)) ?? '', 10);
  return Number.isNaN(largura) ? null : largura;
}

/** Sem largura, a coluna volta a ser a da folha de estilo. */
export function guardarLargura(id: string, largura?: number | null): void {
  gravarTextoLocal(chaveDe(id), largura == null ? null : String(Math.round(largura)));
}

const entre = (min: number, largura: number, max: number) => Math.max(min, Math.min(largura, max));
const larguraDe = (elemento: HTMLElement) => elemento.getBoundingClientRect().width;

/** Põe uma alça na beira de cada coluna; a largura escolhida fica no aparelho. */
export function criarColunas({ grade, centro, colunas, centroMin = 360, desligado = () => false }: OpcoesDasColunas) {
  if (!grade) return { posicionar() {} };

  /** Até onde a coluna cresce sem que a conversa fique estreita demais. */
  const maximoDe = ({ el: coluna, min, max }: ColunaAjustavel): number => {
    const meio = typeof centro === 'function' ? centro() : centro;
    const folga = meio ? Math.max(larguraDe(meio) - centroMin, 0) : Number.POSITIVE_INFINITY;
    return Math.max(min, Math.min(max, larguraDe(coluna) + folga));
  };

  const criarAlca = (coluna: ColunaAjustavel): HTMLElement => {
    const { id, variavel, lado, min, max } = coluna;
    const sentido = lado === 'direita' ? 1 : -1;
    const alca = el('div', {
      class: 'coluna-alca',
      role: 'separator',
      tabindex: 0,
      title: DICA,
      'aria-label': `Largura da coluna ${coluna.el.ariaLabel ?? ''}`.trim(),
      'aria-orientation': 'vertical',
      'aria-valuemin': min,
      'aria-valuemax': max,
      'data-coluna': id,
      hidden: true,
    });
    const mudar = (largura: number, maximo: number) =>
      grade.style.setProperty(variavel, `${entre(min, largura, maximo)}px`);
    // A grade pode ter dado menos do que se pediu: vale a largura que a coluna tomou.
    const guardar = () => guardarLargura(id, larguraDe(coluna.el));
    const voltarAoPadrao = () => {
      grade.style.removeProperty(variavel);
      guardarLargura(id);
    };

    function arrastar(evento: PointerEvent): void {
      if (evento.button !== 0) return;
      evento.preventDefault();
      const [inicio, largura, maximo] = [evento.clientX, larguraDe(coluna.el), maximoDe(coluna)];
      const arrasto = new AbortController();
      const soltar = () => {
        arrasto.abort();
        alca.classList.remove('arrastando');
        document.body.classList.remove('redimensionando-coluna');
        guardar();
      };
      const ouvir = { signal: arrasto.signal };
      try {
        // O ponteiro continua da alça por cima de botões e de vídeos.
        alca.setPointerCapture(evento.pointerId);
      } catch {
        // Os ouvintes da janela bastam.
      }
      alca.classList.add('arrastando');
      document.body.classList.add('redimensionando-coluna');
      window.addEventListener(
        'pointermove',
        ({ clientX }) => mudar(largura + sentido * (clientX - inicio), maximo),
        ouvir,
      );
      window.addEventListener('pointerup', soltar, ouvir);
      window.addEventListener('pointercancel', soltar, ouvir);
    }

    function aoTeclar(evento: KeyboardEvent): void {
      const largura = larguraDe(coluna.el);
      const destinos: Record<string, number | null> = {
        ArrowLeft: largura - sentido * PASSO_PX,
        ArrowRight: largura + sentido * PASSO_PX,
        Home: min,
        End: max,
        Enter: null,
      };
      const destino = destinos[evento.key];
      if (destino === undefined) return;
      evento.preventDefault();
      if (destino === null) voltarAoPadrao();
      else {
        mudar(destino, maximoDe(coluna));
        guardar();
      }
    }

    alca.addEventListener('pointerdown', arrastar);
    // Senão o clique começaria a selecionar texto.
    alca.addEventListener('mousedown', (evento) => evento.preventDefault());
    alca.addEventListener('dblclick', voltarAoPadrao);
    alca.addEventListener('keydown', aoTeclar);
    return alca;
  };

  const alcas = colunas.map((coluna) => {
    const salva = larguraSalva(coluna.id);
    if (salva !== null) grade.style.setProperty(coluna.variavel, `${entre(coluna.min, salva, coluna.max)}px`);
    const alca = criarAlca(coluna);
    // Ao lado da coluna também para o teclado.
    coluna.el.after(alca);
    return { coluna, alca };
  });

  const posicionar = () => {
    const inicio = grade.getBoundingClientRect().left;
    for (const { coluna, alca } of alcas) {
      const { left, right, width } = coluna.el.getBoundingClientRect();
      alca.hidden = desligado() || width === 0;
      alca.style.left = `${(coluna.lado === 'direita' ? right : left) - inicio - MEIA_ALCA_PX}px`;
      alca.ariaValueNow = String(Math.round(width));
    }
  };
  // Também na criação, e antes de a página se pintar: a primeira medida vem assim que se começa a observar.
  const medidas = new ResizeObserver(posicionar);
  for (const elemento of [grade, ...colunas.map(({ el: coluna }) => coluna)]) medidas.observe(elemento);
  return { posicionar };
}

/** As colunas da página: a dos canais e a dos membros. */
export const ligarColunas = ({ casca, pagina }: Nucleo) =>
  criarColunas({
    grade: casca.app,
    centro: () => (pagina.modo() === 'inicio' ? casca.inicio : casca.conversa),
    colunas: [
      { id: 'lateral', el: casca.lateral, variavel: '--larg-lateral', lado: 'direita', min: 200, max: 480 },
      { id: 'membros', el: casca.membros, variavel: '--larg-membros', lado: 'esquerda', min: 180, max: 420 },
    ],
  });
