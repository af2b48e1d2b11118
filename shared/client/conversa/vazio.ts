import { el } from '../dom.ts';
import type { EstadoDaPagina } from '../nucleo/estado.ts';

/** O que um canal sem mensagens mostra. Só convida a escrever quem pode, e acompanha o que a pessoa passa a poder. */
export function criarVazio({ estado, canalAberto, podeEscrever, observarJa }: EstadoDaPagina): HTMLElement {
  const [figura, titulo, texto] = [el('span', { 'aria-hidden': 'true' }), el('b'), el('p')];

  observarJa(['detalhe', 'canalAtual'], () => {
    const canal = canalAberto();
    const pode = podeEscrever() && canal !== null;
    figura.textContent = pode ? '👋' : '📭';
    titulo.textContent = pode ? 'Este é o começo da conversa' : 'Nada por aqui ainda';
    if (pode) texto.textContent = 'Manda a primeira mensagem ou sobe uma transmissão.';
    else if (estado.detalhe?.dm) texto.textContent = 'Vocês não podem conversar agora.';
    else if (canal) texto.textContent = `Só alguns cargos escrevem em #${canal.nome}. O que disserem aparece aqui.`;
    else texto.textContent = 'Nenhum canal de texto desta sala está aberto para você.';
  });

  return el('div', { class: 'chat-vazio' }, figura, titulo, texto);
}
