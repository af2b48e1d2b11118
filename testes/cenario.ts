import type { Banco } from '../shared/db/banco.ts';
import { abrir } from '../shared/db/index.ts';
import { Exclusoes } from '../shared/exclusoes.ts';
import type { Papel } from '../shared/protocolo/registros.ts';
import type { Resultado } from '../shared/protocolo/resultado.ts';
import { Salas } from '../shared/salas/index.ts';

/** O texto da recusa, ou o campo pedido da resposta aceita. */
export function dizer<T extends object, C extends keyof T>(resultado: Resultado<T>, campo: C): T[C] | string {
  return resultado.ok ? resultado[campo] : resultado.erro;
}

/** `true`, ou o texto da recusa. */
export const aceita = (resultado: Resultado): true | string => resultado.ok || resultado.erro;

/** Espera sair do banco o que foi excluído; estes bancos não têm arquivos. */
export function apagarExcluidos(db: Banco): Promise<void> {
  const semArquivos = { apagarDe: () => 0, apagarDaSala: async () => {}, remover: () => {}, removerEntrada: () => {} };
  const servicos = { anexos: semArquivos, figurinhas: semArquivos, sons: semArquivos, midia: semArquivos };
  const log = (_nivel: string, falha: string) => {
    throw new Error(falha);
  };
  return new Exclusoes(db, { ...servicos, log }).continuar();
}

/** Passa a contar as consultas feitas neste banco. */
export function contarConsultas(db: Banco): () => number {
  let feitas = 0;
  const contar = <A extends unknown[], R>(fazer: (...valores: A) => R) => {
    return (...valores: A): R => {
      feitas++;
      return fazer(...valores);
    };
  };
  const preparar = db.prepare;
  db.prepare = <Linha>(sql: string) => {
    const consulta = preparar<Linha>(sql);
    return {
      run: contar((...valores) => consulta.run(...valores)),
      get: contar((...valores) => consulta.get(...valores)),
      all: contar((...valores) => consulta.all(...valores)),
    };
  };
  return () => feitas;
}

/** As consultas que `fazer` usa, prontas para um `EXPLAIN`. */
export function consultasDe(db: Banco, fazer: () => unknown): string[] {
  const textos: string[] = [];
  const { prepare } = db;
  db.prepare = (sql) => {
    textos.push(sql.replaceAll('?', 'NULL'));
    return prepare(sql);
  };
  fazer();
  db.prepare = prepare;
  return textos;
}

/** Salas, cargos e canais num banco em memória. Cada pessoa se chama pelo próprio id; "dona" é dona da sala "s". */
export function criarCenario(now = Date.now) {
  const db = abrir(':memory:');
  const consultas = contarConsultas(db);
  const salas = new Salas(db, { now });
  const { cargos, canais } = salas;

  const conta = (id: string) =>
    db
      .prepare(
        `INSERT OR IGNORE INTO usuarios (id, email, usuario, senha_hash, cor, criado_em) VALUES (?, ?, ?, '!', '#000000', 0)`,
      )
      .run(id, `${id}@x.test`, id);
  const entrar = (salaId: string, id: string, papel: Papel = 'membro') => {
    conta(id);
    db.prepare('INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, ?, 0)').run(
      salaId,
      id,
      papel,
    );
  };
  const sala = (id: string, tipo: 'sala' | 'dm' = 'sala') => {
    conta('dona');
    db.prepare(
      `INSERT INTO salas (id, nome, dono_id, cor, criado_em, tipo) VALUES (?, ?, 'dona', '#000000', 0, ?)`,
    ).run(id, id, tipo);
    entrar(id, 'dona', tipo === 'dm' ? 'membro' : 'dono');
    db.prepare(`INSERT INTO canais (id, sala_id, nome, tipo, criado_em) VALUES (?, ?, 'geral', 'texto', 0)`).run(
      `${id}-geral`,
      id,
    );
  };
  sala('s');
  return { db, consultas, salas, cargos, canais, entrar, sala };
}
