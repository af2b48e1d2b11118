import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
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

/** O processo principal, que só fala com `site`, e uma ponte para cada janela. */
export async function construirCasca({ site }) {
  const comum = {
    ...COMUM,
    define: { 'import.meta.dirname': '__dirname', 'process.env.QUORBEL_SITE': JSON.stringify(site) },
  };
  await Promise.all([
    build({ ...comum, entryPoints: { casca: 'shell/main.ts' }, outdir: 'dist' }),
    build({
      ...comum,
      entryPoints: ['principal', 'sobreposicao', 'atualizacao'].map((nome) => `shell/pontes/${nome}.ts`),
      outdir: 'dist/desktop',
    }),
  ]);
  mkdirSync(MESA, { recursive: true });
  for (const pagina of ['app', 'entrar', 'sobreposicao', 'atualizando']) {
    const arquivo = join(MESA, `${pagina}.html`);
    if (!existsSync(arquivo)) writeFileSync(arquivo, PROVISORIA);
  }
}
