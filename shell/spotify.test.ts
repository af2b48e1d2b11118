/*
 * Checks how window titles become a song. A table feeds lists of titles straight to the parser;
 * then the detector runs over a stub of the native module that answers, throws or is absent.
 */
import { expect, test } from 'vitest';
import { criarDetectorDeSpotify, musicaDosTitulos } from './spotify.ts';

test.each([
  ['as janelas de dentro vêm antes', ['', 'GDI+ Window (Spotify.exe)', 'G', 'Ana - Sol'], ['Ana', 'Sol']],
  ['um título com o separador dentro', [' Ana -  Sol - Ao Vivo '], ['Ana', 'Sol - Ao Vivo']],
  ['nomes longos', [`${'a'.repeat(100)} - ${'b'.repeat(200)}`], ['a'.repeat(64), 'b'.repeat(96)]],
  ['sem artista', ['- Sol', 'Sol'], null],
  ['parado', ['Spotify Premium', 'SPOTIFY', 'Anúncio', 'Spotify - Web Player', 'Default IME'], null],
  ['fechado', [], null],
])('a música dos títulos: %s', (_caso, titulos, musica) => {
  // A null expectation passes through `&&` as null, so one assertion serves both the songs and the
  // silences.
  expect(musicaDosTitulos(titulos)).toEqual(musica && { artista: musica[0], titulo: musica[1] });
});

test('pergunta só pelo Spotify, e uma pergunta que falha é silêncio', () => {
  const titulos: Record<string, string[]> = { 'spotify.exe': ['Ana - Sol'] };
  const nativo = { windowTitlesOf: (exe: string) => titulos[exe] ?? [] };
  const { disponivel, atual } = criarDetectorDeSpotify({ nativo });
  expect([disponivel, atual()]).toEqual([true, { artista: 'Ana', titulo: 'Sol' }]);
  // The detector looks the function up at each call, so replacing it on the same object is enough.
  nativo.windowTitlesOf = () => {
    throw new Error('ocupado');
  };
  expect(atual()).toBeNull();
  const semModulo = criarDetectorDeSpotify({ nativo: null });
  expect([semModulo.disponivel, semModulo.atual()]).toEqual([false, null]);
});
