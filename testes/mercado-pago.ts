/*
 * Runs a local HTTP server that creates and looks up payments in memory, so a test can decide how
 * each one ends. A POST creates a payment and adds a Pix code with its QR image; any other method
 * looks one up by the end of the path. The test reads the recorded requests, edits the payment it
 * gets from ultimo, or takes over the replies with atrapalhar.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { toBuffer } from 'qrcode';

/**
 * Both maps and ultimo share one object, so a status changed by the test appears in the next
 * lookup.
 */
interface Pagamento {
  id: number;
  status: string;
  transaction_amount: number;
  currency_id: string;
  external_reference: string;
}

export const TOKEN = 'APP_USR-teste';

/** Um serviço de pagamentos que fala o protocolo do Mercado Pago, e em que o teste decide quem paga. */
export async function subirMercadoPago() {
  const pagamentos = new Map<string, Pagamento>();
  const porChave = new Map<string, Pagamento>();
  const pedidos: { metodo: string; caminho: string; corpo: Record<string, unknown> }[] = [];
  let atrapalhar: ((res: ServerResponse) => void) | null = null;

  // A repeated key returns the first payment and ignores the new body. Nothing is ever removed, so
  // ids stay unique: 9000000000, then 9000000001.
  function criar(chave: string, corpo: Record<string, unknown>): Pagamento {
    const repetido = porChave.get(chave);
    if (repetido) return repetido;
    const pagamento = {
      id: 9_000_000_000 + pagamentos.size,
      status: 'pending',
      transaction_amount: Number(corpo.transaction_amount),
      currency_id: 'BRL',
      external_reference: String(corpo.external_reference),
    };
    porChave.set(chave, pagamento);
    pagamentos.set(String(pagamento.id), pagamento);
    return pagamento;
  }

  const server = createServer(async (req: IncomingMessage, res: ServerResponse) => {
    const recebido = await text(req);
    const corpo = recebido ? JSON.parse(recebido) : {};
    const [metodo = '', caminho = ''] = [req.method, req.url];
    // Recorded before any refusal, so rejected requests are listed too.
    pedidos.push({ metodo, caminho, corpo });
    if (atrapalhar) return atrapalhar(res);
    const responder = (status: number, dados: object) => {
      res.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(dados));
    };
    if (req.headers.authorization !== `Bearer ${TOKEN}`) return responder(401, { message: 'invalid access token' });
    if (metodo === 'POST') {
      const pagamento = criar(String(req.headers['x-idempotency-key']), corpo);
      const pix = `pix do pagamento ${pagamento.id}`;
      const transaction_data = { qr_code: pix, qr_code_base64: (await toBuffer(pix)).toString('base64') };
      return responder(201, { ...pagamento, point_of_interaction: { transaction_data } });
    }
    const pagamento = pagamentos.get(caminho.split('/').at(-1) ?? '');
    return pagamento ? responder(200, pagamento) : responder(404, { error: 'not_found' });
  });
  await new Promise<void>((pronto) => server.listen(0, '127.0.0.1', pronto));

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    pedidos,
    /** O pagamento criado por último, para o teste pagar, cancelar ou estragar. */
    ultimo(): Pagamento {
      // A Map keeps insertion order, so the last value is the newest.
      const pagamento = [...pagamentos.values()].at(-1);
      if (!pagamento) throw new Error('ninguém pediu um Pix');
      return pagamento;
    },
    /** Responde assim a tudo, até voltar a `null`. */
    atrapalhar(como: typeof atrapalhar): void {
      atrapalhar = como;
    },
    async fechar(): Promise<void> {
      // Held replies keep connections open, and close would wait for them.
      server.closeAllConnections();
      await new Promise((pronto) => server.close(pronto));
    },
  };
}
