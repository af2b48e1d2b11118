import type { Canal, Categoria } from '../../protocolo/registros.ts';
import type { Conversa } from '../conversa/index.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

/** Os botões de quem cuida dos canais, na lateral. O que eles abrem só vem com o primeiro clique. */
export function ligarOpcoes(nucleo: Nucleo, { abrirCanal }: Conversa) {
  const { pagina, tentar } = nucleo;
  const botao = (dica: string, desenho: string, id: string, aoClicar: () => unknown) =>
    el(
      'button',
      { type: 'button', class: 'btn-icone', title: dica, 'aria-label': dica, 'data-id': id, onclick: aoClicar },
      icone(desenho),
    );
  async function criar(tipo: Canal['tipo'], categoriaId: string | null = null): Promise<void> {
    const salaId = pagina.salaAtual();
    const modulo = await tentar(import('../ajustes/canal.ts'));
    modulo?.abrirCriarCanal(nucleo, { salaId, tipo, categoriaId, abrirCanal });
  }
  const editarCanal = async (canal: Canal) =>
    (await tentar(import('../ajustes/canal.ts')))?.abrirEditarCanal(nucleo, canal);
  const editarCategoria = async (categoria: Categoria) =>
    (await tentar(import('../ajustes/categoria.ts')))?.abrirEditarCategoria(nucleo, categoria);

  return {
    /** O botão que fica no título de uma lista de canais. */
    criarCanal(tipo: Canal['tipo']): HTMLElement {
      const dica = tipo === 'voz' ? 'Criar canal de voz' : 'Criar canal de texto';
      const novo = botao(dica, ICONES.novo, `criar ${tipo}`, () => criar(tipo));
      pagina.observar(['detalhe'], () => {
        novo.hidden = !pagina.posso('gerenciar_canais');
      });
      return novo;
    },
    botoesDaCategoria: (categoria: Categoria): HTMLElement[] =>
      pagina.posso('gerenciar_canais')
        ? [
            botao('Criar canal nesta categoria', ICONES.novo, `criar ${categoria.id}`, () =>
              criar('texto', categoria.id),
            ),
            botao('Editar categoria', ICONES.mais, `opções ${categoria.id}`, () => editarCategoria(categoria)),
          ]
        : [],
    /** A linha de um canal, com o botão dele para quem pode mudá-lo. */
    comOpcoes: (linha: HTMLElement, canal: Canal): HTMLElement =>
      canal.gerenciar || pagina.posso('gerenciar_canais')
        ? el(
            'div',
            { class: 'com-opcoes' },
            linha,
            botao('Opções do canal', ICONES.mais, `opções ${canal.id}`, () => editarCanal(canal)),
          )
        : linha,
  };
}
