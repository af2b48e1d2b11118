import type { GrupoDeReacao } from '../protocolo/registros.ts';
import { el } from './dom.ts';

const NOMES_NA_REACAO = 6;

/** Em cada lugar, a última escolha que ainda vai. */
const aCaminho = new Map<string, { qual: unknown }>();

/**
 * Um voto ou uma reação que o mesmo clique põe e tira. Numa linha lenta nada muda na hora, e quem aperta de novo o que
 * já pediu não quer desfazê-lo; quem escolhe outra coisa no mesmo lugar é ouvido.
 */
export async function escolher(lugar: string, qual: unknown, pedir: () => Promise<unknown>): Promise<void> {
  if (aCaminho.get(lugar)?.qual === qual) return;
  const esta = { qual };
  aCaminho.set(lugar, esta);
  await pedir().finally(() => {
    if (aCaminho.get(lugar) === esta) aCaminho.delete(lugar);
  });
}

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
