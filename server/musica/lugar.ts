/*
 * Holds the bot's place in the voice of one room: it joins and leaves channels through voz under a
 * socket id derived from the room, and owns the connections that carry the sound. canalId and
 * conexoes are set and cleared together, so enviar, sinal and remover do nothing until entrar
 * succeeds and again after sair.
 */
import * as bot from '../../shared/bot-musica.ts';
import type { Log } from '../../shared/log.ts';
import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import { SEM_CANAL, type Voz } from '../../shared/voz.ts';
import type { ConexoesDoBot } from './conexoes.ts';
import type { GanchosDoBot } from './ganchos.ts';

export interface CasaDoLugar {
  voz: Voz;
  avisos: GanchosDoBot;
  criarConexoes: (enviarSinal: ConstructorParameters<typeof ConexoesDoBot>[0]['enviarSinal']) => ConexoesDoBot;
  log: Log;
  agora: () => number;
}

/** O lugar do bot na voz de uma sala: mais um participante, que só manda som. */
export class Lugar {
  private readonly casa: CasaDoLugar;
  private readonly salaId: string;
  private readonly socketId: string;
  private conexoes: ConexoesDoBot | null = null;
  canalId: string | null = null;
  /**
   * Restarted at each real exit and not cleared by entrar, so it means something only while
   * canalId is null.
   */
  semCanalDesde: number;

  constructor(casa: CasaDoLugar, salaId: string) {
    this.casa = casa;
    this.salaId = salaId;
    this.socketId = bot.socketDaSala(salaId);
    this.semCanalDesde = casa.agora();
  }

  entrar(canalId: string): Resultado {
    const { voz, avisos, criarConexoes, log } = this.casa;
    // The old channel is left before the new one is tried. If the new one is full, the bot ends up
    // in neither.
    this.sair();
    const entrada = voz.entrar(this.socketId, { canalId, usuario: bot.usuario(), bot: true });
    if (!entrada.ok) {
      return falha(entrada.erro === SEM_CANAL ? 'Não tenho permissão para entrar nesse canal de voz.' : entrada.erro);
    }
    const { canal, participante, jaPresentes } = entrada;
    const conexoes = criarConexoes((para, sinal) => avisos.enviarSinal(this.socketId, para, sinal));
    this.canalId = canal.id;
    this.conexoes = conexoes;
    // Pages are told of the bot before conectar runs, since each of them waits for its offer.
    avisos.avisarEntrada(jaPresentes, participante);
    for (const { socketId } of jaPresentes) conexoes.conectar(socketId);
    avisos.avisarVoz(canal.id, this.salaId);
    log('info', 'bot de música entrou na voz', { canal: canal.nome });
    return { ok: true };
  }

  sair(): void {
    if (!this.canalId) return;
    this.conexoes?.fechar();
    this.conexoes = null;
    // State is cleared before voz and the hooks hear of the exit, so a call that comes back here
    // returns at the first line.
    this.canalId = null;
    this.semCanalDesde = this.casa.agora();
    const saiu = this.casa.voz.sair(this.socketId);
    if (saiu) this.casa.avisos.avisarSaidaDaVoz(saiu);
  }

  temGente(): boolean {
    return this.canalId !== null && this.casa.voz.doCanal(this.canalId).some((pessoa) => !pessoa.bot);
  }

  /** O canal foi excluído, ou o bot perdeu o direito a ele. */
  perdido(): boolean {
    // This class still believes in a channel that voz no longer gives its socket.
    return this.canalId !== null && this.casa.voz.canalDoSocket(this.socketId) === null;
  }

  enviar(rtp: Buffer): void {
    this.conexoes?.enviar(rtp);
  }

  sinal(de: string, dados: unknown): void {
    this.conexoes?.sinal(de, dados);
  }

  remover(socketId: string): void {
    this.conexoes?.remover(socketId);
  }
}
