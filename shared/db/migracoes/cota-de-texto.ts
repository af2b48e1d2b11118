import type { Migracao } from './tipos.ts';

/** 49: quanto cada pessoa escreveu no último dia em que escreveu. */
const textosDoDia = `
  CREATE TABLE textos_do_dia (
    usuario_id TEXT PRIMARY KEY REFERENCES usuarios(id) ON DELETE CASCADE,
    dia INTEGER NOT NULL,
    bytes INTEGER NOT NULL
  ) WITHOUT ROWID;
`;

export const cotaDeTexto: readonly Migracao[] = [textosDoDia];
