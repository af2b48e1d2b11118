/*
 * Opens a dialog that shows every border marked `especial` on the recipient's own photo and sends
 * the chosen one as a gift. A click posts the recipient's id with the border's id, and only an
 * answer that arrives closes the dialog and shows the notice. Without one, the dialog stays open
 * for another try.
 */
import { FUNDOS, type Fundo } from '../../regras/fundos.ts';
import type { PessoaComFoto } from '../avatares.ts';
import { nomeDePresente, provar } from '../bordas.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';

export type QuemRecebe = PessoaComFoto & { id: string };

/** Escolher uma borda para alguém, vendo como fica na foto dela. */
export function darPresente(nucleo: Nucleo, pessoa: QuemRecebe): void {
  const { pedir, tentar, aviso } = nucleo;
  const { id: usuarioId, usuario } = pessoa;

  async function dar(botao: HTMLButtonElement, borda: Fundo): Promise<void> {
    botao.disabled = true;
    const dado = await tentar(pedir('POST', '/admin/presentes', { usuarioId, fundo: borda.id }));
    // Freed before the result is checked, so the same border can be tried again after a failure.
    botao.disabled = false;
    if (!dado) return;
    // `fechar` is declared below, but `dar` runs only on a click, when `modal` has already
    // returned it.
    fechar();
    aviso(`🎁 ${usuario} ganhou a ${nomeDePresente(borda)}!`);
  }
  const opcao = (borda: Fundo) => {
    const previa = provar(nucleo, pessoa, borda.id);
    previa.classList.add('fundo-previa');
    return el(
      'button',
      {
        type: 'button',
        class: 'escolha fundo-opcao de-presente',
        title: borda.descricao,
        onclick: ({ currentTarget }: MouseEvent) => dar(currentTarget as HTMLButtonElement, borda),
      },
      previa,
      el('b', {}, borda.nome),
      el('small', {}, '🎁 Dar'),
    );
  };
  const fechar = modal({
    titulo: '🎁 Dar presente',
    sub: `Escolha o presente para ${usuario}. A pessoa recebe um aviso na hora, com a borda nova.`,
    conteudo: el('div', { class: 'escolhas' }, ...FUNDOS.filter(({ especial }) => especial).map(opcao)),
    acoes: [{ texto: 'Cancelar', aoClicar: () => fechar() }],
  });
}
