/*
 * Puts the news button in the top bar, marks it while there is something unseen, and opens the
 * panel from a click or an announcement. The panel's code and stylesheet load on first need. Both
 * ways in go through mostrar, whose closing step marks the news as seen and repaints the button.
 */
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { icone, svgIcone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { anunciar } from '../ui/index.ts';
import { NOVIDADES } from './tabela.ts';
import { haNova, marcarVistas } from './vistas.ts';

const ESTRELAS = svgIcone(
  '<path d="m12 3.5 1.9 5.1 5.1 1.9-5.1 1.9L12 17.5l-1.9-5.1L5 10.5l5.1-1.9zM18.5 15.5v4M16.5 17.5h4"/>',
);

/** O que mudou no Quorbel: abre-se sozinho uma vez por aparelho, e no botão quando se quiser. */
export function ligarNovidades(nucleo: Nucleo) {
  const atalho = botao([icone(ESTRELAS), el('span', { class: 'rotulo' }, 'Novidades')], () => abrir(), {
    class: 'topo-acao',
    id: 'btn-novidades',
    title: 'Novidades — o que mudou no Quorbel',
    'aria-label': 'Novidades',
  });
  const pintar = () => atalho.classList.toggle('tem-novidade', haNova());
  pintar();
  nucleo.casca.acoesDoTopo.append(atalho);

  async function trazer() {
    const painel = await import('./painel.ts');
    await painel.trazerFolha();
    return painel;
  }
  /** Desde o clique, que na primeira vez ainda espera pelo código. */
  let aberto = false;
  // aoFechar is for the announcement, which needs to know when the panel closes; a click leaves it
  // empty. marcarVistas runs before pintar, which reads haNova again.
  function mostrar({ abrirPainel }: Awaited<ReturnType<typeof trazer>>, aoFechar = () => {}): void {
    aberto = true;
    abrirPainel(nucleo, NOVIDADES, () => {
      aberto = false;
      marcarVistas();
      pintar();
      aoFechar();
    });
  }
  async function abrir(): Promise<void> {
    if (aberto) return;
    // Set before the wait so that a second click during loading is ignored, and undone below if
    // the panel doesn't come.
    aberto = true;
    const painel = await nucleo.trazer(trazer());
    if (painel) mostrar(painel);
    else aberto = false;
  }
  // Asked once before announcing and again after loading, since the person may have opened the
  // panel with the button in between.
  const porVer = () => !aberto && haNova();
  return {
    anunciarSeNova(): void {
      if (!porVer()) return;
      anunciar(async () => {
        const painel = await trazer();
        return porVer() ? (aoFechar) => mostrar(painel, aoFechar) : null;
      });
    },
  };
}
