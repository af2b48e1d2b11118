import { open, rm, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import express, { type Request, type Response } from 'express';
import { MENOR_ARQUIVO } from '../../shared/arquivos.ts';

/** Uma parte de arquivo cabe aqui com folga; um proxy comum aceita corpos de 1 MB. */
export const PARTE_MAX = 768 * 1024;
/** De quantos em quantos bytes recebidos se olha se o disco ainda tem lugar. */
const CONFERIR_O_DISCO = 1024 ** 2;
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

interface Lugar {
  caminho: string;
  limite?: number;
  /** Se o disco ainda recebe mais estes bytes. */
  cabe: (bytes: number) => boolean;
  /** Olha o começo do arquivo assim que ele chega, para não receber até o fim o que não serve. */
  confere?: () => boolean;
}

/** Como terminou um envio: no disco, grande demais, recusado pelo começo, sem lugar no disco, ou abandonado. */
type Fim = 'inteiro' | 'grande' | 'recusado' | 'disco cheio' | 'abandonado';

async function levarAoDisco(
  req: Request,
  { caminho, limite = Number.POSITIVE_INFINITY, cabe, confere }: Lugar,
): Promise<Fim> {
  let bytes = 0;
  let conferidos = 0;
  const arquivo = await open(caminho, 'w');
  try {
    // Uma recusa ainda precisa da conexão: parar de ler não pode fechá-la.
    for await (const parte of req.iterator({ destroyOnReturn: false })) {
      bytes += parte.length;
      if (bytes > limite) return 'grande';
      if (bytes > conferidos) {
        if (!cabe(parte.length)) return 'disco cheio';
        conferidos = bytes + CONFERIR_O_DISCO;
      }
      await arquivo.write(parte);
      const comecou = bytes >= MENOR_ARQUIVO && bytes - parte.length < MENOR_ARQUIVO;
      if (comecou && confere?.() === false) return 'recusado';
    }
  } catch (erro) {
    if (req.destroyed && !req.complete) return 'abandonado';
    throw erro;
  } finally {
    await arquivo.close();
  }
  // Um disco que enche grava só o começo de um pedaço, sem erro; e alguém pode ter apagado o arquivo.
  if ((await stat(caminho)).size !== bytes) throw new Error('o arquivo não chegou inteiro ao disco');
  return 'inteiro';
}

/** Leva o corpo direto para o disco, na velocidade do disco. Só um envio inteiro deixa o arquivo lá. */
export async function receberInteiro(req: Request, lugar: Lugar): Promise<Fim> {
  let fim: Fim | undefined;
  try {
    fim = await levarAoDisco(req, lugar);
    return fim;
  } finally {
    if (fim !== 'inteiro') await rm(lugar.caminho, { force: true });
  }
}

/**
 * Recusa um envio que ainda está chegando. Fechar na hora perderia a resposta: o cliente veria só uma conexão
 * caída.
 */
export function recusarNoMeio(req: IncomingMessage, res: ServerResponse, status: number, erro: string): void {
  if (res.headersSent || res.destroyed) return;
  const corpo = JSON.stringify({ erro });
  res.writeHead(status, {
    'Content-Type': 'application/json; charset=utf-8',
    'Content-Length': Buffer.byteLength(corpo),
    Connection: 'close',
  });
  res.write(corpo);
  if (req.complete) {
    res.end();
    return;
  }
  const relogio = setTimeout(() => res.end(), LEITURA_DA_RECUSA_MS);
  req.once('close', () => {
    clearTimeout(relogio);
    res.end();
  });
  req.resume();
}
