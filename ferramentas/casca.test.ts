/*
 * Builds the desktop programs for real and runs the results against a fake Electron, to catch what
 * only shows after bundling. The main program gets a working require, while a window's bridge gets
 * one that knows only Electron. The tests then look at what each program did to the fake: windows
 * opened, files loaded, request headers changed and names exposed to the page.
 */
import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { compileFunction } from 'node:vm';
import { afterEach, expect, test, vi } from 'vitest';
import { fecharCascas, guardarProcesso } from '../testes/casca.ts';
import { criarElectron, Janela } from '../testes/electron.ts';
import { construirCasca } from './casca.mjs';
import { construirMesa } from './mesa.mjs';

const DIST = join(import.meta.dirname, '..', 'dist');
afterEach(fecharCascas);

/** Roda um programa construído como o Electron o roda. */
function rodar(arquivo: string, electron: object, deFora: NodeJS.Require | null = null): void {
  // A bridge that still asks for another module at run time throws here, so it fails the test
  // unless everything was bundled in.
  const exigir = (nome: string) => {
    if (nome === 'electron') return electron;
    if (!deFora) throw new Error(`uma página isolada não carrega ${nome}`);
    return deFora(nome);
  };
  const parametros = ['require', 'module', 'exports', '__dirname'];
  // Supplies by hand the names a CommonJS file expects. Its __dirname is the folder of the built
  // file, so paths to its neighbours resolve inside dist.
  compileFunction(readFileSync(arquivo, 'utf8'), parametros)(exigir, { exports: {} }, {}, dirname(arquivo));
}

test('o aplicativo construído abre a página e a ponte que estão ao lado dele, e só fala com o site dele', async () => {
  const site = 'https://quorbel.test/app';
  await construirMesa({ site });
  await construirCasca({ site });
  const electron = criarElectron();
  guardarProcesso(electron.pasta);
  // Set only after the build: the expected list below accepts the built site and not this one, so
  // the address must have been fixed while building.
  vi.stubEnv('QUORBEL_SITE', 'https://outro.test');
  rodar(join(DIST, 'casca.cjs'), electron.modulo, createRequire(import.meta.url));
  await electron.aprontar();
  await vi.waitFor(() => expect(electron.janelas).toHaveLength(1));
  const [{ opcoes, cargas } = new Janela({})] = electron.janelas;
  expect([opcoes.webPreferences?.preload, ...cargas].map((arquivo) => existsSync(arquivo ?? ''))).toEqual([true, true]);
  const quemResponde = ['https://quorbel.test/app/a', 'wss://quorbel.test/app/b', 'https://outro.test/a'].filter(
    (url) => {
      let levados: object | undefined;
      electron.sistema.antesDePedir?.({ url, requestHeaders: { Origin: 'file://' } }, ({ requestHeaders = {} }) => {
        levados = requestHeaders;
      });
      // A URL counts when the hook answers with headers that no longer carry Origin. One left
      // unanswered, or answered with Origin still there, is dropped from the list.
      return levados && !('Origin' in levados);
    },
  );
  expect(quemResponde).toEqual(['https://quorbel.test/app/a', 'wss://quorbel.test/app/b']);
  // Quem procura versões novas vai dentro do programa, e aqui diz que não veio de um instalador.
  expect(readFileSync(join(electron.pasta, 'quorbel.log'), 'utf8')).toContain('APPIMAGE env is not defined');
});

test('as pontes das janelas isoladas cabem num arquivo só, e dão à página só a ponte dela', async () => {
  await construirCasca({ site: 'https://quorbel.test' });
  const electron = criarElectron();
  guardarProcesso(electron.pasta);
  for (const [arquivo, ponte, membros] of [
    ['sobreposicao', 'sobreposicao', ['concluir', 'aoEstado', 'aoModo', 'aoNotificacao', 'aoBoasVindas']],
    ['atualizacao', 'atualizacao', ['aoProgresso', 'aoVersao', 'aoInstalar']],
  ] as const) {
    const pagina = electron.naPagina(new Janela({}));
    rodar(join(DIST, 'desktop', `${arquivo}.cjs`), pagina);
    // Comparing the exact keys also fails when a bridge exposes something extra.
    expect(Object.keys(pagina.mundo)).toEqual([ponte]);
    expect(Object.keys(pagina.mundo[ponte] as object)).toEqual(membros);
  }
});
