/*
 * Measures the processor time a freshly started server spends when 500 people come back at once.
 * One database is filled with the same people in three arrangements: one busy room, one silent
 * room, and ten smaller rooms. Every measurement starts its own server on that database, so none
 * profits from what an earlier one had in memory. The results are ratios between arrangements,
 * each under a ceiling.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { transacao } from '../../shared/db/banco.ts';
import { abrir } from '../../shared/db/index.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { criarPessoa, criarSala } from '../../testes/tempo-real.ts';
import { chamarGente } from './gente.ts';
import { medir, processadorDe } from './quadro.ts';

const PESSOAS = 500;
const SALAS = 10;
const MENSAGENS = 20_000;

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
const DB_PATH = join(pasta, 'q.db');

/** As mesmas pessoas numa sala só, numa que ninguém usou e em dez menores, com conversas do mesmo tamanho. */
function povoar() {
  const db = abrir(DB_PATH);
  const pessoas = Array.from({ length: PESSOAS }, (_, n) => `p${n}`);
  return transacao(db, () => {
    const tokens = pessoas.map((id) => criarPessoa(db, id));
    // The recursive query counts from 1 up to the first parameter and turns each number into a
    // message, so one statement fills a room. With 20,000 / 10 that is 2,000 messages per room,
    // and number 500 wraps round to author p0.
    const escrever = db.prepare(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
       INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em)
       SELECT ?, ?, 'p' || (i % ${PESSOAS}), 'bom dia ' || i, ? FROM n`,
    );
    const responder = db.prepare('UPDATE mensagens SET resposta_id = id - 1 WHERE sala_id = ?');
    // The 50 newest messages are crossed with 10 users, giving 500 reactions in each room that has
    // a conversation.
    const reagir = db.prepare(
      `INSERT INTO reacoes SELECT m.id, u.id, '👍', 0
       FROM (SELECT id FROM mensagens WHERE sala_id = ? ORDER BY id DESC LIMIT 50) m, (SELECT id FROM usuarios LIMIT 10) u`,
    );
    const abrirSala = (membros: string[]) => {
      const sala = criarSala(db, ...membros);
      escrever.run(MENSAGENS / SALAS, sala.id, sala.texto, Date.now());
      responder.run(sala.id);
      reagir.run(sala.id);
      return sala.id;
    };
    // This room skips abrirSala on purpose: it has every member but no messages, replies or
    // reactions from here.
    const calada = criarSala(db, ...pessoas).id;
    const cheia = abrirSala(pessoas);
    // Person n belongs to room n % 10, which puts 50 people in each. The list emDez below uses the
    // same remainder, and the two must agree or people would ask for rooms they are not in: p13
    // goes to room 3 in both.
    const menores = Array.from({ length: SALAS }, (_, s) => abrirSala(pessoas.filter((_, n) => n % SALAS === s)));
    return {
      numaSo: tokens.map((token) => ({ token, salaId: cheia })),
      naCalada: tokens.map((token) => ({ token, salaId: calada })),
      emDez: tokens.map((token, n) => ({ token, salaId: menores[n % SALAS] ?? '' })),
    };
  });
}

/** O processador que um servidor que acaba de subir gasta até todos terem de volta a sua sala. */
async function voltarPara(pessoas: ReturnType<typeof povoar>['emDez']): Promise<number> {
  const servidor = await subirServidor({ DB_PATH });
  const gente = chamarGente(servidor.porta, pessoas);
  try {
    // The first reading comes once the server is up, so its start is left out of the result.
    const antes = processadorDe(servidor);
    await gente.voltar();
    return processadorDe(servidor) - antes;
  } finally {
    // The people leave before the server stops, and both happen even when the return fails.
    gente.sair();
    await servidor.parar();
  }
}

try {
  const { numaSo, naCalada, emDez } = povoar();
  await medir({
    nome: `a volta de ${PESSOAS} pessoas a uma conversa viva, contra uma sala em que ninguém falou`,
    teto: 1.3,
    unidade: '×',
    // The second server starts only after the first has stopped, so the two never compete for the
    // machine.
    rodada: async () => (await voltarPara(numaSo)) / (await voltarPara(naCalada)),
  });
  await medir({
    nome: `a volta de ${PESSOAS} pessoas depois de uma queda, numa sala só contra ${SALAS} salas`,
    teto: 1.3,
    unidade: '×',
    rodada: async () => (await voltarPara(numaSo)) / (await voltarPara(emDez)),
  });
} finally {
  rmSync(pasta, { recursive: true });
}
