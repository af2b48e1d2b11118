import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { PedidoDeProcura, Procurar } from '../../shared/salas/procura.ts';
import { RAIZ } from '../raiz.ts';

const PROGRAMA = join(RAIZ, 'dist', 'fio-da-busca.js');

export interface PedidoAoFio {
  numero: number;
  pedido: PedidoDeProcura;
}
export type RespostaDoFio = { numero: number } & ({ ids: number[] | null } | { falha: unknown });

interface Espera {
  pronto: (ids: number[] | null) => void;
  falhar: (falha: unknown) => void;
}

/**
 * Duas palavras comuns que nunca se encontram fazem ler o índice inteiro, e uma leitura do banco não se interrompe:
 * quem procura é outro fio, que começa com a primeira busca. Se ele cair, a busca seguinte começa outro.
 */
export function procurarNoutroFio(arquivo: string): { procurar: Procurar; fechar: () => Promise<unknown> } {
  const esperando = new Map<number, Espera>();
  let fio: Worker | null = null;
  let numero = 0;

  function comecar(): Worker {
    const novo = new Worker(PROGRAMA, { workerData: arquivo });
    let motivo: unknown = new Error('a busca foi encerrada');
    novo.on('message', (resposta: RespostaDoFio) => {
      const espera = esperando.get(resposta.numero);
      esperando.delete(resposta.numero);
      if ('falha' in resposta) espera?.falhar(resposta.falha);
      else espera?.pronto(resposta.ids);
    });
    novo.on('error', (falha) => {
      motivo = falha;
    });
    novo.on('exit', () => {
      fio = null;
      for (const { falhar } of esperando.values()) falhar(motivo);
      esperando.clear();
    });
    novo.unref();
    return novo;
  }

  return {
    procurar(pedido) {
      fio ??= comecar();
      fio.postMessage({ numero: ++numero, pedido } satisfies PedidoAoFio);
      return new Promise((pronto, falhar) => {
        esperando.set(numero, { pronto, falhar });
      });
    },
    fechar: async () => fio?.terminate(),
  };
}
