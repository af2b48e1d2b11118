import { dirname, join, parse } from 'node:path';

const FIM = '?solto';

/** Um programa do fio de áudio não tem `import`: sai inteiro num arquivo. */
const PROGRAMA = { format: 'iife', target: 'es2022', loader: { '.wasm': 'base64' } };

/**
 * O que a página pede pelo endereço, e não por `import`: um programa que roda fora dela, como o do fio de áudio, ou uma
 * folha de estilo que só vem com a tela que a usa. Sai num arquivo só, e quem o importa com `?solto` recebe o endereço.
 */
export const PROGRAMAS_SOLTOS = {
  name: 'soltos',
  setup({ esbuild, initialOptions: { absWorkingDir, minify, logLevel, target, external }, onResolve, onLoad }) {
    onResolve({ filter: /\?solto$/ }, ({ path, importer }) => {
      const fonte = join(dirname(importer), path.slice(0, -FIM.length));
      const { dir, name, ext } = parse(fonte);
      return { path: join(dir, `${name}${ext === '.css' ? ext : '.js'}`), namespace: 'solto', pluginData: fonte };
    });
    onLoad({ filter: /./, namespace: 'solto' }, async ({ pluginData: fonte }) => {
      const { outputFiles, metafile } = await esbuild.build({
        absWorkingDir,
        logLevel,
        minify,
        entryPoints: [fonte],
        bundle: true,
        write: false,
        metafile: true,
        ...(fonte.endsWith('.css') ? { target, external } : PROGRAMA),
      });
      const watchFiles = Object.keys(metafile.inputs).map((entrada) => join(absWorkingDir, entrada));
      return { contents: outputFiles[0].contents, loader: 'file', watchFiles };
    });
  },
};
