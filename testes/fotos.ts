import { gzipSync } from 'node:zlib';

/** Fotos com a forma de um arquivo de verdade, e quase nenhum ponto dentro. */

/** Onde elas foram tiradas, como se acha no arquivo. */
export const LUGAR = 'Praia de Iracema';

/** O que uma câmera anota: a foto se vira para a direita, e foi tirada ali. */
export const EXIF = [
  'II*\0\x08\0\0\0\x02\0',
  '\x12\x01\x03\0\x01\0\0\0\x06\0\0\0',
  '\x25\x88\x04\0\x01\0\0\0\x26\0\0\0',
  `\0\0\0\0${LUGAR}`,
].join('');

const numero = (valor: number, bytes: number): string => {
  const escrito = Buffer.alloc(bytes);
  escrito.writeUIntBE(valor, 0, bytes);
  return escrito.toString('latin1');
};

export const segmento = (marca: number, conteudo: string): string =>
  `\xff${String.fromCharCode(marca)}${numero(conteudo.length + 2, 2)}${conteudo}`;

/** Como um celular a grava: o tamanho da imagem só vem depois de tudo o que ele anotou. */
export const jpeg = (largura: number, altura: number, anotacoes = segmento(0xe1, `Exif\0\0${EXIF}`)): Buffer =>
  Buffer.from(
    [
      '\xff\xd8',
      anotacoes,
      segmento(0xc0, `\x08${numero(altura, 2)}${numero(largura, 2)}\x01\x01\x11\0`),
      segmento(0xda, '\x01\x01\0\0\x3f\0'),
      'pontos\xff\0\xff\xd0pontos\xff\xd9',
    ].join(''),
    'latin1',
  );

export function blocoPng(nome: string, conteudo: string): string {
  // O gzip acaba com a mesma conferência que um bloco de PNG, e o tamanho.
  const comprimido = gzipSync(Buffer.from(nome + conteudo, 'latin1'));
  const conferencia = numero(comprimido.readUInt32LE(comprimido.length - 8), 4);
  return `${numero(conteudo.length, 4)}${nome}${conteudo}${conferencia}`;
}

export const png = (largura: number, altura: number, blocos = ''): Buffer =>
  Buffer.from(
    `\x89PNG\r\n\x1a\n${blocoPng('IHDR', `${numero(largura, 4)}${numero(altura, 4)}\x01\0\0\0\0`)}${blocos}${blocoPng('IEND', '')}`,
    'latin1',
  );
