/*
 * Serves the installer routes from a real HTTP server over a temporary folder and checks where
 * each fixed address leads. The same addresses are asked before and after the folder gets usable
 * indexes. Log lines and download counts pile up along the way and are compared at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import express from 'express';
import { expect, test } from 'vitest';
import { abrir } from '../shared/db/index.ts';
import { Estatisticas } from '../shared/estatisticas.ts';
import { criarInstaladores, haInstalador } from './instalador.ts';

test('os links fixos levam ao instalador mais novo, na raiz e sob o prefixo', async () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-instalador-'));
  const estatisticas = new Estatisticas({ db: abrir(':memory:'), aoVivo: () => ({ emVoz: 0, transmissoes: 0 }) });
  const avisos: string[] = [];
  const app = express().use(criarInstaladores({ estatisticas, log: (_nivel, msg) => avisos.push(msg), pasta }));
  const servidor = createServer(app);
  await new Promise<void>((pronto) => servidor.listen(0, '127.0.0.1', pronto));
  const raiz = `http://127.0.0.1:${(servidor.address() as AddressInfo).port}`;
  // Redirects are not followed, since the installer files do not exist here. The relative Location
  // is resolved against the address asked, as a browser does: `../updates/X` from
  // `/quorbel/baixar/windows` gives `/quorbel/updates/X`.
  const ir = async (caminho: string) => {
    const resposta = await fetch(raiz + caminho, { redirect: 'manual', headers: { 'user-agent': 'Firefox' } });
    const destino = resposta.headers.get('location');
    return destino ? new URL(destino, raiz + caminho).pathname : `${resposta.status} ${await resposta.text()}`;
  };

  const indisponivel = '404 Ainda não há instalador publicado para essa plataforma. Use a versão web por enquanto.';
  writeFileSync(join(pasta, 'latest-linux.yml'), 'version: 2\n');
  expect([await ir('/baixar'), await ir('/baixar/linux')]).toEqual([indisponivel, indisponivel]);
  expect(haInstalador(pasta)).toBe(false);

  writeFileSync(join(pasta, 'latest.yml'), 'version: 1.2.0\r\npath:  Quorbel Setup 1.2.0.exe\r\n');
  // The indented `- path: x` must not win: the line has to start with `path:`.
  writeFileSync(join(pasta, 'latest-linux.yml'), 'files:\n  - path: x\npath: Quorbel.AppImage\n');
  const destinos = {
    '/baixar': '/updates/Quorbel%20Setup%201.2.0.exe',
    '/quorbel/baixar/windows': '/quorbel/updates/Quorbel%20Setup%201.2.0.exe',
    '/baixar/linux': '/updates/Quorbel.AppImage',
  };
  for (const [caminho, destino] of Object.entries(destinos)) expect(await ir(caminho)).toBe(destino);
  expect(haInstalador(pasta)).toBe(true);
  // Com a barra no fim, o mesmo endereço relativo levaria a outro lugar.
  expect(await ir('/baixar/')).toMatch(/^404 /);
  // Three redirects, three downloads. The two early failures warn once per route, and `/baixar/`
  // matches no route, so it adds nothing.
  expect([estatisticas.resumo().downloads, avisos.length]).toEqual([3, 2]);
  servidor.close();
  rmSync(pasta, { recursive: true });
});
