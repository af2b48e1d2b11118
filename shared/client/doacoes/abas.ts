import { el } from '../dom.ts';

/** Poucas listas no mesmo lugar. Clicar na aba aberta a carrega de novo. */
export function criarAbas<Id extends string>(abas: readonly (readonly [Id, string])[], abrir: (id: Id) => void) {
  const botoes = abas.map(([id, nome]) => ({
    id,
    botao: el('button', { type: 'button', onclick: () => escolher(id) }, nome),
  }));
  function escolher(qual: Id): void {
    for (const { id, botao } of botoes) {
      botao.classList.toggle('ativo', id === qual);
      botao.ariaPressed = String(id === qual);
    }
    abrir(qual);
  }
  return { barra: el('div', { class: 'segmentos' }, ...botoes.map(({ botao }) => botao)), escolher };
}
