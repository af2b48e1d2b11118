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

/** O bot tem a foto desta versão, mesmo depois de um backup que só trouxe o banco, ou de uma versão que tinha outra. */
export function garantirFotoDoBot({ dbPath, contas, midia, log }: Opcoes): void {
  if (dbPath === ':memory:') return;
  try {
    const conta = contas.buscarUsuario(bot.ID);
    if (!conta) return;
    const vinil = readFileSync(join(RAIZ, 'server', 'musica', 'vinil.png'));
    const guardada = conta.avatar ? midia.caminhoAbsoluto(conta.avatar) : null;
    if (guardada && existsSync(guardada) && readFileSync(guardada).equals(vinil)) return;
    const foto = midia.guardarAvatar(vinil, 'image/png', conta.avatar);
    if (foto.ok) contas.perfil.definirAvatar(bot.ID, foto.caminho);
  } catch (erro) {
    log('warn', 'foto do bot de música', { err: mensagemDe(erro) });
  }
}
