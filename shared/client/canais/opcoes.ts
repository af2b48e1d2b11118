/*
 * Makes the buttons for creating and editing channels and categories, and loads the dialogs behind
 * them on demand. The title button is made once and follows the permission by watching the room
 * detail, while the category and row buttons check it when they are built, so they depend on the
 * lists being redrawn. The handlers import a settings module through trazer and do nothing more
 * when it yields no module.
 */
import type { Canal, Categoria } from '../../protocolo/registros.ts';
import { botaoDeIcone } from '../botoes.ts';
import type { Conversa } from '../conversa/index.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { umaPorVez } from '../tela-a-pedido.ts';

/** Os botões de quem cuida dos canais, na lateral. O que eles abrem só vem com o primeiro clique. */
export function ligarOpcoes(nucleo: Nucleo, { abrirCanal }: Conversa) {
  const { pagina, trazer } = nucleo;
  const criar = umaPorVez(async (tipo: Canal['tipo'], categoriaId: string | null = null) => {
    // Read before the import is awaited, so the channel goes to the room where the click happened,
    // even if another is opened while the module loads.
    const salaId = pagina.salaAtual();
    const modulo = await trazer(import('../ajustes/canal.ts'));
    modulo?.abrirCriarCanal(nucleo, { salaId, tipo, categoriaId, abrirCanal });
  });
  const editarCanal = umaPorVez(async (canal: Canal) =>
    (await trazer(import('../ajustes/canal.ts')))?.abrirEditarCanal(nucleo, canal),
  );
  const editarCategoria = umaPorVez(async (categoria: Categoria) =>
    (await trazer(import('../ajustes/categoria.ts')))?.abrirEditarCategoria(nucleo, categoria),
  );

  return {
    /** O botão que fica no título de uma lista de canais. */
    criarCanal(tipo: Canal['tipo']): HTMLElement {
      const dica = tipo === 'voz' ? 'Criar canal de voz' : 'Criar canal de texto';
      const novo = botaoDeIcone(dica, ICONES.novo, () => criar(tipo), { 'data-id': `criar ${tipo}` });
      pagina.observar(['detalhe'], () => {
        // The button outlives redraws of the lists, so a permission gained or lost later shows up
        // without rebuilding it.
        novo.hidden = !pagina.posso('gerenciar_canais');
      });
      return novo;
    },
    // Without the permission the result is an empty list, not null. Creating from a category asks
    // for a text channel with that category's id.
    botoesDaCategoria: (categoria: Categoria): HTMLElement[] =>
      pagina.posso('gerenciar_canais')
        ? [
            botaoDeIcone('Criar canal nesta categoria', ICONES.novo, () => criar('texto', categoria.id), {
              'aria-label': `Criar canal na categoria ${categoria.nome}`,
              'data-id': `criar ${categoria.id}`,
            }),
            botaoDeIcone('Editar categoria', ICONES.mais, () => editarCategoria(categoria), {
              'aria-label': `Editar categoria ${categoria.nome}`,
              'data-id': `opções ${categoria.id}`,
            }),
          ]
        : [],
    /** A linha de um canal, com o botão dele para quem pode mudá-lo. */
    comOpcoes: (linha: HTMLElement, canal: Canal): HTMLElement =>
      canal.gerenciar || pagina.posso('gerenciar_canais')
        ? el(
            'div',
            { class: 'com-opcoes' },
            linha,
            botaoDeIcone('Opções do canal', ICONES.mais, () => editarCanal(canal), {
              'aria-label': `Opções de ${canal.nome}`,
              'data-id': `opções ${canal.id}`,
            }),
          )
        : linha,
  };
}
