import { createHash, randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';

const SCRYPT = { N: 16_384, r: 8, p: 1, tamanho: 32 } as const;
/** Hashes de custo maior também precisam caber; com o limite de fábrica, N 32768 já falha. */
const MEMORIA = 64 * 1024 * 1024;

const derivar = (senha: string, sal: Buffer, tamanho: number, N: number, r: number, p: number): Buffer =>
  scryptSync(senha.normalize('NFKC'), sal, tamanho, { N, r, p, maxmem: MEMORIA });

/** A senha só se guarda assim: um texto que diz como conferi-la, e não qual é. */
export function hashSenha(senha: string): string {
  const { N, r, p, tamanho } = SCRYPT;
  const sal = randomBytes(16);
  return ['scrypt', N, r, p, sal.toString('base64'), derivar(senha, sal, tamanho, N, r, p).toString('base64')].join(
    '$',
  );
}

export function conferirSenha(senha: string, guardada: string): boolean {
  const [algoritmo, N, r, p, sal = '', hash = ''] = guardada.split('$');
  const esperado = Buffer.from(hash, 'base64');
  // Um hash vazio seria igual a um resultado vazio.
  if (algoritmo !== 'scrypt' || esperado.length === 0) return false;
  try {
    const obtido = derivar(senha, Buffer.from(sal, 'base64'), esperado.length, Number(N), Number(r), Number(p));
    return timingSafeEqual(obtido, esperado);
  } catch {
    return false;
  }
}

/** O texto da recusa, ou nada quando a senha serve. O teto protege o cálculo, que é caro. */
export function validarSenha(senha: unknown): string | undefined {
  const { length } = typeof senha === 'string' ? senha : '';
  if (length < 8) return 'A senha precisa ter pelo menos 8 caracteres.';
  if (length > 200) return 'A senha é longa demais (máximo 200 caracteres).';
  return undefined;
}

/** Um segredo que viaja num link ou num cookie; o banco guarda só o resumo dele. */
export const novoToken = (): string => randomBytes(32).toString('base64url');
export const hashToken = (token: string): string => createHash('sha256').update(token).digest('hex');
