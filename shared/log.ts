export type NivelDeLog = 'info' | 'warn' | 'error';
export type Log = (nivel: NivelDeLog, msg: string, extra?: Record<string, unknown>) => void;

/** Um valor que não vira JSON (um ciclo, um BigInt) não pode derrubar quem só queria registrar. */
function emJson(registro: Record<string, unknown>): string {
  try {
    return JSON.stringify(registro);
  } catch {
    const legivel = Object.entries(registro).map(([campo, valor]) => [campo, String(valor)]);
    return JSON.stringify(Object.fromEntries(legivel));
  }
}

interface Saidas {
  saida?: (linha: string) => void;
  erros?: (linha: string) => void;
  agora?: () => number;
}

/** O único log do servidor: uma linha por chamada, em JSON quando em produção. */
export function criarLog(producao: boolean, { saida, erros, agora = Date.now }: Saidas = {}): Log {
  const escrever = saida ?? ((linha) => process.stdout.write(linha));
  const escreverErro = erros ?? ((linha) => process.stderr.write(linha));
  return (nivel, msg, extra) => {
    const linha = producao
      ? emJson({ t: new Date(agora()).toISOString(), level: nivel, msg, ...extra })
      : `[${nivel}] ${msg}${extra ? ` ${emJson(extra)}` : ''}`;
    (nivel === 'error' ? escreverErro : escrever)(`${linha}\n`);
  };
}

/** O texto de uma falha, venha ela como erro ou como qualquer outra coisa lançada. */
export const mensagemDe = (falha: unknown): string => (falha instanceof Error ? falha.message : String(falha));

export const pilhaDe = (falha: unknown): string =>
  falha instanceof Error ? (falha.stack ?? falha.message) : String(falha);
