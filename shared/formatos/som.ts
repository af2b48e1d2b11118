/** Como um WebM nomeia as imagens que traz. */
const IMAGENS_DO_WEBM = /V_(?:VP[89]|AV1|MPEG|THEORA|MS\/VFW|QUICKTIME)/;
/** Com que começa cada som dentro de um Ogg, e o índice deles. */
const SONS_DO_OGG = ['OpusHead', '\x01vorbis', '\x7fFLAC', 'fLaC', 'Speex', 'fishead'];
const PAGINA_DO_OGG = 'OggS';
/** Antes do que uma página traz, e dos tamanhos disso. */
const CABECALHO_DO_OGG = 27;

function oggTrazImagem(som: Buffer): boolean {
  const vistos = new Set<number>();
  let em = som.indexOf(PAGINA_DO_OGG);
  for (; em !== -1 && em + CABECALHO_DO_OGG < som.length; em = som.indexOf(PAGINA_DO_OGG, em + 1)) {
    const [recomeca, trilha] = [(som.readUInt8(em + 5) & 2) !== 0, som.readUInt32LE(em + 14)];
    const tamanhos = som.readUInt8(em + CABECALHO_DO_OGG - 1);
    if (tamanhos === 0 || (vistos.has(trilha) && !recomeca)) continue;
    vistos.add(trilha);
    const de = em + CABECALHO_DO_OGG + tamanhos;
    if (!SONS_DO_OGG.some((comeco) => som.toString('latin1', de, de + comeco.length) === comeco)) return true;
  }
  return false;
}

/**
 * Se um som traz também um vídeo. Ninguém o veria, e os navegadores o desenham assim mesmo: um que cabe em 50 KB ocupa
 * um gigabyte em cada um que o toca.
 */
export const trazImagem = (som: Buffer): boolean => IMAGENS_DO_WEBM.test(som.toString('latin1')) || oggTrazImagem(som);
