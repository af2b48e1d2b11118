import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { transacao } from '../../shared/db/banco.ts';
import { abrir } from '../../shared/db/index.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { criarPessoa, criarSala } from '../../testes/tempo-real.ts';
import { chamarGente } from './gente.ts';
import { medir } from './quadro.ts';

const PESSOAS = 500;
const SALAS = 10;
const MENSAGENS = 20_000;

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
const DB_PATH = join(pasta, 'q.db');

/** As mesmas pessoas numa sala só e em dez menores, com conversas do mesmo tamanho. */
function povoar() {
  const db = abrir(DB_PATH);
  const pessoas = Array.from({ length: PESSOAS }, (_, n) => `p${n}`);
  return transacao(db, () => {
    const tokens = pessoas.map((id) => criarPessoa(db, id));
    const escrever = db.prepare(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
       INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em)
       SELECT ?, ?, 'p' || (i % ${PESSOAS}), 'bom dia ' || i, ? FROM n`,
    );
    const abrirSala = (membros: string[]) => {
      const sala = criarSala(db, ...membros);
      escrever.run(MENSAGENS / SALAS, sala.id, sala.texto, Date.now());
      return sala.id;
    };
    const cheia = abrirSala(pessoas);
    const menores = Array.from({ length: SALAS }, (_, s) => abrirSala(pessoas.filter((_, n) => n % SALAS === s)));
    return {
      numaSo: tokens.map((token) => ({ token, salaId: cheia })),
      emDez: tokens.map((token, n) => ({ token, salaId: menores[n % SALAS] ?? '' })),
    };
  });
}

/** O processador que um servidor que acaba de subir gasta até todos terem de volta a sua sala. */
async function voltarPara(pessoas: ReturnType<typeof povoar>['emDez']): Promise<number> {
  const servidor = await subirServidor({ DB_PATH });
  const gasto = (): number => {
    const campos = readFileSync(`/proc/${servidor.processo.pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
    return Number(campos[11]) + Number(campos[12]);
  };
  const gente = chamarGente(servidor.porta, pessoas);
  try {
    const antes = gasto();
    await gente.voltar();
    return gasto() - antes;
  } finally {
    gente.sair();
    await servidor.parar();
  }
}

try {
  const { numaSo, emDez } = povoar();
  await medir({
    nome: `a volta de ${PESSOAS} pessoas depois de uma queda, numa sala só contra ${SALAS} salas`,
    teto: 1.3,
    unidade: '×',
    rodada: async () => (await voltarPara(numaSo)) / (await voltarPara(emDez)),
  });
} finally {
  rmSync(pasta, { recursive: true });
}
