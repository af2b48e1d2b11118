/*
 * Builds the message log and the writing form, then wires the parts of a conversation to each
 * other and to the server's announcements. An announced message change goes first into the room's
 * diary and then, if that room is on screen, to the list that draws it. The parts need one another
 * in a circle, so some receive arrow functions that read constants declared further down; those
 * may only run once the setup has finished. What is returned lets the rest of the client open
 * rooms and channels, jump to a message and add cards to messages.
 */
import type { Mensagem } from '../../protocolo/registros.ts';
import { criarAnexoPendente } from '../anexos/pendente.ts';
import { textoDaFalha } from '../api.ts';
import { ligarColarEArrastar, ligarColarGlobal } from '../colar-e-soltar.ts';
import { el } from '../dom.ts';
import { criarBotaoDeEmoji } from '../emoji/botao.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { escVaiAoInicio } from '../ui/index.ts';
import { criarConversaAberta } from './aberta.ts';
import { ligarCabeca } from './cabeca.ts';
import { criarCanalAberto } from './canal.ts';
import { criarDiarios } from './diario.ts';
import { criarCaixa } from './escrever/caixa.ts';
import { criarEnvio } from './escrever/envio.ts';
import { criarEscritas } from './escrever/escritas.ts';
import { criarMais } from './escrever/mais.ts';
import { criarCompositor } from './escrever/resposta-ou-edicao.ts';
import { criarRodapeDoChat } from './escrever/rodape.ts';
import { criarSugestoesDeComandos } from './escrever/sugestoes.ts';
import { criarAcoesDoChat } from './mensagens/acoes.ts';
import { criarBarra } from './mensagens/barra.ts';
import { acompanharODia, horaDaMensagem } from './mensagens/hora.ts';
import { criarLeitura } from './mensagens/leitura.ts';
import { criarLidos } from './mensagens/lidos.ts';
import { controleChat } from './mensagens/lista.ts';
import { type CartaoDoTexto, criarMensagem, pintarMensagem } from './mensagens/mensagem.ts';
import { apagaram, autorMudou, chegou, mudou, reagiram } from './mensagens/mudancas.ts';
import { ligarPresenca } from './presenca.ts';
import { criarVazio } from './vazio.ts';

/** A conversa aberta: o que se lê, o que se escreve, e ir de uma a outra. */
export function ligarConversa(nucleo: Nucleo, { abrirPerfil }: { abrirPerfil: AbrirPerfil }) {
  const { api, plataforma, pagina, ligacao, casca, aviso, avatar } = nucleo;
  const { estado, euId, salaAtual, canalAtual } = pagina;
  const diarios = criarDiarios();
  const presenca = ligarPresenca(nucleo);

  const chat = el('section', { class: 'chat', id: 'chat', role: 'log', 'aria-label': 'Mensagens' });
  /** O segundo clique de um duplo tiraria o voto ou a reação que o primeiro deu. */
  const soUmaVez = (evento: MouseEvent) => {
    // The click's detail counts clicks in a row: 1 for the first, 2 for the second of a double
    // click. Clicks outside a button pass untouched.
    if (evento.detail > 1 && evento.target instanceof Element && evento.target.closest('button'))
      evento.stopPropagation();
  };
  // Listening in the capture phase stops the extra click before it reaches the button; in the
  // bubbling phase the button would already have acted.
  chat.addEventListener('click', soUmaVez, true);
  // The arrow function delays reading envio, a constant created near the end of the setup. Passing
  // envio.enviar directly would throw here.
  const caixa = criarCaixa(() => envio.enviar());
  const { entrada, linha, formulario } = caixa;
  ligarCabeca(nucleo, { caixa, abrirPerfil });
  casca.conversa.append(chat, formulario);

  const vazio = criarVazio(pagina);
  const leitura = criarLeitura(ligacao);
  // The callbacks read opcoesDaMensagem, acoes and aberta, all declared later, so the list must
  // not draw a message or return to the present during this call.
  const lista = controleChat({
    chat,
    criarMensagem: (m, agrupada) => criarMensagem(m, agrupada, opcoesDaMensagem),
    pintarMensagem: (elemento, m, agrupada) => pintarMensagem(elemento, m, agrupada, opcoesDaMensagem),
    criarBarra: (m) => criarBarra(m, acoes),
    // Room and channel come from the message itself, so older messages are asked for where that
    // message lives, even if another channel has been opened meanwhile.
    carregarAntes: (m, quantas) => api.mensagens(m.sala_id, m.id, m.canal_id, quantas),
    marcarLida: leitura.leu,
    vazio: () => vazio,
    aoVoltarAoPresente: () => aberta.abrirCanal(canalAtual() ?? ''),
  });
  acompanharODia(chat, lista.crescer);
  const rodape = criarRodapeDoChat({
    antesDe: formulario,
    entrada,
    avisar: () =>
      ligacao.contar('chat:digitando', { salaId: salaAtual() ?? undefined, canalId: canalAtual() ?? undefined }),
    euId,
    salaAtual,
    canalAtual,
  });
  const ultimaMinha = () => lista.ultimaDe(euId() ?? '');
  const compositor = criarCompositor({ antesDe: linha, entrada, ultimaMinha, aviso });
  criarSugestoesDeComandos({
    antesDe: linha,
    entrada,
    // Asked again at each input, so a bot that joins later counts at once. With no room detail
    // loaded the answer is false and no command is suggested.
    ativo: () => estado.detalhe?.membros.some(({ bot }) => bot) ?? false,
  });
  const acoes = criarAcoesDoChat(nucleo, {
    compositor,
    // Only reaches messages the list already holds; when destacar finds none, the person is told
    // to scroll. irParaMensagem, below, fetches the surroundings instead.
    irPara(id) {
      if (lista.destacar(id)) return;
      aviso('Essa mensagem é mais antiga — role o chat para cima para encontrá-la.');
    },
  });

  const anexo = criarAnexoPendente(nucleo, { antesDe: linha, focar: caixa.focar });
  const escritas = criarEscritas(nucleo, { entrada, compositor, anexo });
  /** Onde não se escreve, um arquivo ficaria preso na caixa: ela mesma diz por quê. */
  const receber = (arquivos: File[]) => (entrada.disabled ? aviso(entrada.placeholder, true) : anexo.receber(arquivos));
  const mais = criarMais(nucleo, receber, (canalId) => aberta.abrirCanal(canalId));
  caixa.acrescentar(mais.botao, mais.escolher, criarBotaoDeEmoji(nucleo, entrada));
  for (const lugar of [formulario, chat]) ligarColarEArrastar(lugar, receber);
  ligarColarGlobal(receber, { seVazio: plataforma.areaDeTransferencia?.colarImagem });

  // The array is shared by reference with the message options, and reconhecer pushes into it
  // later. Replacing it with a new array would leave the options holding the old one.
  const cartoes: CartaoDoTexto[] = [];
  const opcoesDaMensagem = {
    cartoes,
    avatar,
    hora: horaDaMensagem,
    acoes,
    nucleo,
    crescer: lista.crescer,
    abrirPerfil,
    // A failure to reload the rooms is swallowed on purpose, so that opening the room is still
    // tried.
    async aoEntrar({ id }: { id: string }): Promise<void> {
      await nucleo.carregarSalas().catch(() => {});
      await aberta.abrirSala(id);
    },
  };

  const lidos = criarLidos(ligacao);
  const canal = criarCanalAberto(nucleo, { diarios, lista, lidos, rodape });
  const aberta = criarConversaAberta(nucleo, { diarios, lista, lidos, canal, presenca, caixa, escritas });
  const { abrirSala, abrirCanal, trocarDetalhe, mostrarInicio, esquecerSala, salaPronta } = aberta;
  const envio = criarEnvio(nucleo, { formulario, escritas, salaPronta, ultimaMinha });

  // Holds the last permissions as text, such as "true,false,true". The joined text has commas even
  // when its parts are empty, so it never equals the initial empty string and the first notice
  // always rebuilds the bar. After that, only a real change of permission does.
  let podia = '';
  pagina.observar(['detalhe', 'canalAtual'], () => {
    const pode = [acoes.podeModerar(), acoes.podeFixar(), acoes.podeEscrever()].join();
    if (pode !== podia) lista.refazerBarra();
    podia = pode;
  });

  ligacao.ouvir('chat:mensagem', ({ salaId, mensagem }) => {
    const { canal_id: canalId, usuario_id: autor } = mensagem;
    // Noted before the room check, so rooms that are off screen keep their changes too. The same
    // order holds for edits, reactions and deletions.
    diarios.anotar(salaId, { mudanca: chegou(mensagem), canalId });
    if (salaId !== salaAtual()) return;
    // Whoever sent a message has stopped typing, even if it went to another channel of this room;
    // only the line below looks at the channel.
    rodape.parou(autor);
    if (canalId === canalAtual()) lista.adicionar(mensagem, { minha: autor === euId() });
  });
  ligacao.ouvir('chat:editada', ({ salaId, mensagem }) => {
    diarios.anotar(salaId, { mudanca: mudou(mensagem) });
    if (salaId === salaAtual()) lista.atualizar(mensagem);
  });
  ligacao.ouvir('chat:reacoes', ({ salaId, mensagemId, reacoes }) => {
    diarios.anotar(salaId, { mudanca: reagiram(mensagemId, reacoes) });
    if (salaId === salaAtual()) lista.aplicar(reagiram(mensagemId, reacoes));
  });
  ligacao.ouvir('usuario:atualizado', ({ usuario }) => lista.aplicar(autorMudou(usuario)));
  ligacao.ouvir('chat:apagada', ({ salaId, mensagemId }) => {
    diarios.anotar(salaId, { mudanca: apagaram(mensagemId) });
    if (salaId !== salaAtual()) return;
    // Drops a reply to, or an edit of, the deleted message and gives back the waiting draft. For
    // any other message it does nothing.
    compositor.esquecer(mensagemId);
    lista.remover(mensagemId);
  });
  ligacao.ouvir('chat:digitando', rodape.digitando);
  ligacao.ouvir('musica:carregando', rodape.carregando);
  // Counts the drops so that a recovery can tell whether the connection fell again while it was
  // waiting.
  let quedas = 0;
  ligacao.aoCair(() => {
    quedas++;
    lista.faltar(true);
  });
  ligacao.aoVoltarAOuvir(async () => {
    // If the count is 1 here and another drop makes it 2 during aberta.voltar, the two differ and
    // the list stays marked as incomplete; the next recovery clears it.
    const ate = quedas;
    escritas.conferirAlvo();
    if (estado.eu) await aberta.voltar();
    if (ate === quedas) lista.faltar(false);
    // estado.eu is read again because the session may have ended during the wait. Pending sends
    // are checked only after the conversation has been brought back.
    if (estado.eu) await envio.conferir();
  });
  ligacao.aoConectar(leitura.soltar);
  pagina.observarJa(['pedida', 'canalAtual'], leitura.soltar);
  document.addEventListener('visibilitychange', leitura.soltar);
  window.addEventListener('pagehide', leitura.soltar);
  document.addEventListener('keydown', (evento) => {
    // The order matters: lista.esc is consulted only for an Escape that would lead home, and when
    // it returns true the key is spent and the conversation stays open.
    if (pagina.modo() !== 'inicio' && escVaiAoInicio(evento) && !lista.esc()) mostrarInicio();
  });

  return {
    abrirSala,
    abrirCanal,
    trocarDetalhe,
    mostrarInicio,
    esquecerSala,
    ondeEscrevia: escritas.ondeEscrevia,
    /** Se a pessoa lê este canal agora: o que chega nele não fica por ler. */
    lendo: (salaId: string, canalId: string) => salaId === salaAtual() && canalId === canalAtual() && lista.lendo(),
    lerDeNovo: lista.lerDeNovo,
    /** Um canal está lido, neste aparelho ou noutro. */
    aoLer: lidos.aoLer,
    fixar: acoes.fixar,
    /** Um recurso ligado depois também põe o seu cartão nas mensagens. */
    reconhecer: (cartao: CartaoDoTexto) => void cartoes.push(cartao),
    /** Abre uma conversa para ver o que há de novo nela. A que já está na tela vai até o fim. */
    async verNovas({ salaId, canalId }: { salaId: string; canalId: string | null }): Promise<void> {
      // Compares with the room asked for, not the one shown, so a room still loading is not taken
      // for a different one. Without an open channel the room is opened again. A null canalId in
      // the open room just goes to the end.
      if (salaId !== estado.pedida || !canalAtual()) await abrirSala(salaId, { canalId });
      else if (canalId && canalId !== canalAtual()) await abrirCanal(canalId);
      else lista.irAoFim();
    },
    async irParaMensagem({ id, sala_id: salaId, canal_id: canalId }: Mensagem): Promise<void> {
      // Told to the list before anything opens, since opening the room or channel below already
      // makes use of the list.
      lista.visitar(canalId);
      // A room that does not open ends the jump here, with no further notice.
      if (salaId !== salaAtual() && !(await abrirSala(salaId, { canalId }))) return;
      if (canalId !== canalAtual()) await abrirCanal(canalId);
      if (lista.destacar(id)) return;
      try {
        // Reached only when the message is not among those already in the list: the server is
        // asked for the ones around it.
        const { mensagens } = await api.aoRedor(salaId, canalId, id);
        // An answer without the wanted id means that the message is gone. The channel is compared
        // again after the wait, because the person may have moved on, and these messages would
        // then land in the wrong channel.
        if (!mensagens.some((m) => m.id === id)) aviso('Essa mensagem não existe mais.', true);
        else if (canalId === canalAtual()) lista.abrirEm(mensagens, id);
      } catch (erro) {
        aviso(textoDaFalha(erro), true);
      }
    },
  };
}

export type Conversa = ReturnType<typeof ligarConversa>;
