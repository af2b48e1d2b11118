/*
 * Exercises the start-with-the-computer option against a fake of Electron's login settings held in
 * memory. `criar` builds the fake and the real module around it, and returns both, so a test can
 * change the choice through the module and then look at the entries, or disturb the system and ask
 * the module again. Only the macOS marker file touches the disk, in a temporary folder that is
 * removed at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LoginItemSettingsOptions, Settings } from 'electron';
import { afterAll, expect, test } from 'vitest';
import { criarInicioAutomatico } from './inicio.ts';

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-inicio-'));
afterAll(() => rmSync(pasta, { recursive: true }));

/** O sistema guarda uma entrada para cada linha de comando; o macOS, uma só, sem argumentos. */
function criar(plataforma: NodeJS.Platform, { instalado = true, wasOpenedAtLogin = false } = {}) {
  const entradas = new Set<string>();
  const sistema = { aceita: true, ligadas: true };
  // The key of an entry: `Q.exe --oculto` and `Q.exe` are two on Windows, while on macOS both
  // become `app`, so the marker file alone tells them apart.
  const linha = ({ path, args }: LoginItemSettingsOptions = {}) =>
    plataforma === 'darwin' ? 'app' : [path, ...(args ?? [])].join(' ');
  const app = {
    isPackaged: instalado,
    getPath: () => pasta,
    getLoginItemSettings: (qual?: LoginItemSettingsOptions) => ({
      openAtLogin: entradas.has(linha(qual)),
      executableWillLaunchAtLogin: entradas.size > 0 && sistema.ligadas,
      wasOpenedAtLogin,
      status: 'enabled' as const,
      launchItems: [],
    }),
    // Path and arguments stay in `qual`, which makes the same key for writing as for reading.
    setLoginItemSettings({ openAtLogin, ...qual }: Settings) {
      if (!sistema.aceita) throw new Error('negado');
      if (openAtLogin) entradas.add(linha(qual));
      else entradas.delete(linha(qual));
    },
  };
  return { entradas, sistema, inicio: criarInicioAutomatico({ app, log() {}, plataforma, executavel: 'Q.exe' }) };
}

const certo = { suportado: true, motivo: '' };

test('fica no máximo uma entrada no sistema, e a resposta é sempre a dele', () => {
  const { inicio, entradas, sistema } = criar('win32');
  expect(inicio.obter()).toEqual({ ...certo, ligado: false, minimizado: true });
  expect(inicio.definir({ ligado: true })).toEqual({ ...certo, ligado: true, minimizado: true });
  expect([...entradas]).toEqual(['Q.exe --oculto']);
  // The hidden entry must go when the visible one is added; otherwise both would remain and
  // `minimizado` would still read true.
  expect(inicio.definir({ ligado: true, minimizado: false })).toEqual({ ...certo, ligado: true, minimizado: false });
  expect([...entradas]).toEqual(['Q.exe']);
  // Desligada pela pessoa no Gerenciador de Tarefas.
  sistema.ligadas = false;
  // The entry is still in the set; only the flag that says it will launch has changed.
  expect(inicio.obter().ligado).toBe(false);
  Object.assign(sistema, { ligadas: true, aceita: false });
  // The first write throws, so `Q.exe` stays registered. The answer is read back from the system,
  // hence `ligado: true` although false was asked for.
  const recusa = { ...certo, motivo: 'Não consegui mudar essa opção no sistema.', ligado: true, minimizado: false };
  expect(inicio.definir({ ligado: false })).toEqual(recusa);
  sistema.aceita = true;
  inicio.definir({ ligado: false });
  expect(entradas.size).toBe(0);
});

test.each([
  ['linux', true, 'Só dá para fazer isso no Windows e no macOS.'],
  ['win32', false, 'Só funciona no app instalado (aqui está rodando em desenvolvimento).'],
] as const)('onde não dá, diz por quê e não mexe em nada: %s, instalado %s', (plataforma, instalado, motivo) => {
  const { inicio, entradas } = criar(plataforma, { instalado });
  const resposta = { suportado: false, motivo, ligado: false, minimizado: true };
  expect([inicio.obter(), inicio.definir({ ligado: true })]).toEqual([resposta, resposta]);
  expect(entradas.size).toBe(0);
});

test('aberto com o computador, só se esconde quem pediu para se esconder', () => {
  expect(criar('win32').inicio.abriuEscondido(['Q.exe', '--oculto'])).toBe(true);
  expect(criar('win32').inicio.abriuEscondido(['Q.exe'])).toBe(false);
  // No argument reaches the app here, so the answer comes from `wasOpenedAtLogin` and the marker:
  // the first `definir` creates it, the second removes it.
  const { inicio } = criar('darwin', { wasOpenedAtLogin: true });
  expect(inicio.definir({ ligado: true, minimizado: false })).toEqual({ ...certo, ligado: true, minimizado: false });
  expect(inicio.abriuEscondido([])).toBe(false);
  expect(inicio.definir({ ligado: true })).toEqual({ ...certo, ligado: true, minimizado: true });
  expect(inicio.abriuEscondido([])).toBe(true);
});
