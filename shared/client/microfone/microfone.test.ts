/*
 * Exercises settings, frame queue, gate and noise filter without a browser: samples are generated
 * in memory, pushed through block by block, and judged by the numbers that come out. The gate test
 * is one continuous scene, since a single gate carries its noise estimate and hold time from one
 * sound to the next; moving a line changes what the later ones should give. Much of the input is
 * random noise, so levels are compared with wide margins rather than exactly.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { normalizar, PADRAO, restricoes } from './ajustes.ts';
import { criarFila, QUADRO } from './audio/fila.ts';
import type { Nivel } from './audio/mensagens.ts';
import { criarPortao } from './audio/portao.ts';
import { abrirRnnoise, lerBase64 } from './audio/rnnoise.ts';

const TAXA = 48_000;
const BLOCO = 128;

/** O nível, em decibéis, de um trecho. */
function nivel(amostras: ArrayLike<number>): number {
  let soma = 0;
  for (let i = 0; i < amostras.length; i++) soma += (amostras[i] ?? 0) ** 2;
  // Ten times the log of the mean square equals twenty times the log of the RMS. The tiny addend
  // makes pure silence read -120 instead of -Infinity.
  return 10 * Math.log10(soma / amostras.length + 1e-12);
}

test('ajustes guardados por outra versão viram ajustes inteiros', () => {
  // Each pair holds what was read and only the fields expected to differ from `PADRAO`. Note that
  // null as a volume counts as 0 while 'x' falls back to the default, and that -0.5 rounds to -0,
  // which `toEqual` tells apart from 0.
  const casos: [unknown, object][] = [
    [undefined, {}],
    [null, {}],
    ['lixo', {}],
    [
      { volumeEntrada: 5, sensDb: -60.4, ruido: 'x', outro: 1 },
      { volumeEntrada: 2, sensDb: -60 },
    ],
    [
      { sensDb: -150, volumeSaida: '0.5', entrada: '', eco: 'sim' },
      { sensDb: -100, volumeSaida: 0.5 },
    ],
    [
      { volumeEntrada: null, volumeSaida: 'x', sensDb: -0.5, saida: 'fone' },
      { volumeEntrada: 0, sensDb: -0, saida: 'fone' },
    ],
  ];
  for (const [lidos, diferente] of casos) expect(normalizar(lidos)).toEqual({ ...PADRAO, ...diferente });
});

test('o filtro do navegador só liga quando o da IA não está', () => {
  const ligado = (ruido: 'ia' | 'padrao' | 'desligado', comIa: boolean) =>
    restricoes({ ...PADRAO, ruido }, comIa).noiseSuppression;
  expect([ligado('ia', true), ligado('ia', false), ligado('padrao', false), ligado('desligado', false)]).toEqual([
    false,
    true,
    true,
    false,
  ]);
  expect(restricoes(PADRAO, true)).not.toHaveProperty('deviceId');
  expect(restricoes({ ...PADRAO, entrada: 'usb' }, true)).toMatchObject({ deviceId: 'usb' });
});

test('a fila entrega tudo um quadro depois, sem falhas, com blocos de qualquer tamanho', () => {
  for (const tamanho of [128, 480, 37]) {
    const passar = criarFila((entrando, limpo) => limpo.set(entrando));
    const saiu: number[] = [];
    for (let inicio = 0; inicio < 5000; inicio += tamanho) {
      // Samples count up from 1, so a 0 in the output can only be the initial delay, and a lost or
      // repeated sample shifts everything after it.
      const bloco = Float32Array.from({ length: tamanho }, (_, i) => inicio + i + 1);
      passar(bloco);
      saiu.push(...bloco);
    }
    // Index `QUADRO` should hold 1, the first sample sent. The cut at 5000 drops the surplus of
    // the last block: 37 needs 136 blocks, 5032 samples.
    expect(saiu.slice(0, 5000)).toEqual(Array.from({ length: 5000 }, (_, i) => Math.max(0, i + 1 - QUADRO)));
  }
});

test('o portão abre para a voz, fecha no barulho do lugar e deixa passar o fim das palavras', () => {
  const leituras: Nivel[] = [];
  const passar = criarPortao(TAXA, (leitura) => leituras.push(leitura));
  const ajustes = { ganho: 1, auto: true, limiarDb: -60, ruido: false };
  /** Um chiado deste nível, por estes segundos: o que sai no fim dele. */
  const soar = (db: number, segundos: number, fala: number | null = null, mudancas = {}) => {
    // Uniform noise between -a and a has an RMS of a/√3, so the factor makes `db` the real level:
    // -50 gives an RMS of 0.0032 and an amplitude of 0.0055.
    const amplitude = 10 ** (db / 20) * Math.sqrt(3);
    let bloco = new Float32Array(BLOCO);
    for (let i = 0; i < segundos * TAXA; i += BLOCO) {
      bloco = Float32Array.from({ length: BLOCO }, () => (2 * Math.random() - 1) * amplitude);
      passar(bloco, { ...ajustes, ...mudancas }, fala);
    }
    return nivel(bloco);
  };
  // The estimate starts at -70 and climbs 3 dB per second, so it needs about 7 s to reach this
  // noise.
  soar(-50, 10);
  expect(soar(-50, 1)).toBeLessThan(-90);
  expect(leituras.at(-1)).toMatchObject({ aberto: false });
  // -50 plus the 14 dB margin. A precision of -1 accepts a difference under 5 dB.
  expect(leituras.at(-1)?.limiarDb).toBeCloseTo(-36, -1);
  expect(soar(-30, 0.1)).toBeCloseTo(-30, -1);
  // 0.2 s fits in the 0.25 s hold, so the quieter tail still passes; the next 0.8 s outlast it.
  expect(soar(-50, 0.2)).toBeCloseTo(-50, -1);
  expect(soar(-50, 0.8)).toBeLessThan(-90);
  // Com o filtro, quem decide é a certeza de que há fala.
  expect(soar(-30, 1, 0.1)).toBeLessThan(-80);
  // -50 is below the level threshold, yet a certainty of 0.9 opens the gate.
  expect(soar(-50, 0.1, 0.9)).toBeCloseTo(-50, -1);
  // À mão: o limiar escolhido, e o volume antes dele. Todo à esquerda, sempre aberto.
  soar(-100, 1, null, { auto: false });
  expect(soar(-62, 0.5, null, { auto: false })).toBeLessThan(-90);
  // Doubling adds 6 dB: -62 becomes -56, above the limit of -60 that held it back just before.
  expect(soar(-62, 0.5, null, { auto: false, ganho: 2 })).toBeCloseTo(-56, -1);
  expect(soar(-90, 1, null, { auto: false, limiarDb: -100 })).toBeCloseTo(-90, -1);
});

test('o filtro de ruído cala um ventilador', () => {
  const texto = readFileSync('node_modules/@jitsi/rnnoise-wasm/dist/rnnoise.wasm').toString('base64');
  const filtro = abrirRnnoise(new WebAssembly.Module(lerBase64(texto)));
  const [entrou, saiu]: [number[], number[]] = [[], []];
  const limpo = new Float32Array(QUADRO);
  let grave = 0;
  let fala = 0;
  for (let quadro = 0; quadro < 400; quadro++) {
    const cru = Float32Array.from({ length: QUADRO }, () => {
      // Moving only 5% towards each random value smooths the noise into a low rumble.
      grave += 0.05 * (Math.random() - 0.5 - grave);
      return grave;
    });
    fala = filtro.limpar(cru, limpo);
    // The first 300 frames only let the filter settle; the last 100 are measured.
    if (quadro < 300) continue;
    entrou.push(...cru);
    saiu.push(...limpo);
  }
  expect(fala).toBeLessThan(0.5);
  expect(nivel(saiu)).toBeLessThan(nivel(entrou) - 15);
  filtro.fechar();
});
