import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import type { Faixa } from './faixas.ts';
import { type Casa, SessaoDeMusica } from './sessao.ts';

export const FORA_DA_VOZ = 'O Bot de Música não está na voz.';
export const PROBLEMA = 'O Bot de Música teve um problema. Tente de novo.';
/** Quantas salas uma pessoa ocupa com o bot, que não toca em muitas ao mesmo tempo. */
const SALAS_POR_PESSOA = 2;

/** Aonde se chama o bot, e quem o chama. */
interface Chamado {
  salaId: string;
  canalId: string;
  usuarioId: string;
}

interface Opcoes extends Omit<Casa, 'aoEncerrar'> {
  maxSessoes: number;
}

/** As salas em que o bot está, cada uma com a sua sessão. */
export class Sessoes {
  private readonly casa: Casa;
  private readonly maxSessoes: number;
  private readonly porSala = new Map<string, SessaoDeMusica>();
  /** O servidor está de saída: nada mais começa. */
  fechadas = false;

  constructor({ maxSessoes, ...casa }: Opcoes) {
    this.maxSessoes = maxSessoes;
    this.casa = { ...casa, aoEncerrar: ({ salaId }) => this.porSala.delete(salaId) };
  }

  da(salaId: string): SessaoDeMusica | undefined {
    return this.porSala.get(salaId);
  }

  todas(): SessaoDeMusica[] {
    return [...this.porSala.values()];
  }

  /** As faixas que não tocam nem são as próximas, da que mais demora à que menos. */
  demoradas(): Faixa[] {
    const depois = this.todas().flatMap(({ fila }) => fila.slice(1).map((faixa, lugar) => ({ faixa, lugar })));
    return depois.sort((uma, outra) => outra.lugar - uma.lugar).map(({ faixa }) => faixa);
  }

  /** Por que o bot não pode ir a este canal de voz, ou nada. */
  recusa({ salaId, canalId, usuarioId }: Chamado): string | null {
    const sessao = this.da(salaId);
    if (this.fechadas) return PROBLEMA;
    if (!sessao && this.porSala.size >= this.maxSessoes) {
      return 'Estou tocando em salas demais agora. Tente de novo daqui a pouco.';
    }
    if (!sessao && this.todas().filter(({ chamadoPor }) => chamadoPor === usuarioId).length >= SALAS_POR_PESSOA) {
      return 'Já estou em duas salas a seu pedido. Use /stop numa delas, e eu venho para cá.';
    }
    if (sessao && sessao.lugar.canalId !== canalId && sessao.lugar.temGente()) {
      return 'Já estou tocando em outro canal desta sala. Entre lá para pedir músicas.';
    }
    return null;
  }

  /** Leva o bot a este canal de voz, se ele já não estiver lá. */
  levar(chamado: Chamado, canalTexto: string | null): Resultado<{ sessao: SessaoDeMusica }> {
    const recusa = this.recusa(chamado);
    if (recusa) return falha(recusa);
    const { salaId, canalId, usuarioId } = chamado;
    const sessao = this.da(salaId) ?? new SessaoDeMusica(this.casa, { salaId, canalTexto, chamadoPor: usuarioId });
    this.porSala.set(salaId, sessao);
    const entrada: Resultado = sessao.lugar.canalId === canalId ? { ok: true } : sessao.entrarNaVoz(canalId);
    if (entrada.ok) return { ok: true, sessao };
    sessao.largarSeAToa();
    return entrada;
  }

  fechar(): void {
    this.fechadas = true;
    for (const sessao of this.todas()) sessao.encerrar();
  }
}
