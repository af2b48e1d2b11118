import type { Configuracao } from '../../shared/config.ts';

/** O cookie da sessão no navegador; o aplicativo leva o mesmo token no cabeçalho. */
export const COOKIE = 'quorbel_sessao';

/** O token no cabeçalho `Cookie`; um valor mal codificado é como se não viesse. */
export function tokenDoCookie(cabecalho: string | undefined): string | null {
  const inicio = `${COOKIE}=`;
  const pedaco = (cabecalho ?? '')
    .split(';')
    .map((parte) => parte.trim())
    .find((parte) => parte.startsWith(inicio));
  try {
    return pedaco ? decodeURIComponent(pedaco.slice(inicio.length)) || null : null;
  } catch {
    return null;
  }
}

/** Um `Authorization` presente decide sozinho, mesmo errado. */
export function tokenDaRequisicao({
  headers,
}: {
  headers: { authorization?: string; cookie?: string };
}): string | null {
  const { authorization, cookie } = headers;
  return authorization?.startsWith('Bearer ') ? authorization.slice('Bearer '.length).trim() : tokenDoCookie(cookie);
}

/** Em produção o cookie pede https, a não ser que o endereço público diga que não há. */
export const cookieSeguro = ({ nodeEnv, publicUrl }: Configuracao): boolean =>
  nodeEnv === 'production' && !publicUrl.startsWith('http://');
