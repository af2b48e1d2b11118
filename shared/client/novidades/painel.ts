/*
 * Draws the news panel: one block at a time, with chips leading to the others. The dialog is
 * opened once around a container, and moving to another block replaces what is inside it, so
 * aoFechar belongs to the whole visit and not to a single block. Which chips appear and what they
 * say is decided by outrosBlocos.
 */
import folha from '../../../public/css/novidades.css?solto';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { carregarFolha } from '../folha-solta.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';
import { verMidia } from '../visor/index.ts';
import { type Bloco, type Novidade, outrosBlocos, separarIcone } from './blocos.ts';

/** Sem a folha o texto ainda se lê. */
export const trazerFolha = () => carregarFolha(new URL(folha, import.meta.url).href).catch(() => {});

/** Mostra o bloco mais novo, e o caminho para os outros. */
export function abrirPainel(
  { plataforma, trazer }: Pick<Nucleo, 'plataforma' | 'trazer'>,
  blocos: readonly Bloco[],
  aoFechar: () => void,
): void {
  const [maisNovo] = blocos;
  if (!maisNovo) return;

  function imagemDe(arquivo: string, titulo: string): HTMLElement {
    const endereco = `${plataforma.servidor}/novidades/${arquivo}`;
    const verInteira = () => verMidia(trazer, endereco, 'image/jpeg', titulo, null);
    // If the image fails to load, the whole button goes, not just the picture, so no empty thing
    // to click is left beside the text. ampliar can be named inside its own creation because the
    // handler runs later.
    const ampliar = el(
      'button',
      { type: 'button', title: 'Clique para ampliar', onclick: verInteira },
      el('img', { src: endereco, alt: titulo, loading: 'lazy', onerror: () => ampliar.remove() }),
    );
    return ampliar;
  }
  function desenharItem({ titulo: escrito, texto, imagem }: Novidade): HTMLElement {
    // The title without its emoji also serves as the image's alt text and the viewer's title.
    const { icone, titulo } = separarIcone(escrito);
    return el(
      'section',
      { class: 'novidade' },
      el('span', { class: 'novidade-icone', 'aria-hidden': 'true' }, icone),
      el('h4', {}, titulo),
      el('p', {}, texto),
      imagem !== undefined && imagemDe(imagem, titulo),
    );
  }

  const conteudo = el('div');
  function mostrar(bloco: Bloco, todos = false): void {
    const { rotulo, aVista, escondidos } = outrosBlocos(blocos, bloco, todos);
    const chip = (texto: string, dica: string | null, aoClicar: () => void) =>
      botao(texto, aoClicar, { class: 'chip', title: dica });
    const irPara = (outro: Bloco) => () => {
      mostrar(outro);
      // Redrawing removes the chip that was clicked, and keyboard focus with it. Focus moves to
      // the dialog so the keyboard stays inside, and preventScroll keeps the position just set at
      // the top.
      const caixa = conteudo.closest('.modal');
      caixa?.scrollTo({ top: 0 });
      if (caixa instanceof HTMLElement) caixa.focus({ preventScroll: true });
    };
    const outras = el(
      'nav',
      { class: 'novidades-outras', 'aria-label': 'Outras atualizações' },
      el('span', { class: 'perfil-rotulo' }, rotulo),
      ...aVista.map(({ bloco: outro, texto }) => chip(texto, outro.data, irPara(outro))),
      escondidos > 0 && chip(`Ver todas (+${escondidos})`, null, () => mostrar(bloco, true)),
    );
    // A table with a single block has nowhere else to go, so the navigation is left out.
    conteudo.replaceChildren(
      el(
        'div',
        { class: 'novidades-bloco' },
        el(
          'div',
          { class: 'novidades-titulo' },
          el('span', { class: 'etiqueta' }, bloco.data),
          el('h2', {}, bloco.titulo),
        ),
        ...bloco.itens.map(desenharItem),
      ),
      ...(blocos.length > 1 ? [outras] : []),
    );
  }
  mostrar(maisNovo);
  modal({
    titulo: '✨ Novidades',
    conteudo,
    largo: true,
    acoes: [{ texto: 'Entendi', classe: 'btn-primario', aoClicar: (fechar) => fechar() }],
    aoFechar,
  });
}
