import { existsSync, readdirSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

export const RAIZ = dirname(dirname(fileURLToPath(import.meta.url)));

/** Cada página pode ter uma entrada de código (js/NOME.ts) e uma de estilo (css/NOME.css), com o nome dela. */
function entradasDasPaginas() {
  const publico = join(RAIZ, 'public');
  const paginas = readdirSync(publico).filter((nome) => nome.endsWith('.html'));
  return paginas
    .map((nome) => basename(nome, '.html'))
    .flatMap((nome) => [join(publico, 'js', `${nome}.ts`), join(publico, 'css', `${nome}.css`)])
    .filter(existsSync);
}

const COMUM = {
  absWorkingDir: RAIZ,
  bundle: true,
  sourcemap: true,
  logLevel: 'warning',
  metafile: true,
};

/** O servidor sai num módulo só: o catálogo de fundos é mudado em execução, e duas cópias dele se desencontrariam. */
const SERVIDOR = {
  ...COMUM,
  entryPoints: ['server.ts'],
  outfile: 'dist/server.js',
  platform: 'node',
  format: 'esm',
  target: 'node20',
  packages: 'external',
};

const paginas = () => ({
  ...COMUM,
  entryPoints: entradasDasPaginas().map((caminho) => relative(RAIZ, caminho)),
  outbase: 'public',
  outdir: 'dist/web',
  chunkNames: 'shared/client/[name]-[hash]',
  splitting: true,
  format: 'esm',
  platform: 'browser',
  target: ['chrome110', 'firefox115', 'safari16.4'],
  minify: true,
  external: ['*.woff2', '*.png', '*.svg', '*.webp'],
});

/** Constrói servidor e páginas em `dist/`; `aoMudar` liga a vigia e é chamada depois de cada nova construção. */
export async function construir({ aoMudar } = {}) {
  const esbuild = await import('esbuild');
  const opcoes = [SERVIDOR, paginas()];
  if (!aoMudar) return Promise.all(opcoes.map((opcao) => esbuild.build(opcao)));

  const aviso = {
    name: 'aviso',
    setup(construcao) {
      construcao.onEnd((resultado) => {
        if (resultado.errors.length === 0) aoMudar();
      });
    },
  };
  return Promise.all(opcoes.map(async (opcao) => (await esbuild.context({ ...opcao, plugins: [aviso] })).watch()));
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) await construir();
