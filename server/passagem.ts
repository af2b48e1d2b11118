import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { ehRegistro } from '../shared/client/protocolo/campos.ts';
import { type Log, mensagemDe } from '../shared/log.ts';
import type { Transmissoes } from '../shared/streams.ts';

const PASSAGEM_VALE_MS = 300_000;
/** A versão antiga grava um pouco depois de a nova subir, então uma ausência não vale por muito tempo. */
const LEITURA_VALE_MS = 2000;

interface Opcoes {
  dbPath: string;
  transmissoes: Pick<Transmissoes, 'exportar'>;
  log: Log;
  agora?: () => number;
}

/**
 * As transmissões passam de uma versão do servidor para a outra por um arquivo ao lado do banco. A voz e o chat se
 * refazem sozinhos; uma transmissão não, porque a chave de retomada vive só na memória de quem a criou.
 */
export function criarPassagem({ dbPath, transmissoes, log, agora = Date.now }: Opcoes) {
  const arquivo = dbPath === ':memory:' ? null : join(dirname(dbPath), 'passagem.json');
  let lidas = new Map<unknown, Record<string, unknown>>();
  let lidaEm = Number.NEGATIVE_INFINITY;

  function ler(): typeof lidas {
    try {
      const passagem: unknown = JSON.parse(readFileSync(arquivo ?? '', 'utf8'));
      if (!ehRegistro(passagem) || !(agora() - Number(passagem.em) < PASSAGEM_VALE_MS)) return new Map();
      const guardadas = Array.isArray(passagem.transmissoes) ? passagem.transmissoes.filter(ehRegistro) : [];
      return new Map(guardadas.map((transmissao) => [transmissao.id, transmissao]));
    } catch {
      // Sem arquivo, ou com um que não se entende, não há o que herdar.
      return new Map();
    }
  }

  return {
    salvarPassagem(): void {
      const vivas = transmissoes.exportar();
      if (!arquivo || vivas.length === 0) return;
      const provisorio = `${arquivo}.tmp`;
      try {
        // As permissões só valem para um arquivo novo, e este leva chaves.
        rmSync(provisorio, { force: true });
        writeFileSync(provisorio, JSON.stringify({ em: agora(), transmissoes: vivas }), { mode: 0o600 });
        renameSync(provisorio, arquivo);
        log('info', 'passagem gravada', { transmissoes: vivas.length });
      } catch (falha) {
        log('warn', 'não consegui gravar a passagem', { err: mensagemDe(falha) });
      }
    },

    /** Cada transmissão é entregue uma vez por leitura, e só à conta que a fazia. */
    herdarTransmissao(id: string, usuarioId: string): unknown {
      if (!arquivo) return undefined;
      if (agora() - lidaEm > LEITURA_VALE_MS) {
        lidas = ler();
        lidaEm = agora();
      }
      const transmissao = lidas.get(id);
      if (transmissao?.usuarioId !== usuarioId) return undefined;
      lidas.delete(id);
      return transmissao;
    },
  };
}
