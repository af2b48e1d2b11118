import type { Medidas } from './medidas.ts';
import { apagar, type Percurso } from './percurso.ts';

const [EXTENSAO, QUADRO, FIM] = [0x21, 0x2c, 0x3b];
const [COMENTARIO, DE_PROGRAMA] = [0xfe, 0xff];
/** As extensões de programas que mudam como a imagem se mostra: quantas vezes ela se repete, e o perfil de cores. */
const FICAM = ['NETSCAPE2.0', 'ANIMEXTS1.0', 'ICCRGBG1012'];

/** Quantos bytes ocupa a tabela de cores que estas marcas anunciam. */
const tabelaDeCores = (marcas: number) => (marcas & 0x80 ? 3 * 2 ** ((marcas & 7) + 1) : 0);

const PEDACO_MAX = 256;

/** Passa por uma fila de pedaços, cada um com o tamanho antes, até o vazio que a encerra. Responde onde ela acaba. */
function* pedacos(de: number, { apagando = false } = {}): Percurso<number> {
  for (let em = de; ; ) {
    const bytes = yield { de: em, minimo: PEDACO_MAX, muda: apagando };
    let visto = 0;
    do {
      const tamanho = bytes[visto] ?? 0;
      if (apagando) bytes.subarray(visto + 1, visto + 1 + tamanho).fill(0);
      visto += 1 + tamanho;
      if (tamanho === 0) return em + visto;
    } while (visto + PEDACO_MAX <= bytes.length);
    em += visto;
  }
}

/** Os quadros que passam das bordas também contam. */
export function* limparGif(): Percurso<Medidas> {
  const cabeca = yield { de: 0, minimo: 13 };
  if (cabeca.length < 13) return { pixels: 0, mexe: false };
  let [largura, altura] = [cabeca.readUInt16LE(6), cabeca.readUInt16LE(8)];
  let quadros = 0;
  for (let em = 13 + tabelaDeCores(cabeca.readUInt8(10)); ; ) {
    const bytes = yield { de: em, minimo: 14 };
    const tipo = bytes[0];
    if (tipo === QUADRO && bytes.length >= 10) {
      quadros++;
      largura = Math.max(largura, bytes.readUInt16LE(1) + bytes.readUInt16LE(5));
      altura = Math.max(altura, bytes.readUInt16LE(3) + bytes.readUInt16LE(7));
      // Entre as cores e os pontos há um byte, o tamanho dos códigos.
      em = yield* pedacos(em + 10 + tabelaDeCores(bytes.readUInt8(9)) + 1);
    } else if (tipo === EXTENSAO && bytes.length >= 14) {
      const qual = bytes[1];
      const apagando =
        qual === COMENTARIO || (qual === DE_PROGRAMA && !FICAM.includes(bytes.toString('latin1', 3, 14)));
      em = yield* pedacos(em + 2, { apagando });
    } else {
      if (tipo === FIM) yield* apagar(em + 1);
      return { pixels: largura * altura, mexe: quadros > 1 };
    }
  }
}
