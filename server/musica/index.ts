/*
 * Turns chat text into actions of the music bot and passes voice events on to the session of the
 * room concerned. A chat line enters through comando, which parses it and checks that the bot
 * belongs to the room and may write there; atender then ends it as a refusal, a posted message, a
 * search request or a call into CONTROLES. Commands, signals and voice events find their session
 * in the shared Sessoes by salaId. What the bot says leaves through hooks that do nothing until
 * ligar fills them, so ligar has to run first. A timer looks over the sessions until encerrarTudo
 * stops it.
 */
import * as bot from '../../shared/bot-musica.ts';
import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import { aCada, type Relogio } from '../../shared/relogio.ts';
import type { Salas } from '../../shared/salas/index.ts';
import { umaLinha } from '../../shared/salas/texto.ts';
import type { ParticipanteDaSala, Voz } from '../../shared/voz.ts';
import { criarCartoes } from './cartoes.ts';
import { AJUDA, type Comando, type ComandoLido, lerComando } from './comandos.ts';
import { CONTROLES } from './controles.ts';
import { criarDownloads } from './downloads.ts';
import type { Espaco } from './espaco.ts';
import type { GanchosDoBot } from './ganchos.ts';
import { listarFila, mostrarAndamento } from './mostrar.ts';
import { criarPedidos, type Pedir } from './pedidos.ts';
import { BaixadorRemoto } from './remoto.ts';
import type { Casa } from './sessao.ts';
import { FORA_DA_VOZ, PROBLEMA, Sessoes } from './sessoes.ts';
import type { Youtube } from './youtube.ts';

/**
 * Time between two rounds of vigiar: a session can outlive the bot's removal from its room by
 * about this long.
 */
const VIGIA_MS = 15_000;
/** O que estes comandos fazem se ouve. Os outros, onde o bot não escreve, ficariam sem resposta. */
const SE_OUVEM: ReadonlySet<Comando> = new Set(['play', 'skip', 'stop', 'leave', 'pause', 'resume']);
const SEM_ESCREVER = 'Não posso escrever neste canal. Para eu responder aqui, me dê um cargo que possa.';

export { FORA_DA_VOZ, PROBLEMA } from './sessoes.ts';

/**
 * maxSessoes, criarTocador and criarConexoes are not read in this class. They reach Sessoes
 * through the spread of opcoes in the constructor, so a renamed key has to match there too.
 */
interface Opcoes extends Pick<Casa, 'voz' | 'criarTocador' | 'criarConexoes' | 'log'> {
  salas: Salas;
  youtube: Youtube;
  espaco: Espaco;
  /** Onde ficam os sons que os aplicativos mandam. */
  pastaRemoto: string;
  maxSessoes: number;
  agora?: () => number;
}

interface Escrito {
  usuario: { id: string; usuario: string };
  salaId: string;
  canalId: string | null;
  texto: string;
}

/** O bot de música: atende os comandos do chat, e toca nos canais de voz de várias salas ao mesmo tempo. */
export class Musica {
  readonly remoto: BaixadorRemoto;
  private readonly voz: Voz;
  private readonly salas: Salas;
  private readonly espaco: Espaco;
  private readonly sessoes: Sessoes;
  private readonly pedir: Pedir;
  private readonly vigia: Relogio;
  /**
   * The constructor captures this very object in its closures and hands it to Sessoes. That is why
   * ligar copies the real functions into it instead of assigning a new object, which the closures
   * would not see.
   */
  private readonly avisos: GanchosDoBot = {
    avisarEntrada() {},
    avisarVoz() {},
    avisarSaidaDaVoz() {},
    enviarSinal() {},
    emitirPara() {},
    postar() {},
    carregando() {},
  };

  constructor(opcoes: Opcoes) {
    const { voz, salas, youtube, espaco, pastaRemoto, log, agora = Date.now } = opcoes;
    const { avisos } = this;
    this.voz = voz;
    this.salas = salas;
    this.espaco = espaco;
    this.remoto = new BaixadorRemoto({
      raiz: pastaRemoto,
      espaco,
      log,
      agora,
      // The arrow looks emitirPara up at the moment of the call. Passing the function itself would
      // freeze the empty one from before ligar.
      emitir: (...aviso) => avisos.emitirPara(...aviso),
    });
    const downloads = criarDownloads({ voz, youtube, remoto: this.remoto, log });
    const porCartao = criarCartoes((...cartao) => avisos.carregando(...cartao));
    // agora comes after the spread so that the Date.now default holds when opcoes brings no clock.
    const sessoes = new Sessoes({ ...opcoes, avisos, downloads, porCartao, agora });
    this.sessoes = sessoes;
    this.pedir = criarPedidos({ voz, salas, sessoes, downloads, porCartao });
    // The caller builds espaco before there are any sessions, so the link back to them is attached
    // here.
    espaco.demoradas = () => sessoes.demoradas();
    this.vigia = aCada(VIGIA_MS, () => this.vigiar(), { log, falha: 'vigia do bot de música falhou' });
  }

  ligar(avisos: GanchosDoBot): void {
    Object.assign(this.avisos, avisos);
  }

  /**
   * True says only that the text parses. comando may still return null for it, as in a DM or for
   * /help in a room without the bot.
   */
  ehComando(texto: string): boolean {
    return lerComando(texto) !== null;
  }

  /** O que responder a quem escreveu, ou nada quando o texto é uma mensagem como as outras. */
  comando({ usuario, salaId, canalId, texto }: Escrito): Promise<Resultado> | Resultado | null {
    const lido = lerComando(texto);
    if (!lido || this.salas.ehDm(salaId)) return null;
    // Without the bot in the room, /play earns an explanation, while the other commands return
    // null and stay ordinary messages.
    if (!this.salas.membros.temBotMusica(salaId)) {
      if (lido.nome !== 'play') return null;
      return falha('O Bot de Música não está nesta sala. O dono ou um admin pode adicioná-lo no menu do nome da sala.');
    }
    if (this.sessoes.fechadas) return falha(PROBLEMA);
    const sessao = this.sessoes.da(salaId);
    // The permission asked about is the bot's own, not that of the person writing.
    const escreve = this.salas.mensagens.ondeEscrever(salaId, bot.ID, canalId).ok;
    // In a channel closed to the bot, /pause and a bare /play (resume) go through, while "/play
    // sol" is refused because its progress and outcome are told in writing, and so is "/volume
    // 80".
    if (!escreve && (!SE_OUVEM.has(lido.nome) || (lido.nome === 'play' && lido.args))) return falha(SEM_ESCREVER);
    // Runs before atender judges the command, so even a refused one moves the later announcements
    // to this channel. Where the bot can't write, the previous channel stays.
    if (sessao && canalId && escreve) sessao.canalTexto = canalId;
    return this.atender(lido, { usuario, salaId, canalId });
  }

  private atender({ nome, args }: ComandoLido, { usuario, salaId, canalId }: Omit<Escrito, 'texto'>) {
    const sessao = this.sessoes.da(salaId);
    // A session without a voice channel gives null here, so nobody counts as being together with
    // the bot.
    const juntos = sessao?.lugar.canalId && this.voz.doUsuario(usuario.id, salaId)[0]?.canalId === sessao.lugar.canalId;
    const dizer = (dito: string): Resultado => {
      this.avisos.postar(salaId, canalId, dito);
      return { ok: true };
    };
    switch (nome) {
      case 'help':
        return dizer(AJUDA);
      case 'np':
        if (!sessao?.atual) return falha('Não estou tocando nada agora.');
        return dizer(mostrarAndamento(sessao.atual, { posicao: sessao.posicao(), pausado: sessao.pausado }));
      case 'queue':
        if (!sessao?.atual && !sessao?.fila.length) return falha('A fila está vazia.');
        return dizer(listarFila(sessao));
      case 'play': {
        // A request with a term needs neither a session nor a shared channel at this point; those
        // decisions belong to pedir.
        if (args) return this.pedir({ usuario, salaId, canalId, termo: umaLinha(args) });
        if (!juntos || !sessao?.pausado) return falha('Diga o que tocar: /play <nome da música ou link do YouTube>');
        return CONTROLES.resume({ sessao, nome: usuario.usuario, args, dizer });
      }
      default:
        if (!sessao) return falha('Não estou tocando nada agora. Use /play para começar.');
        if (!juntos) return falha('Entre no canal de voz onde estou tocando para controlar a música.');
        return CONTROLES[nome]({ sessao, nome: usuario.usuario, args, dizer });
    }
  }

  /** Um sinal de uma página ao bot. */
  sinal(de: string, para: string, dados: unknown): void {
    // The room comes from the target socket, not from the sender. A target that is not in voice,
    // or a pair that podeSinalizar rejects, drops the signal silently.
    const salaId = this.voz.participanteDoSocket(para)?.salaId;
    if (salaId && this.voz.podeSinalizar(de, para)) this.sessoes.da(salaId)?.lugar.sinal(de, dados);
  }

  aoEntrarNaVoz(canalId: string, salaId: string): void {
    const sessao = this.sessoes.da(salaId);
    if (sessao?.lugar.canalId === canalId) sessao.aoChegarGente();
  }

  aoSairDaVoz({ canalId, salaId, socketId }: ParticipanteDaSala): void {
    const sessao = this.sessoes.da(salaId);
    // Lugar.sair clears canalId before announcing the departure, so the bot's own exit stops at
    // this comparison and doesn't end the session.
    if (sessao?.lugar.canalId !== canalId) return;
    // O bot só ainda se crê no canal de onde o tiraram: de onde sai por si, ele já sabe.
    if (bot.ehSocket(socketId)) sessao.encerrar();
    else sessao.aoSairGente(socketId);
  }

  /** Alguém leva o bot a outro canal, ou o tira da voz. */
  mover(salaId: string, canalId: string | null, por: string): Resultado {
    const sessao = this.sessoes.da(salaId);
    if (!sessao) return falha(FORA_DA_VOZ);
    // Asking for the current channel succeeds without reconnecting. Any other goes through
    // entrarNaVoz, and a refusal there leaves the bot in no channel, with its session still alive.
    if (canalId) return sessao.lugar.canalId === canalId ? { ok: true } : sessao.entrarNaVoz(canalId);
    sessao.encerrar(`🔌 ${por} me desconectou da voz.`);
    return { ok: true };
  }

  private vigiar(): void {
    for (const sessao of this.sessoes.todas()) {
      if (this.salas.membros.temBotMusica(sessao.salaId)) sessao.vigiar();
      else sessao.encerrar();
    }
  }

  /** O bot sai de todas as salas para não voltar, e nada do que ele abriu continua. */
  encerrarTudo(): void {
    // The timer goes first so that no further round touches closed sessions. Once Sessoes is
    // closed, comando answers PROBLEMA.
    this.vigia.parar();
    this.sessoes.fechar();
    this.remoto.encerrar();
    this.espaco.fechar();
  }
}
