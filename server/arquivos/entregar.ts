import { relative } from 'node:path';
import type { Response } from 'express';

const UM_ANO = 'private, max-age=31536000, immutable';
const CINCO_MINUTOS = 'private, max-age=300';
const SEMPRE_CONFERIDO = 'private, no-cache';

const DO_ARQUIVO = ['Cache-Control', 'Content-Disposition', 'Content-Length', 'Content-Type', 'ETag', 'Last-Modified'];
/** Recusas que respondem a uma condição ou a um pedaço que o cliente pediu; as outras são falhas nossas. */
const DO_PEDIDO = new Set([412, 416]);

interface Entrega {
  /** A pasta do serviço que guarda o arquivo: uma pasta com ponto acima dela não importa, uma abaixo não se serve. */
  raiz: string;
  caminho: string;
  tipo: string;
  /** O endereço nunca muda de conteúdo. */
  paraSempre: boolean;
  /** Se o endereço muda de conteúdo, o navegador pergunta a cada vez, em vez de guardá-lo um pouco. */
  conferir?: boolean;
  disposicao?: string;
}

/** Manda um arquivo guardado. O que alguém enviou nunca roda como parte deste site. */
export function entregar(
  res: Response,
  { raiz, caminho, tipo, paraSempre, conferir, disposicao }: Entrega,
): Promise<void> {
  // Comprimido, mudaria de tamanho, e os pedaços pedidos não se encaixariam.
  res.locals.semCompressao = true;
  const cabecalhos = {
    // Com `setHeader`, porque `set` completaria o tipo guardado com um charset que ninguém conferiu.
    'Content-Type': tipo,
    'Content-Security-Policy': "default-src 'none'; sandbox",
    'Cache-Control': paraSempre ? UM_ANO : conferir ? SEMPRE_CONFERIDO : CINCO_MINUTOS,
    // Um proxy guardaria no disco dele, que costuma ser o nosso, tudo o que alguém pede e não lê.
    'X-Accel-Buffering': 'no',
    ...(disposicao && { 'Content-Disposition': disposicao }),
  };
  for (const [nome, valor] of Object.entries(cabecalhos)) res.setHeader(nome, valor);
  // O que o navegador guarda é de quem pediu: outra conta no mesmo aparelho pergunta de novo.
  res.vary('Cookie, Authorization');
  return new Promise((pronto) => {
    res.sendFile(relative(raiz, caminho), { root: raiz, cacheControl: false, dotfiles: 'deny' }, (erro?: unknown) => {
      if (erro && res.headersSent) res.destroy();
      else if (erro) {
        // Uma falha guardada pelo navegador duraria um ano, e o tamanho é o do arquivo que não vai.
        for (const nome of DO_ARQUIVO) res.removeHeader(nome);
        const { status = 500 } = erro as { status?: number };
        res.status(DO_PEDIDO.has(status) ? status : 500).end();
      }
      pronto();
    });
  });
}

/** O nome do arquivo num cabeçalho, inteiro em `filename*` e, no que couber, no `filename` antigo. */
export function disposicaoDe(nome: string, baixar: boolean): string {
  const exato = encodeURIComponent(nome).replace(/['()*]/g, (letra) => `%${letra.charCodeAt(0).toString(16)}`);
  const simples = nome.replace(/["\\]|[^\x20-\x7e\xa0-\xff]/g, '_');
  return `${baixar ? 'attachment' : 'inline'}; filename*=UTF-8''${exato}; filename="${simples}"`;
}
