import Database from 'better-sqlite3';
import type { Banco } from '../../shared/db/banco.ts';
import { abrir, migrar } from '../../shared/db/index.ts';
import { comparar } from './quadro.ts';

const LEITURAS = 200_000;
const SQL = 'SELECT id, usuario, cor, xp FROM usuarios WHERE id = ?';
const ids = Array.from({ length: 1000 }, (_, numero) => `conta-${numero}`);

function povoar(db: Banco): void {
  const inserir = db.prepare(
    "INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em) VALUES (?, ?, 'Ana', 'x', '#fff', 1)",
  );
  for (const id of ids) inserir.run(id, `${id}@x.test`);
}

// Em memória não há trava de arquivo, que custaria o mesmo aos dois lados e esconderia a diferença.
const db = abrir(':memory:');
povoar(db);
const driver = new Database(':memory:');
migrar(driver as unknown as Banco);
povoar(driver as unknown as Banco);
const preparada = driver.prepare(SQL);

await comparar({
  nome: 'leitura preparada, pelo nosso banco e pelo driver',
  teto: 1.2,
  // Como os serviços escrevem: a consulta é pedida ao banco a cada leitura.
  nosso() {
    for (let n = 0; n < LEITURAS; n++) db.prepare(SQL).get(ids[n % ids.length] ?? '');
  },
  referencia() {
    for (let n = 0; n < LEITURAS; n++) preparada.get(ids[n % ids.length] ?? '');
  },
});
