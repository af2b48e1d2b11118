import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { RAIZ } from './construir.mjs';

const MESA = join(RAIZ, 'dist', 'desktop');

/** O Electron carrega os programas dele com `require`, e uma ponte isolada não carrega mais nenhum arquivo. */
const COMUM = {
  absWorkingDir: RAIZ,
  bundle: true,
  platform: 'node',
  format: 'cjs',
  target: 'node22',
  external: ['electron'],
  outExtension: { '.js': '.cjs' },
  logLevel: 'warning',
};

/** No lugar de cada página que ainda não foi construída. */
const PROVISORIA = `<!doctype html>
<html lang="pt-BR">
  <meta charset="utf-8">
  <meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
  <title>Quorbel</title>
  <style>body { margin: 20vh auto; text-align: center; font: 16px system-ui; color: #fff; background: #0f1117 }</style>
  <p>As páginas do aplicativo ainda não foram construídas.
</html>
`;

/**
 * Constrói o aplicativo em `dist/`: o processo principal e uma ponte para cada janela. Com `site`, ele só fala com esse
 * endereço; sem, com o de `QUORBEL_SITE` de quem o abrir.
 */
export async function construirCasca({ site } = {}) {
  const define = { 'import.meta.dirname': '__dirname' };
  const doSite = site ? { 'process.env.QUORBEL_SITE': JSON.stringify(site) } : {};
  await Promise.all([
    build({ ...COMUM, entryPoints: { casca: 'shell/main.ts' }, outdir: 'dist', define: { ...define, ...doSite } }),
    build({
      ...COMUM,
      entryPoints: ['principal', 'sobreposicao', 'atualizacao'].map((nome) => `shell/pontes/${nome}.ts`),
      outdir: 'dist/desktop',
      define,
    }),
  ]);
  mkdirSync(MESA, { recursive: true });
  for (const pagina of ['app', 'entrar', 'sobreposicao', 'atualizando']) {
    const arquivo = join(MESA, `${pagina}.html`);
    if (!existsSync(arquivo)) writeFileSync(arquivo, PROVISORIA);
  }
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await construirCasca({ site: process.env.QUORBEL_SITE });
}
