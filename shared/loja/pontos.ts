import type { Banco } from '../db/banco.ts';
import type { MovimentoDePontos } from '../protocolo/rotas.ts';

/** Uma linha do extrato. O saldo da conta muda na mesma transação, e é sempre a soma das linhas. */
export function anotar(
  db: Banco,
  usuarioId: string,
  { pontos, motivo, ref, criado_em: criadoEm }: MovimentoDePontos,
): void {
  db.prepare('INSERT INTO pontos_extrato (usuario_id, pontos, motivo, ref, criado_em) VALUES (?, ?, ?, ?, ?)').run(
    usuarioId,
    pontos,
    motivo,
    ref,
    criadoEm,
  );
}

/** Credita os pontos, dentro da transação de quem chama. */
export function lancarPontos(
  db: Banco,
  usuarioId: string,
  pontos: number,
  motivo: MovimentoDePontos['motivo'],
  ref: string | null,
  agora: number,
): void {
  db.prepare('UPDATE usuarios SET pontos = pontos + ? WHERE id = ?').run(pontos, usuarioId);
  anotar(db, usuarioId, { pontos, motivo, ref, criado_em: agora });
}
