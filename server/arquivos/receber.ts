import { open, rm } from 'node:fs/promises';
import express, { type Request, type Response } from 'express';

/** Uma parte de arquivo cabe aqui com folga; um proxy comum aceita corpos de 1 MB. */
export const PARTE_MAX = 768 * 1024;
/** Quanto esperar que o cliente leia uma recusa enquanto ainda manda o arquivo. */
const LEITURA_DA_RECUSA_MS = 3000;

/** O corpo inteiro do pedido, de qualquer tipo, na memória; vazio quando não há. */
export function lerCorpo(req: Request, res: Response, limite: number): Promise<Buffer> {
  return new Promise((pronto, falhar) => {
    express.raw({ type: () => true, limit: limite })(req, res, (erro?: unknown) => {
      if (erro) falhar(erro);
      else pronto(Buffer.isBuffer(req.body) ? req.body : Buffer.alloc(0));
    });
  });
}

/** Como terminou um envio: no disco, grande demais, ou abandonado por quem mandava. */
type Fim = 'inteiro' | 'grande' | 'abandonado';

/** Leva o corpo direto para o disco, na velocidade do disco. Só um envio inteiro deixa o arquivo lá. */
export async function receberInteiro(req: Request, caminho: string, limite: number): Promise<Fim> {
  const arquivo = await open(caminho, 'w');
  let fim: Fim = 'abandonado';
  try {
    let bytes = 0;
    let gravando = false;
    try {
      // Uma recusa ainda precisa da conexão: parar de ler não pode fechá-la.
      for await (const parte of req.iterator({ destroyOnReturn: false })) {
        bytes += parte.length;
        if (bytes > limite) {
          fim = 'grande';
          return fim;
        }
        gravando = true;
        await arquivo.write(parte);
        gravando = false;
      }
    } catch (erro) {
      if (gravando) throw erro;
      return fim;
    }
    if (req.complete) fim = 'inteiro';
    return fim;
  } finally {
    await arquivo.close();
    if (fim !== 'inteiro') await rm(caminho, { force: true });
  }
}

/**
 * Recusa um envio que ainda está chegando. Fechar na hora perderia a resposta: o cliente veria só uma conexão
 * caída.
 */
export function recusarNoMeio(req: Request, res: Response, status: number, erro: string): void {
  if (res.headersSent || res.destroyed) return;
  const corpo = JSON.stringify({ erro });
  res.writeHead(status, {
    'Content-Type': 'application/json; charset=utf-8',
    'Content-Length': Buffer.byteLength(corpo),
    Connection: 'close',
  });
  res.write(corpo);
  req.resume();
  const terminar = () => {
    clearTimeout(relogio);
    res.end();
  };
  const relogio = setTimeout(terminar, LEITURA_DA_RECUSA_MS);
  req.once('end', terminar);
  req.once('close', terminar);
}
