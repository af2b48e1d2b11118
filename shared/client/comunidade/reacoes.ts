/*
 * Builds the ways to react with an emoji: a bar of quick choices, a full panel, the button that
 * opens the bar and the row of reactions already given. A click on the button opens the bar in the
 * shared popover; its last option leads to the panel, which takes the bar's place at the same
 * anchor. Both routes close the popover first and then hand the emoji to the caller's callback, so
 * sending the reaction is left to whoever supplied it.
 */
import type { GrupoDeReacao } from '../../protocolo/registros.ts';
import { botaoDeIcone } from '../botoes.ts';
import { el, refazer } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { botoesDeReacao } from '../reacoes.ts';

/** A um clique; as outras estão no seletor. */
const RAPIDAS = ['❤️', '😂', '😮', '😢', '👏', '🔥'];

type Escolher = (emoji: string) => unknown;

async function abrirTodas({ popover, trazer }: Nucleo, ancora: HTMLElement, aoEscolher: Escolher): Promise<void> {
  const modulo = await trazer(import('../emoji/painel.ts'));
  // The panel's code is fetched on demand, so time passes here: the load may have given nothing,
  // or the anchor may have left the page, and there would be nowhere to place the panel.
  if (!modulo || !ancora.isConnected) return;
  const painel = modulo.criarPainelEmoji((emoji) => {
    popover.fechar();
    aoEscolher(emoji);
  });
  painel.classList.add('emoji-solto');
  popover.abrir(painel, ancora, { lado: 'acima', alinhar: 'meio', fechaAoRolar: true });
}

/** As reações mais usadas ao lado do botão, e o caminho para todas. */
export function abrirReacoes(nucleo: Nucleo, ancora: HTMLElement, aoEscolher: Escolher): void {
  const { popover } = nucleo;
  const opcao = (dica: string, conteudo: Node | string, aoClicar: () => unknown) =>
    el('button', { type: 'button', title: dica, 'aria-label': dica, onclick: aoClicar }, conteudo);
  const rapidas = RAPIDAS.map((emoji) =>
    opcao(`Reagir com ${emoji}`, emoji, () => {
      popover.fechar();
      aoEscolher(emoji);
    }),
  );
  const todas = opcao('Mais emojis', icone(ICONES.reagir), () => abrirTodas(nucleo, ancora, aoEscolher));
  const barra = el('div', { class: 'voz-popover reacoes-rapidas' }, ...rapidas, todas);
  popover.abrir(barra, ancora, { lado: 'acima', fechaAoRolar: true });
  rapidas[0]?.focus({ preventScroll: true });
}

export const botaoDeReagir = (nucleo: Nucleo, classe: string, aoEscolher: Escolher): HTMLElement => {
  // `reagir` is declared on the next line, which works because this body runs only on a click,
  // when the button exists.
  const aoClicar = () => abrirReacoes(nucleo, reagir, aoEscolher);
  const reagir = botaoDeIcone('Reagir com um emoji', ICONES.reagir, aoClicar, { class: classe });
  return reagir;
};

/** A linha só existe quando alguém reagiu. */
export function pintarReacoes(
  { pagina }: Nucleo,
  linha: HTMLElement,
  reacoes: readonly GrupoDeReacao[],
  reagir: Escolher,
) {
  refazer(linha, botoesDeReacao(reacoes, pagina.euId(), reagir));
  linha.hidden = reacoes.length === 0;
}
