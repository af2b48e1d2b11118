import type { IncomingHttpHeaders } from 'node:http';
import type { Configuracao } from '../shared/config.ts';

/** O que cada proxy do caminho completa; o primeiro valor é o que o navegador pediu. */
const primeiro = (valor: string | string[] = ''): string => String(valor).split(',')[0]?.trim() ?? '';

const origemDe = (endereco: string): string | null => (URL.canParse(endereco) ? new URL(endereco).origin : null);

/**
 * Se quem pede pode falar com o cookie da pessoa: uma página nossa, ou de uma origem escolhida por quem cuida do
 * servidor. O navegador manda o cookie também a pedido de um site vizinho, ou de outra porta. Sem `Origin` quem pede
 * é uma página nossa, ou não é um navegador.
 */
export function podeUsarCookie(
  headers: IncomingHttpHeaders,
  { allowedOrigins, publicUrl, trustProxy }: Pick<Configuracao, 'allowedOrigins' | 'publicUrl' | 'trustProxy'>,
): boolean {
  const { origin, host = '' } = headers;
  if (!origin || allowedOrigins.includes(origin) || allowedOrigins.includes('*')) return true;
  const hosts = trustProxy ? [host, primeiro(headers['x-forwarded-host'])] : [host];
  // Num site com https, uma página sem ele pode ter sido escrita por qualquer um no caminho.
  const soHttps = trustProxy && primeiro(headers['x-forwarded-proto']) === 'https';
  const esquemas = soHttps ? ['https'] : ['https', 'http'];
  const nossas = hosts.flatMap((nome) => esquemas.map((esquema) => `${esquema}://${nome}`));
  return [publicUrl, ...nossas].some((endereco) => origemDe(endereco) === origin);
}
