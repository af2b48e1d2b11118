/*
 * Keeps in memory who is in each voice channel and through which connection. `canais` holds the
 * participants by channel and connection, and `porSocket` gives the channel of a connection;
 * `entrar` and `sair` change the two together, so a connection is in one channel at most and an
 * empty channel has no entry. `entrar` does its checks first, then takes out the account's other
 * devices and the connection's previous channel, and returns who left and who was already there.
 * The remaining methods query these maps, or edit the stored participants in place.
 */
import type { LinhaDeCanal, Participante } from './protocolo/registros.ts';
import { falha, type Resultado } from './protocolo/resultado.ts';

/**
 * Bots take up places too.
 */
export const MAX_POR_CANAL = 12;
export const SEM_CANAL = 'Canal não encontrado.';
export const CANAL_CHEIO = `Esse canal de voz está cheio (máximo ${MAX_POR_CANAL}).`;

/** Uma conexão num canal de voz. A sala não vai para os clientes. */
export interface ParticipanteDaSala extends Participante {
  salaId: string;
}

interface Entrada {
  canalId: string;
  usuario: { id: string; usuario: string; cor: string; avatar: string | null };
  /** Uma volta automática depois de uma queda nunca toma a chamada de outro aparelho. */
  retomar?: boolean;
  mudo?: boolean;
  surdo?: boolean;
  bot?: boolean;
}

type EntradaAceita = {
  canal: LinhaDeCanal;
  participante: Participante;
  jaPresentes: Participante[];
  /** Os outros aparelhos da mesma conta, que acabaram de sair. */
  substituidos: ParticipanteDaSala[];
};

/**
 * Null or undefined makes `entrar` refuse with `SEM_CANAL`.
 */
type CanalDoMembro = (canalId: string, usuarioId: string) => LinhaDeCanal | null | undefined;

/**
 * Makes a new object without the room, so changing the result doesn't touch the stored
 * participant.
 */
const publico = ({ salaId: _, ...participante }: ParticipanteDaSala): Participante => participante;

/** Quem está em cada canal de voz, e por qual conexão. A voz em si corre direto entre as pessoas. */
export class Voz {
  private readonly canalDoMembro: CanalDoMembro;
  private readonly canais = new Map<string, Map<string, ParticipanteDaSala>>();
  private readonly porSocket = new Map<string, string>();

  constructor({ canalDoMembro }: { canalDoMembro: CanalDoMembro }) {
    if (!canalDoMembro) throw new Error('canalDoMembro é obrigatório');
    this.canalDoMembro = canalDoMembro;
  }

  private todos(): ParticipanteDaSala[] {
    return [...this.canais.values()].flatMap((canal) => [...canal.values()]);
  }

  entrar(
    socketId: string,
    { canalId, usuario, retomar = false, mudo = false, surdo = false, bot = false }: Entrada,
  ): Resultado<EntradaAceita> | (ReturnType<typeof falha> & { outroAparelho?: true }) {
    const canal = this.canalDoMembro(canalId, usuario.id);
    if (!canal) return falha(SEM_CANAL);
    if (canal.tipo !== 'voz') return falha('Esse canal não é de voz.');

    // A bot skips this search, so its account can be in several channels through different
    // connections.
    const outros = bot ? [] : this.doUsuario(usuario.id).filter((participante) => participante.socketId !== socketId);
    if (retomar && outros.length > 0) return falha('Você entrou na voz por outro aparelho.', { outroAparelho: true });

    // Other devices in this same channel are about to leave, so their places count as free; those
    // in other channels free nothing here.
    const lugaresQueVagam = outros.filter((participante) => participante.canalId === canal.id).length;
    if (this.estaCheio(canal.id, lugaresQueVagam)) return falha(CANAL_CHEIO);

    // The refusals are behind us; from here on the state changes.
    for (const { socketId: outro } of outros) this.sair(outro);
    // Entering the same channel again skips the exit: the participant is replaced further down,
    // with a new `desde`.
    if (this.porSocket.get(socketId) !== canal.id) this.sair(socketId);

    // Read after the exits, so `jaPresentes` doesn't list a device that has just been replaced.
    const participantes = this.canais.get(canal.id) ?? new Map<string, ParticipanteDaSala>();
    const jaPresentes = [...participantes.values()].filter((outro) => outro.socketId !== socketId).map(publico);
    // Someone who enters deafened is muted too, whatever `mudo` says. The comparisons with true
    // keep other truthy values from counting.
    const participante: ParticipanteDaSala = {
      socketId,
      usuarioId: usuario.id,
      usuario: usuario.usuario,
      cor: usuario.cor,
      avatar: usuario.avatar || null,
      canalId: canal.id,
      salaId: canal.sala_id,
      mudo: mudo === true || surdo === true,
      surdo: surdo === true,
      afk: false,
      bot: bot === true,
      desde: Date.now(),
    };
    participantes.set(socketId, participante);
    this.canais.set(canal.id, participantes);
    this.porSocket.set(socketId, canal.id);
    return { ok: true, canal, participante: publico(participante), jaPresentes, substituidos: outros };
  }

  private registro(socketId: string): ParticipanteDaSala | undefined {
    // Gives the stored object, not a copy: `definirEstado` relies on that for its changes to last.
    return this.canais.get(this.porSocket.get(socketId) ?? '')?.get(socketId);
  }

  sair(socketId: string): ParticipanteDaSala | null {
    const participante = this.registro(socketId);
    if (!participante) return null;
    const canal = this.canais.get(participante.canalId);
    canal?.delete(socketId);
    // An empty channel loses its entry, so `canaisAtivos` counts just the channels with someone in
    // them.
    if (canal?.size === 0) this.canais.delete(participante.canalId);
    this.porSocket.delete(socketId);
    return participante;
  }

  definirEstado(
    socketId: string,
    { mudo, surdo, afk }: { mudo?: unknown; surdo?: unknown; afk?: unknown },
  ): ParticipanteDaSala | null {
    const participante = this.registro(socketId);
    if (!participante) return null;
    // Values that aren't booleans are ignored, so a partial or malformed request leaves those
    // fields as they were.
    if (typeof mudo === 'boolean') participante.mudo = mudo;
    if (typeof afk === 'boolean') participante.afk = afk;
    // Handled after `mudo`, so a request with `mudo` false and `surdo` true ends muted.
    if (typeof surdo === 'boolean') {
      participante.surdo = surdo;
      // Quem não ouve também não fala; voltar a ouvir não reabre o microfone.
      if (surdo) participante.mudo = true;
    }
    return participante;
  }

  estaCheio(canalId: string, lugaresQueVagam = 0): boolean {
    // With 12 present and one place about to be freed, 12 - 1 = 11 is below the limit and there is
    // room.
    return (this.canais.get(canalId)?.size ?? 0) - lugaresQueVagam >= MAX_POR_CANAL;
  }

  /** Quem já está na voz aparece nela com o nome e a foto novos. */
  mudarPessoa({ id, ...novos }: Entrada['usuario']): void {
    // `doUsuario` returns the stored objects, so this updates each of the person's devices. `id`
    // is taken out first so it isn't written as an extra field.
    for (const participante of this.doUsuario(id)) Object.assign(participante, novos);
  }

  /** Para um canal que deixou de existir. */
  esvaziarCanal(canalId: string): ParticipanteDaSala[] {
    // Copied to an array first, since `sair` deletes from this same map and may drop it.
    const removidos = [...(this.canais.get(canalId)?.values() ?? [])];
    for (const { socketId } of removidos) this.sair(socketId);
    return removidos;
  }

  /** Só se sinaliza entre duas conexões do mesmo canal; ser da mesma sala não basta. */
  podeSinalizar(de: string, para: string): boolean {
    const canal = this.porSocket.get(de);
    // Without the check for undefined, two connections outside voice would count as being in the
    // same channel.
    return de !== para && canal !== undefined && canal === this.porSocket.get(para);
  }

  doCanal(canalId: string): Participante[] {
    return [...(this.canais.get(canalId)?.values() ?? [])].map(publico);
  }

  daSala(salaId: string): Record<string, Participante[]> {
    const daSala: Record<string, Participante[]> = {};
    for (const [canalId, participantes] of this.canais) {
      // The first participant is enough to tell the channel's room.
      const [primeiro] = participantes.values();
      if (primeiro?.salaId === salaId) daSala[canalId] = [...participantes.values()].map(publico);
    }
    return daSala;
  }

  /** Os aparelhos com que a pessoa está na voz, em toda parte ou numa sala. */
  doUsuario(usuarioId: string, salaId?: string): ParticipanteDaSala[] {
    return this.todos().filter(
      (participante) =>
        participante.usuarioId === usuarioId && (salaId === undefined || participante.salaId === salaId),
    );
  }

  quemEstaAfk(): Set<string> {
    // One idle device marks the account as idle, even if another of its devices is active.
    return new Set(this.todos().flatMap(({ afk, usuarioId }) => (afk ? [usuarioId] : [])));
  }

  estaAfk(usuarioId: string): boolean {
    return this.quemEstaAfk().has(usuarioId);
  }

  quemEstaNaVoz(): string[] {
    // An account on two devices appears once.
    return [...new Set(this.todos().flatMap(({ bot, usuarioId }) => (bot ? [] : [usuarioId])))];
  }

  /** Ganha experiência quem ouve e tem companhia; o bot não ganha nem faz companhia. */
  quemGanhaXp(): string[] {
    const ganham = new Set<string>();
    for (const canal of this.canais.values()) {
      const pessoas = [...canal.values()].filter(({ bot }) => !bot);
      // Counts accounts, not connections: two devices of one person aren't company. Someone
      // deafened still counts here, but the next line leaves them out of the gain.
      if (new Set(pessoas.map(({ usuarioId }) => usuarioId)).size < 2) continue;
      for (const { usuarioId, surdo } of pessoas) if (!surdo) ganham.add(usuarioId);
    }
    return [...ganham];
  }

  canalDoSocket(socketId: string): string | null {
    return this.porSocket.get(socketId) ?? null;
  }

  participanteDoSocket(socketId: string): ParticipanteDaSala | null {
    const participante = this.registro(socketId);
    // A copy, so the caller can't change the state through it.
    return participante ? { ...participante } : null;
  }

  estatisticas(): { canaisAtivos: number; emVoz: number } {
    return { canaisAtivos: this.canais.size, emVoz: this.porSocket.size };
  }
}
