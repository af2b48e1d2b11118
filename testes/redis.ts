/*
 * Checks once, at import, whether redis-server runs here, and starts one on a free loopback port
 * that a test can stop and bring back at the same address.
 */
import { spawn, spawnSync } from 'node:child_process';
import { portaLivre } from './proxy.ts';

export const temRedis = spawnSync('redis-server', ['--version'], { stdio: 'ignore' }).status === 0;

/** Um Redis de verdade, que guarda só na memória. */
export async function subirRedis() {
  const porta = await portaLivre();
  const opcoes = ['--port', String(porta), '--bind', '127.0.0.1', '--save', ''];
  const subir = async () => {
    const processo = spawn('redis-server', opcoes, { stdio: ['ignore', 'pipe', 'inherit'] });
    await new Promise<void>((pronto) => {
      processo.stdout.on('data', (parte) => /ready to accept/i.test(String(parte)) && pronto());
    });
    return processo;
  };
  let processo = await subir();
  // Listens for the exit before sending the signal, and reads processo when called, so after
  // voltar it stops the new process.
  const parar = () => new Promise((fim) => processo.once('exit', fim).kill());
  return {
    url: `redis://127.0.0.1:${porta}`,
    parar,
    async voltar(): Promise<void> {
      processo = await subir();
    },
  };
}
