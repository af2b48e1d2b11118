import { readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Log, mensagemDe } from '../shared/log.ts';
import { ehRegistro } from '../shared/protocolo/campos.ts';
import type { Transmissoes } from '../shared/transmissoes.ts';

const PASSAGEM_VALE_MS = 300_000;

interface Opcoes {
  dbPath: string;
  transmissoes: Pick<Transmissoes, 'exportar' | 'importar'>;
  log: Log;
  agora?: () => number;
}

/**
 * As transmissões passam de uma versão do servidor para a outra por um arquivo ao lado do banco. A voz e o chat se
 * refazem sozinhos; uma transmissão não, porque a chave de retomada vive só na memória de quem a criou.
 */
export function criarPassagem({ dbPath, transmissoes, log, agora = Date.now }: Opcoes) {
  const arquivo = dbPath === ':memory:' ? null : join(dirname(dbPath), 'passagem.json');
  /** Cada uma entra uma vez só: a que acabou depois disso não pode voltar numa leitura seguinte. */
  const recebidas = new Set<unknown>();
  /** De quando era o arquivo da última leitura. */
  let lida: number | undefined;

  function ler(): Record<string, unknown>[] {
    try {
      const passagem: unknown = JSON.parse(readFileSync(arquivo ?? '', 'utf8'));
      if (!ehRegistro(passagem) || !(agora() - Number(passagem.em) < PASSAGEM_VALE_MS)) return [];
      return Array.isArray(passagem.transmissoes) ? passagem.transmissoes.filter(ehRegistro) : [];
    } catch {
      // Sem arquivo, ou com um que não se entende, não há o que herdar.
      return [];
    }
  }

  /** A versão antiga grava depois de a nova subir, e quem transmitia pode voltar logo em seguida. */
  function receber(): void {
    if (!arquivo) return;
    const gravada = statSync(arquivo, { throwIfNoEntry: false })?.mtimeMs;
    if (gravada === lida) return;
    lida = gravada;
    for (const transmissao of ler()) {
      if (recebidas.has(transmissao.id)) continue;
      recebidas.add(transmissao.id);
      transmissoes.importar(transmissao);
    }
  }

  return {
    salvarPassagem(): void {
      if (!arquivo) return;
      // Numa segunda troca logo depois da primeira, vão também as que ainda esperavam pelo dono.
      receber();
      const vivas = transmissoes.exportar();
      const provisorio = `${arquivo}.tmp`;
      try {
        // As permissões só valem para um arquivo novo, e este leva chaves.
        rmSync(provisorio, { force: true });
        if (vivas.length === 0) {
          // Um arquivo da troca anterior traria de volta as que já acabaram.
          rmSync(arquivo, { force: true });
          return;
        }
        writeFileSync(provisorio, JSON.stringify({ em: agora(), transmissoes: vivas }), { mode: 0o600 });
        renameSync(provisorio, arquivo);
        log('info', 'passagem gravada', { transmissoes: vivas.length });
      } catch (falha) {
        log('warn', 'não consegui gravar a passagem', { err: mensagemDe(falha) });
      }
    },

    /** Traz as transmissões que a versão anterior deixou: elas esperam aqui pelo dono, como depois de uma queda. */
    receberPassagem: receber,
  };
}
