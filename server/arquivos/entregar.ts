import { relative } from 'node:path';
import type { Response } from 'express';

const UM_ANO = 'private, max-age=31536000, immutable';
const CINCO_MINUTOS = 'private, max-age=300';

interface Entrega {
  /** A pasta do serviço que guarda o arquivo: uma pasta com ponto acima dela não importa, uma abaixo não se serve. */
  raiz: string;
  caminho: string;
  tipo: string;
  /** O endereço nunca muda de conteúdo. */
  paraSempre: boolean;
  disposicao?: string;
}

/** Manda um arquivo guardado. O que alguém enviou nunca roda como parte deste site. */
export function entregar(res: Response, { raiz, caminho, tipo, paraSempre, disposicao }: Entrega): Promise<void> {
  // Comprimido, mudaria de tamanho, e os pedaços pedidos não se encaixariam.
  res.locals.semCompressao = true;
  res.set({
    'Content-Type': tipo,
    'Content-Security-Policy': "default-src 'none'; sandbox",
    'Cache-Control': paraSempre ? UM_ANO : CINCO_MINUTOS,
    ...(disposicao && { 'Content-Disposition': disposicao }),
  });
  return new Promise((pronto) => {
    res.sendFile(relative(raiz, caminho), { root: raiz, cacheControl: false, dotfiles: 'deny' }, (erro?: unknown) => {
      if (erro && !res.headersSent) {
        // Uma falha guardada pelo navegador duraria um ano.
        for (const nome of ['Cache-Control', 'Content-Disposition', 'ETag', 'Last-Modified']) res.removeHeader(nome);
        const { status } = erro as { status?: number };
        res.status(status === 416 ? 416 : 500).end();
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
