import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { Agent, get, request } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { abrir } from '../shared/db/index.ts';
import { subirServidor } from '../testes/servidor.ts';
import { criarPessoa, criarSala } from '../testes/tempo-real.ts';

test('uma porta tomada ou um banco que não abre terminam o processo com status 1', async () => {
  const dono = await subirServidor();
  await expect(subirServidor({ PORT: String(dono.porta) })).rejects.toThrow(
    new RegExp(`terminou com 1:[^]*\\[warn\\] porta ${dono.porta} já em uso — assumindo servidor ativo\n$`),
  );
  await dono.parar();
  await expect(subirServidor({ DB_PATH: '/dev/null/q.db' })).rejects.toThrow('terminou com 1');
});

test('um Redis que aceita a conexão e não responde não segura a subida', async () => {
  const mudo = createServer();
  await new Promise<void>((pronto) => mudo.listen(0, '127.0.0.1', pronto));
  const { port } = mudo.address() as AddressInfo;
  const servidor = await subirServidor({ REDIS_URL: `redis://127.0.0.1:${port}` });
  expect(servidor.log()).toContain('seguindo em instância única {"err":"o Redis não respondeu"}');
  await servidor.parar();
  mudo.close();
});

test('SIGTERM termina com status 0, sem esperar por conexões paradas, e um segundo sinal não muda nada', async () => {
  const servidor = await subirServidor();
  const situacao = () =>
    new Promise<number | undefined>((pronto) => {
      get(`${servidor.url}/readyz`, { agent: new Agent({ keepAlive: true }) }, (res) => {
        res.resume();
        pronto(res.statusCode);
      });
    });
  expect(await situacao()).toBe(200);
  const inicio = performance.now();
  servidor.processo.kill('SIGTERM');
  servidor.processo.kill('SIGINT');
  await expect.poll(situacao).toBe(503);
  expect(await servidor.fim).toBe(0);
  expect(performance.now() - inicio).toBeLessThan(4000);
  expect(servidor.log().match(/encerrando/g)).toHaveLength(1);
});

test('uma saída forçada leva o envio que ainda chegava', async () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-forcada-'));
  onTestFinished(() => rmSync(pasta, { recursive: true }));
  const DB_PATH = join(pasta, 'q.db');
  const servidor = await subirServidor({ DB_PATH });
  const db = abrir(DB_PATH);
  const token = criarPessoa(db, 'ana');
  const sala = criarSala(db, 'ana');
  db.close();
  const envio = request(`${servidor.url}/api/salas/${sala.id}/anexos`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'x-quorbel': '1' },
  });
  envio.on('error', () => {});
  envio.write('metade');
  const chegando = () => readdirSync(join(pasta, 'anexos', '.tmp'));
  await expect.poll(chegando).toHaveLength(1);
  servidor.processo.kill('SIGTERM');
  expect(await servidor.fim).toBe(0);
  expect(servidor.log()).toContain('encerramento forçado após timeout');
  expect(chegando()).toEqual([]);
});
