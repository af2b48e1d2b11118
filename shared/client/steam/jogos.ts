/*
 * Builds a list of Steam games, each with its play time and, where offered, a button that opens
 * its achievements. A row keeps its own panel in `quadro`, null while closed. Achievements are
 * requested on opening and not kept, so opening again asks the server again.
 */
import type { ConquistaSteam, ConquistasSteam, JogoSteam } from '../../protocolo/registros.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { dia, horas } from './formatos.ts';
import { arte, juntar } from './pecas.ts';

/**
 * A done one shows its date, or ✓ when there is none; one still to do shows the lock.
 */
const conquista = ({ nome, descricao, icone, feita, em }: ConquistaSteam): HTMLElement =>
  el(
    'li',
    { class: feita ? 'steam-conquista' : 'steam-conquista falta' },
    arte(icone, ''),
    el('span', {}, el('b', {}, nome), Boolean(descricao) && el('small', {}, descricao)),
    el('small', {}, feita ? (em ? dia(em) : '✓') : '🔒'),
  );

function quadroDeConquistas({ feitas, total, lista }: ConquistasSteam): HTMLElement[] {
  // A total of 0 gives 0% instead of dividing by zero; 1 of 3 gives 33%.
  const pct = total > 0 ? Math.round((feitas / total) * 100) : 0;
  return [
    el('p', { class: 'steam-feitas' }, el('b', {}, `${feitas} de ${total} conquistas`), el('small', {}, `${pct}%`)),
    el('div', { class: 'trilho', 'aria-hidden': 'true' }, el('span', { style: `width:${pct}%` })),
    el('ul', {}, ...lista.map(conquista)),
  ];
}

/** Os jogos de alguém. Dos recentes a Steam não diz quais têm conquistas: todos oferecem, e o servidor responde. */
export function listaDeJogos(
  { pedir }: Nucleo,
  usuarioId: string,
  jogos: readonly JogoSteam[],
  { recentes }: { recentes: boolean },
): HTMLElement {
  function linha({ appid, nome, imagem, minutos, minutos2Semanas, ultimaVez, conquistas }: JogoSteam): HTMLElement {
    let quadro: HTMLElement | null = null;
    async function alternar(): Promise<void> {
      // Read before `quadro` changes: null here means the panel is about to open.
      botaoDeConquistas.ariaExpanded = String(quadro === null);
      if (quadro) {
        quadro.remove();
        quadro = null;
        return;
      }
      // The answer is written to this constant, not to `quadro`. If the panel was closed or
      // reopened meanwhile, a late answer fills only its own detached element.
      const novo = el('div', { class: 'steam-quadro' }, el('p', { class: 'dica' }, 'Carregando conquistas…'));
      quadro = novo;
      item.append(novo);
      try {
        const resposta = await pedir('GET', `/usuarios/${usuarioId}/steam/conquistas/${appid}`);
        novo.replaceChildren(...quadroDeConquistas(resposta));
      } catch (falha) {
        novo.replaceChildren(el('p', { class: 'dica' }, textoDaFalha(falha)));
      }
    }
    const botaoDeConquistas = botao('🏆 Conquistas', alternar, { 'aria-expanded': 'false' });
    // Recent minutes win over the last date, which only appears outside the recent list. With 90
    // minutes in total and 30 recent, the line reads "1,5 h no total · 30 min nas últimas 2
    // semanas".
    const item = el(
      'li',
      { class: 'steam-jogo' },
      arte(imagem, 'steam-arte'),
      el(
        'span',
        { class: 'steam-jogo-texto' },
        el('b', {}, nome),
        el(
          'small',
          {},
          juntar(
            `${horas(minutos)} no total`,
            minutos2Semanas > 0
              ? `${horas(minutos2Semanas)} nas últimas 2 semanas`
              : !recentes && ultimaVez !== null && `última vez em ${dia(ultimaVez)}`,
          ),
        ),
      ),
      (conquistas || recentes) && botaoDeConquistas,
    );
    return item;
  }
  return el('ul', { class: 'steam-jogos' }, ...jogos.map(linha));
}
