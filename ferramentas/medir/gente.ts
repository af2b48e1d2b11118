import { type ChildProcess, fork } from 'node:child_process';
import { join } from 'node:path';
import type { Socket } from 'socket.io-client';
import { criarLeitura } from '../../shared/client/conversa/mensagens/leitura.ts';

/** Todas as páginas num processo só seriam mais lentas do que o servidor medido. */
const PROCESSOS = 4;

export interface Pessoa {
  token: string;
  salaId: string;
}
export type Pedido =
  | { fazer: 'voltar' | 'ler'; porta: number; pessoas: Pessoa[] }
  | { fazer: 'conversar'; digitando: boolean }
  | { fazer: 'contar' };

export interface Leitura {
  /** Quanto cada mensagem demorou a chegar a cada pessoa; o texto dela é a hora em que saiu. */
  demoras: number[];
  bytes: number;
}

export const responder = <T>(filho: ChildProcess): Promise<T> =>
  new Promise((pronto) => filho.once('message', (dados) => pronto(dados as T)));

/** Conta o que lê como uma página aberta e à vista conta. */
export function lerComoPagina(socket: Socket): void {
  const { leu } = criarLeitura({
    conectada: () => socket.connected,
    contar: (nome, dados) => {
      socket.emit(nome as string, dados);
    },
  });
  socket.on('chat:mensagem', ({ mensagem }) => leu(mensagem));
}

/** Pessoas em páginas de mentira, repartidas por alguns processos. */
export function chamarGente(porta: number, pessoas: readonly Pessoa[]) {
  const filhos = Array.from({ length: PROCESSOS }, () => fork(join(import.meta.dirname, 'gente.filho.ts')));
  /** Sem uma parte das pessoas, a resposta de todas não viria nunca. */
  const faltaGente = new Promise<never>((_, falhar) => {
    for (const filho of filhos) filho.once('exit', (status) => status && falhar(new Error('alguém ficou de fora')));
  });
  faltaGente.catch(() => {});
  const pedir = <T>(pedidoDe: (numero: number) => Pedido): Promise<T[]> => {
    const respostas = filhos.map((filho, numero) => {
      filho.send(pedidoDe(numero));
      return responder<T>(filho);
    });
    return Promise.race([faltaGente, Promise.all(respostas)]);
  };
  const parte = (numero: number) => pessoas.filter((_, n) => n % PROCESSOS === numero);
  return {
    /** Todos voltam juntos e buscam o que a página mostra; termina quando ninguém espera mais nada. */
    voltar: () => pedir((numero) => ({ fazer: 'voltar', porta, pessoas: parte(numero) })),
    /** Todos abrem a sala e passam a ler. */
    ler: () => pedir((numero) => ({ fazer: 'ler', porta, pessoas: parte(numero) })),
    /** Quem lê passa a escrever também, cada um uma vez por minuto, e mostra ou não que está digitando. */
    conversar: (digitando: boolean) => pedir(() => ({ fazer: 'conversar', digitando })),
    /** O que todos leram desde a última pergunta. */
    async leram(): Promise<Leitura> {
      const partes = await pedir<Leitura>(() => ({ fazer: 'contar' }));
      return {
        demoras: partes.flatMap(({ demoras }) => demoras),
        bytes: partes.reduce((soma, { bytes }) => soma + bytes, 0),
      };
    },
    sair(): void {
      for (const filho of filhos) filho.kill();
    },
  };
}
