import { el } from '../dom.ts';

/** Umas poucas opções curtas, uma de cada vez. Devolve também como marcar uma sem clicar. */
export function segmentos<Id extends string>(opcoes: readonly (readonly [Id, string])[], aoEscolher: (id: Id) => void) {
  const botoes = opcoes.map(([id, texto]) => ({
    id,
    botao: el('button', { type: 'button', onclick: () => aoEscolher(id) }, texto),
  }));
  return {
    linha: el('div', { class: 'segmentos' }, ...botoes.map(({ botao }) => botao)),
    marcar(escolhido: Id): void {
      for (const { id, botao } of botoes) {
        botao.classList.toggle('ativo', id === escolhido);
        botao.ariaCurrent = id === escolhido ? 'true' : null;
      }
    },
  };
}
