import { execFile } from 'node:child_process';

const ESPERA_MS = 5000;
/** O Node mais velho que o yt-dlp aceita. */
const NODE_MIN = 22;

/** O que o programa diz de si; nada quando ele não abre. */
function versaoDe(programa: string): Promise<string | null> {
  return new Promise((pronto) => {
    execFile(programa, ['--version'], { timeout: ESPERA_MS, windowsHide: true }, (erro, saida) =>
      pronto(erro ? null : saida),
    );
  });
}

/** Um programa deste computador com que o yt-dlp pode rodar o JavaScript do YouTube. Sem nenhum, ele se vira. */
export async function motorJs(): Promise<string | null> {
  if ((await versaoDe('deno')) !== null) return 'deno';
  const node = await versaoDe('node');
  return node !== null && Number(/v(\d+)/.exec(node)?.[1] ?? NODE_MIN) >= NODE_MIN ? 'node' : null;
}
