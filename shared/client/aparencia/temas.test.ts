import { expect, test } from 'vitest';
import { ANIMADOS, arrumarEscolha, TEMAS, textoSobre } from './temas.ts';

test('o texto sobre cada cor de destaque é branco só onde se lê bem', () => {
  const brancos = [...TEMAS, ...ANIMADOS].filter(({ cor }) => textoSobre(cor) === '#ffffff').map(({ nome }) => nome);
  expect(brancos).toEqual(['Quorbel', 'Oceano', 'Rubi', 'Sakura', 'Nebulosa']);
});

const PADRAO = { id: 'padrao', cor: '#7c5cff', intensidade: 'media' };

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
