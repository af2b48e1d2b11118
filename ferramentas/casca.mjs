import { build } from 'esbuild';
import { RAIZ } from './construir.mjs';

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
}
