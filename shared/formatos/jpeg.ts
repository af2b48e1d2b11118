import { soOrientacao } from './exif.ts';
import { type Medidas, SEM_FIM } from './medidas.ts';
import { apagar, type Percurso } from './percurso.ts';

const FIM_DA_IMAGEM = 0xd9;
const EXIF = 0xe1;
const PASSADA = 0xda;
/**
 * Uma foto que aparece aos poucos passa umas dez vezes pelos pontos dela. Uma feita para isso passa vinte mil, em 700 KB, e
 * ocupa o processador de quem a vê por meio minuto.
 */
const PASSADAS_MAX = 100;
/** As anotações que mudam como a imagem se mostra, pelo nome com que começam. */
const FICAM = new Map([
  [0xe0, 'JFIF\0'],
  [0xe2, 'ICC_PROFILE\0'],
  [0xee, 'Adobe'],
]);

const ehAnotacao = (marca: number) => (marca >= 0xe0 && marca <= 0xef) || marca === 0xfe;
const ehQuadro = (marca: number) => marca >= 0xc0 && marca <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marca);
/** Um 0xff que é só um ponto da imagem, ou uma marca sem nada dentro. */
const ehVazia = (marca: number) => marca <= 0x01 || marca === 0xff || (marca >= 0xd0 && marca <= 0xd8);

/** A próxima marca com algo dentro, passando pelos pontos da imagem. */
function* proximaMarca(de: number): Percurso<{ marca: number; em: number } | null> {
  for (let em = de; ; ) {
    const bytes = yield { de: em, minimo: 2 };
    if (bytes.length < 2) return null;
    const ultimo = bytes.length - 1;
    for (let ff = bytes.indexOf(0xff); ff !== -1 && ff < ultimo; ff = bytes.indexOf(0xff, ff + 1)) {
      const marca = bytes.readUInt8(ff + 1);
      if (!ehVazia(marca)) return { marca, em: em + ff + 2 };
    }
    em += ultimo;
  }
}

export function* limparJpeg(): Percurso<Medidas> {
  let pixels = 0;
  let passadas = 0;
  let fim = 0;
  for (;;) {
    const achada = yield* proximaMarca(fim);
    if (!achada) return { pixels, mexe: false };
    const { marca, em } = achada;
    if (marca === FIM_DA_IMAGEM) {
      // Celulares põem depois da foto um vídeo dela, ou outra foto, com anotações próprias.
      yield* apagar(em);
      return { pixels, mexe: false };
    }
    if (marca === PASSADA && ++passadas > PASSADAS_MAX) return SEM_FIM;
    const minimo = 2 + 'ICC_PROFILE\0'.length;
    const bytes = yield { de: em, minimo };
    if (bytes.length < minimo) return { pixels, mexe: false };
    // O tamanho conta a si mesmo. Um que diz menos que isso, os navegadores passam por cima dele.
    fim = em + Math.max(2, bytes.readUInt16BE(0));
    if (ehQuadro(marca)) pixels = Math.max(pixels, bytes.readUInt16BE(3) * bytes.readUInt16BE(5));
    if (!ehAnotacao(marca)) continue;
    const comecaCom = (nome: string) => bytes.toString('latin1', 2, 2 + nome.length) === nome;
    if (marca === EXIF && comecaCom('Exif\0\0')) yield* soOrientacao(em + 2, fim);
    else if (!FICAM.has(marca) || !comecaCom(FICAM.get(marca) ?? '')) yield* apagar(em + 2, fim);
  }
}
