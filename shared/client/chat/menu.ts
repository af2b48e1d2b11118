/*
 * Builds the context menu for one message and runs the chosen action through the AcoesDoChat it
 * receives. Each opening closes the previous menu through fecharAberto, the module's only shared
 * state, so at most one is open. Items depend on authorship, permissions, the link under the
 * pointer and the selected text. The listeners that close the menu share one abort signal and end
 * with it.
 */
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Mensagem } from '../protocolo/registros.ts';
import { darTecladoAoMenu } from '../ui/index.ts';
import type { AcoesDoChat } from './acoes.ts';
import { copiarTexto } from './ajudantes.ts';

const REACOES_DO_MENU = ['👍', '❤️', '😂', '😮', '😢', '🔥'] as const;
const MARGEM = 8;

let fecharAberto: (() => void) | null = null;

/** Junto do ponteiro, sempre inteiro dentro da janela. */
function posicionar(menu: HTMLElement, x: number, y: number): void {
  const { clientWidth, clientHeight } = document.documentElement;
  const { offsetWidth: largura, offsetHeight: altura } = menu;
  // Flips above the pointer when there is no room below: in a window 800 high, a menu of 300
  // opened at y 600 would end at 900, past 792, so it starts at 300. The later clamps keep the 8
  // pixel margin at the left and top even if the menu is larger than the window.
  const topo = y + altura > clientHeight - MARGEM ? y - altura : y;
  menu.style.left = `${Math.max(Math.min(x, clientWidth - largura - MARGEM), MARGEM)}px`;
  menu.style.top = `${Math.max(topo, MARGEM)}px`;
}

/** Abre, no clique direito, tudo o que dá para fazer com a mensagem e com o que está sob o ponteiro. */
export function abrirMenuDaMensagem(m: Mensagem, evento: MouseEvent, acoes: AcoesDoChat): void {
  const sob = evento.target instanceof Element ? evento.target : null;
  // Text fields keep the browser's own menu, so this returns before preventDefault.
  if (sob?.closest('input, textarea')) return;
  evento.preventDefault();
  fecharAberto?.();

  const { aviso } = acoes;
  const minha = acoes.euId() === m.usuario_id;
  const link = sob?.closest<HTMLAnchorElement>('a[href]');
  // Read while the menu is being built, so the copy item keeps this text even if the selection
  // changes later.
  const selecao = getSelection()?.toString().trim() ?? '';
  const menu = el('div', { class: 'menu-contexto msg-menu', role: 'menu' });
  // Closes first, so the menu's listeners are gone before the action opens a dialog or moves
  // focus.
  const escolher = (acao: () => unknown) => () => {
    fechar();
    acao();
  };
  const item = (texto: string, desenho: string, acao: () => unknown, classe?: string) =>
    menu.append(
      el(
        'button',
        { type: 'button', class: classe, role: 'menuitem', onclick: escolher(acao) },
        texto,
        el('span', { class: 'msg-menu-icone' }, icone(desenho)),
      ),
    );
  const divisa = () => menu.append(el('div', { class: 'msg-menu-sep', role: 'separator' }));

  const reacoes = REACOES_DO_MENU.map((emoji) => {
    const dica = `Reagir com ${emoji}`;
    const aoClicar = escolher(() => acoes.reagir(m, emoji));
    return el(
      'button',
      { type: 'button', role: 'menuitem', title: dica, 'aria-label': dica, onclick: aoClicar },
      emoji,
    );
  });
  menu.append(el('div', { class: 'msg-menu-reacoes' }, ...reacoes));

  if (link) {
    item('Abrir link', ICONES.abrir, () => link.click());
    item('Copiar link', ICONES.link, () => copiarTexto(link.href, aviso, 'Link copiado.'));
    divisa();
  }
  if (selecao) item('Copiar', ICONES.copiar, () => copiarTexto(selecao, aviso));
  if (minha && m.texto && !m.enquete) item('Editar mensagem', ICONES.editar, () => acoes.editar(m));
  item('Responder', ICONES.responder, () => acoes.responder(m));
  if (acoes.podeFixar()) {
    const fixada = m.fixada_em !== null;
    item(fixada ? 'Desafixar mensagem' : 'Fixar mensagem', ICONES.fixar, () => acoes.fixar(m, !fixada));
  }
  // Left out when text is selected, as the shorter copy item above already covers that case.
  if (m.texto && !selecao) {
    item('Copiar texto', ICONES.copiar, () => copiarTexto(m.texto, aviso, 'Texto copiado.'));
  }
  if (minha || acoes.podeModerar()) {
    divisa();
    item('Apagar mensagem', ICONES.lixeira, () => acoes.apagar(m), 'perigo');
  }

  const vigia = new AbortController();
  const tirar = darTecladoAoMenu(menu, fechar);
  function fechar(): void {
    vigia.abort();
    tirar();
    fecharAberto = null;
  }
  // A press or scroll inside the menu leaves it open. Capture is needed because scroll events on
  // inner elements do not bubble up to the document.
  const seFora = ({ target }: Event) => {
    if (!(target instanceof Node) || !menu.contains(target)) fechar();
  };
  const ouvir = { capture: true, signal: vigia.signal };
  document.addEventListener('pointerdown', seFora, ouvir);
  document.addEventListener('scroll', seFora, ouvir);
  window.addEventListener('blur', fechar, { signal: vigia.signal });

  // Must be in the page before posicionar runs, since a detached element measures zero in width
  // and height.
  document.body.append(menu);
  posicionar(menu, evento.clientX, evento.clientY);
  fecharAberto = fechar;
  // Aberto pelo teclado, continua no teclado.
  if (evento.button !== 2) menu.querySelector('button')?.focus();
}
