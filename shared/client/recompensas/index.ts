import type { ItemDaLoja } from '../../protocolo/registros.ts';
import type { RespostaDaRota } from '../../protocolo/rotas.ts';
import { especialPorId, registrarItensLoja } from '../../regras/fundos.ts';
import { anunciarGuardados } from '../anunciar-guardados.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { icone, svgIcone } from '../icones.ts';
import { revestir } from '../niveis/borda.ts';
import type { Notificacoes } from '../notificacoes/index.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { abridor, comFolha } from '../tela-a-pedido.ts';
import { criarFila } from '../ui/index.ts';

const BARRACA = svgIcone(
  '<path d="M4.5 9 6 4.5h12L19.5 9M5.5 9v10.5h13V9"/><path d="M4.5 9a2.5 2.5 0 0 0 5 0 2.5 2.5 0 0 0 5 0 2.5 2.5 0 0 0 5 0"/>',
);

/** A loja de bordas: o que há nela, o botão que a abre, e as bordas novas anunciadas a cada um na própria foto. */
export function ligarRecompensas(
  nucleo: Nucleo,
  { doar, notificacoes }: { doar: () => void; notificacoes: Notificacoes },
) {
  const { pagina, ligacao, casca, pedir, plataforma } = nucleo;

  /** O que chegou por anúncio é mais novo do que uma lista que ainda vinha. */
  let anuncios = 0;
  function aplicar(itens: ItemDaLoja[]): void {
    anuncios++;
    registrarItensLoja(itens, { base: `${plataforma.servidor}/api` });
    revestir();
    pagina.mudar({ itensDaLoja: itens });
  }
  /** Sem a lista, os dragões de fábrica continuam valendo. */
  async function carregar(pedido: Promise<RespostaDaRota<'GET /loja/itens'>> = pedir('GET', '/loja/itens')) {
    const antes = anuncios;
    const resposta = await pedido.catch(() => null);
    if (resposta && antes === anuncios) aplicar(resposta.itens);
  }

  const abrir = abridor(
    nucleo,
    () => import('./loja.ts'),
    ({ abrirLoja }) => abrirLoja(nucleo, { doar, gerenciar, recarregar: carregar }),
  );
  const gerenciar = abridor(
    nucleo,
    () => import('./painel.ts'),
    ({ abrirPainelDaLoja }) => abrirPainelDaLoja(nucleo, { aplicar }),
  );

  const novidades = criarFila({
    async preparar(id: string) {
      // O anúncio pode chegar antes do catálogo que traz a arte.
      if (!especialPorId(id)) await carregar();
      const item = especialPorId(id);
      if (!item || item.aVenda === false) return null;
      const { novidade } = await comFolha(import('./novidade.ts'));
      return novidade(nucleo, item, () => {
        novidades.esvaziar();
        abrir();
      });
    },
    aoVerTodos: () => pedir('POST', '/loja/novidades/vistas').catch(() => {}),
  });

  casca.acoesDoTopo.append(
    botao([icone(BARRACA), el('span', { class: 'rotulo' }, 'Recompensas')], abrir, {
      class: 'topo-acao',
      id: 'btn-loja',
      title: 'Recompensas',
      'aria-label': 'Recompensas',
    }),
  );

  let caiu = false;
  ligacao.aoCair(() => {
    caiu = true;
  });
  ligacao.aoConectar(() => {
    // O que mudou na loja durante uma queda não se ouviu.
    if (caiu) carregar();
    caiu = false;
  });
  ligacao.ouvir('loja:itens', ({ itens }) => aplicar(itens));
  notificacoes.aoAbrir('loja', abrir);
  ligacao.ouvir('loja:novidade', ({ id }) => {
    novidades.por(id);
    if (document.hasFocus()) return;
    notificacoes.mostrar({
      titulo: '✨ Nova borda nas Recompensas!',
      corpo: 'Uma borda nova acabou de chegar. Venha ver como fica na sua foto!',
    });
  });

  return {
    abrir,
    carregar,
    mostrarNovidades: () => anunciarGuardados(nucleo, () => novidades.porGuardados(pagina.estado.eu?.lojaNovidades)),
  };
}
