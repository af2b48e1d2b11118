/*
 * Builds the friends section of the home screen: a row of tabs above a body that holds either the
 * add-friend form or a searchable list. The list is derived anew from `estado.amizades` on each
 * draw: the open tab picks its people, the search narrows them, and rows go in by batches through
 * a timer. Changing tab goes through `desenhar`, which rebuilds the body and resets search and
 * batch size. State changes only reach `desenharLista`, so the typed search and the rows already
 * shown survive them.
 */
import { dobrar } from '../../regras/texto.ts';
import { botao } from '../botoes.ts';
import { aoSoltar, arrumar, el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Estado } from '../nucleo/estado.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ate } from '../por-ler.ts';
import { busca, entrar, marcarUm } from '../ui/index.ts';
import { formularioDeAmizade } from './adicionar.ts';
import { guardadas } from './guardadas.ts';
import { criarLinha, type OpcoesDaLinha, type PessoaNaLista } from './linha.ts';
import { type RelacaoNaPagina, tagDe } from './relacao.ts';

type Amizades = NonNullable<Estado['amizades']>;

/**
 * Pairs people with their relation, so a tab that mixes two kinds, as the pending one does, can
 * still tell its rows apart.
 */
const com = (relacao: RelacaoNaPagina, pessoas: readonly PessoaNaLista['pessoa'][]): PessoaNaLista[] =>
  pessoas.map((pessoa) => ({ pessoa, relacao }));

interface Aba {
  texto: string;
  titulo: string;
  quem: (amizades: Amizades) => PessoaNaLista[];
  vazio: { simbolo: string; texto: string; convida?: boolean };
}

const ABAS: Record<'online' | 'todos' | 'pendente' | 'bloqueado', Aba> = {
  online: {
    texto: 'Online',
    titulo: 'Online',
    quem: ({ amigos }) =>
      com(
        'amigo',
        amigos.filter(({ online }) => online),
      ),
    vazio: { simbolo: '👋', texto: 'Nenhum amigo online agora. Que tal chamar alguém?', convida: true },
  },
  todos: {
    texto: 'Todos',
    titulo: 'Todos os amigos',
    quem: ({ amigos }) => com('amigo', amigos),
    vazio: {
      simbolo: '👋',
      texto: 'Você ainda não tem amigos por aqui. Clique em "Adicionar amigo" e use o nome#código de alguém.',
      convida: true,
    },
  },
  pendente: {
    texto: 'Pendente',
    titulo: 'Pendente',
    // Received requests come before sent ones. The heading counts both and the badge only the
    // received: 3 received and 2 sent give "Pendente — 5" and a badge of 3.
    quem: ({ recebidos, enviados }) => [...com('recebido', recebidos), ...com('enviado', enviados)],
    vazio: { simbolo: '👋', texto: 'Nenhum pedido de amizade pendente.' },
  },
  bloqueado: {
    texto: 'Bloqueado',
    titulo: 'Bloqueados',
    quem: ({ bloqueados }) => com('bloqueado', bloqueados),
    vazio: { simbolo: '🛡️', texto: 'Você não bloqueou ninguém.' },
  },
};
/**
 * `adicionar` has a button but no entry in `ABAS`, so code that indexes `ABAS` must rule it out
 * first.
 */
type NomeDaAba = keyof typeof ABAS | 'adicionar';

/** O lugar das pessoas enquanto elas não vêm; a largura de cada nome, em porcento. */
const esqueleto = (): HTMLElement[] =>
  [42, 30, 50, 36, 28, 46].map((largura) =>
    el(
      'div',
      { class: 'pessoa' },
      el('span', { class: 'avatar' }),
      el(
        'span',
        { class: 'pessoa-texto' },
        el('i', { class: 'esqueleto', style: `width:${largura}%` }),
        el('i', { class: 'esqueleto', style: `width:${largura - 14}%` }),
      ),
    ),
  );

/** Quantas pessoas se desenham de uma vez; as outras vêm logo depois, sem segurar a página. */
const POR_VEZ = 50;

interface OpcoesDoPainel extends OpcoesDaLinha {
  amizadesEmDia: () => unknown;
  adicionarSala: (evento: MouseEvent) => void;
}

/** Os amigos no Início, em abas. */
export function criarPainel(nucleo: Nucleo, opcoes: OpcoesDoPainel) {
  const { pagina, casca, menu } = nucleo;
  const { estado } = pagina;
  let aba: NomeDaAba = 'online';
  let procurado = '';
  // Grows as batches are drawn and returns to `POR_VEZ` only in `desenhar`, so a presence change
  // does not shrink a list that is already complete.
  let quantas = POR_VEZ;
  let resto = 0;
  /** Quem ainda não está em nenhuma; nada se diz antes de a lista delas chegar. */
  let semSalas = false;

  const contador = el('span', { class: 'contador', hidden: true });
  // The map keeps insertion order, which is also the order of the buttons in the nav: the `ABAS`
  // entries, then the add button.
  const botoes = new Map(
    [...Object.entries(ABAS).map(([nome, { texto }]) => [nome, texto]), ['adicionar', 'Adicionar amigo']].map(
      ([nome, texto]) => {
        const abrir = () => abrirAba(nome as NomeDaAba);
        const classe = nome === 'adicionar' ? 'aba aba-adicionar' : 'aba';
        return [nome, botao(texto, abrir, { class: classe })];
      },
    ),
  );
  botoes.get('pendente')?.append(contador);
  const abas = el('nav', { class: 'abas', 'aria-label': 'Amigos' }, ...botoes.values());
  const corpo = el('div', { class: 'amigos-corpo', tabindex: -1 });
  const titulo = el('h2', { class: 'grupo' });
  const lista = el('div', { class: 'lista-pessoas', role: 'list' });
  const painel = el(
    'section',
    { class: 'amigos', 'aria-label': 'Amigos' },
    el(
      'header',
      { class: 'cabecalho' },
      casca.botaoDaGaveta('lateral'),
      el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, icone(ICONES.amigos)),
      el('h1', {}, 'Amigos'),
      abas,
    ),
    corpo,
  );
  const linhas = guardadas(criarLinha(nucleo, opcoes));

  // The buttons appear only when `convida` is true, and the one that creates a room also needs
  // `semSalas`. A failed search carries no `convida`, so it shows text alone.
  function vazio({ simbolo, texto, convida, semSalas }: Aba['vazio'] & { semSalas: boolean }): HTMLElement {
    const amigo = botao('Adicionar amigo', () => abrirAba('adicionar'), { class: 'btn btn-primario' });
    const sala = botao('Criar uma sala', opcoes.adicionarSala, { class: 'btn btn-fantasma' });
    const convites = el('div', { class: 'vazio-acoes' }, amigo, semSalas && sala);
    return el('div', { class: 'vazio' }, el('span', {}, simbolo), el('p', {}, texto), convida === true && convites);
  }

  const vazios = guardadas(vazio);

  const naTela = () => pagina.modo() === 'inicio' && estado.abaDoInicio === 'amigos';

  function desenharLista(): void {
    // Drops the batch still waiting. Otherwise a redraw caused by a state change would leave two
    // timers, each enlarging `quantas`.
    clearTimeout(resto);
    if (aba === 'adicionar') return;
    const { titulo: nome, quem, vazio: semNinguem } = ABAS[aba];
    const { amizades } = estado;
    lista.ariaBusy = String(amizades === null);
    // `null` means the friendships have not arrived, which differs from having none: the skeleton
    // is drawn, and the heading carries no count.
    if (!amizades) {
      titulo.textContent = nome;
      lista.replaceChildren(...esqueleto());
      return;
    }
    // Both sides go through `dobrar`, here and in `procurar`, or they would not match. An empty
    // search is contained in every tag, so it keeps everyone.
    const achadas = quem(amizades).filter(({ pessoa }) => dobrar(tagDe(pessoa)).includes(procurado));
    // Counts everyone found, not the rows drawn so far: with 120 found, it says 120 while 50 are
    // on screen.
    titulo.textContent = `${nome} — ${achadas.length}`;
    titulo.hidden = achadas.length === 0;
    // Focus and the row with an open menu are read before the rows change, because a removed row
    // can no longer be found inside the list.
    const tinhaFoco = lista.contains(document.activeElement);
    const comMenu = lista.querySelector('.menu-aberto');
    aoSoltar(lista, () => {
      arrumar(
        lista,
        linhas(achadas.slice(0, quantas), ({ pessoa }) => pessoa.id),
      );
    });
    // Strictly `false`: with no open menu the value is `undefined`, and nothing needs closing.
    if (comMenu?.isConnected === false) menu.fechar();
    const recado = procurado ? { simbolo: '🔎', texto: 'Ninguém com esse nome.' } : semNinguem;
    // Destructuring the empty array leaves `novo` undefined when there are people to show, which
    // makes the block below remove an old message.
    const [novo] = achadas.length === 0 ? vazios([{ ...recado, semSalas }], ({ texto }) => texto) : [];
    const antigo = corpo.querySelector('.vazio');
    // Compares elements by identity, so a message that is already in place is not taken out and
    // put back.
    if (antigo !== novo) {
      antigo?.remove();
      if (novo) corpo.append(novo);
    }
    // With 120 found, the passes allow 50, 100 and 150 rows; the last covers everyone and
    // schedules nothing. The timer lets the browser work between passes.
    if (achadas.length > quantas) {
      resto = window.setTimeout(() => {
        quantas += POR_VEZ;
        desenharLista();
      });
    }
    // A linha em que a pessoa estava saiu da lista: o teclado continua perto dela.
    if (tinhaFoco && !lista.contains(document.activeElement)) corpo.focus({ preventScroll: true });
  }

  function pintarAbas(): void {
    const pedidos = estado.amizades?.recebidos.length ?? 0;
    contador.hidden = pedidos === 0;
    contador.textContent = ate(99, pedidos);
    marcarUm(abas, botoes.get(aba));
  }

  // The search is cleared because the body gets a new, empty field. The body must be replaced
  // before `desenharLista` runs, since that looks in it for the old message and appends the new
  // one.
  function desenhar(): void {
    procurado = '';
    quantas = POR_VEZ;
    menu.fechar();
    pintarAbas();
    // A batch timer may still fire with the form open; `desenharLista` returns at once for this
    // tab.
    if (aba === 'adicionar') {
      const formulario = formularioDeAmizade(nucleo, opcoes.amizadesEmDia);
      corpo.replaceChildren(formulario);
      formulario.querySelector('input')?.focus();
      return;
    }
    const procurar = (texto: string) => {
      procurado = dobrar(texto);
      desenharLista();
    };
    corpo.replaceChildren(busca('Buscar', procurar, 'Buscar amigos'), titulo, lista);
    desenharLista();
  }

  // `aba` is set before `desenhar`, which reads it. Choosing the open tab again still clears the
  // search, but skips `entrar`.
  function abrirAba(nova: NomeDaAba): void {
    const mudou = nova !== aba;
    aba = nova;
    desenhar();
    if (mudou) entrar(corpo);
  }

  desenhar();
  // Changes skipped while hidden are not lost: `abaDoInicio` is watched too, so coming back to the
  // friends draws the current state.
  pagina.observar(['amizades', 'detalhe', 'abaDoInicio'], () => {
    // Com outra coisa na tela, a presença de centenas de amigos não custa nada.
    if (!naTela()) return;
    pintarAbas();
    desenharLista();
  });
  // Acts only when the rooms go from none to some or back; going from 2 to 3 draws nothing. The
  // flag is updated even off screen, ready for the next draw.
  pagina.observar(['salas'], () => {
    if (semSalas === (estado.salas.length === 0)) return;
    semSalas = !semSalas;
    if (naTela()) desenharLista();
  });
  pagina.observarJa(['abaDoInicio'], () => {
    painel.hidden = estado.abaDoInicio !== 'amigos';
  });
  return { painel, abrirAba };
}
