import { type Log, mensagemDe } from './log.ts';

const HORA_MS = 3_600_000;

/**
 * Diz se dá para apagar o que venceu. Um relógio adiantado em 40 dias por alguns segundos venceria de uma vez as sessões
 * e os arquivos de todo mundo. O tempo que o processo está de pé não salta com ele: quando os dois se desencontram, nada
 * sai por uma hora, e quem cuida da máquina fica sabendo. Ao subir, compara-se com a última vez em que o servidor esteve
 * no ar.
 */
export function vigiarPrazos({
  log,
  ultimaVez,
  agora = Date.now,
  dePe = () => performance.now(),
}: {
  log: Log;
  ultimaVez?: number;
  agora?: () => number;
  dePe?: () => number;
}): () => boolean {
  let diferenca = (ultimaVez ?? agora()) - dePe();
  let duvidosoAte = Number.NEGATIVE_INFINITY;
  return () => {
    const salto = agora() - dePe() - diferenca;
    diferenca += salto;
    if (Math.abs(salto) > HORA_MS) {
      duvidosoAte = dePe() + HORA_MS;
      log('warn', 'o relógio saltou, ou o servidor ficou parado: nada que venceu se apaga por uma hora', {
        horas: Math.round(salto / HORA_MS),
      });
    }
    return dePe() >= duvidosoAte;
  };
}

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
