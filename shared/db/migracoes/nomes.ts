import { minusculo } from '../../regras/texto.ts';
import type { Banco } from '../banco.ts';
import type { Migracao } from './tipos.ts';

/** 50: cada conta guarda o nome em minúsculas, que o SQLite só sabe fazer sem acentos, e por ele se acha quem o tem. */
function nomesEmMinusculas(db: Banco): void {
  db.exec('ALTER TABLE usuarios ADD COLUMN nome_minusculo TEXT; UPDATE usuarios SET nome_minusculo = lower(usuario)');
  const gravar = db.prepare('UPDATE usuarios SET nome_minusculo = ? WHERE id = ?');
  const comAcento = db.prepare<{ id: string; usuario: string }>(
    "SELECT id, usuario FROM usuarios WHERE usuario GLOB '*[^ -~]*'",
  );
  for (const { id, usuario } of comAcento.all()) gravar.run(minusculo(usuario), id);
  db.exec(`
    CREATE INDEX idx_usuarios_nome_minusculo ON usuarios(nome_minusculo, id);
    DROP INDEX idx_usuarios_nome;
    DROP INDEX idx_usuarios_nome_com_acento;
  `);
}

export const nomes: readonly Migracao[] = [nomesEmMinusculas];
