import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test as teste } from 'vitest';
import { temPrograma } from '../../testes/programas.ts';
import { Tocador } from './tocador.ts';

const test = teste.skipIf(!temPrograma('ffmpeg'));

let pasta = '';
let curta = '';
beforeAll(() => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-tocador-'));
  curta = join(pasta, 'curta.wav');
  spawnSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', 'sine=440:duration=0.5', curta]);
});
afterAll(() => rmSync(pasta, { recursive: true }));

function abrirTocador(opcoes: Partial<ConstructorParameters<typeof Tocador>[0]> = {}) {
  const linhas: string[] = [];
  const eventos: string[] = [];
  const log = (_: string, msg: string, extra?: object) => linhas.push(`${msg} ${JSON.stringify(extra)}`);
  const tocador = new Tocador({ log, ...opcoes });
  tocador.on('fim', () => eventos.push('fim'));
  tocador.on('erro', (texto) => eventos.push(texto));
  onTestFinished(() => tocador.fechar());
  return { tocador, eventos, linhas };
}

test('uma música acaba em fim, e o que não é música, ou a falta do ffmpeg, em erro: sempre depois da resposta', async () => {
  const { tocador, eventos, linhas } = abrirTocador();
  let pacotes = 0;
  tocador.on('rtp', () => pacotes++);
  await tocador.tocar({ arquivo: curta });
  expect(tocador.tocando).toBe(true);
  await expect.poll(() => eventos, { timeout: 5000 }).toEqual(['fim']);
  expect([tocador.tocando, pacotes]).toEqual([false, expect.closeTo(25, -1)]);
  expect(tocador.posicao()).toBeCloseTo(0.5, 1);

  // Uma lista faria o ffmpeg abrir outro arquivo.
  const lista = join(pasta, 'lista.wav');
  writeFileSync(lista, `ffconcat version 1.0\nfile curta.wav\n`);
  await tocador.tocar({ arquivo: lista });
  await expect.poll(() => eventos.splice(1)).toEqual(['Não consegui tocar essa música.']);
  expect(linhas).toEqual([expect.stringMatching(/^ffmpeg terminou com erro .*lista\.wav/)]);

  const semFfmpeg = 'O tocador não está instalado no servidor.';
  const quebra = () => {
    throw new Error('sem memória');
  };
  for (const opcoes of [{ binario: '/nada/ffmpeg' }, { lancar: quebra }]) {
    const outro = abrirTocador(opcoes);
    await outro.tocador.tocar({ arquivo: curta });
    expect(outro.eventos).toEqual([]);
    await expect.poll(() => outro.eventos).toEqual([semFfmpeg]);
  }
});

test('o que se pede enquanto a música ainda começa vale', async () => {
  const pedidos: string[][] = [];
  const { tocador, eventos } = abrirTocador({
    lancar: ((programa: string, argumentos: string[], opcoes: object) => {
      pedidos.push(argumentos);
      return spawn(programa, argumentos, opcoes);
    }) as typeof spawn,
  });
  const depoisDe = (opcao: string) => pedidos.at(-1)?.[(pedidos.at(-1)?.indexOf(opcao) as number) + 1];

  const comeco = tocador.tocar({ arquivo: curta });
  tocador.parar();
  await comeco;
  await Promise.all([tocador.retomar(), tocador.irPara(3), tocador.definirVolume(1)]);
  expect([pedidos, tocador.tocando, tocador.posicao()]).toEqual([[], false, 0]);

  tocador.segurar({ arquivo: curta, volume: 0.5 });
  await tocador.irPara(0.25);
  await tocador.definirVolume(1.5);
  expect([pedidos.length, tocador.posicao()]).toEqual([0, 0.25]);
  await tocador.retomar();
  await tocador.retomar();
  expect([pedidos.length, depoisDe('-ss'), depoisDe('-af')]).toEqual([1, '0.25', 'volume=1.50']);

  // Um ffmpeg que ninguém mais ouve acaba sozinho, muito antes da música.
  tocador.fechar();
  const semNinguem = spawn('ffmpeg', pedidos[0]?.map((parte) => (parte === '0.25' ? '0' : parte)) ?? []);
  expect(await once(semNinguem, 'close')).not.toEqual([0, null]);
  expect(eventos).toEqual([]);
});
