import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, gzip } from 'node:zlib';

/** Cada formato com o fim que ele dá ao nome do arquivo. */
const FORMATOS = [
  ['.br', promisify(brotliCompress)],
  ['.gz', promisify(gzip)],
];

const ANTES_DE_RODAR = ['import-statement'];
const UM_DIA = [...ANTES_DE_RODAR, 'dynamic-import'];

/** O que um módulo traz por estes caminhos, e o que esses trazem. */
function trazidosPor(saida, saidas, caminhos, vistos = new Set()) {
  for (const { path, kind } of saidas[saida].imports) {
    if (!caminhos.includes(kind) || vistos.has(path)) continue;
    vistos.add(path);
    trazidosPor(path, saidas, caminhos, vistos);
  }
  return [...vistos];
}

/**
 * O acabamento das peças das páginas: `lista` diz ao servidor como se chama agora cada arquivo que uma página pede e
 * o que vem com ele, já ou só quando alguém o pedir. Comprimir custa mais do que o resto da resposta, então se faz aqui, uma vez.
 */
export const acabarPecas = ({ pasta, lista, comprimir }) => ({
  name: 'pecas',
  setup({ initialOptions: { absWorkingDir: raiz }, onEnd }) {
    onEnd(async ({ errors, metafile }) => {
      if (errors.length > 0) return;
      const { outputs } = metafile;
      const nomeDe = (saida) => relative(pasta, join(raiz, saida));
      const pedidos = Object.entries(outputs).flatMap(([saida, { entryPoint }]) => {
        if (!entryPoint) return [];
        const pedido = relative('public', entryPoint).replace(/\.ts$/, '.js');
        const traz = trazidosPor(saida, outputs, ANTES_DE_RODAR);
        const depois = trazidosPor(saida, outputs, UM_DIA).filter((peca) => peca !== saida && !traz.includes(peca));
        return [[pedido, { nome: nomeDe(saida), traz: traz.map(nomeDe), depois: depois.map(nomeDe) }]];
      });

      const atuais = new Set(Object.keys(outputs).map(nomeDe));
      if (comprimir) {
        const comprimidos = [...atuais].flatMap((nome) =>
          FORMATOS.map(async ([fim, comprimirCom]) => {
            writeFileSync(join(pasta, nome + fim), await comprimirCom(readFileSync(join(pasta, nome))));
            return nome + fim;
          }),
        );
        for (const nome of await Promise.all(comprimidos)) atuais.add(nome);
      }
      writeFileSync(lista, JSON.stringify(Object.fromEntries(pedidos)));
      // Por último: até aqui a lista antiga ainda valia.
      for (const arquivo of readdirSync(pasta, { recursive: true, withFileTypes: true })) {
        const caminho = join(arquivo.parentPath, arquivo.name);
        if (arquivo.isFile() && !atuais.has(relative(pasta, caminho))) rmSync(caminho);
      }
    });
  },
});
