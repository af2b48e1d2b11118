import type { GrupoDeReacao } from '../protocolo/registros.ts';
import { el } from './dom.ts';

const NOMES_NA_REACAO = 6;

function quemReagiu({ emoji, usuarios }: GrupoDeReacao, eu: string | null): string {
  const nomes = usuarios.map(({ id, usuario }) => (id === eu ? 'você' : usuario));
  const resto = nomes.length - NOMES_NA_REACAO;
  const lista = nomes.slice(0, NOMES_NA_REACAO).join(', ') + (resto > 0 ? ` e mais ${resto}` : '');
  return `${lista} ${nomes.length > 1 ? 'reagiram' : 'reagiu'} com ${emoji}`;
}

/** Um botão para cada emoji com que alguém reagiu: ele põe a reação da pessoa, ou a tira. */
export const botoesDeReacao = (
  reacoes: readonly GrupoDeReacao[],
  eu: string | null,
  reagir: (emoji: string) => unknown,
): HTMLElement[] =>
  reacoes.map((grupo) => {
    const minha = grupo.usuarios.some(({ id }) => id === eu);
    return el(
      'button',
      {
        type: 'button',
        class: minha ? 'reacao minha' : 'reacao',
        title: quemReagiu(grupo, eu),
        'aria-pressed': String(minha),
        'data-id': grupo.emoji,
        onclick: () => reagir(grupo.emoji),
      },
      el('span', { class: 'reacao-emoji' }, grupo.emoji),
      el('span', { class: 'reacao-n' }, String(grupo.usuarios.length)),
    );
  });
