import type Database from 'better-sqlite3';

const daMensagem = (linha: string) => `SELECT canal_id FROM mensagens WHERE id = ${linha}.mensagem_id`;

/** O que muda uma mensagem ou o que se mostra com ela, e em que canais ela está. */
export const TABELAS_DAS_CONVERSAS: Record<string, (linha: string) => string> = {
  mensagens: (linha) => `SELECT ${linha}.canal_id AS canal_id`,
  reacoes: daMensagem,
  enquetes: daMensagem,
  enquete_votos: daMensagem,
  anexos: (linha) => `SELECT canal_id FROM mensagens WHERE anexo_id = ${linha}.id`,
  figurinhas: (linha) => `SELECT id AS canal_id FROM canais WHERE sala_id = ${linha}.sala_id`,
};

/** Gatilhos desta conexão dizem, na hora, cada canal em que uma mensagem mudou aqui, também em cascata. */
export function vigiarConversas(db: Database.Database): (ouvir: (canalId: string) => void) => void {
  const ouvintes: ((canalId: string) => void)[] = [];
  db.function('conversa_mudou', (canalId) => {
    for (const ouvir of ouvintes) ouvir(String(canalId));
    return null;
  });
  for (const [tabela, canais] of Object.entries(TABELAS_DAS_CONVERSAS)) {
    for (const [acao, linha] of [
      ['INSERT', 'NEW'],
      ['UPDATE', 'NEW'],
      ['DELETE', 'OLD'],
    ] as const) {
      db.exec(
        `CREATE TEMP TRIGGER vigia_${tabela}_${acao} AFTER ${acao} ON main.${tabela}
         BEGIN SELECT conversa_mudou(canal_id) FROM (${canais(linha)}); END`,
      );
    }
  }
  return (ouvir) => {
    ouvintes.push(ouvir);
  };
}
