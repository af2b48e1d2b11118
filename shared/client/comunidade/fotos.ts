import type { Publicacao } from '../../protocolo/comunidade.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';
import { verMidia } from '../visor/index.ts';

type ComFoto = Pick<Publicacao, 'id' | 'imagem'>;

/** Com a versão no endereço, o navegador nunca precisa perguntar pela foto de novo. */
export const fotoUrl = ({ servidor }: Pick<Plataforma, 'servidor'>, { id, imagem }: ComFoto): string =>
  `${servidor}/api/comunidade/posts/${id}/foto?v=${encodeURIComponent(imagem ?? '')}`;

export function originalUrl(plataforma: Pick<Plataforma, 'servidor'>, post: ComFoto & Pick<Publicacao, 'original'>) {
  if (!post.original) return fotoUrl(plataforma, post);
  const versao = encodeURIComponent(post.original);
  return `${plataforma.servidor}/api/comunidade/posts/${post.id}/foto?original=1&v=${versao}`;
}

/** A foto sozinha na janela inteira: a do mural, que já está aqui, até a original chegar. */
export function verFoto({ plataforma, trazer }: Pick<Nucleo, 'plataforma' | 'trazer'>, post: Publicacao) {
  const arquivo = post.original ?? post.imagem ?? '';
  const extensao = /\.[^./]+$/.exec(arquivo)?.[0] ?? '';
  const nome = `publicacao-${post.id}${extensao}`;
  const previa = fotoUrl(plataforma, post);
  return verMidia(trazer, originalUrl(plataforma, post), 'image/', nome, plataforma.token(), { previa });
}
