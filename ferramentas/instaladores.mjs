import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { construirAplicativo } from './aplicativo.mjs';
import { RAIZ } from './construir.mjs';
import { preparar } from './preparar.mjs';

/** Só quem publica uma versão precisa dele: não pesa em cada instalação do projeto. */
const CONSTRUTOR = 'electron-builder@26.18.1';

const ID = 'com.brandwick.quorbel';

const ALVOS = {
  windows: { so: 'win32', opcao: '--win' },
  linux: { so: 'linux', opcao: '--linux' },
};
const PUBLICADOS = join(RAIZ, 'public', 'updates');
/** O que vai no aplicativo, na mesma arrumação daqui: a casca, as páginas dela e o servidor que ela sabe rodar. */
const LEVA = [
  ...['dist/casca.cjs', 'dist/desktop', 'native'],
  ...['dist/server.js', 'dist/web', 'dist/pecas.json', 'public', 'server/musica/vinil.png'],
];

const { name, description, version, dependencies, devDependencies } = JSON.parse(
  readFileSync(join(RAIZ, 'package.json'), 'utf8'),
);

function desistir(motivo) {
  console.error(motivo);
  process.exit(1);
}

function rodar(pasta, comando, ...argumentos) {
  const { status } = spawnSync(comando, argumentos, {
    cwd: pasta,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (status !== 0) desistir(`${comando} ${argumentos[0]} falhou.`);
}

/** Uma pasta só do aplicativo: o SQLite dela é construído para o Electron, e o daqui continua sendo do Node. */
function montarPacote(pasta, site, { so }) {
  rmSync(pasta, { recursive: true, force: true });
  mkdirSync(pasta, { recursive: true });
  for (const caminho of LEVA) {
    cpSync(join(RAIZ, caminho), join(pasta, caminho), {
      recursive: true,
      filter: (origem) => origem !== PUBLICADOS && !/\.(cpp|hpp|ts)$|[\\/]prova$/.test(origem),
    });
  }
  cpSync(join(RAIZ, 'package.json'), join(pasta, 'package.json'));
  cpSync(join(RAIZ, 'package-lock.json'), join(pasta, 'package-lock.json'));
  rodar(pasta, 'npm', 'ci', '--omit=dev', '--ignore-scripts', '--no-audit', '--no-fund', `--os=${so}`, '--cpu=x64');
  const pacote = {
    ...{ name, productName: 'Quorbel', description, version, type: 'module', main: 'dist/casca.cjs' },
    // É por este nome que o Linux reconhece as janelas e os pedidos do aplicativo.
    desktopName: `${ID}.desktop`,
  };
  const build = {
    appId: ID,
    electronVersion: devDependencies.electron,
    directories: { output: 'instaladores' },
    // O código em C do SQLite já virou programa.
    files: ['**/*', '!instaladores', '!node_modules/better-sqlite3/{deps,src,build/Release/obj*}'],
    asarUnpack: ['native/**'],
    protocols: [{ name: 'Quorbel', schemes: ['quorbel'] }],
    publish: { provider: 'generic', url: `${site}/updates` },
    // Sem espaços: o nome vai num endereço.
    artifactName: `Quorbel-\${version}.\${ext}`,
    icon: join(RAIZ, 'shell', 'icone.png'),
    win: { target: 'nsis' },
    // Com o de sempre, o AppImage pede uma biblioteca que os Linux de hoje já não trazem, e não abre.
    toolsets: { appimage: '1.0.3' },
    linux: { target: 'AppImage', category: 'Network', syncDesktopName: true },
  };
  writeFileSync(join(pasta, 'package.json'), JSON.stringify({ ...pacote, dependencies, build }, null, 2));
}

if (!process.env.QUORBEL_SITE?.startsWith('https://'))
  desistir('Diga em QUORBEL_SITE o endereço https do site: ele fica no aplicativo.');
const pedidos = process.argv.slice(2);
const alvos = pedidos.length > 0 ? pedidos : Object.keys(ALVOS);
if (!alvos.every((nome) => nome in ALVOS)) desistir(`Os instaladores são: ${Object.keys(ALVOS).join(', ')}.`);

await preparar();
const site = await construirAplicativo();
if (alvos.includes('windows')) rodar(RAIZ, 'npm', 'run', 'nativo:construir');
mkdirSync(PUBLICADOS, { recursive: true });
for (const nome of alvos) {
  const pasta = join(RAIZ, 'dist', 'aplicativo', nome);
  montarPacote(pasta, site, ALVOS[nome]);
  rodar(pasta, 'npx', '--yes', CONSTRUTOR, ALVOS[nome].opcao, '--x64', '--publish', 'never');
  // O índice por último: até ele chegar, vale a versão de antes.
  const feitos = readdirSync(join(pasta, 'instaladores')).filter((arquivo) => /^Quorbel-|^latest/.test(arquivo));
  for (const arquivo of feitos.toSorted()) cpSync(join(pasta, 'instaladores', arquivo), join(PUBLICADOS, arquivo));
}
