import { pilhaDe } from '../shared/log.ts';
import type { Log } from './tipos.ts';

interface Servidor {
  config: { port: number };
  listen(): Promise<unknown>;
}

interface Opcoes {
  ambiente: NodeJS.ProcessEnv;
  carregar: () => Promise<Servidor>;
  /** O banco de um aplicativo instalado, que não pode escrever na própria pasta; nada deixa o de sempre. */
  banco?: string;
  log: Log;
}

/** O servidor inteiro dentro do aplicativo, para quem não quer outro. A página continua falando com o site dela. */
export async function startEmbeddedServer({ ambiente, carregar, banco, log }: Opcoes): Promise<void> {
  if (ambiente.QUORBEL_LOCAL_SERVER !== '1') {
    log('servidor embutido desativado (usando VPS). Defina QUORBEL_LOCAL_SERVER=1 para ligar.');
    return;
  }
  try {
    if (banco) ambiente.DB_PATH ||= banco;
    const { config, listen } = await carregar();
    await listen();
    log(`servidor de sinalização embutido iniciado na porta ${config.port}`);
  } catch (erro) {
    log('servidor embutido não iniciou:', pilhaDe(erro));
  }
}
