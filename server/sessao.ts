import type { Response } from 'express';
import type { Configuracao } from '../shared/config.ts';
import { SESSAO_MS } from '../shared/contas/index.ts';

/** O cookie da sessão no navegador; o aplicativo leva o mesmo token no cabeçalho. */
export const COOKIE = 'quorbel_sessao';
/** As provas de quem já entrou neste navegador, que ficam depois da saída. */
const COOKIE_DAS_PROVAS = 'quorbel_provas';
/** O máximo que os navegadores aceitam. */
const PROVAS_MS = 400 * 86_400_000;

type Endereco = Pick<Configuracao, 'nodeEnv' | 'publicUrl'>;

/** Em produção o cookie pede https, a não ser que o endereço público diga que não há. */
const seguro = ({ nodeEnv, publicUrl }: Endereco): boolean =>
  nodeEnv === 'production' && !publicUrl.startsWith('http://');

/** Com o prefixo, o navegador só o aceita deste endereço: um site vizinho não põe no lugar dele a sessão de outra pessoa. */
export const nomeDoCookie = (config: Endereco, nome = COOKIE): string => `${seguro(config) ? '__Host-' : ''}${nome}`;

/** Os mesmos atributos ao dar e ao tirar, ou o navegador não tiraria. */
const atributos = (config: Endereco) =>
  ({ httpOnly: true, secure: seguro(config), sameSite: 'lax', path: '/' }) as const;

export function darCookie(res: Response, config: Endereco, token: string): void {
  // Pela conta do relógio sairia às vezes um segundo a menos.
  res.cookie(nomeDoCookie(config), token, { ...atributos(config), maxAge: SESSAO_MS });
}

export function darProvas(res: Response, config: Endereco, provas: string): void {
  res.cookie(nomeDoCookie(config, COOKIE_DAS_PROVAS), provas, { ...atributos(config), maxAge: PROVAS_MS });
}

export const tirarCookie = (res: Response, config: Endereco) =>
  res.clearCookie(nomeDoCookie(config), atributos(config));

/** Um valor mal codificado é como se não viesse. */
function lerCookie(cabecalho: string | undefined, nome: string): string | null {
  const inicio = `${nome}=`;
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

/** O token no cabeçalho `Cookie`. */
export const tokenDoCookie = (cabecalho: string | undefined, config: Endereco): string | null =>
  lerCookie(cabecalho, nomeDoCookie(config));

export const provasDoCookie = (cabecalho: string | undefined, config: Endereco): string | null =>
  lerCookie(cabecalho, nomeDoCookie(config, COOKIE_DAS_PROVAS));

/** Um `Authorization` presente decide sozinho, mesmo errado. */
export function tokenDaRequisicao(
  { headers }: { headers: { authorization?: string; cookie?: string } },
  config: Endereco,
): string | null {
  const { authorization, cookie } = headers;
  return authorization?.startsWith('Bearer ')
    ? authorization.slice('Bearer '.length).trim()
    : tokenDoCookie(cookie, config);
}
