/*
 * Checks that points, donations, purchases and event progress stay consistent when several
 * connections write to one database file. Two tests start real Node processes through
 * outroProcesso, which hold at a signal so that the test decides when they begin; the other opens
 * a second connection in this process. The children report what they achieved on standard output,
 * and conferirContas then compares the stored totals with the rows that explain them.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { criarPessoa } from '../../testes/tempo-real.ts';
import type { Banco } from '../db/banco.ts';
import { abrir } from '../db/index.ts';
import { Doacoes } from '../doacoes/index.ts';
import { Eventos } from '../eventos/index.ts';
import { Loja } from './index.ts';
import { lancarPontos } from './pontos.ts';

const PESSOAS = ['ana', 'bia', 'caio'];
const pix = { chave: '1', nome: 'x', cidade: 'y' };

let pasta: string;
let db: Banco;
// The database is a file, since an in-memory one could not be opened by another process.
beforeEach(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-pontos-'));
  db = abrir(join(pasta, 'q.db'));
  for (const id of PESSOAS) criarPessoa(db, id);
});
afterEach(() => {
  db.close();
  rmSync(pasta, { recursive: true });
});

/** Outro processo sobre o mesmo banco, como na troca de versão: espera o sinal, e conta o que conseguiu. */
function outroProcesso(codigo: string) {
  // The child prints 'pronto' only after opening the database and building its objects, so slow
  // startup stays out of the race. The given code runs at the top level of the module and can use
  // db, doacoes, loja, eventos and pessoas.
  const inicio = `
    const { abrir } = await import('./shared/db/index.ts');
    const { Doacoes } = await import('./shared/doacoes/index.ts');
    const { Loja } = await import('./shared/loja/index.ts');
    const { Eventos } = await import('./shared/eventos/index.ts');
    const db = abrir(process.argv[1]);
    const doacoes = new Doacoes(db, { pix: ${JSON.stringify(pix)} });
    const [loja, eventos] = [new Loja(db), new Eventos(db)];
    const pessoas = ${JSON.stringify(PESSOAS)};
    console.log('pronto');
    await new Promise((ja) => process.stdin.once('data', ja));
    ${codigo}`;
  // The working directory is two levels up, where the './shared/...' imports resolve. With -e, the
  // database path arrives as process.argv[1]. Errors of the child go straight to the test's own
  // error output.
  const processo = spawn(
    process.execPath,
    ['--import', 'tsx', '--input-type=module', '-e', inicio, join(pasta, 'q.db')],
    { cwd: join(import.meta.dirname, '..', '..'), stdio: ['pipe', 'pipe', 'inherit'] },
  );
  let escrito = '';
  const pronto = new Promise<void>((sim) => {
    processo.stdout.on('data', (parte) => {
      escrito += parte;
      sim();
    });
  });
  // 'close' comes after the output streams have ended, unlike 'exit', so the text is complete.
  // Without the 'pronto' line, what remains can be parsed as JSON.
  const fim = new Promise<string>((acabou) => processo.once('close', () => acabou(escrito.replace('pronto\n', ''))));
  return { processo, pronto, fim, comecar: () => processo.stdin.end('ja') };
}

/** O que o extrato, as doações e as compras dizem é o que cada conta tem. */
function conferirContas(): void {
  // Selects the accounts that break at least one of four equalities, so an empty result means all
  // is well. The ifnull matters: a sum over no rows is NULL, and comparing with NULL would hide a
  // wrong account instead of selecting it.
  const erradas = db
    .prepare(
      `SELECT id, pontos, doador_centavos FROM usuarios u WHERE
         pontos <> (SELECT ifnull(sum(pontos), 0) FROM pontos_extrato WHERE usuario_id = u.id)
         OR doador_centavos <> (SELECT ifnull(sum(centavos), 0) FROM doacoes WHERE usuario_id = u.id AND estado = 'confirmada')
         OR (SELECT count(*) FROM presentes WHERE usuario_id = u.id AND origem = 'loja')
           <> (SELECT count(*) FROM pontos_extrato WHERE usuario_id = u.id AND motivo = 'compra')
         OR doador_centavos * 10
           <> (SELECT ifnull(sum(pontos), 0) FROM pontos_extrato WHERE usuario_id = u.id AND motivo = 'doacao')`,
    )
    .all();
  expect(erradas).toEqual([]);
}

test('duas confirmações, duas compras e dois minutos no mesmo instante contam uma vez cada', async () => {
  const doacoes = new Doacoes(db, { pix });
  for (const quem of PESSOAS) for (let n = 0; n < 5; n++) doacoes.pedir(quem, '20');
  new Eventos(db).salvar({ nome: 'Hoje', inicio: 0, fim: Date.now() * 2, minutos: 2, premio: 'dragao' });
  // Confirmations come first because they supply the points for the purchases. Each process adds
  // 30 rounds of 2 seconds, or 60 per person, so the 120-second goal is reached only if no
  // addition from either process is lost.
  const codigo = `
    const feito = { confirmadas: 0, compras: 0, premios: 0 };
    for (const { id } of doacoes.listar('pendente')) if (doacoes.confirmar(id, 'chefe').ok) feito.confirmadas++;
    for (const quem of pessoas) for (const item of ['dragao-azul', 'dragao-rosa']) {
      if (loja.comprar(quem, item).ok) feito.compras++;
    }
    for (let n = 0; n < 30; n++) {
      for (const { concluiu } of eventos.somar(pessoas, 2).atualizados) if (concluiu) feito.premios++;
    }
    console.log(JSON.stringify(feito));`;
  const processos = [outroProcesso(codigo), outroProcesso(codigo)];
  await Promise.all(processos.map(({ pronto }) => pronto));
  for (const { comecar } of processos) comecar();
  const feitos = (await Promise.all(processos.map(({ fim }) => fim))).map((escrito) => JSON.parse(escrito));
  const somar = (campo: string) => feitos.reduce((soma, feito) => soma + feito[campo], 0);
  // Summed over both processes: 3 people with 5 donations make 15, 3 people with 2 dragons make 6,
  // and each person wins the prize once.
  expect([somar('confirmadas'), somar('compras'), somar('premios')]).toEqual([15, 6, 3]);
  expect(db.prepare('SELECT DISTINCT segundos FROM evento_progresso').all()).toEqual([{ segundos: 120 }]);
  conferirContas();
});

test('o que outro processo muda na vitrine vale também aqui, e ninguém paga pelo que já não existe', () => {
  const loja = new Loja(db);
  const outro = abrir(join(pasta, 'q.db'));
  lancarPontos(db, 'ana', 1000, 'doacao', 'd', 1);
  // Plain SQL on the other connection bypasses Loja, so this instance gets no notice and has to
  // find the change in the database.
  outro.exec(`INSERT INTO loja_itens (id, nome, cor, faisca, preco, arte, criado_em, atualizado_em)
    VALUES ('loja-1', 'Fênix', '#ffaa00', '#ffffff', 300, 'loja/a.png', 1, 1), ('loja-2', 'Lobo', '#ffaa00', '#ffffff', 300, 'loja/b.png', 1, 1)`);
  expect(loja.comprar('ana', 'loja-1')).toMatchObject({ ok: true, saldo: 700 });
  outro.exec(`UPDATE loja_itens SET preco = 900 WHERE id = 'loja-2'`);
  // The new price counts: 900 minus the 700 left after the first purchase is 200 missing.
  expect(loja.comprar('ana', 'loja-2')).toMatchObject({ ok: false, faltam: 200 });
  outro.exec(`DELETE FROM loja_itens WHERE id = 'loja-2'`);
  expect(loja.comprar('ana', 'loja-2')).toMatchObject({ ok: false, erro: 'Esse item não está disponível.' });
  expect(loja.saldo('ana')).toBe(700);
  outro.close();
});

test('um processo morto no meio não deixa conta errada', async () => {
  const { processo, pronto, fim, comecar } = outroProcesso(`
    // Se ninguém o matar, ele acaba sozinho.
    for (const ate = Date.now() + 15_000; Date.now() < ate; ) for (const quem of pessoas) {
      const pedida = doacoes.pedir(quem, '7,35');
      doacoes.confirmar(pedida.doacao.id, 'chefe');
      loja.comprar(quem, 'dragao');
    }`);
  await pronto;
  comecar();
  const feitas = () => db.prepare<{ n: number }>(`SELECT count(*) AS n FROM pontos_extrato`).get()?.n;
  // Waiting for more than 200 ledger rows ensures the child is well into its loop when it is
  // killed.
  await expect.poll(feitas, { interval: 1 }).toBeGreaterThan(200);
  // SIGKILL can't be caught, so the child gets no chance to finish or undo a transaction; that
  // falls to SQLite.
  processo.kill('SIGKILL');
  // Waiting for the end keeps the check from running while the child could still write.
  await fim;
  conferirContas();
});
