/*
 * Binds the voice events of each socket to the registry `voz`, which holds who is in which
 * channel. Handlers change the registry first and announce afterwards, because the notices
 * describe the state already reached. People taken out through `tirarDaVoz`, and devices replaced
 * on entry, end up in `despedir`; a dropped connection and a deleted channel take their own paths,
 * since their broadcasts are treated differently. Moving a person to another channel changes
 * nothing here: it asks their page to leave and enter by itself.
 */
import * as bot from '../../shared/bot-musica.ts';
import type { LinhaDeCanal } from '../../shared/protocolo/registros.ts';
import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import type { Anuncios, Pedido } from '../../shared/protocolo/tempo-real.ts';
import { CANAL_CHEIO, type ParticipanteDaSala } from '../../shared/voz.ts';
import { FORA_DA_VOZ } from '../musica/index.ts';
import type { AvisosDeVoz } from './avisos-de-voz.ts';
import type { Conexao } from './conexoes.ts';
import type { Base } from './contexto.ts';
import type { LigacaoDireta } from './ligacao-direta.ts';
import type { Presenca } from './presenca.ts';
import type { SonsDaSala } from './sons-da-sala.ts';
import type { TransmissoesDoTempoReal } from './transmissoes.ts';

interface Partes {
  presenca: Presenca;
  avisosDeVoz: AvisosDeVoz;
  telas: TransmissoesDoTempoReal;
  sonsDaSala: SonsDaSala;
  ligacaoDireta: LigacaoDireta;
}

type Fim = Omit<Anuncios['voz:fim'], 'canalId'>;

const SEM_CANAL_DE_VOZ = 'Canal de voz não encontrado.';
const ESTADO = ['mudo', 'surdo', 'afk'] as const;

/** Entrar e sair dos canais de voz. O som vai direto entre as pessoas; aqui passam só os sinais. */
export function ligarVoz(base: Base, { presenca, avisosDeVoz, telas, sonsDaSala, ligacaoDireta }: Partes) {
  const { salas, canais, cargos, voz, musica, limites, log, ouvir, aConexao, paraSala } = base;
  const { avisarPresencaDeTodoJeito } = presenca;
  const { avisarVoz, avisarVozNaTrilha, avisarSaidaDaVoz } = avisosDeVoz;

  /** Quem o registro acabou de tirar de um canal. Quando foi o servidor que tirou, `fim` diz a cada conexão por quê. */
  function despedir(saidos: readonly ParticipanteDaSala[], fim?: Fim): void {
    // The first one speaks for all: channel and room are read from it, so a list must never mix
    // channels. An empty list ends here with no notice.
    const [um] = saidos;
    if (!um) return;
    const { canalId, salaId } = um;
    if (fim) for (const { socketId } of saidos) aConexao(socketId).emit('voz:fim', { canalId, ...fim });
    avisarSaidaDaVoz(canalId, salaId, saidos);
    telas.encerrarTransmissoesDaVoz(...saidos);
  }

  /** Conexões de um canal só. */
  function tirarDaVoz(socketIds: readonly string[], fim?: Fim): void {
    // `voz.sair` yields nothing for a connection outside voice, and `?? []` makes `flatMap` drop
    // it: with two ids and one of them in a channel, `saidos` has one entry.
    const saidos = socketIds.flatMap((socketId) => voz.sair(socketId) ?? []);
    despedir(saidos, fim);
  }

  function tirarDaSala(salaId: string, usuarioId: string, fim: Fim): void {
    // One call per connection keeps each list to a single channel, as `despedir` requires,
    // wherever the devices are.
    for (const { socketId } of voz.doUsuario(usuarioId, salaId)) tirarDaVoz([socketId], fim);
  }

  /** A conexão caiu. O que ela transmitia fica, e espera um pouco por ela. */
  function soltarVoz(socketId: string): void {
    const participante = voz.sair(socketId);
    if (participante) avisarSaidaDaVoz(participante.canalId, participante.salaId, [participante]);
  }

  /** O canal já não existe: quem estava nele sai de uma vez, com um aviso só à sala. */
  function aoExcluirCanal(canalId: string, salaId: string, fim: Fim = {}): void {
    const removidos = voz.esvaziarCanal(canalId);
    for (const participante of removidos) {
      telas.largarTransmissoes(participante);
      aConexao(participante.socketId).emit('voz:fim', { canalId, ...fim });
    }
    // Runs before the empty check: a broadcast can outlast the connection that made it, as
    // `soltarVoz` leaves it waiting, so a channel with nobody in it may still have some to close.
    telas.encerrarTodas((transmissao) => transmissao.canalId === canalId);
    if (removidos.length === 0) return;
    paraSala(salaId).emit('voz:estado', { salaId, canalId, participantes: [] });
    avisarVozNaTrilha(salaId);
    telas.avisarTransmissoes(salaId);
    for (const { afk, usuarioId } of removidos) if (afk) avisarPresencaDeTodoJeito(usuarioId);
    log('info', 'canal de voz excluído com gente dentro', { canalId, quantos: removidos.length });
  }

  ouvir('voz:entrar', (conexao, { canalId, retomar, mudo, surdo }) => {
    const { conta } = conexao.data;
    if (!limites.temFicha('entrarNaVoz', conexao)) return falha('Calma aí.');
    // Read before `voz.entrar`, which puts this connection in the new channel; afterwards the
    // registry could no longer tell the old one.
    const anterior = voz.participanteDoSocket(conexao.id);
    const entrada = voz.entrar(conexao.id, { canalId, usuario: conta, retomar, mudo, surdo });
    if (!entrada.ok) return entrada;
    const { canal, jaPresentes, substituidos } = entrada;
    const salaId = canal.sala_id;

    if (anterior && anterior.canalId !== canal.id) telas.encerrarTransmissoesDaVoz(anterior);
    // Entrar é dar sinal de vida.
    if (anterior?.afk || substituidos.some(({ afk }) => afk)) avisarPresencaDeTodoJeito(conta.id);
    // `voz.entrar` has already taken these devices out of the registry, so `tirarDaVoz` would find
    // nothing to announce. They go one at a time because each may come from a different channel.
    for (const outroAparelho of substituidos) {
      despedir([outroAparelho], { motivo: 'outro-aparelho' });
      log('info', 'voz assumida por outro aparelho', { por: conta.usuario });
    }
    log('info', 'entrou na voz', { canal: canal.nome, por: conta.usuario });

    const { socketId, usuarioId, usuario, cor, avatar } = entrada.participante;
    const chegada = { socketId, usuarioId, usuario, cor, avatar, mudo: entrada.participante.mudo, surdo };
    // Quem já estava espera a oferta de quem chega.
    for (const presente of jaPresentes) {
      aConexao(presente.socketId).emit('voz:entrou', { canalId: canal.id, participante: chegada });
    }
    avisarVoz(canal.id, salaId);
    // The sound is for someone new to the channel. A phone in channel A replaced by a computer in
    // A makes none; if the computer enters B, `canalId` differs and it plays, unless `retomar` was
    // asked.
    const jaEstava = [anterior, ...substituidos].some((antes) => antes?.canalId === canal.id);
    if (!retomar && !jaEstava) sonsDaSala.tocarEntrada(salaId, entrada.participante);
    telas.religarEspectador(conexao, canal.id);
    ligacaoDireta.aoEntrarNaVoz(salaId, conta.id);
    musica?.aoEntrarNaVoz(canal.id, salaId);
    return { ok: true, canal, participantes: jaPresentes, eu: conexao.id };
  });

  ouvir('voz:sair', (conexao) => tirarDaVoz([conexao.id]));

  ouvir('voz:estado', (conexao, estado) => {
    const { conta } = conexao.data;
    // Absence is asked per account and the registry is about to change, so it is read before
    // `definirEstado` and compared again at the end; presence is announced only when the answer
    // flipped.
    const parada = voz.estaAfk(conta.id);
    const antes = voz.participanteDoSocket(conexao.id);
    const participante = voz.definirEstado(conexao.id, estado);
    // Outside voice, or with the three fields unchanged, nothing is sent: muting twice in a row
    // announces once.
    if (!participante || ESTADO.every((campo) => participante[campo] === antes?.[campo])) return;
    avisarVoz(participante.canalId, participante.salaId);
    if (voz.estaAfk(conta.id) !== parada) avisarPresencaDeTodoJeito(conta.id);
  });

  /** Mover a si mesma a pessoa sempre pode. */
  function podeMover(conexao: Conexao, salaId: string, alvoId: string): Resultado {
    const { conta } = conexao.data;
    if (!salas.ehMembro(salaId, conta.id)) return falha('Sala não encontrada.');
    // Asked before permission and rank, so refused attempts also go through the limit, while
    // someone outside the room stops earlier.
    if (!limites.temFicha('chat', conexao)) return falha('Calma aí.');
    if (alvoId === conta.id) return { ok: true };
    if (!cargos.pode(salaId, conta.id, 'mover_membros')) {
      return falha('Você não tem permissão para mover membros.');
    }
    if (!cargos.acimaDe(salaId, conta.id, alvoId)) {
      return falha('Essa pessoa está acima (ou no mesmo nível) de você.');
    }
    return { ok: true };
  }

  // The id comes from the request, so a channel of another room or another type gives the same
  // `null` as one that doesn't exist, and the reply doesn't tell them apart.
  function canalDeVoz(salaId: string, canalId: string): LinhaDeCanal | null {
    const canal = canais.buscar(canalId);
    return canal?.sala_id === salaId && canal.tipo === 'voz' ? canal : null;
  }

  /** O bot não tem página que o leve: quem o move é o servidor. */
  function moverBot(por: string, { salaId, canalId }: Pedido<'voz:mover'>): Resultado {
    if (!musica) return falha(FORA_DA_VOZ);
    // No destination means out of voice: `undefined` skips the lookup and reaches `musica.mover`
    // as `null`.
    if (canalId !== undefined && !canalDeVoz(salaId, canalId)) return falha(SEM_CANAL_DE_VOZ);
    return musica.mover(salaId, canalId ?? null, por);
  }

  /** Sem destino a pessoa só sai; com um, é a página dela que sai e entra, com os direitos dela. */
  function moverPessoa(por: string, { salaId, usuarioId, canalId }: Pedido<'voz:mover'>): Resultado {
    const aparelhos = voz.doUsuario(usuarioId, salaId);
    if (aparelhos.length === 0) return falha('Essa pessoa não está na voz desta sala.');
    if (canalId === undefined) {
      tirarDaSala(salaId, usuarioId, { motivo: 'desconectado', por });
      return { ok: true };
    }
    const canal = canalDeVoz(salaId, canalId);
    if (!canal) return falha(SEM_CANAL_DE_VOZ);
    if (!canais.podeAcessar(canal, usuarioId)) return falha('Essa pessoa não pode entrar nesse canal.');
    const { id, nome, sala_id, tipo } = canal;
    // Devices already in the destination stay as they are. If that is all of them, `longe` is
    // empty, a full channel doesn't matter and the reply is `ok` with nothing sent.
    const longe = aparelhos.filter((aparelho) => aparelho.canalId !== id);
    // Ela sairia da chamada de agora, e não entraria em nenhuma.
    if (longe.length > 0 && voz.estaCheio(id)) return falha(CANAL_CHEIO);
    for (const { socketId } of longe) {
      aConexao(socketId).emit('voz:mover', { canal: { id, nome, sala_id, tipo }, por });
    }
    return { ok: true };
  }

  ouvir('voz:mover', (conexao, pedido) => {
    // The one membership and permission check for both kinds of move: neither `moverBot` nor
    // `moverPessoa` asks about who is calling.
    const guarda = podeMover(conexao, pedido.salaId, pedido.usuarioId);
    if (!guarda.ok) return guarda;
    const mover = bot.eh(pedido.usuarioId) ? moverBot : moverPessoa;
    return mover(conexao.data.conta.usuario, pedido);
  });

  ouvir('voz:sinal', (conexao, { para, dados }) => {
    const { conta } = conexao.data;
    if (typeof para !== 'string' || !dados || !limites.temFicha('sinal', conexao)) return;
    if (bot.ehSocket(para)) musica?.sinal(conexao.id, para, dados);
    else if (voz.podeSinalizar(conexao.id, para)) {
      if (limites.cabeNaLinha(conexao, para, dados)) aConexao(para).emit('voz:sinal', { de: conexao.id, dados });
      // O que ia para quem acabou de sair da voz só se perde.
    } else if (voz.canalDoSocket(para) && limites.temFicha('sinalRecusado', conexao)) {
      // Only a target that is in voice but out of this connection's reach gets logged, and a
      // separate limit keeps repeated tries from filling the log.
      log('warn', 'sinalização de voz bloqueada', { de: conta.usuario });
    }
  });

  return { tirarDaVoz, tirarDaSala, soltarVoz, aoExcluirCanal };
}

export type VozDoTempoReal = ReturnType<typeof ligarVoz>;
