/*
 * Builds one page of the application and wires its pieces to each other. State, connection, chat
 * list, room rail, conversation and sending are created once, in an order that matters: a piece
 * read directly must already exist, while one created further down is reached only inside a
 * callback. Then the server events and the controls are connected, and the start-up loads the
 * account, the rooms and the conversation to show, in that order. Pieces share the same live state
 * object and ask for the current room and channel at the moment of use.
 */
import { criarAjustes } from '../ajustes/index.ts';
import { BASE, pedir, quorbelApi, textoDaFalha, vigiarSessao } from '../api.ts';
import { pintarIconeSala } from '../avatares.ts';
import { aoApagarNoutraAba, apagarTudo, criarCacheDeSalas } from '../cache-salas.ts';
import { criarAcoesDoChat } from '../chat/acoes.ts';
import { criarCompositor } from '../chat/compositor.ts';
import { controleChat } from '../chat/lista.ts';
import { criarMensagem } from '../chat/mensagem.ts';
import { criarRodapeDoChat } from '../chat/rodape.ts';
import { criarSugestoesDeComandos } from '../chat/sugestoes.ts';
import { ligarDicas } from '../dicas.ts';
import { el } from '../dom.ts';
import { criarNotificacoes } from '../notificacoes.ts';
import { sons } from '../sons.ts';
import { criarTrilha } from '../trilha/index.ts';
import { criarMenuContexto, criarTorradas } from '../ui/index.ts';
import { avatar } from './avatar.ts';
import { criarCanalAberto } from './canal.ts';
import { criarConta } from './conta.ts';
import { ligarControles } from './controles.ts';
import { criarConversa, lembrada } from './conversa.ts';
import { criarDiarios } from './diario.ts';
import { criarEnvio } from './envio.ts';
import { criarEstado } from './estado.ts';
import { ouvirChat, ouvirPresenca, ouvirSala } from './eventos.ts';
import { criarGavetas } from './gavetas.ts';
import { insistir } from './insistir.ts';
import { criarLigacao } from './ligacao.ts';
import type { Pagina } from './pagina.ts';
import { criarRascunhos } from './rascunhos.ts';
import { criarEntradas } from './salas.ts';
import { criarTela } from './tela.ts';
import { criarSonsDasTransmissoes } from './transmissoes.ts';
import { criarAvisoDeVersao } from './versao.ts';

export type { Pagina } from './pagina.ts';

/**
 * Built once, since creating a formatter costs far more than using it for each message. Five past
 * nine comes out as 09:05.
 */
const HORA = new Intl.DateTimeFormat('pt-BR', { hour: '2-digit', minute: '2-digit' });

/**
 * A function, not a ready element: a node can sit in only one place, so each use gets a new one.
 */
const canalVazio = () =>
  el(
    'div',
    { class: 'chat-vazio' },
    el('span', { 'aria-hidden': 'true' }, '👋'),
    el('b', {}, 'Este é o começo da conversa'),
    el('p', {}, 'Manda a primeira mensagem ou sobe uma transmissão.'),
  );

/** Leva ao login, uma vez só, e de lá de volta para cá. */
function criarSaidaParaLogin() {
  // Several requests can find the session gone at about the same time, and only the first may
  // navigate. The path and query are encoded whole, so /x?sala=7 travels as %2Fx%3Fsala%3D7 and
  // its ? does not mix with the login's own query.
  let indo = false;
  return () => {
    if (indo) return;
    indo = true;
    location.replace(`${BASE}/entrar?voltar=${encodeURIComponent(location.pathname + location.search)}`);
  };
}

/**
 * Liga uma página do aplicativo: junta as peças, abre a conexão e leva a pessoa à conversa em que estava. Cada
 * peça recebe funções, nunca o estado: ele muda debaixo dela.
 */
export function ligarPagina(elementos: Pagina): void {
  // Abrir uma sala reescreve o endereço: o que veio nele se lê antes de tudo.
  const pergunta = new URLSearchParams(location.search);
  const aoPerderSessao = criarSaidaParaLogin();
  vigiarSessao(aoPerderSessao);
  // A conexão aberta sobrevive à sessão: sem perguntar, esta aba continuaria falando por quem já saiu.
  aoApagarNoutraAba(() => quorbelApi.eu().catch(() => {}));

  const pagina = criarEstado();
  // These functions read the state when called, so they can be taken out of pagina, but their
  // results should not be kept across an await.
  const { estado, euId, salaAtual, canalAtual } = pagina;
  const { entrada, formulario } = elementos;
  const aviso = criarTorradas(elementos.torradas);
  const diarios = criarDiarios();
  const cache = criarCacheDeSalas({ usuarioId: euId });

  let pedidosDeSalas = 0;
  async function carregarSalas(): Promise<void> {
    // With requests 1 and 2 under way, the counter is 2: if answer 1 comes last, it is dropped.
    // The dropped call still resolves, so whoever awaited it goes on with the list then in the
    // state; a failed request rejects to the caller.
    const vez = ++pedidosDeSalas;
    const salas = await quorbelApi.listarSalas();
    // Uma resposta atrasada traria de volta o que já mudou.
    if (vez !== pedidosDeSalas) return;
    estado.salas = salas;
    trilha.desenhar();
  }

  const ligacao = criarLigacao({
    aoMudar(situacao) {
      elementos.conexao.textContent = situacao;
      elementos.conexao.dataset.situacao = situacao;
    },
    async aoConectar() {
      // Before the account is known there is nothing to bring back: iniciar does the first load by
      // itself.
      if (!estado.eu) return;
      carregarSalas().catch(() => {});
      // The room list runs alongside and may fail alone. The check of unanswered texts waits for
      // the conversation, and does not run if that step rejects.
      await conversa.aoConectar();
      await envio.conferir();
    },
    aoPerderSessao,
  });

  const lista = controleChat({
    chat: elementos.chat,
    // acoes is created further down; the arrow reads it only when a message is drawn, so no
    // message may be drawn before then.
    criarMensagem: (m, agrupada) => criarMensagem(m, agrupada, { avatar, hora: (ms) => HORA.format(ms), acoes }),
    // Room and channel come from the message itself, not from the screen, so older messages belong
    // to the same channel even if the person has moved on.
    carregarAntes: (m) => quorbelApi.mensagens(m.sala_id, m.id, m.canal_id),
    marcarLida: ({ sala_id: salaId, canal_id: canalId, id: mensagemId }) =>
      ligacao.avisar('chat:lido', { salaId, canalId, mensagemId }),
    vazio: canalVazio,
    aoVoltarAoPresente: () => conversa.abrirCanal(canalAtual() ?? ''),
  });
  const rodape = criarRodapeDoChat({
    antesDe: formulario,
    entrada,
    avisar: () =>
      ligacao.avisar('chat:digitando', { salaId: salaAtual() ?? undefined, canalId: canalAtual() ?? undefined }),
    euId,
    salaAtual,
    canalAtual,
  });
  const ultimaMinha = () => lista.ultimaDe(euId() ?? '');
  const compositor = criarCompositor({ antesDe: elementos.linhaDaEntrada, entrada, ultimaMinha });
  const rascunhos = criarRascunhos(entrada, canalAtual);
  criarSugestoesDeComandos({
    antesDe: elementos.linhaDaEntrada,
    entrada,
    ativo: () => estado.detalhe?.membros.some(({ bot }) => bot) ?? false,
  });

  const trilha = criarTrilha({
    lista: elementos.listaSalas,
    obterSalas: () => estado.salas,
    // A que ainda está abrindo já é a escolhida, e a de antes volta com um clique.
    salaAtual: () => conversa.salaPedida(),
    canalAtual,
    pintarIcone: (bolha, sala) => pintarIconeSala(bolha, sala, quorbelApi.salaIconeUrl(sala.id)),
    aoAbrir: (salaId) => conversa.abrirSala(salaId),
    // Resting on a room fetches it ahead into the cache; the open one is skipped, being already
    // here.
    aoPassar: (salaId) => {
      if (salaId !== salaAtual()) cache.preBuscar(salaId, () => quorbelApi.abrirSala(salaId));
    },
    aoSilenciar: (salaId, muda) =>
      quorbelApi.silenciarSala(salaId, muda).catch((erro) => aviso(textoDaFalha(erro), true)),
    aoMudarNaoLidas() {
      const total = trilha.naoLidas();
      // 0 gives Quorbel, 7 gives (7) Quorbel and 120 gives (99+) Quorbel.
      document.title = total > 0 ? `(${total > 99 ? '99+' : total}) Quorbel` : 'Quorbel';
    },
    vozes: quorbelApi.vozDasSalas,
    avatar,
    menu: criarMenuContexto(),
    aviso,
  });
  const gavetas = criarGavetas(elementos);
  const tela = criarTela({
    elementos,
    pagina,
    trilha,
    gavetas,
    avatar,
    aviso,
    aoAbrirCanal: (canalId) => conversa.abrirCanal(canalId),
  });
  const transmissoes = criarSonsDasTransmissoes({
    euId,
    silenciada: () => trilha.estaMuda(salaAtual() ?? ''),
  });

  const acoes = criarAcoesDoChat({
    perguntar: ligacao.perguntar,
    euId,
    canalAtual,
    // Asked at each use, because a new role can change the answer while the room is open. In a
    // direct conversation posso is false.
    podeModerar: () => pagina.posso('gerenciar_mensagens'),
    podeFixar: () => estado.detalhe?.podeFixar ?? false,
    compositor,
    aviso,
    irPara(id) {
      if (lista.destacar(id)) return;
      aviso('Essa mensagem é mais antiga — role o chat para cima para encontrá-la.');
    },
  });
  const canal = criarCanalAberto({
    pagina,
    ligacao,
    diarios,
    cache,
    lista,
    compositor,
    rodape,
    rascunhos,
    trilha,
    aviso,
  });
  // The pieces above that use conversa do so inside callbacks; canal, trilha and tela are handed
  // over as values and must exist by now.
  const conversa = criarConversa({
    pagina,
    ligacao,
    diarios,
    cache,
    lista,
    canal,
    trilha,
    tela,
    aviso,
    carregarSalas,
    aoVerTransmissoes: transmissoes.conhecer,
  });
  // Comes after conversa because salaPronta is read from it right here, not later through an
  // arrow.
  const envio = criarEnvio({
    pagina,
    entrada,
    compositor,
    rascunhos,
    acoes,
    ligacao,
    salaPronta: conversa.salaPronta,
    ultimaMinha,
    aviso,
  });

  /** Salas das quais a própria pessoa está saindo. */
  const saindo = new Set<string>();
  // The request has already started when it gets here, but the room is marked in the same turn,
  // before an event can be handled. The mark keeps the person's own departure from being announced
  // as a removal or a deleted room. It is lifted on failure too, or later events of that room
  // would stay ignored.
  async function deixarSala(salaId: string, pedido: Promise<unknown>): Promise<void> {
    saindo.add(salaId);
    try {
      await pedido;
      // Asked after the wait, since the person may have switched rooms during the request.
      if (salaId === salaAtual()) await conversa.largarSala();
      else await conversa.esquecerSala(salaId);
    } catch (erro) {
      aviso(textoDaFalha(erro), true);
    } finally {
      saindo.delete(salaId);
    }
  }
  const ajustes = criarAjustes({
    pedir,
    aviso,
    avatar,
    contexto: () => estado,
    linkDe: (codigo) => `${location.origin}${BASE}/convite/${codigo}`,
    sairDaSala: (salaId) => deixarSala(salaId, quorbelApi.sairDaSala(salaId)),
    excluirSala: (salaId) => deixarSala(salaId, quorbelApi.excluirSala(salaId)),
  });
  const entradas = criarEntradas({
    aviso,
    async aoEntrar({ id }) {
      // The list comes first, so the new room is already in it when it opens.
      await carregarSalas();
      await conversa.abrirSala(id);
    },
  });
  const notificacoes = criarNotificacoes({
    euId,
    // With channel x of a room open, a notice for x or for no particular channel counts as seen,
    // and one for channel y does not. In a direct conversation the room alone decides.
    vendo: (salaId, canalId) =>
      salaId === salaAtual() && (canalId === null || pagina.modo() === 'dm' || canalId === canalAtual()),
    silenciada: trilha.estaMuda,
    async abrir({ salaId, canalId }) {
      // Stops if the room did not open. The channel is asked for only when opening the room did
      // not already land on it.
      if (salaId !== salaAtual() && !(await conversa.abrirSala(salaId))) return;
      if (canalId && canalId !== canalAtual() && pagina.modo() === 'sala') await conversa.abrirCanal(canalId);
    },
    aoNaoLida(salaId, canalId) {
      trilha.marcarNaoLida(salaId, canalId);
      if (salaId === salaAtual()) tela.desenharCanais();
    },
    aviso,
  });
  const conta = criarConta({ elementos, pagina, tela, aviso });

  const pecas = {
    pagina,
    ligacao,
    diarios,
    lista,
    compositor,
    rodape,
    trilha,
    tela,
    conversa,
    aviso,
    carregarSalas,
    // A function over the live set, so handlers see rooms marked after they subscribed.
    estaSaindo: (salaId: string) => saindo.has(salaId),
  };
  ouvirChat(pecas);
  ouvirSala(pecas);
  ouvirPresenca(pecas);
  // Inside this handler lista is the list of transmissions and hides the chat list of the same
  // name.
  ligacao.ouvir('sala:transmissoes', ({ salaId, transmissoes: lista }) => {
    if (salaId === salaAtual()) transmissoes.mudaram(lista);
  });
  ligacao.ouvir('notif:mensagem', notificacoes.aoMensagem);
  ligacao.ouvir('perfil:status', ({ status }) => conta.mudouStatus(status));
  ligacao.ouvir('usuario:atualizado', ({ usuario }) => conta.aoUsuarioAtualizado(usuario));
  ligacao.ouvir('conta:excluida', () => {
    // What is stored locally goes before the page is left, since navigation ends this script.
    apagarTudo();
    location.replace(`${BASE}/`);
  });
  ligacao.ouvir('servidor:versao', criarAvisoDeVersao(elementos.torradas));

  ligarDicas();
  // Browsers hold sound back until the person acts. Each listener fires once, but a click and a
  // key can both come, so destravar may run twice.
  for (const evento of ['pointerdown', 'keydown'] as const) {
    document.addEventListener(evento, sons.destravar, { once: true });
  }
  ligarControles({ elementos, pagina, lista, conversa, envio, ajustes, entradas });

  async function iniciar(): Promise<void> {
    estado.eu = await quorbelApi.eu();
    // Sem sessão, a página já está a caminho do login.
    if (!estado.eu) return;
    conta.desenhar();
    await carregarSalas();
    // A room in the address wins over a direct conversation, and both over the remembered one. An
    // empty parameter counts as absent.
    const alvo = pergunta.get('sala') || pergunta.get('dm') || lembrada();
    if (alvo) await conversa.abrirSala(alvo, { silencioso: true });
    else conversa.mostrarInicio();
    notificacoes.iniciar();
  }
  insistir(() =>
    iniciar().catch((erro) => {
      aviso(`Falha ao carregar: ${textoDaFalha(erro)}`, true);
      // Thrown again after the notice so that insistir learns of the failure; swallowed here, it
      // would look like a finished start. Another attempt begins again from the account.
      throw erro;
    }),
  ).catch(() => {});
}
