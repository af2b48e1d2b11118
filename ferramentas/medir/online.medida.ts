/*
 * Measures how much more processor time a server spends when a crowd shows who is typing than when
 * it does not. The people and rooms are written to a temporary database, which is closed before a
 * server starts on its path. The crowd then joins, and each round divides the spend of two equal
 * windows, so the result is a plain ratio.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import { transacao } from '../../shared/db/banco.ts';
import { abrir } from '../../shared/db/index.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { criarPessoa, criarSala } from '../../testes/tempo-real.ts';
import { chamarGente } from './gente.ts';
import { medir, processadorDe } from './quadro.ts';

const SALAS = 30;
const POR_SALA = 100;
/** Quem começou a digitar antes ainda está por escrever. */
const ATE_PEGAR_O_RITMO_MS = 5000;
const OLHANDO_MS = 8000;

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
const DB_PATH = join(pasta, 'q.db');
const db = abrir(DB_PATH);
const pessoas = transacao(db, () =>
  Array.from({ length: SALAS }, (_, sala) => {
    // The room number in the id keeps people of different rooms apart: p0-7 and p1-7 are two of
    // the 3000.
    const ids = Array.from({ length: POR_SALA }, (_, n) => `p${sala}-${n}`);
    const tokens = ids.map((id) => criarPessoa(db, id));
    const { id: salaId } = criarSala(db, ...ids);
    return tokens.map((token) => ({ token, salaId }));
  }).flat(),
);
db.close();

const servidor = await subirServidor({ DB_PATH });
const gente = chamarGente(servidor.porta, pessoas);
async function gastoCom(digitando: boolean): Promise<number> {
  await gente.conversar(digitando);
  await esperar(ATE_PEGAR_O_RITMO_MS);
  // The reading is a running total, so the difference leaves out whatever was spent while the
  // crowd settled.
  const antes = processadorDe(servidor);
  await esperar(OLHANDO_MS);
  return processadorDe(servidor) - antes;
}
try {
  await gente.ler();
  await medir({
    nome: `${pessoas.length} pessoas que escrevem uma vez por minuto: mostrar quem digita, contra não mostrar`,
    teto: 1.5,
    unidade: '×',
    rodada: async () => (await gastoCom(true)) / (await gastoCom(false)),
  });
} finally {
  gente.sair();
  await servidor.parar();
  rmSync(pasta, { recursive: true });
}
