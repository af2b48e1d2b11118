type Conteudo = Node | string | null | undefined | false;
type Atributo = string | number | boolean | null | undefined | ((evento: never) => void);

/**
 * Cria um elemento. `class`, `data-*` e `aria-*` vão como atributos; `onclick` e parecidos como ouvintes;
 * `true` liga um atributo vazio, `false` e ausente o deixam de fora. Texto entra sempre como texto.
 */
export function el<Nome extends keyof HTMLElementTagNameMap>(
  nome: Nome,
  atributos: Record<string, Atributo> = {},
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

/** Refaz uma lista que muda sozinha. O foco do teclado continua na linha de mesmo `data-id`, e nada rola por isso. */
export function refazer(lista: Element, linhas: readonly Node[]): void {
  const comFoco = lista.querySelector<HTMLElement>('[data-id]:focus')?.dataset.id;
  lista.replaceChildren(...linhas);
  if (comFoco === undefined) return;
  lista.querySelector<HTMLElement>(`[data-id="${CSS.escape(comFoco)}"]`)?.focus({ preventScroll: true });
}
