/*
 * Puts twelve people into one voice channel at the same moment, with the server and the browser
 * confined to two processor cores, and counts the connections still not up after 40 seconds. The
 * core limit is applied to this process first because children inherit it when they start. When
 * run as root, the browser is started through a small script that takes away one privilege. The
 * ceiling is zero: every connection has to be up.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import type { Page } from '@playwright/test';
import { subirServidor } from '../../testes/servidor.ts';
import { abrirNavegadorDeChamadas } from '../navegador.ts';
import { medir } from './quadro.ts';
import { abrirSalaDeVoz, canalDeVoz, sair } from './sala-de-voz.ts';

const PESSOAS = 12;
const CHAMADA_MS = 40_000;

// O servidor e o navegador nascem deste processo, e herdam os dois núcleos dele.
execFileSync('taskset', ['-acp', '0,1', String(process.pid)], { stdio: 'ignore' });
const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
if (process.getuid?.() === 0) {
  // O navegador do root põe o próprio som na frente de todos os programas, até da página. O de quem usa não pode.
  const comoUsuario = join(pasta, 'chromium');
  // The path is read before the variable is replaced below, so the script starts the real browser
  // and not itself.
  const chromium = process.env.QUORBEL_CHROMIUM ?? '/usr/bin/chromium';
  // The script drops sys_nice from the bounding and inheritable sets, then passes on every
  // argument it received. Because of exec, the browser takes over the script's process instead of
  // running under a shell.
  writeFileSync(
    comoUsuario,
    `#!/bin/sh\nexec setpriv --bounding-set -sys_nice --inh-caps -sys_nice '${chromium}' "$@"\n`,
  );
  chmodSync(comoUsuario, 0o755);
  process.env.QUORBEL_CHROMIUM = comoUsuario;
}
const servidor = await subirServidor({ CADASTRO_BURST: '1000', DB_PATH: join(pasta, 'q.db') });
const navegador = await abrirNavegadorDeChamadas();

/**
 * Each page counts its own connections in the connected state, so a working pair is counted twice,
 * once at each end.
 */
const seOuvem = (page: Page) =>
  page.evaluate(() => {
    const conexoes: RTCPeerConnection[] = Reflect.get(window, 'abertos').conexoes;
    return conexoes.filter((pc) => pc.connectionState === 'connected').length;
  });

try {
  const pessoas = await abrirSalaDeVoz(navegador, servidor.url, PESSOAS);
  // Twelve people with eleven others each make 132, which matches the count from both ends. If the
  // pages report 130 in total, the round returns 2.
  const pares = PESSOAS * (PESSOAS - 1);
  await medir({
    nome: `doze pessoas em dois núcleos: vozes que não chegam ${CHAMADA_MS / 1000} s depois de entrarem juntas`,
    teto: 0,
    unidade: ` de ${pares}`,
    async rodada() {
      // The clicks go out together, since the load of everyone joining at once is the case being
      // measured.
      await Promise.all(pessoas.map((pessoa) => canalDeVoz(pessoa).click()));
      await esperar(CHAMADA_MS);
      const chegam = await Promise.all(pessoas.map(seOuvem));
      await Promise.all(pessoas.map(sair));
      return pares - chegam.reduce((soma, quantas) => soma + quantas, 0);
    },
  });
} finally {
  await navegador.close();
  await servidor.parar();
  rmSync(pasta, { recursive: true, force: true });
}
