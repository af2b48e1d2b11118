import { expect, test } from 'vitest';
import { brCode, crc16, semAcento } from './pix.ts';

const base = { chave: '12345678909', nome: 'Café Maçã', cidade: 'São Paulo', centavos: 1250, txid: 'QBABCDEFGH23' };

/** Os campos do texto, na ordem: dois dígitos de nome, dois de tamanho, e o valor. */
function abrir(texto: string): [string, string][] {
  if (!texto) return [];
  const fim = 4 + Number(texto.slice(2, 4));
  return [[texto.slice(0, 2), texto.slice(4, fim)], ...abrir(texto.slice(fim))];
}

test('o copia e cola diz a um banco quem recebe, quanto e por quê', () => {
  const pix = brCode({ ...base, mensagem: 'Doacao Quorbel' });
  expect(abrir(pix)).toEqual([
    ['00', '01'],
    ['26', '0014br.gov.bcb.pix0111123456789090214DOACAO QUORBEL'],
    ['52', '0000'],
    ['53', '986'],
    ['54', '12.50'],
    ['58', 'BR'],
    ['59', 'CAFE MACA'],
    ['60', 'SAO PAULO'],
    ['62', '0512QBABCDEFGH23'],
    ['63', crc16(pix.slice(0, -4))],
  ]);
  expect(['123456789', 'ç', '11'].map(crc16)).toEqual(['29B1', '9B05', '0DD9']);
  const vazios = Object.fromEntries(abrir(brCode({ ...base, nome: '★', cidade: '', centavos: 500_000 })));
  expect(vazios).toMatchObject({
    26: '0014br.gov.bcb.pix011112345678909',
    54: '5000.00',
    59: 'RECEBEDOR',
    60: 'BRASIL',
  });
});

test('a mensagem só vai quando cabe ao lado da chave, que pode ter até 77 letras', () => {
  for (const [letras, dita] of [
    [59, true],
    [60, false],
    [77, false],
  ] as const) {
    const pix = brCode({ ...base, chave: 'x'.repeat(letras), mensagem: 'Doacao Quorbel' });
    const recebedor = Object.fromEntries(abrir(pix))[26] ?? '';
    expect(
      abrir(recebedor).map(([id]) => id),
      `${letras} letras`,
    ).toEqual(dita ? ['00', '01', '02'] : ['00', '01']);
  }
});

test('o que não formaria um Pix válido é recusado', () => {
  expect(semAcento(' Nº 1ª rua ßß d’Água longa', 17)).toBe('N 1 RUA  DAGUA LO');
  expect(semAcento('Maria das Dores ', 10)).toBe('MARIA DAS ');
  for (const [errado, motivo] of [
    [{ chave: '' }, 'chave Pix não configurada'],
    [{ txid: 'a'.repeat(26) }, 'txid inválido'],
    [{ txid: 'QB-1' }, 'txid inválido'],
    [{ txid: '' }, 'txid inválido'],
    [{ chave: 'x'.repeat(80) }, 'campo 26 grande demais'],
  ] as const) {
    expect(() => brCode({ ...base, ...errado })).toThrow(motivo);
  }
});
