import { cpSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build } from 'esbuild';
import { DE_PAGINA, RAIZ } from './construir.mjs';
import { PROGRAMAS_SOLTOS } from './soltos.mjs';

/** De onde as páginas da janela carregam cada coisa: o programa e o estilo só vêm do disco. */
const POLITICA = Object.entries({
  'default-src': "'self'",
  // O filtro de ruído é WebAssembly, e sem esta licença ele falha calado.
  'script-src': "'self' 'wasm-unsafe-eval'",
  'style-src-attr': "'unsafe-inline'",
  'connect-src': "'self' blob: http: https: ws: wss:",
  'img-src': "'self' data: blob: http: https:",
  'media-src': "'self' blob: http: https:",
  'worker-src': "'self' blob:",
  'object-src': "'none'",
  'base-uri': "'none'",
})
  .map((regra) => regra.join(' '))
  .join('; ');

/** As páginas da janela são as do navegador, com os programas e as folhas daqui. */
const DO_NAVEGADOR = ['app.html', 'entrar.html'];
/** O que elas pedem pelo nome, fora dos programas e das folhas. */
const SOLTOS = ['favicon.png', 'fonts', 'img', 'novidades'];

const ENTRADAS = {
  'js/app': 'desktop/app.ts',
  'js/entrar': 'desktop/entrar.ts',
  'js/sobreposicao': 'desktop/sobreposicao/pagina/sobreposicao.ts',
  'js/tema': 'public/js/tema.ts',
  'js/emojis': 'shared/client/emoji/dados.json',
  'css/app': 'desktop/css/app.css',
  'css/login': 'desktop/css/login.css',
  'css/sobreposicao': 'desktop/sobreposicao/pagina/sobreposicao.css',
};

/** O catálogo de emojis é um terço do programa, e só se lê quando alguém o abre. */
const EMOJIS_A_PARTE = {
  name: 'emojis',
  setup({ onResolve }) {
    onResolve({ filter: /^\.\/dados\.json$/ }, ({ kind }) =>
      kind === 'dynamic-import' ? { path: './emojis.js', external: true } : null,
    );
  },
};

/** O que as janelas do aplicativo mostram, em arquivos que se abrem do disco. `site` é o servidor com que falam. */
export async function construirMesa({ pasta = join(RAIZ, 'dist', 'desktop'), site }) {
  // O nome das peças muda com o conteúdo, e as antigas iriam para sempre no instalador.
  for (const antiga of ['js', 'css']) rmSync(join(pasta, antiga), { recursive: true, force: true });
  await build({
    ...DE_PAGINA,
    // Do disco, dezenas de arquivos pequenos demoram mais do que um grande.
    splitting: false,
    entryPoints: ENTRADAS,
    outdir: pasta,
    assetNames: 'js/[name]-[hash]',
    define: { ENDERECO_DO_SITE: JSON.stringify(site) },
    plugins: [PROGRAMAS_SOLTOS, EMOJIS_A_PARTE],
  });
  for (const solto of SOLTOS) cpSync(join(RAIZ, 'public', solto), join(pasta, solto), { recursive: true });
  const politica = `<meta http-equiv="Content-Security-Policy" content="${POLITICA}">`;
  for (const pagina of DO_NAVEGADOR) {
    const html = readFileSync(join(RAIZ, 'public', pagina), 'utf8');
    writeFileSync(join(pasta, pagina), html.replace('<meta charset="utf-8">', `$&\n    ${politica}`));
  }
  // As das outras janelas moram na pasta do que mostram, e trazem a própria política.
  const aqui = join(RAIZ, 'desktop');
  for (const pagina of readdirSync(aqui, { recursive: true }).filter((nome) => nome.endsWith('.html'))) {
    cpSync(join(aqui, pagina), join(pasta, basename(pagina)));
  }
}
