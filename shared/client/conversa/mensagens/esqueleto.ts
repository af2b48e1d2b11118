import { el } from '../../dom.ts';

/** As larguras das linhas cinzentas, em porcentagem. */
const LINHAS = [
  [38, 72],
  [24, 55],
  [46, 64, 30],
  [30, 80],
  [20, 45],
];

/** O lugar das mensagens enquanto elas não chegam. */
export function desenharEsqueleto(): HTMLElement {
  const linhas = LINHAS.map((larguras) => {
    const barras = larguras.map((largura) => {
      const barra = el('span');
      barra.style.width = `${largura}%`;
      return barra;
    });
    return el(
      'div',
      { class: 'chat-esqueleto-msg' },
      el('span', { class: 'chat-esqueleto-foto' }),
      el('div', { class: 'chat-esqueleto-textos' }, ...barras),
    );
  });
  return el('div', { class: 'chat-esqueleto', 'aria-hidden': 'true' }, ...linhas);
}
