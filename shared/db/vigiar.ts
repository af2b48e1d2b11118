import type Database from 'better-sqlite3';

/** Responde um número que é outro depois de cada uma destas mudanças, se foi feita por esta conexão. */
export function contarMudancas(db: Database.Database, funcao: string, mudancas: readonly string[]): () => number {
  let vezes = 0;
  db.function(funcao, () => {
    vezes++;
    return null;
  });
  for (const [n, mudanca] of mudancas.entries()) {
    db.exec(`CREATE TEMP TRIGGER ${funcao}_${n} AFTER ${mudanca} BEGIN SELECT ${funcao}(); END`);
  }
  return () => vezes;
}

/** Para cada tabela, a consulta dos `alvo` que uma linha dela muda. */
export type TabelasVigiadas = Readonly<Record<string, (linha: string) => string>>;

/** Gatilhos desta conexão dizem, na hora, cada alvo que mudou aqui, também em cascata. */
export function vigiar<Alvo>(
  db: Database.Database,
  funcao: string,
  tabelas: TabelasVigiadas,
  ler: (alvo: unknown) => Alvo,
): (ouvir: (alvo: Alvo) => void) => void {
  const ouvintes: ((alvo: Alvo) => void)[] = [];
  db.function(funcao, (alvo) => {
    for (const ouvir of ouvintes) ouvir(ler(alvo));
    return null;
  });
  for (const [tabela, alvos] of Object.entries(tabelas)) {
    for (const [acao, linha] of [
      ['INSERT', 'NEW'],
      ['UPDATE', 'NEW'],
      ['DELETE', 'OLD'],
    ] as const) {
      db.exec(
        `CREATE TEMP TRIGGER vigia_${tabela}_${acao} AFTER ${acao} ON main.${tabela}
         BEGIN SELECT ${funcao}(alvo) FROM (${alvos(linha)}); END`,
      );
    }
  }
  return (ouvir) => {
    ouvintes.push(ouvir);
  };
}
