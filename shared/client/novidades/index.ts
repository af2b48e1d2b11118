import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';
import { icone, svgIcone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { temNova } from './blocos.ts';
import { CHAVE_VISTA, NOVIDADES } from './tabela.ts';

const ESTRELAS = svgIcone(
  '<path d="m12 3.5 1.9 5.1 5.1 1.9-5.1 1.9L12 17.5l-1.9-5.1L5 10.5l5.1-1.9zM18.5 15.5v4M16.5 17.5h4"/>',
);

/** O que mudou no Quorbel: abre-se sozinho uma vez por aparelho, e no botão quando se quiser. */
export function ligarNovidades(nucleo: Nucleo) {
  const vista = () => lerTextoLocal(CHAVE_VISTA);
  const atalho = botao([icone(ESTRELAS), el('span', { class: 'rotulo' }, 'Novidades')], () => abrir(), {
    class: 'topo-acao',
    id: 'btn-novidades',
    title: 'Novidades — o que mudou no Quorbel',
    'aria-label': 'Novidades',
  });
  const pintar = () => atalho.classList.toggle('tem-novidade', temNova(NOVIDADES, vista()));
  pintar();
  nucleo.casca.acoesDoTopo.append(atalho);

  /** Desde o clique, que na primeira vez ainda espera pelo código. */
  let aberto = false;
  async function abrir(): Promise<void> {
    if (aberto) return;
    aberto = true;
    const modulo = await nucleo.tentar(import('./painel.ts'));
    if (!modulo) aberto = false;
    await modulo?.abrirPainel(nucleo, NOVIDADES, () => {
      aberto = false;
      gravarTextoLocal(CHAVE_VISTA, NOVIDADES[0]?.id ?? null);
      pintar();
    });
  }
  return {
    async abrirSeNova(): Promise<void> {
      if (temNova(NOVIDADES, vista())) await abrir();
    },
  };
}
