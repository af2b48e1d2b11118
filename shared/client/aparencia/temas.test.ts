/*
 * Pins down the colour rules of `temas.ts`: which text goes on which colour, the minimum
 * contrasts, and how a stored choice is repaired.
 */
import { expect, test } from 'vitest';
import { ANIMADOS, arrumarEscolha, contraste, propriedadesDe, TEMAS, textoSobre } from './temas.ts';

// White needs a ratio of 3, which means a colour with luminance up to 0.30; lighter ones get the
// dark text.
test('o texto sobre cada cor de destaque é branco só onde se lê bem', () => {
  const brancos = [...TEMAS, ...ANIMADOS].filter(({ cor }) => textoSobre(cor) === '#ffffff').map(({ nome }) => nome);
  expect(brancos).toEqual(['Quorbel', 'Oceano', 'Rubi', 'Sakura', 'Nebulosa']);
});

test('com qualquer cor se lê o que está num botão, e se vê o anel do foco', () => {
  const livres = ['#000000', '#00002a', '#101010', '#3a0a0a', '#808080', '#ffffff', '#ff0000'];
  for (const cor of [...[...TEMAS, ...ANIMADOS].map((tema) => tema.cor), ...livres]) {
    const valores = propriedadesDe({ id: 'personalizado', cor, intensidade: 'media' });
    const { '--tema-destaque': destaque = '', '--tema-cheio': cheio = '', '--no-roxo': texto = '' } = valores;
    expect(contraste(cheio, texto), `texto sobre ${cor}`).toBeGreaterThanOrEqual(4.5);
    // `levar` aims at `#292a31` alone. The two darker surfaces follow, because a colour light
    // enough for that one contrasts even more with them.
    for (const superficie of ['#111115', '#18181d', '#292a31']) {
      expect(contraste(destaque, superficie), `${cor} sobre ${superficie}`).toBeGreaterThanOrEqual(3);
    }
  }
});

const PADRAO = { id: 'padrao', cor: '#7c5cff', intensidade: 'media' };

// A known id imposes its own colour, an unknown one survives only through a valid hex colour, and
// without that even a valid `forte` falls back to `media`.
test.each([
  [{}, PADRAO],
  [
    { id: 'azul', cor: '#000000', intensidade: 'forte' },
    { id: 'azul', cor: '#3b82f6', intensidade: 'forte' },
  ],
  [
    { id: 'antigo', cor: '#00C2A8', intensidade: 'x' },
    { id: 'personalizado', cor: '#00c2a8', intensidade: 'media' },
  ],
  [{ id: 'antigo', cor: 'red; --x: url(y)', intensidade: 'forte' }, PADRAO],
])('uma escolha guardada %o vale como %o', (guardada, vale) => {
  expect(arrumarEscolha(guardada)).toEqual(vale);
});
