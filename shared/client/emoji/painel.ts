/*
 * Builds the emoji picker: a search field, a skin tone menu, tabs and a body that is redrawn
 * whole. The groups and the tone live in the closure, while recent picks are read from local
 * storage when they are drawn. It draws first with the built-in groups, so something shows at
 * once, then swaps in the loaded catalogue. A click on an emoji stores its toneless form and hands
 * the toned one to the callback.
 */
import { dobrar } from '../../regras/texto.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { gravarLocal, lerLocal } from '../guardado.ts';
import { ICONES, icone } from '../icones.ts';
import { carregarGrupos, emojiComum, GRUPOS_EMBUTIDOS, type ItemDeEmoji, USADOS_SEMPRE } from './grupos.ts';

const CHAVE_RECENTES = 'quorbel.emojis.recentes';
const CHAVE_TOM = 'quorbel.emojis.tom';
const MAX_RECENTES = 32;
const MAX_RESULTADOS = 400;
/** Nenhum tom, e os cinco do mais claro ao mais escuro. */
const TONS = ['👋', '👋🏻', '👋🏼', '👋🏽', '👋🏾', '👋🏿'] as const;
const RECENTES = 'recentes';

/**
 * Storage may hold anything: what is not a list counts as empty, and what is not a string is
 * dropped. Spellings are unified before the Set, so two forms of one emoji leave a single entry,
 * in its first place.
 */
function lerRecentes(): string[] {
  const guardados = lerLocal<unknown>(CHAVE_RECENTES, []);
  if (!Array.isArray(guardados)) return [];
  return [...new Set(guardados.filter((emoji) => typeof emoji === 'string').map(emojiComum))];
}

/**
 * Garbage becomes 0, no tone. The range is not checked here: whoever uses the tone falls back when
 * the index finds nothing.
 */
const lerTom = (): number => Math.trunc(Number(lerLocal<unknown>(CHAVE_TOM, 0))) || 0;

/** O seletor de emoji. Quem o pede o põe na página e o tira dela; a escolha já vem no tom da pessoa. */
export function criarPainelEmoji(aoEscolher: (emoji: string) => void): HTMLElement {
  let grupos = GRUPOS_EMBUTIDOS;
  let tom = lerTom();

  // Tone 0 looks up index -1, finds nothing and gives the plain emoji; tone 3 takes tons[2]. An
  // emoji without tones stays plain too.
  const noTom = ({ e, tons }: ItemDeEmoji) => tons?.[tom - 1] ?? e;
  const busca = el('input', {
    class: 'emoji-busca',
    type: 'search',
    placeholder: 'Pesquisar emoji…',
    'aria-label': 'Pesquisar emoji',
    oninput() {
      desenhar();
      corpo.scrollTop = 0;
    },
  });
  const abrirTons = () => {
    tons.hidden = !tons.hidden;
  };
  const botaoDoTom = botao(TONS[tom] ?? TONS[0], abrirTons, {
    class: 'emoji-tom',
    title: 'Tom de pele',
    'aria-label': 'Tom de pele',
  });
  const tons = el(
    'div',
    { class: 'emoji-tons', hidden: true },
    ...TONS.map((amostra, indice) => botao(amostra, () => escolherTom(indice), { class: 'emoji-item' })),
  );
  const abas = el('div', { class: 'emoji-abas' });
  const corpo = el('div', { class: 'emoji-corpo' });
  const painel = el(
    'div',
    { class: 'emoji-painel', tabindex: -1, onkeydown: andar },
    el('div', { class: 'emoji-topo' }, el('label', { class: 'aj-busca' }, icone(ICONES.lupa), busca), botaoDoTom, tons),
    abas,
    corpo,
  );

  function escolherTom(indice: number): void {
    tom = indice;
    gravarLocal(CHAVE_TOM, tom);
    tons.hidden = true;
    botaoDoTom.textContent = TONS[tom] ?? TONS[0];
    desenhar();
  }

  // The pick goes to the front and its earlier entry is removed, so the list gets no repeats; a
  // 33rd pushes out the oldest. The body is not redrawn here, so the cells stay put under the
  // pointer.
  function escolher(item: ItemDeEmoji): void {
    // Guardado sem tom: um tom novo vale também para os recentes.
    gravarLocal(CHAVE_RECENTES, [item.e, ...lerRecentes().filter((e) => e !== item.e)].slice(0, MAX_RECENTES));
    aoEscolher(noTom(item));
  }

  const celula = (item: ItemDeEmoji) =>
    el(
      'button',
      { type: 'button', class: 'emoji-item', title: item.nome || null, tabindex: -1, onclick: () => escolher(item) },
      noTom(item),
    );
  const secao = (titulo: string, itens: readonly ItemDeEmoji[], grupo: string | number | null = null) => [
    el('div', { class: 'emoji-grupo', 'data-grupo': grupo }, titulo),
    el('div', { class: 'emoji-grade' }, ...itens.map(celula)),
  ];

  // Storage keeps only the emoji, so name and tones come from the current groups. One that the
  // groups lack is still shown, without tones.
  function itensRecentes(): ItemDeEmoji[] {
    const recentes = lerRecentes();
    const conhecidos = new Map(grupos.flatMap(({ itens }) => itens.map((item) => [item.e, item] as const)));
    return (recentes.length > 0 ? recentes : USADOS_SEMPRE).map(
      (e) => conhecidos.get(e) ?? { e, nome: '', busca: '', tons: null },
    );
  }

  function desenhar(): void {
    const termos = dobrar(busca.value).split(/\s+/).filter(Boolean);
    abas.hidden = termos.length > 0;
    if (termos.length === 0) {
      // The position is the key by which a tab finds its section, so both must be drawn from the
      // same groups.
      const doCatalogo = grupos.flatMap(({ nome, itens }, posicao) => secao(nome, itens, posicao));
      corpo.replaceChildren(...secao('Recentes', itensRecentes(), RECENTES), ...doCatalogo);
    } else {
      // Quem procura "bolo" quer a palavra inteira, ou a que começa assim, antes de "símbolos".
      const melhores = termos.flatMap((termo) => [` ${termo}`, ` ${termo} `]);
      // Every term must appear somewhere; for each, a word start scores 1 and a whole word 2. For
      // "bolo", an item with the word "bolo" gets 2, "bolos" 1 and "simbolos" 0. The sort is
      // stable, so ties keep the catalogue order.
      const achados = grupos
        .flatMap(({ itens }) => itens)
        .filter((item) => termos.every((termo) => item.busca.includes(termo)))
        .map((item) => ({ item, acertos: melhores.filter((trecho) => ` ${item.busca} `.includes(trecho)).length }))
        .sort((um, outro) => outro.acertos - um.acertos)
        .map(({ item }) => item);
      const nenhum = el('p', { class: 'emoji-vazio', role: 'status' }, 'Nenhum emoji encontrado.');
      corpo.replaceChildren(...(achados.length > 0 ? secao('Resultados', achados.slice(0, MAX_RESULTADOS)) : [nenhum]));
    }
    // Uma parada do Tab para todos; dentro, andam as setas.
    corpo.querySelector<HTMLElement>('.emoji-item')?.setAttribute('tabindex', '0');
  }

  function desenharAbas(): void {
    const aba = (desenho: string, titulo: string, grupo: string | number) => {
      const irPara = () =>
        corpo.querySelector(`[data-grupo="${grupo}"]`)?.scrollIntoView({ block: 'start', behavior: 'instant' });
      return botao(desenho, irPara, { class: 'emoji-aba', title: titulo, 'aria-label': titulo });
    };
    const doCatalogo = grupos.map(({ icone: desenho, nome }, posicao) => aba(desenho, nome, posicao));
    abas.replaceChildren(aba('🕘', 'Recentes', RECENTES), ...doCatalogo);
  }

  /** As setas andam pela grade como ela se vê. */
  function andar(evento: KeyboardEvent): void {
    const itens = [...corpo.querySelectorAll<HTMLElement>('.emoji-item')];
    if (evento.target === busca && evento.key === 'Enter') {
      // O seletor pode estar dentro de um formulário, que se enviaria.
      evento.preventDefault();
      // An Enter that confirms text still being composed picks nothing, nor does one on a blank
      // search.
      if (busca.value.trim() && !evento.isComposing) itens[0]?.click();
      return;
    }
    const atual = itens.indexOf(evento.target as HTMLElement);
    const naBusca = evento.target === busca && evento.key === 'ArrowDown';
    if (atual < 0 && !naBusca) return;
    const lugar = itens[atual]?.getBoundingClientRect();
    // Same column means left edges less than half a cell apart: with cells 40 wide, 15 apart
    // counts and 25 does not. Scanning outward from the current cell finds the nearest row that
    // has one, skipping rows too short.
    const naColuna = (item: HTMLElement) => {
      const { left, top } = item.getBoundingClientRect();
      return lugar !== undefined && Math.abs(left - lugar.left) < lugar.width / 2 && top !== lugar.top;
    };
    const destinos: Record<string, () => HTMLElement | undefined> = {
      ArrowRight: () => itens[atual + 1],
      ArrowLeft: () => itens[atual - 1],
      ArrowDown: () => (naBusca ? itens[0] : itens.slice(atual + 1).find(naColuna)),
      ArrowUp: () => itens.slice(0, atual).findLast(naColuna) ?? busca,
    };
    // Other keys, and moves past either end, have no destination and keep their usual effect.
    const destino = destinos[evento.key]?.();
    if (!destino) return;
    evento.preventDefault();
    itens[atual]?.setAttribute('tabindex', '-1');
    if (destino !== busca) destino.setAttribute('tabindex', '0');
    destino.focus();
  }

  desenharAbas();
  desenhar();
  carregarGrupos().then((todos) => {
    // A query typed meanwhile now runs over the whole catalogue.
    grupos = todos;
    desenharAbas();
    desenhar();
  });
  // Depois de quem o pediu pô-lo na página. Num telefone, o foco na busca abriria o teclado por cima dos emojis.
  setTimeout(() => (matchMedia('(pointer: coarse)').matches ? painel : busca).focus());
  return painel;
}
