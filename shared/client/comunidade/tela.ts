/*
 * Assembles the community screen: a header with the row of tabs and, under it, one scrolling body
 * that shows a single section at a time. The current tab lives in `praca`, and `abrir` is the one
 * path for changing it: it moves there, repaints the tabs, swaps the body and has the section read
 * its data. Sections are built on first use and then kept, while counters follow the page's
 * community state. The returned methods let the rest of the page show the screen and pass on
 * notices, reports and a restored connection.
 */
import type { AvisoDaComunidade } from '../../protocolo/comunidade.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { entrar, marcarUm } from '../ui/index.ts';
import { abrirPost } from './abrir-post.ts';
import { type Atividade, criarAtividade } from './atividade.ts';
import { abrirEscondidos } from './esconder.ts';
import { ATUALIZAR, ESCUDO, GLOBO, OLHO_FECHADO } from './icones.ts';
import { criarMinhas } from './minhas.ts';
import { criarModeracao, type Moderacao } from './moderacao.ts';
import { criarMural } from './mural.ts';
import { type Aba, criarPraca, type Vizinhos } from './praca.ts';
import { criarSalas } from './salas.ts';
import type { CriarSecao, Quadro, Secao } from './secao.ts';
import { contado } from './textos.ts';

/**
 * The order of the keys is the order of the tabs on screen. Record makes the compiler demand an
 * entry for each Aba, so a new tab can't be left without a label or a section.
 */
const ABAS: Record<Aba, { texto: string; criar: CriarSecao; desenho?: string }> = {
  mural: { texto: 'Para você', criar: criarMural },
  salas: { texto: 'Salas abertas', criar: criarSalas },
  atividade: { texto: 'Atividade', criar: criarAtividade },
  minhas: { texto: 'Minhas publicações', criar: criarMinhas },
  moderacao: { texto: 'Moderação', criar: criarModeracao, desenho: ESCUDO },
};

/** A comunidade por dentro. Nada é lido antes de uma aba se abrir. */
export function criarTela(nucleo: Nucleo, vizinhos: Vizinhos, painel: HTMLElement) {
  const { pagina, casca } = nucleo;
  const praca = criarPraca(nucleo, vizinhos, painel);
  // Filled by `secaoDe`. A kept section holds its elements and what was typed in them while other
  // tabs are open.
  const secoes: Partial<Record<Aba, Secao>> = {};

  const escondidos = botaoDeIcone('Pessoas que você escondeu do mural', OLHO_FECHADO, () => abrirEscondidos(praca));
  const atualizar = botaoDeIcone('Embaralhar e ver publicações novas', ATUALIZAR, () =>
    secaoDe(praca.aba()).carregar(),
  );
  const abas = Object.entries(ABAS).map(([id, { texto, desenho }]) => {
    const contador = el('span', { class: 'contador', hidden: true });
    const abrirEsta = () => abrir(id as Aba);
    const aba = botao([desenho && icone(desenho), texto, contador], abrirEsta, { class: 'aba' });
    return { id: id as Aba, aba, contador };
  });
  const fila = el('nav', { class: 'abas', 'aria-label': 'Comunidade' }, ...abas.map(({ aba }) => aba));
  const corpo = el('div', { class: 'comunidade-corpo', tabindex: -1 });
  painel.replaceChildren(
    el(
      'header',
      { class: 'cabecalho' },
      casca.botaoDaGaveta('lateral'),
      el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, icone(GLOBO)),
      el('h1', {}, 'Comunidade'),
      fila,
      escondidos,
      atualizar,
    ),
    corpo,
  );

  // How many reads are in progress. Sections share the one refresh button, so a plain flag would
  // stop the spinning when the first of two reads ended: 0, 1, 2, back to 1 and still spinning,
  // then 0.
  let lendo = 0;
  const quadro: Quadro = {
    corpo,
    girar(pedido) {
      const contar = (quantos: number) => {
        lendo += quantos;
        atualizar.classList.toggle('girando', lendo > 0);
      };
      const terminar = () => contar(-1);
      contar(1);
      // Given for both outcomes, so a failed read also lowers the count; it also keeps this branch
      // of the promise from raising an unhandled rejection.
      pedido.then(terminar, terminar);
    },
    abrir: (aba) => abrir(aba),
  };

  function secaoDe(aba: Aba): Secao {
    const secao = secoes[aba] ?? ABAS[aba].criar(praca, quadro);
    secoes[aba] = secao;
    return secao;
  }

  const abaAberta = () => abas.find(({ id }) => id === praca.aba())?.aba;
  function pintarAbas(): void {
    const { moderador, avisos, denuncias } = pagina.estado.comunidade;
    // Tabs missing from this map count as 0, for which `contado` gives an empty text, and that
    // hides the counter.
    const contagens: Partial<Record<Aba, number>> = { atividade: avisos, moderacao: denuncias };
    for (const { id, aba, contador } of abas) {
      aba.hidden = id === 'moderacao' && !moderador;
      contador.textContent = contado(contagens[id] ?? 0);
      contador.hidden = contador.textContent === '';
    }
    marcarUm(fila, abaAberta());
  }

  /** Num telefone as abas deslizam: a aberta fica à vista, também depois de ele virar. */
  function porAVista(): void {
    abaAberta()?.scrollIntoView({ block: 'nearest', inline: 'center' });
  }
  // Beyond later changes of size, the observer also calls back once when it starts watching.
  new ResizeObserver(porAVista).observe(fila);

  function abrir(aba = praca.aba()): void {
    // Compared before `irPara` moves to the new tab; afterwards the two would match and the
    // entrance effect at the end would never play.
    const outra = aba !== praca.aba();
    praca.irPara(aba);
    pintarAbas();
    escondidos.hidden = aba !== 'mural';
    porAVista();
    const secao = secaoDe(aba);
    // Reopening the tab that is already shown leaves its elements and scroll position alone and
    // only reads the data again. Another section starts from the top, since the body that scrolls
    // is shared.
    if (corpo.firstElementChild !== secao.area) {
      corpo.replaceChildren(secao.area);
      corpo.scrollTop = 0;
    }
    if (outra) entrar(corpo);
    secao.carregar();
  }
  // Counts and the moderator's tab depend on state that changes without a click, so they are
  // repainted here as well as in `abrir`.
  pagina.observar(['comunidade'], pintarAbas);

  function denunciaram(): void {
    // The tab is checked first, so a report that arrives while another one is open doesn't build
    // the moderation section. The cast holds because ABAS pairs this key with `criarModeracao`.
    if (naAba('moderacao')) (secaoDe('moderacao') as Moderacao).denunciaram();
  }
  const naAba = (aba: Aba) => praca.visivel() && praca.aba() === aba;
  return {
    mostrar(): void {
      abrir();
      // As teclas que rolam já valem para o mural.
      corpo.focus({ preventScroll: true });
    },
    abrirPost: (id: number) => abrirPost(praca, id),
    atualizar: praca.atualizar,
    /** Falso quando ninguém está lendo a lista, e cabe à página contar. */
    receberAviso: (aviso: AvisoDaComunidade | null): boolean =>
      naAba('atividade') && (secaoDe('atividade') as Atividade).receber(aviso),
    naAtividade: () => naAba('atividade'),
    denunciaram,
    /** O que veio durante uma queda não foi anunciado: sem isto, seria dado por lido sem ninguém o ver. */
    voltou(): void {
      // Only the tab being read is loaded again; the others read their data when they are opened.
      if (naAba('atividade')) secaoDe('atividade').carregar();
      denunciaram();
    },
  };
}

export type Tela = ReturnType<typeof criarTela>;
