import { type Log, mensagemDe } from './log.ts';

export interface Relogio {
  parar(): void;
}

interface OpcoesDoRelogio {
  log: Log;
  /** A linha do log quando uma rodada falha. */
  falha: string;
  /** O nome do campo que leva o erro no log. */
  campo?: 'err' | 'erro';
}

/**
 * Um trabalho periódico do servidor. Não segura o processo vivo; uma rodada que falha só vai para o log; e
 * uma rodada que ainda não terminou faz pular a seguinte.
 */
export function aCada(
  periodoMs: number,
  rodada: () => unknown,
  { log, falha, campo = 'err' }: OpcoesDoRelogio,
): Relogio {
  let ocupado = false;
  const relogio = setInterval(async () => {
    if (ocupado) return;
    ocupado = true;
    try {
      await rodada();
    } catch (erro) {
      log('warn', falha, { [campo]: mensagemDe(erro) });
    } finally {
      ocupado = false;
    }
  }, periodoMs);
  relogio.unref();
  return { parar: () => clearInterval(relogio) };
}
