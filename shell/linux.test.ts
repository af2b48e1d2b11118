/*
 * Runs `apresentarAoLinux` against a temporary home, with shell scripts standing in for two
 * AppImages and for `xdg-mime`. It then reads the entry that was written and executes its command,
 * so what is checked is which program a link would really open.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { apresentarAoLinux } from './linux.ts';

let casa: string;
beforeEach(() => {
  casa = mkdtempSync(join(tmpdir(), 'quorbel-linux-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(casa, { recursive: true });
});

/**
 * The file needs its executable bit and the `#!` line, because the test runs it directly as a
 * command.
 */
const programa = (caminho: string, diz: string): string => {
  writeFileSync(caminho, `#!/bin/sh\n${diz}\n`, { mode: 0o755 });
  return caminho;
};

test('um AppImage tem uma entrada no sistema, que abre sempre a versão de agora', () => {
  // The space in the folder name matters: the entry must not carry this path, only that of the
  // `abrir` link.
  const area = join(casa, 'Área de Trabalho');
  const programas = join(casa, 'bin');
  for (const pasta of [area, programas]) mkdirSync(pasta);
  // Each call appends its arguments as one line, so `pedidos` also tells how many times the system
  // was asked.
  programa(join(programas, 'xdg-mime'), `echo "$@" >> "${casa}/pedidos"`);
  // Placed first, the fake `xdg-mime` hides a real one; the rest of PATH stays for everything
  // else.
  vi.stubEnv('PATH', `${programas}:${process.env.PATH}`);
  const velho = programa(join(area, 'Quorbel-1.AppImage'), 'echo um "$@"');
  const novo = programa(join(area, 'Quorbel-2.AppImage'), 'echo dois "$@"');

  const log = vi.fn();
  const opcoes = (isPackaged: boolean) => ({
    app: { isPackaged, getPath: (nome: string) => (nome === 'home' ? casa : join(casa, 'dados')) },
    ambiente: { APPIMAGE: velho },
    icone: velho,
    log,
  });
  const entrada = join(casa, '.local/share/applications/com.brandwick.quorbel.desktop');
  // O terminal de outro AppImage deixa o nome dele a quem abre o aplicativo do código-fonte.
  apresentarAoLinux(opcoes(false));
  expect(existsSync(entrada)).toBe(false);

  const abrir = () => {
    // `\S+` refuses a command with spaces; without a match `comando` is empty and the execution
    // fails.
    const [, comando = ''] = /^Exec=(\S+) %u$/m.exec(readFileSync(entrada, 'utf8')) ?? [];
    return execFileSync(comando, ['quorbel://convite/abcd'], { encoding: 'utf8' });
  };
  apresentarAoLinux(opcoes(true));
  expect(abrir()).toBe('um quorbel://convite/abcd\n');
  // The second argument wins over APPIMAGE, which still names the old file. Only the symlink
  // changes: the entry's text comes out identical, so the function returns before asking
  // `xdg-mime` again.
  apresentarAoLinux(opcoes(true), novo);
  expect(abrir()).toBe('dois quorbel://convite/abcd\n');
  // O sistema só precisa saber uma vez.
  expect(readFileSync(join(casa, 'pedidos'), 'utf8')).toBe(
    'default com.brandwick.quorbel.desktop x-scheme-handler/quorbel\n',
  );
  expect(log).not.toHaveBeenCalled();
});
