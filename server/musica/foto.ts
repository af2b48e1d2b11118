import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as bot from '../../shared/bot-musica.ts';
import type { Contas } from '../../shared/contas/index.ts';
import { type Log, mensagemDe } from '../../shared/log.ts';
import type { Midia } from '../../shared/midia.ts';
import { RAIZ } from '../raiz.ts';

interface Opcoes {
  dbPath: string;
  contas: Contas;
  midia: Midia;
  log: Log;
}

/** O Bot de Música tem a foto dele, mesmo depois de um backup que só trouxe o banco. */
export function garantirFotoDoBot({ dbPath, contas, midia, log }: Opcoes): void {
  if (dbPath === ':memory:') return;
  try {
    const conta = contas.buscarUsuario(bot.ID);
    if (!conta || (conta.avatar && existsSync(midia.caminhoAbsoluto(conta.avatar)))) return;
    const foto = midia.guardarAvatar(readFileSync(join(RAIZ, 'server', 'musica', 'vinil.png')), 'image/png');
    if (foto.ok) contas.perfil.definirAvatar(bot.ID, foto.caminho);
  } catch (erro) {
    log('warn', 'foto do bot de música', { err: mensagemDe(erro) });
  }
}
