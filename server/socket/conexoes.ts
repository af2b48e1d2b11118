import type { DefaultEventsMap, Server, Socket } from 'socket.io';
import type { Conta } from '../../shared/contas/index.ts';
import type { Salas } from '../../shared/salas/index.ts';

/** O que uma conexão aberta sabe da pessoa. O resto da conta tem dados que não precisam viver aqui. */
export type PessoaConectada = Pick<Conta, 'id' | 'usuario' | 'cor' | 'avatar'>;

export interface DadosDaConexao {
  conta: PessoaConectada;
}

export type Conexao = Socket<DefaultEventsMap, DefaultEventsMap, DefaultEventsMap, DadosDaConexao>;

/** O grupo de quem está com a sala aberta. */
export const nomeDaSala = (salaId: string): string => `sala:${salaId}`;
/** O grupo de todas as conexões de uma conta. */
export const quarto = (usuarioId: string): string => `u:${usuarioId}`;

/** As salas que a conexão tem aberta agora. */
export const salasAbertas = (conexao: Conexao): string[] =>
  [...conexao.rooms].flatMap((grupo) => (grupo.startsWith('sala:') ? [grupo.slice('sala:'.length)] : []));

/** Estar com a sala aberta não basta: a pessoa pode ter saído dela no meio do caminho. */
export const podeNaSala = (salas: Salas, conexao: Conexao, salaId: string): boolean =>
  conexao.rooms.has(nomeDaSala(salaId)) && salas.ehMembro(salaId, conexao.data.conta.id);

/** Quem está ligado a este processo. Com várias instâncias, cada uma conhece só as suas conexões. */
export class Conexoes {
  private readonly io: Server;
  private readonly porConta = new Map<string, Set<Conexao>>();

  constructor(io: Server) {
    this.io = io;
  }

  /** Responde se é a primeira da conta. */
  somar(conexao: Conexao): boolean {
    const { id } = conexao.data.conta;
    const dela = this.porConta.get(id) ?? new Set();
    this.porConta.set(id, dela.add(conexao));
    return dela.size === 1;
  }

  /** Responde se era a última da conta. */
  tirar(conexao: Conexao): boolean {
    const { id } = conexao.data.conta;
    const dela = this.porConta.get(id);
    dela?.delete(conexao);
    if (dela?.size) return false;
    return this.porConta.delete(id);
  }

  tem(usuarioId: string): boolean {
    return this.porConta.has(usuarioId);
  }

  da(usuarioId: string): Conexao[] {
    return [...(this.porConta.get(usuarioId) ?? [])];
  }

  contas(): string[] {
    return [...this.porConta.keys()];
  }

  /** Existe enquanto alguém tem a sala aberta; quando ela volta a abrir, é outra. */
  abertura(salaId: string): object | undefined {
    return this.io.sockets.adapter.rooms.get(nomeDaSala(salaId));
  }

  /** As salas que a pessoa tem abertas, em qualquer das suas conexões. */
  salasCom(usuarioId: string): Set<string> {
    return new Set(this.da(usuarioId).flatMap(salasAbertas));
  }
}
