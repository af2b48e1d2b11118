import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Page } from '@playwright/test';
import { build } from 'esbuild';
import { PROGRAMAS_SOLTOS } from '../ferramentas/soltos.mjs';

const RAIZ = join(import.meta.dirname, '..');
const ENDERECO = 'bancada.test';

async function estilo(folha: string): Promise<string> {
  const caminho = join(RAIZ, 'public', 'css', folha);
  if (!existsSync(caminho)) return '';
  const construido = await build({
    entryPoints: [caminho],
    bundle: true,
    write: false,
    external: ['*.woff2', '*.png', '*.svg', '*.webp'],
  });
  return construido.outputFiles[0]?.text ?? '';
}

/**
 * Uma página de verdade para experimentar um módulo das páginas sem servidor: `codigo` é TypeScript, com
 * imports a partir da raiz do projeto, e roda no navegador com a folha de estilo pedida. Outros endereços
 * podem ser respondidos com `page.route` antes. `seguro` é para o que o navegador só dá a um endereço `https`.
 */
export async function abrirBancada(
  page: Page,
  codigo: string,
  { folha = 'app.css', corpo = '', caminho = '/app', seguro = false } = {},
): Promise<void> {
  const origem = `${seguro ? 'https' : 'http'}://${ENDERECO}`;
  const [css, pronto] = await Promise.all([
    estilo(folha),
    build({
      stdin: { contents: codigo, resolveDir: RAIZ, loader: 'ts', sourcefile: 'bancada.ts' },
      bundle: true,
      write: false,
      absWorkingDir: RAIZ,
      outdir: RAIZ,
      plugins: [PROGRAMAS_SOLTOS],
      format: 'esm',
      sourcemap: 'inline',
    }),
  ]);
  const codigos = new Map(pronto.outputFiles.map(({ path, text }) => [`/${basename(path)}`, text]));
  const html = `<!doctype html><html lang="pt-BR"><head><meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <link rel="stylesheet" href="/bancada.css"></head><body>${corpo}<script type="module" src="/stdin.js"></script></body></html>`;
  await page.route(`${origem}/**`, (rota) => {
    const endereco = new URL(rota.request().url()).pathname;
    if (endereco === caminho) return rota.fulfill({ contentType: 'text/html', body: html });
    if (endereco === '/bancada.css') return rota.fulfill({ contentType: 'text/css', body: css });
    const pedido = codigos.get(endereco);
    if (pedido !== undefined) return rota.fulfill({ contentType: 'text/javascript', body: pedido });
    const arquivo = join(RAIZ, 'public', endereco);
    if (/\.(woff2|png|svg|webp)$/.test(endereco) && existsSync(arquivo)) {
      return rota.fulfill({ path: arquivo });
    }
    return rota.fallback();
  });
  await page.goto(origem + caminho);
}

/** Daqui em diante o tempo da página só passa quando o teste manda, por mais devagar que a máquina esteja. */
export async function pararRelogio(page: Page): Promise<void> {
  const agora = Date.now();
  await page.clock.install({ time: agora });
  await page.clock.pauseAt(agora + 1000);
}
