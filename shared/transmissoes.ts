/*
 * Keeps in memory the screens and cameras being streamed, with the host and viewers of each.
 * `transmissoes` maps a stream id to its stream, and `porSocket` maps a connection to the ids it
 * hosts and watches; `marcar` and `desmarcar` keep the second in step with the first. A stream
 * enters through `iniciar` or `importar`. When its host drops and there is a grace period,
 * `desconectar` sets `hostSumiuEm`; then `retomar` clears it, or `coletar` removes the stream once
 * the period has passed. The removing methods return what they took out, so the caller can tell
 * the viewers.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { ehRegistro } from './protocolo/campos.ts';
import type { Transmissao } from './protocolo/registros.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';
import { cortar } from './regras/texto.ts';

const TITULO_MAX = 80;
const SEM_TITULO = 'Transmissão';

/** Uma transmissão com o que nunca sai do servidor: a chave de retomada e as conexões. */
export interface TransmissaoViva extends Omit<Transmissao, 'espectadores'> {
  /**
   * Null for an imported stream that nobody has resumed yet. After a drop it keeps the old
   * connection's id, which `retomar` needs to unmark it.
   */
  hostSocket: string | null;
  /** Conexão de quem assiste → conta. */
  espectadores: Map<string, string>;
  /**
   * Null while the host is connected; otherwise the moment the connection dropped or the stream
   * was imported. A stream with a value here is hidden from `daSala` and refuses new viewers.
   */
  hostSumiuEm: number | null;
  tokenRetomada: string;
  /** Contas que assistiam antes de uma troca de versão e ainda não voltaram. */
  aReligar: Set<string>;
}

/** A transmissão como passa de uma versão do servidor para a outra. */
export interface TransmissaoExportada extends Omit<Transmissao, 'espectadores'> {
  tokenRetomada: string;
  /**
   * Accounts without repeats, not connections: `importar` turns them into `aReligar`.
   */
  espectadores: string[];
}

/**
 * Reverse index by connection, so a drop or a channel exit finds its streams without walking
 * through them all.
 */
interface PorSocket {
  transmitindo: Set<string>;
  assistindo: Set<string>;
}

interface Opcoes {
  ehMembro: (salaId: string, usuarioId: string) => boolean;
  estaNoCanal: (canalId: string, socketId: string) => boolean;
  /**
   * With zero, a stream ends as soon as its host drops, instead of waiting for them.
   */
  gracaMs?: number;
  /**
   * Counted per room and per kind: with the default of 8, cameras don't use up the places of
   * screens.
   */
  maxPorSala?: number;
  now?: () => number;
}

interface Pedido {
  salaId: string;
  canalId: string | null | undefined;
  usuarioId: string;
  titulo?: string;
  fonte?: string;
  tipo?: string;
}

/**
 * Anything other than 'camera', missing or malformed values included, counts as a screen.
 */
const tipoCerto = (tipo: unknown): 'tela' | 'camera' => (tipo === 'camera' ? 'camera' : 'tela');
const rotulo = (texto: unknown): string => (typeof texto === 'string' ? cortar(texto, TITULO_MAX) : '');

/**
 * `timingSafeEqual` throws when the lengths differ, so they are compared first. A token that isn't
 * text becomes an empty buffer, because `Buffer.from` would throw on undefined.
 */
function mesmoToken(um: string, outro: unknown): boolean {
  const [a, b] = [Buffer.from(um), Buffer.from(typeof outro === 'string' ? outro : '')];
  return a.length === b.length && timingSafeEqual(a, b);
}

/** As telas e câmeras no ar. O vídeo vai direto entre as pessoas; aqui fica só quem transmite e quem assiste. */
export class Transmissoes {
  readonly gracaMs: number;
  private readonly ehMembro: Opcoes['ehMembro'];
  private readonly estaNoCanal: Opcoes['estaNoCanal'];
  private readonly maxPorSala: number;
  private readonly now: () => number;
  private readonly transmissoes = new Map<string, TransmissaoViva>();
  private readonly porSocket = new Map<string, PorSocket>();

  constructor({ ehMembro, estaNoCanal, gracaMs = 45_000, maxPorSala = 8, now = Date.now }: Opcoes) {
    if (!ehMembro) throw new Error('ehMembro é obrigatório');
    if (!estaNoCanal) throw new Error('estaNoCanal é obrigatório');
    this.ehMembro = ehMembro;
    this.estaNoCanal = estaNoCanal;
    this.gracaMs = gracaMs;
    this.maxPorSala = maxPorSala;
    this.now = now;
  }

  private marcar(socketId: string, lado: keyof PorSocket, id: string): void {
    const entrada = this.porSocket.get(socketId) ?? { transmitindo: new Set(), assistindo: new Set() };
    entrada[lado].add(id);
    this.porSocket.set(socketId, entrada);
  }

  private desmarcar(socketId: string | null, lado: keyof PorSocket, id: string): void {
    const entrada = this.porSocket.get(socketId ?? '');
    entrada?.[lado].delete(id);
    // The entry goes once both sets are empty, so the size of `porSocket` counts just the
    // connections that host or watch something.
    if (socketId && entrada?.transmitindo.size === 0 && entrada.assistindo.size === 0) this.porSocket.delete(socketId);
  }

  /**
   * Ids without a stream are skipped. The result is a new array, so callers can remove streams
   * while walking through it.
   */
  private das(ids: Iterable<string> | undefined): TransmissaoViva[] {
    return [...(ids ?? [])].flatMap((id) => this.transmissoes.get(id) ?? []);
  }

  /** Quem chamou ainda precisa avisar os espectadores, então a lista deles fica no registro. */
  private tirar(transmissao: TransmissaoViva): void {
    this.transmissoes.delete(transmissao.id);
    this.desmarcar(transmissao.hostSocket, 'transmitindo', transmissao.id);
    for (const socketId of transmissao.espectadores.keys()) this.desmarcar(socketId, 'assistindo', transmissao.id);
  }

  /**
   * The refusals come before the first change, so a refused request leaves the state as it was. A
   * connection may host one screen and one camera at the same time.
   */
  iniciar(hostSocket: string, pedido: Pedido): Resultado<{ transmissao: TransmissaoViva }> {
    const { salaId, canalId, usuarioId } = pedido;
    const tipo = tipoCerto(pedido.tipo);
    const camera = tipo === 'camera';
    if (!this.ehMembro(salaId, usuarioId)) return falha('Você não participa dessa sala.');
    if (!canalId || !this.estaNoCanal(canalId, hostSocket)) return falha('Entre num canal de voz para transmitir.');
    // Streams waiting for their host don't take a place: with a limit of 8, seven connected
    // screens and two waiting ones still leave room for another.
    const noAr = [...this.transmissoes.values()].filter(
      (outra) => outra.salaId === salaId && outra.tipo === tipo && outra.hostSumiuEm === null,
    );
    if (noAr.length >= this.maxPorSala) {
      return falha(camera ? 'Já há câmeras demais ligadas nessa sala.' : 'Já há transmissões demais nessa sala.');
    }
    // Looks at this connection's marks, not at the account, so the same person can stream a second
    // screen from another device.
    if (this.das(this.porSocket.get(hostSocket)?.transmitindo).some((outra) => outra.tipo === tipo)) {
      return falha(camera ? 'Sua câmera já está ligada.' : 'Você já está transmitindo.');
    }

    // Line breaks and runs of spaces in the title become one space before it is cut, and a title
    // with nothing left becomes `SEM_TITULO`; `fonte` may stay empty. The 12 random bytes give an
    // id of 16 characters, the 24 a token of 32.
    const transmissao: TransmissaoViva = {
      id: randomBytes(12).toString('base64url'),
      salaId,
      canalId,
      usuarioId,
      hostSocket,
      tipo,
      titulo: rotulo((pedido.titulo ?? '').replace(/\s+/g, ' ').trim()) || SEM_TITULO,
      fonte: rotulo(pedido.fonte),
      espectadores: new Map(),
      criadoEm: this.now(),
      hostSumiuEm: null,
      tokenRetomada: randomBytes(24).toString('base64url'),
      aReligar: new Set(),
    };
    this.transmissoes.set(transmissao.id, transmissao);
    this.marcar(hostSocket, 'transmitindo', transmissao.id);
    return { ok: true, transmissao };
  }

  assistir(
    id: string,
    socketId: string,
    usuarioId: string,
  ): Resultado<{ transmissao: TransmissaoViva }> | (ReturnType<typeof falha> & { canalId?: string | null }) {
    const transmissao = this.transmissoes.get(id);
    if (!transmissao) return falha('Transmissão não encontrada.');
    if (!this.ehMembro(transmissao.salaId, usuarioId)) return falha('Você não participa dessa sala.');
    if (transmissao.hostSumiuEm !== null) return falha('O transmissor está reconectando.');
    if (transmissao.hostSocket === socketId) return falha('Você é o transmissor.');
    const { canalId } = transmissao;
    // A stream imported without a channel is refused here too. The channel goes back with the
    // refusal, so the caller knows which one to enter.
    if (!canalId || !this.estaNoCanal(canalId, socketId)) {
      return falha('Entre no canal de voz para assistir.', { canalId });
    }
    // Keyed by connection: asking again replaces the entry instead of adding a viewer, while two
    // devices of one account count as two.
    transmissao.espectadores.set(socketId, usuarioId);
    this.marcar(socketId, 'assistindo', id);
    return { ok: true, transmissao };
  }

  retomar(
    id: string,
    token: unknown,
    socketId: string,
    usuarioId: string,
  ): Resultado<{ transmissao: TransmissaoViva }> {
    const transmissao = this.transmissoes.get(id);
    if (!transmissao) return falha('Transmissão não encontrada.');
    // Only a waiting stream can be taken over, so a second connection with the right token can't
    // push out a host who is still connected. Being in the voice channel isn't required here.
    if (transmissao.hostSumiuEm === null) return falha('Essa transmissão já tem um transmissor ativo.');
    if (transmissao.usuarioId !== usuarioId) return falha('Essa transmissão não é sua.');
    if (!mesmoToken(transmissao.tokenRetomada, token)) return falha('Token inválido.');
    if (!this.ehMembro(transmissao.salaId, usuarioId)) return falha('Você não participa dessa sala.');
    // `desconectar` leaves the old connection marked while the stream waits. Without this step
    // that mark would outlive the change of host.
    this.desmarcar(transmissao.hostSocket, 'transmitindo', id);
    transmissao.hostSocket = socketId;
    transmissao.hostSumiuEm = null;
    this.marcar(socketId, 'transmitindo', id);
    return { ok: true, transmissao };
  }

  pararDeAssistir(id: string, socketId: string): TransmissaoViva | null {
    const transmissao = this.transmissoes.get(id);
    // `delete` answers whether the connection was watching, so null covers both an unknown stream
    // and someone who wasn't a viewer.
    if (!transmissao?.espectadores.delete(socketId)) return null;
    this.desmarcar(socketId, 'assistindo', id);
    return transmissao;
  }

  encerrar(id: string, socketId: string): TransmissaoViva | null {
    const transmissao = this.transmissoes.get(id);
    // An unknown id gives undefined here, which differs from the connection's id, so one
    // comparison covers both refusals.
    if (transmissao?.hostSocket !== socketId) return null;
    this.tirar(transmissao);
    return transmissao;
  }

  /** A conexão caiu: o que ela transmitia espera por ela, o que ela assistia segue sem ela. */
  desconectar(socketId: string): { orfas: TransmissaoViva[]; saiuDe: TransmissaoViva[] } {
    const entrada = this.porSocket.get(socketId);
    // Both lists are taken before anything changes, since `tirar` and `pararDeAssistir` edit these
    // same sets and may drop the entry.
    const orfas = this.das(entrada?.transmitindo);
    const saiuDe = this.das(entrada?.assistindo);
    for (const transmissao of orfas) {
      // The viewers, `hostSocket` and the host's mark stay as they are while the stream waits.
      // Without a grace period the stream is removed, but it still comes back in `orfas`.
      if (this.gracaMs > 0) transmissao.hostSumiuEm = this.now();
      else this.tirar(transmissao);
    }
    for (const { id } of saiuDe) this.pararDeAssistir(id, socketId);
    return { orfas, saiuDe };
  }

  /** Encerra as transmissões cujo dono não voltou a tempo. */
  coletar(): TransmissaoViva[] {
    const agora = this.now();
    // The period has to be exceeded: with 45,000 ms and a drop at 100,000, the stream still waits
    // at 145,000 and goes at 145,001. Nothing in this class sets a timer, so the caller has to
    // call this regularly.
    const vencidas = [...this.transmissoes.values()].filter(
      ({ hostSumiuEm }) => hostSumiuEm !== null && agora - hostSumiuEm > this.gracaMs,
    );
    for (const transmissao of vencidas) this.tirar(transmissao);
    return vencidas;
  }

  /** Também as que esperam pelo dono, e as de quem voltou de uma queda sem voltar à voz. */
  encerrarTodas(quais: (transmissao: TransmissaoViva) => boolean): TransmissaoViva[] {
    // The list is complete before the first removal, so `quais` judges the streams as they stood
    // at the start.
    const nelas = [...this.transmissoes.values()].filter(quais);
    for (const transmissao of nelas) this.tirar(transmissao);
    return nelas;
  }

  /**
   * Goes by the connection's marks, so it doesn't reach an imported stream that still waits, which
   * belongs to no connection; `encerrarTodas` does.
   */
  encerrarAoSairDoCanal(socketId: string, canalId: string): TransmissaoViva[] {
    const dela = this.das(this.porSocket.get(socketId)?.transmitindo).filter((outra) => outra.canalId === canalId);
    for (const transmissao of dela) this.tirar(transmissao);
    return dela;
  }

  pararDeAssistirAoSairDoCanal(socketId: string, canalId: string): TransmissaoViva[] {
    const dela = this.das(this.porSocket.get(socketId)?.assistindo).filter((outra) => outra.canalId === canalId);
    for (const { id } of dela) this.pararDeAssistir(id, socketId);
    return dela;
  }

  /** Só o transmissor e cada um dos seus espectadores trocam sinais. */
  podeSinalizar(de: string, para: string): boolean {
    // Tried in both directions because either side may send. Two viewers of the same stream get
    // false, as neither hosts it.
    const liga = (host: string, espectador: string) =>
      this.das(this.porSocket.get(host)?.transmitindo).some(
        (transmissao) => transmissao.hostSocket === host && transmissao.espectadores.has(espectador),
      );
    return liga(de, para) || liga(para, de);
  }

  /** Câmeras abrem sozinhas para o canal inteiro; só telas contam. */
  estaAssistindo(socketId: string): boolean {
    return this.das(this.porSocket.get(socketId)?.assistindo).some(({ tipo }) => tipo !== 'camera');
  }

  /**
   * Oldest first. `sort` reorders the new array that `filter` made, not the map.
   */
  daSala(salaId: string): Transmissao[] {
    return [...this.transmissoes.values()]
      .filter((transmissao) => transmissao.salaId === salaId && transmissao.hostSumiuEm === null)
      .sort((uma, outra) => uma.criadoEm - outra.criadoEm)
      .map((transmissao) => this.publica(transmissao));
  }

  /** Os canais com alguma transmissão, também as que esperam pelo dono. */
  canaisDaSala(salaId: string): string[] {
    // A stream of another room, or one without a channel, becomes an empty list, which `flatMap`
    // drops. A channel with a screen and a camera appears twice.
    return [...this.transmissoes.values()].flatMap((outra) => (outra.salaId === salaId && outra.canalId) || []);
  }

  /**
   * The fields are named one by one, so the token and the connections stay out unless someone adds
   * them here. Viewers become a count of connections.
   */
  publica({
    id,
    salaId,
    canalId,
    usuarioId,
    tipo,
    titulo,
    fonte,
    espectadores,
    criadoEm,
  }: TransmissaoViva): Transmissao {
    return { id, salaId, canalId, usuarioId, tipo, titulo, fonte, espectadores: espectadores.size, criadoEm };
  }

  buscar(id: string): TransmissaoViva | null {
    return this.transmissoes.get(id) ?? null;
  }

  exportar(): TransmissaoExportada[] {
    return [...this.transmissoes.values()].map((transmissao) => {
      // The count is dropped because the list of accounts takes its name. Accounts still in
      // `aReligar` go along, so they survive a second change in a row: ana on two devices plus bia
      // still missing gives ana and bia once each.
      const { espectadores: _, ...publica } = this.publica(transmissao);
      return {
        ...publica,
        tokenRetomada: transmissao.tokenRetomada,
        espectadores: [...new Set([...transmissao.espectadores.values(), ...transmissao.aReligar])],
      };
    });
  }

  /** Uma transmissão da versão anterior entra esperando pelo dono. O arquivo pode trazer qualquer coisa. */
  importar(exportada: unknown): TransmissaoViva | null {
    if (!ehRegistro(exportada)) return null;
    const { id, salaId, canalId, usuarioId, tokenRetomada, espectadores, criadoEm } = exportada;
    // These four are required and can't be empty; the remaining fields fall back to a default.
    const textos = [id, salaId, usuarioId, tokenRetomada];
    if (!textos.every((texto) => typeof texto === 'string' && texto)) return null;
    // A stream already here wins over the imported one, so importing twice doesn't reset it.
    if (this.transmissoes.has(String(id))) return null;
    const agora = this.now();
    // The grace period starts at the import, however long the change took. With no connection yet,
    // nothing is marked in `porSocket`.
    const transmissao: TransmissaoViva = {
      id: String(id),
      salaId: String(salaId),
      canalId: typeof canalId === 'string' ? canalId : null,
      usuarioId: String(usuarioId),
      hostSocket: null,
      tipo: tipoCerto(exportada.tipo),
      titulo: rotulo(exportada.titulo) || SEM_TITULO,
      fonte: rotulo(exportada.fonte),
      espectadores: new Map(),
      criadoEm: typeof criadoEm === 'number' ? criadoEm : agora,
      hostSumiuEm: agora,
      tokenRetomada: String(tokenRetomada),
      aReligar: new Set(Array.isArray(espectadores) ? espectadores.map(String) : []),
    };
    this.transmissoes.set(transmissao.id, transmissao);
    return transmissao;
  }

  /** As transmissões do canal que a conta assistia antes da troca de versão; cada uma, uma vez. */
  paraReligar(usuarioId: string, canalId: string): TransmissaoViva[] {
    // `delete` comes last on purpose: it both answers and crosses the account off. A stream whose
    // host is still away keeps the account for a later call.
    return [...this.transmissoes.values()].filter(
      (transmissao) =>
        transmissao.canalId === canalId && transmissao.hostSumiuEm === null && transmissao.aReligar.delete(usuarioId),
    );
  }

  estatisticas(): { transmissoes: number; espectadores: number; sockets: number } {
    // Someone watching two streams counts twice here. `sockets` also includes dropped hosts whose
    // streams still wait.
    const espectadores = [...this.transmissoes.values()].reduce((soma, outra) => soma + outra.espectadores.size, 0);
    return { transmissoes: this.transmissoes.size, espectadores, sockets: this.porSocket.size };
  }
}
