/*
 * Puts a real nginx in front of a test server, for checks that need the application under a path
 * prefix. Callers ask first whether nginx is installed, then start it and receive its address and
 * a function that stops it.
 */
import { spawn, spawnSync } from 'node:child_process';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * A missing program yields a null status instead of an exception, so the answer is simply false.
 */
export const temNginx = (): boolean => spawnSync('nginx', ['-v'], { stdio: 'ignore' }).status === 0;

export async function portaLivre(): Promise<number> {
  const servidor = createServer();
  await new Promise<void>((pronto) => servidor.listen(0, '127.0.0.1', pronto));
  // Read before closing, since a closed server has no address.
  const endereco = servidor.address();
  await new Promise((pronto) => servidor.close(pronto));
  return typeof endereco === 'object' && endereco ? endereco.port : 0;
}

/** Um nginx de verdade que publica o servidor sob `/quorbel` e tira o prefixo antes de passar adiante. */
export async function subirProxy(portaDoServidor: number): Promise<{ url: string; parar(): Promise<void> }> {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-proxy-'));
  // Um corpo maior que a memória dele passa por esta pasta, e quem atende os pedidos não é quem a criou.
  chmodSync(pasta, 0o755);
  const porta = await portaLivre();
  // Keeps nginx's scratch folders inside ours, so they are deleted with it.
  const temporarias = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(
    (nome) => `${nome}_temp_path ${join(pasta, nome)};`,
  );
  // Staying in the foreground keeps nginx our child, within reach of the signal. The slash ending
  // `proxy_pass` strips the prefix: `/quorbel/entrar` arrives as `/entrar`.
  writeFileSync(
    join(pasta, 'nginx.conf'),
    `daemon off; worker_processes 1; pid ${join(pasta, 'pid')}; error_log stderr warn;
    events {}
    http {
      access_log off; client_max_body_size 1m; ${temporarias.join(' ')}
      server {
        listen 127.0.0.1:${porta};
        location /quorbel/ {
          proxy_pass http://127.0.0.1:${portaDoServidor}/;
          proxy_http_version 1.1;
          proxy_set_header Host $http_host;
          proxy_set_header X-Forwarded-For $proxy_add_x_forwarded_for;
          proxy_set_header X-Forwarded-Proto $scheme;
          proxy_set_header Upgrade $http_upgrade;
          proxy_set_header Connection "upgrade";
        }
      }
    }`,
  );
  const processo = spawn('nginx', ['-c', join(pasta, 'nginx.conf'), '-e', 'stderr'], { stdio: 'inherit' });
  const fim = new Promise((pronto) => processo.once('exit', pronto));
  const url = `http://127.0.0.1:${porta}/quorbel`;
  // Waits about three seconds at most, and a response with any status ends the wait.
  for (let tentativa = 0; tentativa < 100; tentativa++) {
    if (await fetch(`${url}/healthz`).catch(() => null)) break;
    await new Promise((pronto) => setTimeout(pronto, 30));
  }
  return {
    url,
    async parar() {
      // The folder goes only after nginx has exited, as it may still be using it.
      processo.kill('SIGTERM');
      await fim;
      rmSync(pasta, { recursive: true, force: true });
    },
  };
}
