import { Socket } from 'node:net';
import type { Readable } from 'node:stream';

/** O que outro programa diz, uma linha de cada vez. Não segura o processo aberto à espera dele. */
export function porLinha(fluxo: Readable | null, aoLinha: (linha: string) => void): void {
  if (fluxo instanceof Socket) fluxo.unref();
  let resto = '';
  fluxo?.setEncoding('utf8').on('data', (texto: string) => {
    const linhas = (resto + texto).split('\n');
    resto = linhas.pop() ?? '';
    for (const linha of linhas.map((crua) => crua.trim())) if (linha) aoLinha(linha);
  });
}
