import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as proximaVolta } from 'node:timers/promises';
import type { Response } from 'express';
import { ehRegistro, type Registro } from '../../shared/protocolo/campos.ts';

const escrito = (valor: unknown, recuo: string): string =>
  JSON.stringify(valor, null, 2).replaceAll('\n', `\n${recuo}`);

const ehPaginada = (valor: unknown): valor is Generator<unknown[]> =>
  typeof valor === 'object' && valor !== null && 'next' in valor;

async function* emPaginas(paginas: Generator<unknown[]>, recuo: string): AsyncGenerator<string> {
  let abre = '[';
  for (const pagina of paginas) {
    let texto = '';
    for (const item of pagina) {
      texto += `${abre}\n${recuo}  ${escrito(item, `${recuo}  `)}`;
      abre = ',';
    }
    yield texto;
    // Entre uma página e outra, os outros são atendidos.
    await proximaVolta();
  }
  yield abre === '[' ? '[]' : `\n${recuo}]`;
}

async function* emPedacos(documento: Registro, recuo = ''): AsyncGenerator<string> {
  const dentro = `${recuo}  `;
  let abre = '{';
  for (const [campo, valor] of Object.entries(documento)) {
    yield `${abre}\n${dentro}${JSON.stringify(campo)}: `;
    abre = ',';
    if (ehPaginada(valor)) yield* emPaginas(valor, dentro);
    else if (ehRegistro(valor) && Object.values(valor).some(ehPaginada)) yield* emPedacos(valor, dentro);
    else yield escrito(valor, dentro);
  }
  yield `\n${recuo}}`;
}

/**
 * Manda um documento tão grande quanto for preciso, na velocidade de quem o recebe. Um campo que é um gerador de páginas
 * sai como uma lista, lida aos poucos.
 */
export async function enviarJson(res: Response, documento: Record<string, unknown>): Promise<void> {
  res.type('application/json');
  // Um proxy o guardaria inteiro no disco, à espera de quem não lê.
  res.setHeader('X-Accel-Buffering', 'no');
  try {
    await pipeline(Readable.from(emPedacos(documento)), res);
  } catch (erro) {
    // Quem recebia desistiu no meio: não há a quem responder.
    if ((erro as NodeJS.ErrnoException).code !== 'ERR_STREAM_PREMATURE_CLOSE') throw erro;
  }
}
