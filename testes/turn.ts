/*
 * Starts a coturn on a free loopback port, probes that port over TCP until it accepts, then
 * returns the TURN url, the shared secret and a function that kills the process. The caller owns
 * the process from then on.
 */
import { spawn } from 'node:child_process';
import { connect } from 'node:net';
import { setTimeout as esperar } from 'node:timers/promises';
import { portaLivre } from './proxy.ts';

const ESPERA_MAX = 100;

const responde = (porta: number): Promise<boolean> =>
  new Promise((pronto) => {
    const conexao = connect(porta, '127.0.0.1', () => {
      conexao.destroy();
      pronto(true);
    }).on('error', () => pronto(false));
  });

/** O coturn do sistema, só para esta máquina, com o segredo de onde saem as senhas. */
export async function abrirTurn() {
  const porta = await portaLivre();
  const segredo = 'segredo-de-teste';
  const processo = spawn(
    'turnserver',
    [
      ...['-n', '--no-tls', '--no-dtls', '--no-cli', '--allow-loopback-peers', '--fingerprint', '--log-file=stdout'],
      ...['--listening-ip=127.0.0.1', '--relay-ip=127.0.0.1', `--listening-port=${porta}`, '--pidfile=/dev/null'],
      ...['--realm=quorbel', '--use-auth-secret', `--static-auth-secret=${segredo}`],
    ],
    { stdio: 'ignore' },
  );
  for (let vez = 0; !(await responde(porta)); vez++) {
    // Probes are spaced 100 ms apart, so vez reaches 100 after about 10 s of waiting; a process
    // that has already exited ends the loop sooner.
    if (vez === ESPERA_MAX || processo.exitCode !== null) throw new Error('o turnserver não subiu');
    await esperar(100);
  }
  return {
    url: `turn:127.0.0.1:${porta}?transport=udp`,
    segredo,
    fechar: () => processo.kill(),
  };
}
