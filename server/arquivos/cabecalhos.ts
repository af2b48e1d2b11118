import type { Request } from 'express';

/** O texto de um cabeçalho, que só leva letras simples e por isso vem codificado. Um que não se decodifica é vazio. */
export function textoDoCabecalho(req: Request, nome: string): string {
  try {
    return decodeURIComponent(req.get(nome) ?? '');
  } catch {
    return '';
  }
}
