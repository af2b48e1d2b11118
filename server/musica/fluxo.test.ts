import { expect, test } from 'vitest';
import { FluxoRtp } from './fluxo.ts';

/** Um pacote como o ffmpeg o manda, com a marca de começo. */
function pacoteDe(ssrc: number, ts: number, tipo = 111 | 0x80): Buffer {
  const pacote = Buffer.alloc(20, 7);
  pacote.writeUInt8(0x80, 0);
  pacote.writeUInt8(tipo, 1);
  pacote.writeUInt32BE(ts >>> 0, 4);
  pacote.writeUInt32BE(ssrc, 8);
  return pacote;
}

test('os números seguem de um ffmpeg para o outro, dão a volta, e o silêncio conta', () => {
  let agora = 0;
  // A contagem e o relógio começam a um passo da volta.
  const fluxo = new FluxoRtp({ agora: () => agora, sortear: (ate) => ate - 1 });
  const passar = (ts: number) => {
    const pacote = pacoteDe(ssrc, ts);
    const segundo = fluxo.acertar(pacote);
    return [segundo, pacote.readUInt8(1), pacote.readUInt16BE(2), pacote.readUInt32BE(4)];
  };
  let ssrc = fluxo.novoEmissor();
  const comeco = 4_294_967_294;
  expect(passar(2 ** 32 - 960)).toEqual([0, 111, 65_535, comeco]);
  agora += 20;
  expect(passar(0)).toEqual([0.02, 111, 0, 958]);
  // Os relatórios e o que sobrou de outro ffmpeg não passam.
  const foraDaConta = [
    pacoteDe(ssrc, 0, 200),
    pacoteDe(ssrc, 0, 204),
    pacoteDe(ssrc - 1, 0),
    Buffer.alloc(20),
    Buffer.alloc(5),
  ];
  expect(foraDaConta.map((pacote) => fluxo.acertar(pacote))).toEqual(Array(5).fill(null));

  ssrc = fluxo.novoEmissor();
  agora += 10_000;
  expect(passar(123)).toEqual([0, 111, 1, 958 + 480_000]);
  // Um que começa na mesma hora ainda deixa passar um quadro.
  ssrc = fluxo.novoEmissor();
  expect(passar(456)).toEqual([0, 111, 2, 958 + 480_000 + 960]);
});
