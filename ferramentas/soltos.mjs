import { dirname, join, parse } from 'node:path';

const FIM = '?solto';

/**
 * Um programa que roda fora da página, como o do fio de áudio, onde não há `import` nem como buscar nada: sai inteiro
 * num arquivo, e quem o importa com `?solto` recebe o endereço dele.
 */
export const PROGRAMAS_SOLTOS = {
  name: 'soltos',
  setup({ esbuild, initialOptions: { absWorkingDir, minify, logLevel }, onResolve, onLoad }) {
    onResolve({ filter: /\?solto$/ }, ({ path, importer }) => {
      const fonte = join(dirname(importer), path.slice(0, -FIM.length));
      const { dir, name } = parse(fonte);
      return { path: join(dir, `${name}.js`), namespace: 'solto', pluginData: fonte };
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
        format: 'iife',
        target: 'es2022',
        loader: { '.wasm': 'base64' },
      });
      const watchFiles = Object.keys(metafile.inputs).map((entrada) => join(absWorkingDir, entrada));
      return { contents: outputFiles[0].contents, loader: 'file', watchFiles };
    });
  },
};
