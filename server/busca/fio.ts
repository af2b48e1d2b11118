/*
 * Answers each search message from the parent thread under the same `numero`, with either the
 * result or the failure, so replies can be matched in whatever order they finish.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { abrirParaLer } from '../../shared/db/index.ts';
import { criarProcura } from '../../shared/salas/procura.ts';
import type { PedidoAoFio, RespostaDoFio } from './index.ts';

/** O programa do fio que procura. */
const procurar = criarProcura(abrirParaLer(workerData));
const responder = (resposta: RespostaDoFio) => parentPort?.postMessage(resposta);

parentPort?.on('message', async ({ numero, pedido }: PedidoAoFio) => {
  try {
    responder({ numero, ids: await procurar(pedido) });
  } catch (falha) {
    responder({ numero, falha });
  }
});
