/*
 * Builds the community button and keeps its badge, subtitle and spoken label in step with the page
 * state. pintar reads both counts from pagina.estado, once at creation and again when 'comunidade'
 * changes.
 */
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { GLOBO } from './icones.ts';
import { contado, plural } from './textos.ts';

/** A porta da comunidade, à vista em toda tela, com o que há de novo nela. */
export function criarAtalho({ pagina }: Nucleo, aoClicar: () => unknown): HTMLElement {
  const linha = el('small');
  const contador = el('span', { class: 'contador', hidden: true });
  const atalho = botao([icone(GLOBO), el('span', { class: 'rotulo' }, 'Comunidade', linha), contador], aoClicar, {
    class: 'topo-acao comunidade-atalho',
    title: 'Comunidade — publicações, salas abertas e gente nova',
  });

  function pintar(): void {
    const { avisos, denuncias } = pagina.estado.comunidade;
    contador.textContent = contado(avisos + denuncias);
    contador.hidden = contador.textContent === '';
    // Notices win over reports in the text, while the badge counts both: with 2 and 3, the text
    // speaks of 2 and the badge gets 5. With neither, false falls through to the default line.
    const novidade =
      avisos > 0
        ? plural(avisos, 'novidade para você', 'novidades para você')
        : denuncias > 0 && plural(denuncias, 'denúncia esperando', 'denúncias esperando');
    linha.textContent = novidade || 'Veja o que a galera está postando';
    atalho.ariaLabel = novidade ? `Comunidade: ${novidade}` : 'Comunidade';
  }
  pintar();
  pagina.observar(['comunidade'], pintar);
  return atalho;
}
