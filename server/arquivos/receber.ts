import { open, rm, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import express, { type Request, type Response } from 'express';
import { MENOR_ARQUIVO } from '../../shared/arquivos.ts';
import { type ArquivoLimpo, limparArquivo } from '../../shared/formatos/index.ts';
import type { Resposta } from '../resposta.ts';
import { criarEmCurso } from './em-curso.ts';

/** Uma parte de arquivo cabe aqui com folga; um proxy comum aceita corpos de 1 MB. */
export const PARTE_MAX = 768 * 1024;
/** De quantos em quantos bytes recebidos se olha se o disco ainda tem lugar. */
const CONFERIR_O_DISCO = 1024 ** 2;
/** Quanto esperar que o cliente leia uma recusa enquanto ainda manda o arquivo. */
const LEITURA_DA_RECUSA_MS = 3000;

interface Lugar {
  caminho: string;
  /** O maior arquivo que ainda se aceita, que muda com o que chega ao mesmo tempo. */
  limite?: () => number;
  /** Se o disco ainda recebe mais estes bytes. */
  cabe: (bytes: number) => boolean;
  /** Olha o começo do arquivo assim que ele chega, para não receber até o fim o que não serve. */
  confere?: () => boolean;
}

/** Por que um envio não chegou inteiro: grande demais, recusado pelo começo, sem lugar no disco, ou abandonado. */
type Falta = 'grande' | 'recusado' | 'disco cheio' | 'abandonado';

async function levarAoDisco(
  req: Request,
  { caminho, limite = () => Number.POSITIVE_INFINITY, cabe, confere }: Lugar,
  falou: () => void,
): Promise<Falta | null> {
  let bytes = 0;
  let conferidos = 0;
  let maximo = 0;
  const arquivo = await open(caminho, 'w');
  try {
    // Uma recusa ainda precisa da conexão: parar de ler não pode fechá-la.
    for await (const parte of req.iterator({ destroyOnReturn: false })) {
      falou();
      bytes += parte.length;
      if (bytes > conferidos) {
        if (!cabe(parte.length)) return 'disco cheio';
        maximo = limite();
        conferidos = bytes + CONFERIR_O_DISCO;
      }
      if (bytes > maximo) return 'grande';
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
  return null;
}

/** A recusa de quem já não tem sessão: ela pode ter acabado enquanto o arquivo chegava, ou era limpo. */
export type SemSessao = (req: Request) => Resposta | null;

/** Recebe os arquivos que as pessoas mandam, poucos de cada uma ao mesmo tempo. */
export function criarRecebimento(semSessao: SemSessao) {
  const acompanhar = criarEmCurso();

  return {
    /** O corpo inteiro do pedido, de qualquer tipo, na memória; vazio quando não há. */
    async lerCorpo(dono: string, req: Request, res: Response, limite: number): Promise<Buffer | Resposta> {
      const envio = acompanhar(dono, req);
      req.on('data', envio.falou);
      try {
        const corpo = await new Promise<Buffer>((pronto, falhar) => {
          express.raw({ type: () => true, limit: limite })(req, res, (erro?: unknown) => {
            if (erro) falhar(erro);
            else pronto(Buffer.isBuffer(req.body) ? req.body : Buffer.alloc(0));
          });
        });
        return semSessao(req) ?? corpo;
      } finally {
        envio.acabou();
      }
    },

    /** Leva o corpo direto para o disco, na velocidade do disco. Só um envio inteiro deixa o arquivo lá, já limpo. */
    async receberInteiro(dono: string, req: Request, lugar: Lugar): Promise<ArquivoLimpo | Falta | Resposta> {
      const envio = acompanhar(dono, req);
      let fica = false;
      try {
        const falta = await levarAoDisco(req, lugar, envio.falou);
        if (falta) return falta;
        const limpo = await limparArquivo(lugar.caminho);
        const recusa = semSessao(req);
        fica = recusa === null;
        return recusa ?? limpo;
      } finally {
        envio.acabou();
        if (!fica) await rm(lugar.caminho, { force: true });
      }
    },
  };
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
