/*
 * Connects the rooms' actions to the page: it adds the title, menu and buttons to the shell, asks
 * before leaving or deleting, and reacts to the server's events about rooms. The open room is read
 * from the page's state when a menu or button is used, and the action then holds on to that room
 * even if another one opens. Leaving and deleting mark the room while the request runs, so the
 * event handlers stay quiet about a loss the person asked for. Dialogs that aren't always needed
 * are imported on first use.
 */
import type { LinhaDaSala } from '../../protocolo/registros.ts';
import type { MembroDaSala } from '../../protocolo/rotas.ts';
import { direitosNa } from '../ajustes/direitos.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import type { Conversa } from '../conversa/index.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { umaPorVez } from '../tela-a-pedido.ts';
import { confirmar } from '../ui/index.ts';
import { criarEntradas } from './criar-ou-entrar.ts';

/** As salas em si: criar, entrar, convidar, sair e excluir. Cada diálogo guarda a sala para a qual foi aberto. */
export function ligarSalas(nucleo: Nucleo, conversa: Conversa) {
  const { api, pedir, pagina, ligacao, casca, aviso, menu, tentar, trazer, carregarSalas } = nucleo;
  const { estado, salaAtual } = pagina;
  const { adicionarSala, aceitarConvite } = criarEntradas(nucleo, {
    async aoEntrar({ id }) {
      // Sem a lista nova, a sala se abre do mesmo jeito.
      await carregarSalas().catch(() => {});
      await conversa.abrirSala(id);
    },
  });

  /** Salas das quais a própria pessoa está saindo: não é preciso que lhe contem. */
  const saindo = new Set<string>();
  // Shared end of leaving and deleting. The request has already started when it arrives here, but
  // the mark is set in the same turn, before any event from the server can be handled. The room is
  // forgotten only if the request succeeded, and the mark goes away either way, so a later removal
  // from the same room is announced.
  async function largar(salaId: string, pedido: Promise<unknown>): Promise<void> {
    saindo.add(salaId);
    if (await tentar(pedido)) await conversa.esquecerSala(salaId);
    saindo.delete(salaId);
  }

  async function perguntarSair({ id, nome }: LinhaDaSala, aoConfirmar?: () => void): Promise<void> {
    const sim = await confirmar({
      titulo: `Sair de "${nome}"?`,
      texto: 'Você só volta com um convite novo.',
      botao: 'Sair da sala',
      perigo: true,
    });
    if (!sim) return;
    // Runs after the yes and before the request finishes; cancelling skips both.
    aoConfirmar?.();
    await largar(id, api.sairDaSala(id));
  }

  async function perguntarExcluir({ id, nome }: LinhaDaSala, aoConfirmar?: () => void): Promise<void> {
    const sim = await confirmar({
      titulo: `Excluir "${nome}"?`,
      texto: 'Isso apaga a sala para todo mundo, com os canais e o chat junto. Não tem como desfazer.',
      botao: 'Excluir sala',
      perigo: true,
    });
    if (!sim) return;
    aoConfirmar?.();
    await largar(id, api.excluirSala(id));
  }

  // The strict `null` matters: a direct conversation has an object in `dm`, and with nothing open
  // the expression is `undefined`. Both give `null` here, so callers only see real rooms.
  const salaAberta = () => (estado.detalhe?.dm === null ? estado.detalhe : null);

  // The menu and the header button share this one wrapped function, so `umaPorVez` covers calls
  // from both.
  const convidar = umaPorVez(async (sala: LinhaDaSala) =>
    (await trazer(import('./convidar.ts')))?.convidarAmigos(sala, nucleo),
  );
  async function configurar(salaId: string): Promise<void> {
    const modulo = await trazer(import('../ajustes/index.ts'));
    // The person may have changed rooms while the module loaded. The settings open for the current
    // room, so they are dropped if it is no longer the one that was asked for.
    if (salaId === salaAtual()) modulo?.abrirAjustes(nucleo, { sair: perguntarSair, excluir: perguntarExcluir });
  }
  const criarCanal = async (salaId: string) =>
    (await trazer(import('../ajustes/canal.ts')))?.abrirCriarCanal(nucleo, { salaId, abrirCanal: conversa.abrirCanal });
  const criarCategoria = async (salaId: string) =>
    (await trazer(import('../ajustes/categoria.ts')))?.abrirCriarCategoria(nucleo, salaId);
  const mudarApelido = async (salaId: string, eu: MembroDaSala) =>
    (await trazer(import('../ajustes/apelido.ts')))?.abrirApelido(nucleo, salaId, eu);

  async function porBot(salaId: string): Promise<void> {
    if (!(await tentar(pedir('POST', `/salas/${salaId}/bot-musica`)))) return;
    aviso('Bot de Música adicionado! Entre num canal de voz e digite /play <música> no chat.');
  }
  async function tirarBot(salaId: string): Promise<void> {
    if (await tentar(pedir('DELETE', `/salas/${salaId}/bot-musica`))) aviso('Bot de Música removido da sala.');
  }

  function abrirMenu(): void {
    const detalhe = salaAberta();
    if (!detalhe) return;
    const { sala, membros } = detalhe;
    // Rights are worked out again at each opening, from the room as it is now. An entry the person
    // may not use becomes a falsy value in its group instead of an item.
    const { configurar: podeConfigurar, editarSala, posso, souDono, souEu } = direitosNa(detalhe, pagina.euId());
    // May be `undefined` when the member list doesn't include the person; the profile entry is
    // then left out.
    const eu = membros.find(souEu);
    const temBot = membros.some(({ bot }) => bot);
    menu.abrir(
      [
        [
          {
            texto: 'Convidar pessoas',
            icone: ICONES.convidar,
            classe: 'destaque',
            aoClicar: () => convidar(sala),
          },
          podeConfigurar && {
            texto: 'Configurações da sala',
            icone: ICONES.engrenagem,
            aoClicar: () => configurar(sala.id),
          },
          posso('gerenciar_canais') && {
            texto: 'Criar canal',
            icone: ICONES.canal,
            aoClicar: () => criarCanal(sala.id),
          },
          posso('gerenciar_canais') && {
            texto: 'Criar categoria',
            icone: ICONES.pasta,
            aoClicar: () => criarCategoria(sala.id),
          },
          editarSala && {
            texto: temBot ? 'Remover Bot de Música' : 'Adicionar Bot de Música',
            icone: ICONES.sons,
            // `temBot` was read when the menu opened, so the action always matches the label the
            // person clicked.
            aoClicar: () => (temBot ? tirarBot : porBot)(sala.id),
          },
        ],
        [
          eu && {
            texto: 'Editar meu perfil na sala',
            icone: ICONES.editar,
            aoClicar: () => mudarApelido(sala.id, eu),
          },
        ],
        [
          !souDono && {
            texto: 'Sair da sala',
            icone: ICONES.sair,
            classe: 'perigo',
            aoClicar: () => perguntarSair(sala),
          },
        ],
      ],
      casca.cabecaDaLateral,
      'aj-menu',
    );
  }

  const titulo = el('button', {
    type: 'button',
    class: 'lateral-titulo',
    id: 'titulo-sala',
    'data-modos': 'sala',
    onclick: abrirMenu,
  });
  casca.cabecaDaLateral.append(
    el('h2', { class: 'lateral-titulo', 'data-modos': 'inicio dm' }, 'Conversas'),
    titulo,
    botaoDeIcone('Opções da sala', ICONES.seta, abrirMenu, { class: 'btn-icone aj-seta', 'data-modos': 'sala' }),
  );
  pagina.observar(['detalhe'], () => {
    titulo.textContent = salaAberta()?.sala.nome ?? '';
  });

  const aoConvidar = () => {
    // Read at the click, not when the button is made, because the button outlives any one room.
    const detalhe = salaAberta();
    if (detalhe) convidar(detalhe.sala);
  };
  casca.cabecalho.append(
    botao([icone(ICONES.convidar), el('span', { class: 'rotulo' }, 'Convidar')], aoConvidar, {
      class: 'cabecalho-acao',
      id: 'btn-convidar',
      'aria-label': 'Convidar',
      'data-modos': 'sala',
    }),
  );

  casca.trilha.append(botaoDeIcone('Criar uma sala', ICONES.novo, adicionarSala, { class: 'bolha bolha-nova' }));

  ligacao.ouvir('conta:salas', () => void carregarSalas().catch(() => {}));
  ligacao.ouvir('sala:atualizada', ({ salaId, sala }) => {
    const detalhe = salaAberta();
    // Only the `sala` part is replaced; members, channels and the rest of the detail are kept. The
    // list is reloaded in any case, since the change may be to a room that isn't open.
    if (detalhe && salaId === detalhe.sala.id) pagina.mudar({ detalhe: { ...detalhe, sala } });
    carregarSalas().catch(() => {});
  });
  /** Quem falava na sala saiu também da voz, e pode estar a olhar para outra tela: ali a sala se diz pelo nome. */
  function avisarPerda(salaId: string, daTela: string, daChamada: (nome: string | undefined) => string): void {
    // The room on screen wins over the one in the call, so a person in both gets one notice. A
    // loss in neither place is silent.
    if (salaId === salaAtual()) aviso(daTela, true);
    else if (salaId === estado.chamada.salaId)
      aviso(daChamada(estado.salas.find(({ id }) => id === salaId)?.nome), true);
  }
  ligacao.ouvir('sala:membros', ({ salaId, membros }) => {
    // The event carries the new member list. If the person is still in it, someone else came or
    // went and there is nothing to do.
    if (saindo.has(salaId) || membros.some(({ id }) => id === pagina.euId())) return;
    avisarPerda(
      salaId,
      'Você não faz mais parte dessa sala.',
      (nome) => `Você saiu da voz: não faz mais parte da sala "${nome}".`,
    );
    // Comes after the notice, which needs to compare the id with the room still on screen.
    conversa.esquecerSala(salaId);
  });
  ligacao.ouvir('sala:excluida', ({ salaId }) => {
    if (saindo.has(salaId)) return;
    // This belongs to whatever is open, which may not be the deleted room. That does no harm: the
    // text built from it is shown only when `salaId` is the one on screen.
    const dm = estado.detalhe?.dm;
    // Uma conversa direta só acaba com a conta de um dos dois, e não está entre as salas.
    avisarPerda(salaId, dm ? `${dm.outro.usuario} excluiu a conta.` : 'Essa sala foi excluída.', (nome) =>
      nome ? `Você saiu da voz: a sala "${nome}" foi excluída.` : 'A chamada acabou: a outra pessoa excluiu a conta.',
    );
    conversa.esquecerSala(salaId);
  });

  return { aceitarConvite, adicionarSala };
}
