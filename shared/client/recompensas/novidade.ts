/*
 * Builds the options of a modal without opening it: one border, its price and two ways out. An
 * empty description is filtered out, so it adds no blank child.
 */
import type { Fundo } from '../../regras/fundos.ts';
import { numero } from '../../regras/niveis.ts';
import { estreia } from '../bordas.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { OpcoesDoModal } from '../ui/index.ts';

/** O anúncio de uma borda que acabou de entrar na loja. */
export function novidade(nucleo: Nucleo, item: Fundo, verNaLoja: () => void): OpcoesDoModal {
  const preco = el('span', {}, el('b', {}, `🪙 ${numero(item.preco)}`), ' Pontos Quorbel');
  return {
    titulo: '✨ Nova borda nas Recompensas!',
    conteudo: estreia(nucleo, item, item.nome, ...[item.descricao, preco].filter(Boolean)),
    acoes: [
      { texto: 'Depois', aoClicar: (fechar) => fechar() },
      {
        texto: 'Ver nas Recompensas',
        classe: 'btn-primario',
        // Asks the dialog to close before verNaLoja runs, so what the callback shows comes after
        // it.
        aoClicar(fechar) {
          fechar();
          verNaLoja();
        },
      },
    ],
  };
}
