import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { availableParallelism } from 'node:os';
import { criarLugares } from '../vez.ts';

const SCRYPT = { N: 16_384, r: 8, p: 1, tamanho: 32 } as const;
/** Hashes de custo maior também precisam caber; com o limite de fábrica, N 32768 já falha. */
const MEMORIA = 64 * 1024 * 1024;

export type Quem = 'da casa' | 'qualquer um';

/**
 * Quantas senhas se calculam ao mesmo tempo; as outras esperam a vez. O cálculo divide com a leitura de arquivos as
 * quatro linhas de trabalho do Node, e o processador com as respostas de todo mundo. Quem já mostrou
 * que é da casa não espera atrás das senhas erradas, que vêm aos milhares e de onde quiserem.
 */
const noLugar = criarLugares(Math.min(2, Math.max(1, availableParallelism() - 1)));

const derivar = (
  quem: Quem,
  senha: string,
  sal: Buffer,
  tamanho: number,
  N: number,
  r: number,
  p: number,
): Promise<Buffer> =>
  noLugar(
    () =>
      new Promise((pronto, falhar) => {
        scrypt(senha.normalize('NFKC'), sal, tamanho, { N, r, p, maxmem: MEMORIA }, (erro, hash) =>
          erro ? falhar(erro) : pronto(hash),
        );
      }),
    quem,
  );

function escrever(sal: Buffer, hash: Buffer): string {
  const { N, r, p } = SCRYPT;
  return ['scrypt', N, r, p, sal.toString('base64'), hash.toString('base64')].join('$');
}

/** A senha só se guarda assim: um texto que diz como conferi-la, e não qual é. */
export async function hashSenha(senha: string, quem: Quem = 'qualquer um'): Promise<string> {
  const { N, r, p, tamanho } = SCRYPT;
  const sal = randomBytes(16);
  return escrever(sal, await derivar(quem, senha, sal, tamanho, N, r, p));
}

/** O de senha nenhuma. Conferi-lo custa o mesmo que conferir uma senha errada. */
export const HASH_DE_NINGUEM = escrever(randomBytes(16), randomBytes(SCRYPT.tamanho));

export async function conferirSenha(senha: string, guardada: string, quem: Quem = 'qualquer um'): Promise<boolean> {
  const [algoritmo, N, r, p, sal = '', hash = ''] = guardada.split('$');
  const esperado = Buffer.from(hash, 'base64');
  // Um hash vazio seria igual a um resultado vazio.
  if (algoritmo !== 'scrypt' || esperado.length === 0) return false;
  try {
    const obtido = await derivar(
      quem,
      senha,
      Buffer.from(sal, 'base64'),
      esperado.length,
      Number(N),
      Number(r),
      Number(p),
    );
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
