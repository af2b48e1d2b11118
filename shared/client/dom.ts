import { soltarTecla } from './ui/tecla-presa.ts';

export type Conteudo = Node | string | null | undefined | false;
export type Atributos = Record<string, string | number | boolean | null | undefined | ((evento: never) => void)>;

/**
 * Cria um elemento. `class`, `data-*` e `aria-*` vão como atributos; `onclick` e parecidos como ouvintes;
 * `true` liga um atributo vazio, `false` e ausente o deixam de fora. Texto entra sempre como texto.
 */
export function el<Nome extends keyof HTMLElementTagNameMap>(
  nome: Nome,
  atributos: Atributos = {},
  ...conteudo: Conteudo[]
): HTMLElementTagNameMap[Nome] {
  const elemento = document.createElement(nome);
  for (const [atributo, valor] of Object.entries(atributos)) {
    if (typeof valor === 'function') elemento.addEventListener(atributo.slice(2), valor as EventListener);
    else if (valor === true) elemento.setAttribute(atributo, '');
    else if (valor !== false && valor !== null && valor !== undefined) elemento.setAttribute(atributo, String(valor));
  }
  elemento.append(...conteudo.filter((parte): parte is Node | string => typeof parte === 'string' || Boolean(parte)));
  return elemento;
}

/** Um elemento fixo da página. Se ele não está lá, a página e o código não são do mesmo par. */
export function porId(id: string): HTMLElement;
export function porId<Elemento extends HTMLElement>(id: string, tipo: new () => Elemento): Elemento;
export function porId(id: string, tipo: new () => HTMLElement = HTMLElement): HTMLElement {
  const elemento = document.getElementById(id);
  if (!(elemento instanceof tipo)) throw new Error(`a página não tem #${id}`);
  return elemento;
}

/** Falso quando ele não recebe o foco, nem nada dentro dele. */
function focar(elemento: Element | null | undefined): boolean {
  if (!(elemento instanceof HTMLElement)) return false;
  return [elemento, ...elemento.querySelectorAll<HTMLElement>('button, [tabindex="0"]')].some((um) => {
    um.focus({ preventScroll: true });
    return um === document.activeElement;
  });
}

const marcados = (dentroDe: Element): HTMLElement[] => [...dentroDe.querySelectorAll<HTMLElement>('[data-id]')];
/** Uma linha com `data-so-escolhida` nunca recebe o foco sem que a pessoa a escolha. */
const herda = ({ dataset }: HTMLElement): boolean => dataset.soEscolhida === undefined;
/** A linha que ficou no lugar de uma que se foi. */
function noLugar(dentroDe: Element, lugar: number): HTMLElement | undefined {
  const agora = marcados(dentroDe);
  return agora.slice(lugar).find(herda) ?? agora.findLast(herda);
}

/**
 * Refaz linhas que mudam sozinhas. O foco do teclado continua na de mesmo `data-id` ou, se ela se foi, passa à que ficou
 * no lugar dela; e nada rola por isso.
 */
export function mantendoFoco(dentroDe: Element, mudar: () => void): void {
  const antes = marcados(dentroDe);
  const lugar = antes.indexOf(document.activeElement as HTMLElement);
  mudar();
  // Uma linha que se refaz por dentro já cuidou do foco dela, e outra pode ter o mesmo `data-id`.
  if (lugar < 0 || dentroDe.contains(document.activeElement)) return;
  const mesmo = marcados(dentroDe).find(({ dataset }) => dataset.id === antes[lugar]?.dataset.id);
  if (!mesmo) soltarTecla();
  focar(mesmo ?? noLugar(dentroDe, lugar) ?? dentroDe.closest('[tabindex]'));
}

export const refazer = (lista: Element, linhas: readonly Node[]): void =>
  mantendoFoco(lista, () => lista.replaceChildren(...linhas));

interface Aperto {
  apertando: boolean;
  /** O que a lista tem a mudar quando a pessoa soltar. */
  mudar?: () => void;
}
const apertos = new WeakMap<Element, Aperto>();
function vigiarAperto(lista: Element): Aperto {
  const aperto: Aperto = { apertando: false };
  lista.addEventListener('pointerdown', (evento) => {
    // Um menu do navegador, que o botão direito abre, pode ficar com o soltar.
    if (evento instanceof PointerEvent && evento.button !== 0) return;
    aperto.apertando = true;
    const fim = new AbortController();
    const soltar = () => {
      fim.abort();
      aperto.apertando = false;
      // O clique e o começo de um arrasto vêm logo depois.
      setTimeout(() => aperto.mudar && aoSoltar(lista, aperto.mudar));
    };
    for (const sinal of ['pointerup', 'pointercancel', 'blur']) window.addEventListener(sinal, soltar, fim);
  });
  apertos.set(lista, aperto);
  return aperto;
}

/**
 * Refaz uma lista que muda a toda hora, mas não enquanto se aperta algo nela: uma linha refeita entre apertar e soltar
 * não ouviria o clique, nem se deixaria arrastar. `mudar` pode correr depois, e lê então o que há para mostrar.
 */
export function aoSoltar(lista: Element, mudar: () => void): void {
  const aperto = apertos.get(lista) ?? vigiarAperto(lista);
  aperto.mudar = aperto.apertando ? mudar : undefined;
  if (!aperto.apertando) mantendoFoco(lista, mudar);
}

function emVoltaDe(quem: Element | null): Element[] {
  const emVolta: Element[] = [];
  for (let acima = quem?.parentElement; acima; acima = acima.parentElement) emVolta.push(acima);
  return emVolta;
}
/** Esta linha ou, se a lista dela se refez, a de mesmo `data-id` no lugar mais perto de onde ela estava. */
function comoEstaAgora(quem: Element | null, emVolta: readonly Element[]): Element | null | undefined {
  if (!(quem instanceof HTMLElement) || quem.isConnected || !quem.dataset.id) return quem;
  const igual = `[data-id="${CSS.escape(quem.dataset.id)}"]`;
  return emVolta.find((lugar) => lugar.isConnected && lugar.querySelector(igual))?.querySelector(igual);
}

/** Uma linha em que se clicou pode se refazer enquanto o que ela abre ainda vem. Diz qual é ela quando se precisa. */
export function seguirLinha(linha: HTMLElement): () => HTMLElement {
  const emVolta = emVoltaDe(linha);
  return () => {
    const agora = comoEstaAgora(linha, emVolta);
    return agora instanceof HTMLElement ? agora : linha;
  };
}

/**
 * Quem tem o foco agora, para devolvê-lo depois. Se a lista dele se refez enquanto isso, quem o recebe é a linha de mesmo
 * `data-id`, no lugar mais perto de onde ela estava; se ela se foi, a que ficou no lugar dela, ou a parte da página.
 */
export function lembrarFoco(quem = document.activeElement): () => void {
  const emVolta = emVoltaDe(quem);
  const parte = emVolta.find((lugar) => lugar.matches('[tabindex]'));
  const lugar = parte ? marcados(parte).indexOf(quem as HTMLElement) : -1;
  return () => {
    const destino = comoEstaAgora(quem, emVolta);
    if (destino?.isConnected) {
      focar(destino);
      return;
    }
    soltarTecla();
    const herdeira = parte?.isConnected && lugar >= 0 && noLugar(parte, lugar);
    focar(herdeira || emVolta.find((lugar) => lugar.isConnected)?.closest('[tabindex]'));
  };
}

/** Se a pessoa olha esta página: uma janela escondida ou sem foco não está sendo lida. */
export const naFrente = (): boolean => !document.hidden && document.hasFocus();

/**
 * Deixa na lista só estes elementos, nesta ordem. Os que já estão no lugar não se mexem, e não perdem o foco, a
 * animação nem o ponteiro em cima.
 */
export function arrumar(lista: Element, elementos: readonly Element[]): void {
  const ficam = new Set(elementos);
  for (const filho of [...lista.children]) if (!ficam.has(filho)) filho.remove();
  let atual = lista.firstElementChild;
  for (const elemento of elementos) {
    if (elemento === atual) atual = atual.nextElementSibling;
    else lista.insertBefore(elemento, atual);
  }
}
