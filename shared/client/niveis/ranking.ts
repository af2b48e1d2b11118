import { duracao, nivelDe, numero, tituloDe } from '../../regras/niveis.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { PosicaoNoRanking } from '../protocolo/rotas.ts';
import { modal } from '../ui/index.ts';
import { selo } from './selo.ts';

const MEDALHAS = ['🥇', '🥈', '🥉'];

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
      { class: `pessoa ranking-linha${medalha ? ' podio' : ''}${souEu ? ' eu' : ''}`, role: 'listitem' },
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
  const linhas = resposta.ranking.map(linha);
  modal({
    titulo: `🏆 Ranking de ${nome}`,
    sub: 'Quem mais passou tempo em call nesta sala.',
    conteudo:
      linhas.length > 0
        ? el('div', { role: 'list' }, ...linhas)
        : el('p', { class: 'dica' }, 'Ninguém pontuou ainda. Entrem juntos num canal de voz!'),
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
}
