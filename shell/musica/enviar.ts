import { open } from 'node:fs/promises';
import type { PedidoDeMusica } from '../../desktop/ponte.ts';

const PARTE = 512 * 1024;

/** Manda o som ao servidor, uma parte depois da resposta à anterior. Um arquivo vazio também é uma parte. */
export async function enviar(
  caminho: string,
  { pedido, apiUrl, token }: Pick<PedidoDeMusica, 'pedido' | 'apiUrl' | 'token'>,
): Promise<void> {
  const arquivo = await open(caminho);
  try {
    const { size } = await arquivo.stat();
    let posicao = 0;
    let final = false;
    while (!final) {
      const { buffer, bytesRead } = await arquivo.read(new Uint8Array(PARTE), 0, PARTE, posicao);
      final = bytesRead < PARTE || posicao + bytesRead === size;
      const resposta = await fetch(`${apiUrl}/musica/pedidos/${encodeURIComponent(pedido)}`, {
        method: 'POST',
        headers: {
          Authorization: `Bearer ${token}`,
          'X-Quorbel': '1',
          'Content-Type': 'application/octet-stream',
          'X-Posicao': String(posicao),
          'X-Final': final ? '1' : '0',
        },
        body: buffer.subarray(0, bytesRead),
      });
      // Lida até o fim, a conexão serve para a próxima.
      await resposta.arrayBuffer();
      if (!resposta.ok) throw new Error(`o servidor recusou o envio (${resposta.status})`);
      posicao += bytesRead;
    }
  } finally {
    await arquivo.close();
  }
}
