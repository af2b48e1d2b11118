/*
 * Checks that reading a busy room barely slows down as its history grows, by running the same
 * queries on two databases that differ only in their number of messages. Each database is filled
 * once through direct inserts, and what comes back is a set of ready-to-run reads over it. Each
 * comparison picks one of those reads from both databases, repeats it, and passes the pair to the
 * comparer with a ceiling for the ratio. The databases share one temporary folder, removed when
 * the run ends or fails.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Banco, transacao } from '../../shared/db/banco.ts';
import { abrir } from '../../shared/db/index.ts';
import { Salas } from '../../shared/salas/index.ts';
import { comparar } from './quadro.ts';

const MEMBROS = 500;
const CARGOS = 30;
const CANAIS = 40;
const MINUTO_MS = 60_000;
const AGORA = Date.now();
const VEZES = 40;
const FALAS = `bom dia pessoal, alguém viu o jogo ontem? que coisa, hoje eu chego mais tarde, não consigo entrar agora,
  depois a gente conversa, tudo certo, valeu demais, amanhã tem reunião do projeto, a capivara do lago voltou`.split(
  /\s+/,
);

type Leitura = () => unknown[] | Promise<unknown[]>;

/** Sempre a mesma sequência, para que duas rodadas meçam a mesma sala. */
function criarSorte() {
  let semente = 1;
  return (ate: number): number => {
    // The product stays below about 1.04e14, well inside the range where doubles hold exact
    // integers, so the sequence has no rounding. The modulus is prime, so the seed never falls to
    // 0. The first step gives 48271, and sorte(12) then returns 7.
    semente = (semente * 48_271) % 2_147_483_647;
    return semente % ate;
  };
}

/** O índice de busca é feito de uma vez no fim: a cada mensagem, levaria o triplo do tempo. */
function escreverMensagens(db: Banco, quantas: number, canais: readonly string[]): void {
  // The definitions are read before the drop, since they are the only copy from which the triggers
  // are created again at the end.
  const gatilhos = db
    .prepare<{ name: string; sql: string }>("SELECT name, sql FROM sqlite_master WHERE type = 'trigger'")
    .all();
  for (const { name } of gatilhos) db.exec(`DROP TRIGGER ${name}`);
  const inserir = db.prepare(
    `INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em) VALUES ('cheia', ?, ?, ?, ?)`,
  );
  const sorte = criarSorte();
  // The rare word appears 20 times in either size: every 500 messages out of 10,000 and every
  // 50,000 out of 1,000,000. The search therefore has equally many hits on both sides. Below 20
  // messages the interval would be 0 and the word would never be added.
  const raras = Math.floor(quantas / 20);
  for (let n = 0; n < quantas; n++) {
    const fala = Array.from({ length: 3 + sorte(12) }, () => FALAS[sorte(FALAS.length)]);
    if (n % raras === 0) fala.push('ornitorrinco');
    const quando = AGORA - (quantas - n) * MINUTO_MS;
    inserir.run(canais[sorte(CANAIS)] ?? '', `p${sorte(MEMBROS)}`, fala.join(' '), quando);
  }
  // The rebuild reads the rows already in the table, so it has to follow the loop. The triggers
  // return right after it because montarSala still sends a message and saves read marks.
  db.exec("INSERT INTO mensagens_fts(mensagens_fts) VALUES ('rebuild')");
  for (const { sql } of gatilhos) db.exec(sql);
}

/** Uma sala cheia, com metade dos canais restrita, e uma pessoa comum que participa de outras também. */
function montarSala(arquivo: string, mensagens: number) {
  const db = abrir(arquivo);
  const salas = new Salas(db, { now: () => AGORA });
  const ids = Array.from({ length: CANAIS }, (_, numero) => `c${numero}`);
  transacao(db, () => {
    const conta = db.prepare(
      `INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em) VALUES (?, ?, ?, '!', '#000000', 0)`,
    );
    for (let n = 0; n < MEMBROS; n++) conta.run(`p${n}`, `p${n}@x.test`, `Pessoa ${n}`);
    const membro = db.prepare('INSERT INTO membros (sala_id, usuario_id, entrou_em) VALUES (?, ?, 0)');
    const canal = db.prepare(
      `INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em, ver_restrito) VALUES (?, ?, ?, 'texto', ?, 0, ?)`,
    );
    // Person p1 takes part in all ten rooms, the full one and nine small ones, so the unread count
    // has to cross several rooms.
    for (const sala of ['cheia', ...Array.from({ length: 9 }, (_, numero) => `pequena ${numero}`)]) {
      db.prepare(`INSERT INTO salas (id, nome, dono_id, cor, criado_em) VALUES (?, ?, 'p0', '#000000', 0)`).run(
        sala,
        sala,
      );
      if (sala !== 'cheia') {
        membro.run(sala, 'p1');
        canal.run(`${sala} geral`, sala, 'geral', 0, 0);
      }
    }
    for (let n = 0; n < MEMBROS; n++) membro.run('cheia', `p${n}`);
    // Odd channels are restricted and even ones open: c1 and c3 are restricted, while c0, the one
    // the history read uses, is open.
    for (const [numero, id] of ids.entries()) canal.run(id, 'cheia', id, numero, numero % 2);
    for (let cargo = 0; cargo < CARGOS; cargo++) {
      db.prepare(
        `INSERT INTO cargos (id, sala_id, nome, cor, posicao, criado_em) VALUES (?, 'cheia', 'x', '#fff', ?, 0)`,
      ).run(`g${cargo}`, cargo);
      // Each role goes to every third person, starting at the remainder of its number: g4 starts
      // at p1, then p4, p7 and so on. Each person ends up with 10 of the 30 roles.
      for (let n = cargo % 3; n < MEMBROS; n += 3) {
        db.prepare(`INSERT INTO membros_cargos VALUES ('cheia', ?, ?)`).run(`p${n}`, `g${cargo}`);
      }
      // Every role gets a row in every channel, 30 times 40, so permission lookups have 1,200 rows
      // to deal with.
      for (const id of ids) db.prepare('INSERT INTO canais_cargos VALUES (?, ?, 1, 1, 1)').run(id, `g${cargo}`);
    }
    escreverMensagens(db, mensagens, ids);
    conta.run('vizinha', 'vizinha@x.test', 'Vizinha');
    membro.run('pequena 1', 'vizinha');
    // This is the only message in a room the neighbour belongs to. It gives her search something
    // to find; with an empty answer, repetir would throw.
    salas.mensagens.enviarMensagem('pequena 1', 'vizinha', 'aqui também tem capivara');
    // Metade dos canais a pessoa lê, e nos outros nunca entrou.
    const ultima = db.prepare<{ id: number }>('SELECT max(id) AS id FROM mensagens').get()?.id ?? 0;
    // The last twenty channels get a read mark and the first twenty have none. Ids run across all
    // channels, so going back 3000 leaves roughly 3000 / 40 = 75 newer messages in each marked
    // channel.
    for (const id of ids.slice(CANAIS / 2)) salas.mensagens.gravarLeitura('p1', id, ultima - 3000);
  });

  return {
    // Do tamanho de sempre, ela só se leria uma vez.
    historico: () => salas.leituras.historico('cheia', 'p1', { canalId: 'c0', limite: 49 }),
    membros: () => salas.membros.listarMembros('cheia'),
    porLer: () =>
      salas.listarDoUsuario('p1').map(({ id }) => {
        const abertos = salas.canais.listarPara(id, 'p1').filter(({ bloqueado }) => !bloqueado);
        return Object.keys(
          salas.leituras.naoLidas(
            'p1',
            abertos.map((canal) => canal.id),
          ),
        );
      }),
    // The outer call fixes the word and the person, and the inner one is what gets repeated. A
    // missing result becomes an empty list, which repetir treats as an error.
    buscar:
      (q: string, quem = 'p1') =>
      async () =>
        (await salas.busca.buscarMensagens(quem, { q })) ?? [],
  };
}

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
try {
  const pequena = montarSala(join(pasta, 'pequena.db'), 10_000);
  const grande = montarSala(join(pasta, 'grande.db'), 1_000_000);
  const repetir = (ler: Leitura) => async () => {
    // An empty answer stops the run: a query that finds nothing would look fast and say nothing
    // about the cost of reading.
    for (let n = 0; n < VEZES; n++) if ((await ler()).length === 0) throw new Error('nada para medir');
  };
  // The selector is applied to both rooms, so the two sides always run the same query with the
  // same arguments, and only the hundredfold difference in messages is left to explain the ratio.
  const contra = (nome: string, teto: number, de: (sala: typeof grande) => Leitura) =>
    comparar({
      nome: `salas: ${nome}, com 1.000.000 de mensagens contra 10.000`,
      teto,
      nosso: repetir(de(grande)),
      referencia: repetir(de(pequena)),
    });
  await contra('a página mais nova do histórico', 1.5, (sala) => sala.historico);
  await contra('as não lidas de todas as salas de uma pessoa', 1.5, (sala) => sala.porLer);
  await contra('a lista de membros', 1.5, (sala) => sala.membros);
  await contra('buscar uma palavra comum', 10, (sala) => sala.buscar('capivara'));
  await contra('buscar uma palavra rara', 10, (sala) => sala.buscar('ornitorrinco'));
  await contra('buscar, de outra sala, uma palavra comum nesta', 10, (sala) => sala.buscar('capivara', 'vizinha'));
} finally {
  rmSync(pasta, { recursive: true });
}
