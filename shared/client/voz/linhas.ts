/*
 * Builds the rows of people in each voice channel and keeps them in step with the page state. The
 * caller gets one list element per channel through `de` and places it itself; after that, changes
 * in the observed state refill the lists still in the document. Changes in who is speaking take a
 * lighter path that toggles a class on existing rows instead of rebuilding them. Rows hold no
 * state of their own: what they show is read again from `estado` and `preferencias` at each
 * redraw.
 */
import type { ParticipanteNaLista } from '../../protocolo/registros.ts';
import { aoSoltar, el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { bolinha } from '../presenca.ts';
import { comTeclado } from '../ui/index.ts';
import type { Preferencias } from './preferencias.ts';

/** O que outro recurso mostra na linha de alguém; das transmissões já à vista, nada. */
export type SeloDeVoz = (
  pessoa: ParticipanteNaLista,
  souEu: boolean,
  aVista?: ReadonlySet<string>,
) => HTMLElement | null;

interface OpcoesDasLinhas {
  preferencias: Preferencias;
  abrirPerfil: AbrirPerfil;
  selos: readonly SeloDeVoz[];
}

/**
 * The icon carries meaning here, so it must not stay hidden from screen readers. The title is
 * created in the SVG namespace because an HTML title inside an SVG gives no tooltip.
 */
function marca(desenho: string, dica: string): SVGElement {
  const svg = icone(desenho);
  svg.removeAttribute('aria-hidden');
  svg.setAttribute('role', 'img');
  svg.setAttribute('aria-label', dica);
  const titulo = document.createElementNS(svg.namespaceURI, 'title');
  titulo.textContent = dica;
  svg.prepend(titulo);
  return svg;
}

function seloAfk(usuario: string, souEu: boolean): HTMLElement {
  const dica = souEu
    ? 'Você está ausente: 10 minutos sem interagir. Mexa em algo para voltar.'
    : `${usuario} está ausente (10 minutos sem interagir)`;
  return el('span', { class: 'selo-afk', title: dica }, 'AFK');
}

const seloBot = (): HTMLElement =>
  el(
    'span',
    {
      class: 'selo-bot selo-icone',
      role: 'img',
      'data-dica': 'Bot de Música',
      'data-dica-sub': 'Controle com /pause, /skip, /stop no chat',
      'aria-label': 'Bot de Música',
    },
    '🤖',
  );

/** As pessoas embaixo do canal de voz em que estão. Cada canal tem a sua lista, que se refaz sem mexer nos canais. */
export function criarLinhas({ pagina, avatar }: Nucleo, { preferencias, abrirPerfil, selos }: OpcoesDasLinhas) {
  const { estado } = pagina;
  const listas = new Map<string, HTMLElement>();

  function desenharPessoa(pessoa: ParticipanteNaLista): HTMLElement {
    const { socketId, usuarioId, usuario, cor, avatar: foto, mudo, surdo, afk, bot, assistindo } = pessoa;
    // Compared by connection, not by account: the same user in the call from a second device gets
    // an ordinary row there, without "(você)".
    const souEu = socketId === estado.chamada.meuSocket;
    const membro = estado.detalhe?.membros.find(({ id }) => id === usuarioId);
    // A foto e o apelido da sala são mais novos do que os de quando a pessoa entrou na voz.
    const quem = (souEu && estado.eu) || membro || { id: usuarioId, usuario, cor, avatar: foto };
    const jogo = estado.atividades[usuarioId];
    const retrato = avatar(quem, 'avatar avatar-pp');
    retrato.append(bolinha(pagina.statusDe(usuarioId)));
    const vendo = souEu ? 'Você está assistindo uma transmissão' : `${pessoa.usuario} está assistindo uma transmissão`;

    // Built before the name, which points to this id in `aria-describedby`. `surdo` is tested
    // first, so someone both `surdo` and `mudo` gets only the headphone mark.
    const marcas = el(
      'span',
      { class: 'voz-pessoa-marcas', id: `marcas-${socketId}` },
      afk && seloAfk(usuario, souEu),
      bot && seloBot(),
      assistindo && marca(ICONES.olho, vendo),
      surdo ? marca(ICONES.foneMudo, 'sem som') : mudo && marca(ICONES.micMudo, 'microfone desligado'),
    );
    // A linha toda serve ao ponteiro; para o teclado, ela é o botão com a foto e o nome, e os selos vêm ao lado dele.
    const nome = el(
      'span',
      {
        class: 'voz-pessoa-quem',
        'data-id': `${socketId} nome`,
        'aria-haspopup': 'dialog',
        'aria-describedby': marcas.id,
      },
      retrato,
      el(
        'span',
        { class: 'voz-pessoa-texto' },
        el('b', {}, souEu ? `${quem.usuario} (você)` : quem.usuario),
        jogo && el('small', {}, `🎮 ${jogo}`),
      ),
    );
    const dela = selos.map((selo) => selo(pessoa, souEu));
    const atributos = { class: 'voz-pessoa', 'data-sid': socketId, 'data-id': socketId };
    const linha = el('div', atributos, nome, ...dela, marcas);
    linha.classList.toggle('falando', estado.falando.has(socketId));
    // Goes by account, so it holds across a person's reconnections, and one's own row is never
    // marked.
    linha.classList.toggle('silenciada', !souEu && preferencias.silenciada(usuarioId));
    const abrir = () => abrirPerfil(usuarioId, linha, quem);
    const abrirFora = (evento: Event) => {
      // Buttons inside the row keep their own click, and their native context menu too, since this
      // returns before `preventDefault`.
      if (evento.target instanceof Element && evento.target.closest('button')) return;
      evento.preventDefault();
      abrir();
    };
    comTeclado(nome, abrir);
    linha.addEventListener('contextmenu', abrirFora);
    linha.addEventListener('click', abrirFora);
    return linha;
  }

  function desenharLista(canalId: string, lista: HTMLElement): void {
    // The people are read inside the callback, so the list shows the state at the moment it runs,
    // not at the moment of the request.
    aoSoltar(lista, () => {
      const pessoas = estado.vozes[canalId] ?? [];
      lista.replaceChildren(...pessoas.map(desenharPessoa));
      lista.hidden = pessoas.length === 0;
    });
  }
  function desenhar(): void {
    for (const [canalId, lista] of listas) {
      // A list outside the document is forgotten, so one obtained from `de` must be inserted
      // before the next redraw; otherwise it stops updating and `de` later makes another.
      if (lista.isConnected) desenharLista(canalId, lista);
      else listas.delete(canalId);
    }
  }
  pagina.observar(['vozes', 'presencas', 'atividades', 'detalhe', 'chamada', 'eu', 'transmissoes'], desenhar);
  // Reaches beyond the lists kept here: `.dm-chamada-pessoa` elements with a `data-sid` are
  // updated too.
  pagina.observar(['falando'], () => {
    for (const linha of document.querySelectorAll<HTMLElement>(':is(.voz-pessoa, .dm-chamada-pessoa)[data-sid]')) {
      linha.classList.toggle('falando', estado.falando.has(linha.dataset.sid ?? ''));
    }
  });

  return {
    desenhar,
    /** A lista de um canal, para entrar embaixo dele. */
    de(canalId: string): HTMLElement {
      // Asking again for the same channel returns the same element, so inserting it elsewhere
      // moves it rather than duplicating it.
      const lista = listas.get(canalId) ?? el('div', { class: 'voz-lista', 'data-canal-de-voz': canalId });
      listas.set(canalId, lista);
      desenharLista(canalId, lista);
      return lista;
    },
  };
}
