import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { acabarPecas } from './pecas.mjs';
import { PROGRAMAS_SOLTOS } from './soltos.mjs';

export const RAIZ = dirname(dirname(fileURLToPath(import.meta.url)));
const PUBLICO = join(RAIZ, 'public');

/** O que as páginas pedem: cada `js/NOME.js` vem de um `js/NOME.ts`, e cada `css/NOME.css` junta as folhas que importa. */
function entradasDasPaginas() {
  const paginas = readdirSync(PUBLICO).filter((nome) => nome.endsWith('.html'));
  const pedidos = paginas.flatMap(
    (nome) => readFileSync(join(PUBLICO, nome), 'utf8').match(/\b(js|css)\/[\w-]+\.\1\b/g) ?? [],
  );
  return [...new Set(pedidos)].map((pedido) => `public/${pedido.replace(/\.js$/, '.ts')}`);
}

const COMUM = {
  absWorkingDir: RAIZ,
  bundle: true,
  logLevel: 'warning',
};

/**
 * O servidor sai num módulo só: o catálogo de fundos é mudado em execução, e duas cópias dele se desencontrariam. O que
 * roda noutro fio é outro programa.
 */
const SERVIDOR = {
  ...COMUM,
  entryPoints: { server: 'server.ts', 'fio-da-busca': 'server/busca/fio.ts' },
  outdir: 'dist',
  platform: 'node',
  format: 'esm',
  target: 'node20',
  packages: 'external',
  sourcemap: true,
};

/** O que vale para toda página, venha ela do servidor ou do disco. */
export const DE_PAGINA = {
  ...COMUM,
  splitting: true,
  format: 'esm',
  platform: 'browser',
  target: ['chrome111', 'firefox128', 'safari16.4'],
  minify: true,
  external: ['*.woff2', '*.png', '*.svg', '*.webp'],
};

/** O nome de cada peça muda com o conteúdo: uma página antiga nunca recebe o código de outra versão. */
const paginas = ({ desenvolvendo }) => ({
  ...DE_PAGINA,
  sourcemap: desenvolvendo,
  entryPoints: entradasDasPaginas(),
  outbase: 'public',
  outdir: 'dist/web',
  entryNames: '[dir]/[name]-[hash]',
  chunkNames: 'shared/client/[name]-[hash]',
  assetNames: 'shared/client/[name]-[hash]',
  metafile: true,
  plugins: [
    PROGRAMAS_SOLTOS,
    acabarPecas({
      pasta: join(RAIZ, 'dist', 'web'),
      lista: join(RAIZ, 'dist', 'pecas.json'),
      comprimir: !desenvolvendo,
    }),
  ],
});

/** Constrói servidor e páginas em `dist/`; `aoMudar` liga a vigia e é chamada depois de cada nova construção. */
export async function construir({ aoMudar } = {}) {
  const esbuild = await import('esbuild');
  const opcoes = [SERVIDOR, paginas({ desenvolvendo: Boolean(aoMudar) })];
  if (!aoMudar) return Promise.all(opcoes.map((opcao) => esbuild.build(opcao)));

  const aviso = {
    name: 'aviso',
    setup(construcao) {
      construcao.onEnd((resultado) => {
        if (resultado.errors.length === 0) aoMudar();
      });
    },
  };
  return Promise.all(
    opcoes.map(async (opcao) =>
      (await esbuild.context({ ...opcao, plugins: [...(opcao.plugins ?? []), aviso] })).watch(),
    ),
  );
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) await construir();
