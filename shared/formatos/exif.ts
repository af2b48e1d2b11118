import { apagar, JANELA, type Percurso } from './percurso.ts';

const PREFIXO = 'Exif\0\0';
const ORIENTACAO = 0x0112;
/** Um Exif com a orientação e mais nada; o valor dela vai no byte `VALOR`. */
const SO_ORIENTACAO = Buffer.from('4d4d002a00000008000101120003000000010000000000000000', 'hex');
const VALOR = 19;

function orientacaoDe(tiff: Buffer): number {
  if (tiff.length < 10) return 0;
  const vista = new DataView(tiff.buffer, tiff.byteOffset, tiff.length);
  const doMenor = tiff.readUInt16BE(0) === 0x4949;
  const lista = vista.getUint32(4, doMenor);
  if (lista > tiff.length - 2) return 0;
  const fim = Math.min(lista + 2 + 12 * vista.getUint16(lista, doMenor), tiff.length - 11);
  for (let nota = lista + 2; nota < fim; nota += 12) {
    if (vista.getUint16(nota, doMenor) === ORIENTACAO) return vista.getUint16(nota + 8, doMenor);
  }
  return 0;
}

/** Do que a câmera anotou fica só para que lado a foto se vira. */
export function* soOrientacao(de: number, ate: number): Percurso {
  const minimo = Math.min(ate - de, JANELA);
  const exif = (yield { de, minimo, muda: true }).subarray(0, minimo);
  const tiff = exif.subarray(exif.toString('latin1', 0, PREFIXO.length) === PREFIXO ? PREFIXO.length : 0);
  const orientacao = orientacaoDe(tiff);
  tiff.fill(0);
  // 1 é a foto como ela está.
  if (orientacao > 1 && orientacao <= 8 && tiff.length > VALOR) {
    SO_ORIENTACAO.copy(tiff);
    tiff[VALOR] = orientacao;
  }
  yield* apagar(de + minimo, ate);
}
