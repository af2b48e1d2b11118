import { randomInt } from 'node:crypto';
import type { Banco } from '../db/banco.ts';

const TENTATIVAS = 40;

/**
 * Um código de conta que ninguém tem: cinco dígitos, e só quando estão difíceis de achar, mais. Uma migração
 * antiga também o chama, então só pode olhar a coluna `codigo`.
 */
export function codigoLivre(db: Banco): string {
  const dono = db.prepare('SELECT 1 FROM usuarios WHERE codigo = ?');
  for (const menor of [10_000, 100_000, 1_000_000, 10_000_000]) {
    for (let tentativa = 0; tentativa < TENTATIVAS; tentativa++) {
      const codigo = String(randomInt(menor, menor * 10));
      if (!dono.get(codigo)) return codigo;
    }
  }
  throw new Error('não há código de usuário livre');
}
