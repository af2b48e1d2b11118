/*
 * Fetches a room's ranking and shows it in a dialog whose list grows as it is scrolled. The answer
 * comes first, so a failed request opens nothing. `porMais` and the observer `fim` drive each
 * other: a new batch moves the watch to the last row, and that row coming into view asks for the
 * next batch, until nobody is left.
 */
import type { PosicaoNoRanking } from '../../protocolo/rotas.ts';
import { duracao, nivelDe, numero, tituloDe } from '../../regras/niveis.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';
import { selo } from './selo.ts';

const MEDALHAS = ['🥇', '🥈', '🥉'];
const PESSOAS_POR_VEZ = 30;

/** Quem mais passou tempo em voz numa sala, na ordem em que o servidor os pôs. */
export async function abrirRankingDaSala({ pedir, tentar, avatar, pagina }: Nucleo, salaId: string): Promise<void> {
  const nome = pagina.estado.salas.find(({ id }) => id === salaId)?.nome ?? '';
  const resposta = await tentar(pedir('GET', `/salas/${salaId}/ranking`));
  if (!resposta) return;

  const linha = (pessoa: PosicaoNoRanking, lugar: number) => {
    const { id, usuario, xp, vozSegundos } = pessoa;
    const souEu = id === pagina.euId();
    const medalha = MEDALHAS[lugar];
    return el(
      'div',
      { class: `pessoa ranking-linha${medalha ? ' podio' : ''}${souEu ? ' sou-eu' : ''}`, role: 'listitem' },
      el('span', {}, medalha ?? `#${lugar + 1}`),
      avatar(pessoa, 'avatar ranking-avatar'),
      el(
        'span',
        { class: 'pessoa-texto' },
        el('span', { class: 'pessoa-nome' }, el('b', {}, usuario), souEu && ' (você)'),
        el('small', {}, `${tituloDe(nivelDe(xp))} · ${duracao(vozSegundos)} em call`),
      ),
      el('span', {}, selo(xp), `${numero(xp)} XP`),
    );
  };
  const { ranking } = resposta;
  const lista = el('div', { role: 'list' });
  /** Uma sala tem até 500 pessoas, cada uma com a sua borda animada: as de baixo vêm quando se chega perto. */
  function porMais(): void {
    // The rows already there say where to resume: with 30 in the list, it takes indexes 30 to 59,
    // shown as #31 to #60 because `lugar` counts from 0.
    const desde = lista.childElementCount;
    const novas = ranking.slice(desde, desde + PESSOAS_POR_VEZ);
    lista.append(...novas.map((pessoa, lugar) => linha(pessoa, desde + lugar)));
    // The former last row must stop being watched, or scrolling back to it would load more.
    fim.disconnect();
    if (lista.lastElementChild && lista.childElementCount < ranking.length) fim.observe(lista.lastElementChild);
  }
  const fim = new IntersectionObserver((vistos) => {
    if (vistos.some(({ isIntersecting }) => isIntersecting)) porMais();
  });
  // Has to come after `fim` is assigned, since `porMais` uses it right away.
  porMais();
  modal({
    titulo: `🏆 Ranking de ${nome}`,
    sub: 'Quem mais passou tempo em call nesta sala.',
    conteudo:
      ranking.length > 0 ? lista : el('p', { class: 'dica' }, 'Ninguém pontuou ainda. Entrem juntos num canal de voz!'),
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
    aoFechar: () => fim.disconnect(),
  });
}
