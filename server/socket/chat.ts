/*
 * Answers the events with which a person writes, reads and changes messages. A handler checks the
 * request, lets the services in `salas` do the work, returns their failure as it came, and only
 * after success tells the others. Changes to an existing message share the checks in `alcancar`,
 * and all but deletion add the block check in `podeMudar`. Reading and typing return no result:
 * readings are gathered and written in batches, and typing is held back by a per-connection clock.
 */
import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import type { Leitura } from '../../shared/salas/leituras.ts';
import { type Conexao, podeNaSala } from './conexoes.ts';
import type { Base } from './contexto.ts';
import type { EntregaDeMensagens } from './mensagens.ts';
import type { BotNoChat } from './musica.ts';
import { criarVotosEReacoes } from './votos-e-reacoes.ts';

/** As páginas mostram "digitando" por 3 s. */
const DIGITANDO_INTERVALO_MS = 2000;
const DIGITANDO_CANAIS_MAX = 50;

interface Partes {
  mensagens: EntregaDeMensagens;
  botNoChat: BotNoChat;
}

/** Escrever, e tudo o que se faz com uma mensagem. */
export function ligarChat(base: Base, { mensagens, botNoChat }: Partes): void {
  const { salas, canais, amigos, limites, agora, ouvir, tentar, aoUsuario, paraOCanal } = base;
  const votosEReacoes = criarVotosEReacoes(base);

  /** O que toda mudança numa mensagem confere antes do serviço, nesta ordem. */
  function alcancar(
    conexao: Conexao,
    { salaId, mensagemId }: { salaId: string; mensagemId: number },
    balde: 'chat' | 'reacao',
    devagar: string,
  ): Resultado {
    // The room comes before the token, so a request for a room out of reach costs nothing.
    if (!podeNaSala(salas, conexao, salaId)) return falha('Sala não encontrada.');
    if (!limites.temFicha(balde, conexao)) return falha(devagar);
    // A mensagem que não existe passa: quem responde por ela é o serviço.
    const canalId = salas.mensagens.mensagemDaSala(salaId, mensagemId)?.canal_id;
    // Gives the answer of a missing message, so as not to confirm that there is one in a channel
    // closed to this person.
    if (canalId && !canais.podeAcessar(canalId, conexao.data.conta.id)) return falha('Mensagem não encontrada.');
    return { ok: true };
  }

  /** Um bloqueio fecha a conversa a tudo o que a outra pessoa veria, menos apagar o que é seu. */
  function podeMudar(...pedido: Parameters<typeof alcancar>): Resultado {
    // The token is spent in here, so a request stopped by the block costs one too.
    const alcance = alcancar(...pedido);
    if (alcance.ok && amigos.dmBloqueada(pedido[1].salaId)) return falha('Vocês não podem conversar agora.');
    return alcance;
  }

  ouvir('chat:enviar', (conexao, pedido, depois) => {
    const { salaId, texto, anexoId, canalId, respostaId, enquete, figurinhaId } = pedido;
    if (!podeNaSala(salas, conexao, salaId)) return falha('Sala não encontrada.');
    if (!limites.temFicha('chat', conexao)) return falha('Devagar com as mensagens.');
    // A command the bot answers ends here: it is not stored as a message, and the block below is
    // not consulted.
    const doBot = botNoChat.comandar(conexao, pedido);
    if (doBot) return doBot;
    if (amigos.dmBloqueada(salaId)) {
      return falha('Sua mensagem não pôde ser entregue: vocês não podem conversar agora.');
    }
    const eu = conexao.data.conta.id;
    const extras = { enquete, figurinhaId };
    const enviada = salas.mensagens.enviarMensagem(salaId, eu, texto, anexoId, canalId, respostaId, extras);
    if (!enviada.ok) return enviada;
    const { mensagem } = enviada;
    mensagens.mostrarNoCanal(salaId, mensagem);
    mensagens.levarAConversa(salaId, mensagem);
    // A demora que se sente ao apertar Enter acaba aqui.
    depois(() => mensagens.notificarMensagem(salaId, mensagem));
    return { ok: true, mensagem };
  });

  ouvir('dm:enviar', (conexao, { usuarioId, texto }) => {
    const eu = conexao.data.conta.id;
    // The token comes before `abrirDm`, so someone over the limit does not get a conversation
    // opened by a refused request.
    if (!limites.temFicha('chat', conexao)) return falha('Devagar com as mensagens.');
    const conversa = amigos.abrirDm(eu, usuarioId);
    if (!conversa.ok) return conversa;
    const { salaId } = conversa;
    if (amigos.dmBloqueada(salaId)) return falha('Não é possível conversar com essa pessoa.');
    const enviada = salas.mensagens.enviarMensagem(salaId, eu, texto);
    if (!enviada.ok) return enviada;
    mensagens.aoNovaMensagem(salaId, enviada.mensagem);
    return { ok: true, salaId, mensagem: enviada.mensagem };
  });

  /** Numa sala cheia, centenas de pessoas leem a mesma mensagem na mesma volta do laço. */
  let lidas: Leitura[] = [];
  function gravarLidas(): void {
    const daVolta = lidas;
    // The list is swapped before writing. If `marcarLidas` throws, the next reading still finds an
    // empty list and schedules a new round; otherwise the length would stay above 1 and nothing
    // would be written again.
    lidas = [];
    // Only the readings that `marcarLidas` returns become notices, and they go to the person, so
    // their other devices clear too.
    for (const { usuarioId, ...lido } of salas.leituras.marcarLidas(daVolta)) aoUsuario(usuarioId, 'chat:lido', lido);
  }
  // A leitura pode chegar antes de a sala acabar de abrir, então só a participação conta.
  ouvir('chat:lido', ({ data: { conta } }, { salaId, canalId, mensagemId }) => {
    if (!canalId) return;
    // `push` returns the new length: of 300 readings in the same round, the first gets 1 and
    // schedules the write, and the other 299 just join the list.
    if (lidas.push({ salaId, usuarioId: conta.id, canalId, mensagemId }) > 1) return;
    setImmediate(() => tentar('chat:lido', gravarLidas));
  });

  ouvir('chat:editar', (conexao, pedido) => {
    const alcance = podeMudar(conexao, pedido, 'chat', 'Devagar com as mensagens.');
    if (!alcance.ok) return alcance;
    const { salaId, mensagemId, texto } = pedido;
    const editada = salas.acoes.editarMensagem(salaId, conexao.data.conta.id, mensagemId, texto);
    if (!editada.ok) return editada;
    const { mensagem, mudou } = editada;
    // Saving the same text gets a normal reply, but the others have nothing to redraw.
    if (mudou) paraOCanal(salaId, mensagem.canal_id).emit('chat:editada', { salaId, mensagem });
    return { ok: true, mensagem };
  });

  ouvir('chat:apagar', (conexao, pedido) => {
    const alcance = alcancar(conexao, pedido, 'chat', 'Devagar com as mensagens.');
    if (!alcance.ok) return alcance;
    const { salaId, mensagemId } = pedido;
    const apagada = salas.acoes.apagarMensagem(salaId, conexao.data.conta.id, mensagemId);
    if (!apagada.ok) return apagada;
    const canalId = apagada.mensagem.canal_id;
    paraOCanal(salaId, canalId).emit('chat:apagada', { salaId, canalId, mensagemId });
    // As páginas que a contaram por ler não teriam mais o que ler para a descontar.
    const fora = new Set(canais.quemNaoPode(canalId));
    // Those who cannot enter the channel are left out, or the notice would tell them of something
    // that happened in it.
    const emDia = salas.leituras.soFaltava(salaId, canalId, mensagemId).filter((id) => !fora.has(id));
    aoUsuario(emDia, 'chat:lido', { salaId, canalId, mensagemId });
    return { ok: true };
  });

  ouvir('chat:fixar', (conexao, pedido) => {
    const alcance = podeMudar(conexao, pedido, 'chat', 'Devagar.');
    if (!alcance.ok) return alcance;
    const { salaId, mensagemId, fixar } = pedido;
    const fixada = salas.acoes.fixar(salaId, conexao.data.conta.id, mensagemId, fixar);
    if (!fixada.ok) return fixada;
    const { mensagem } = fixada;
    paraOCanal(salaId, mensagem.canal_id).emit('chat:editada', { salaId, mensagem });
    return { ok: true, mensagem };
  });

  ouvir('chat:votar', (conexao, pedido) => {
    // Votes and reactions spend from the same `reacao` balance; only the text of the refusal
    // differs.
    const alcance = podeMudar(conexao, pedido, 'reacao', 'Calma aí com os votos.');
    if (!alcance.ok) return alcance;
    const { salaId, mensagemId, opcao } = pedido;
    const votada = salas.acoes.votar(salaId, conexao.data.conta.id, mensagemId, opcao);
    if (!votada.ok) return votada;
    votosEReacoes.votou(conexao, { salaId, mensagem: votada.mensagem });
    return { ok: true };
  });

  ouvir('chat:reagir', (conexao, pedido) => {
    const alcance = podeMudar(conexao, pedido, 'reacao', 'Calma aí com as reações.');
    if (!alcance.ok) return alcance;
    const { salaId, mensagemId, emoji } = pedido;
    const reagida = salas.acoes.reagir(salaId, conexao.data.conta.id, mensagemId, emoji);
    if (!reagida.ok) return reagida;
    const { mensagem, reacoes } = reagida;
    // Whoever reacted gets the list in the reply as well. The others hear through `votosEReacoes`,
    // which in a full room joins nearby reactions into one notice.
    votosEReacoes.reagiu(conexao, { salaId, canalId: mensagem.canal_id, mensagemId, reacoes });
    return { ok: true, reacoes };
  });

  /** Por conexão, quando cada canal soube por último que ela digita. */
  const avisados = new WeakMap<Conexao, Map<string, number>>();
  ouvir('chat:digitando', (conexao, { salaId, canalId = null }) => {
    const { id, usuario } = conexao.data.conta;
    const chave = canalId ?? salaId;
    const dela = avisados.get(conexao) ?? new Map<string, number>();
    // A channel not yet told counts from minus infinity, so the first notice passes. After that,
    // 1999 ms is too soon and 2000 is enough.
    if (agora() - (dela.get(chave) ?? Number.NEGATIVE_INFINITY) < DIGITANDO_INTERVALO_MS) return;
    if (!podeNaSala(salas, conexao, salaId)) return;
    // Keeps the map from growing with each channel id received. Clearing forgets the recent times,
    // so at worst a channel hears again before its 2 s are up.
    if (dela.size > DIGITANDO_CANAIS_MAX) dela.clear();
    // The time is noted before the checks on channel, block and token, so a notice they refuse
    // also waits out the interval.
    avisados.set(conexao, dela.set(chave, agora()));
    if ((canalId && !canais.podeAcessar(canalId, id)) || amigos.dmBloqueada(salaId)) return;
    if (!limites.temFicha('digitando', conexao)) return;
    const aviso = { salaId, canalId, usuario: { id, usuario } };
    paraOCanal(salaId, canalId, { menos: conexao.id }).emit('chat:digitando', aviso);
  });
}
