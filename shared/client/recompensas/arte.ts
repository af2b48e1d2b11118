import { abrirImagem } from '../recorte/abrir-imagem.ts';
import { codificar } from '../recorte/codificar.ts';

export const LADO_DA_ARTE = 640;
const QUALIDADE = 0.88;
/** O começo de um WebP, até o byte em que o cabeçalho estendido diz se ele se mexe. */
const ATE_AS_MARCAS = 21;
const ANIMADO = 0x02;

/** Uma imagem que se mexe perderia o movimento ao ser redesenhada. */
export async function arteAnimada(arquivo: Blob): Promise<boolean> {
  if (arquivo.type === 'image/gif') return true;
  if (arquivo.type !== 'image/webp') return false;
  const bytes = new Uint8Array(await arquivo.slice(0, ATE_AS_MARCAS).arrayBuffer());
  const letras = (de: number) => String.fromCharCode(...bytes.subarray(de, de + 4));
  const marcas = bytes[ATE_AS_MARCAS - 1];
  return marcas !== undefined && letras(8) === 'WEBP' && letras(12) === 'VP8X' && (marcas & ANIMADO) !== 0;
}

/** O que sobe para a loja: o quadrado do meio da imagem, ou ela inteira, se for animada. A mensagem do erro é para a pessoa. */
export async function prepararArte(arquivo: File): Promise<Blob> {
  if (await arteAnimada(arquivo)) return arquivo;
  const aberta = await abrirImagem(arquivo);
  if (!aberta.ok) throw new Error(aberta.erro);
  const { imagem, largar } = aberta;
  try {
    const tela = document.createElement('canvas');
    tela.width = LADO_DA_ARTE;
    tela.height = LADO_DA_ARTE;
    const pincel = tela.getContext('2d');
    const [largura, altura] = [imagem.naturalWidth, imagem.naturalHeight];
    const lado = Math.min(largura, altura);
    if (pincel) {
      pincel.imageSmoothingQuality = 'high';
      const [x, y] = [(largura - lado) / 2, (altura - lado) / 2];
      pincel.drawImage(imagem, x, y, lado, lado, 0, 0, LADO_DA_ARTE, LADO_DA_ARTE);
    }
    const pronta = await codificar(tela, QUALIDADE);
    if (!pincel || !pronta) throw new Error('Não consegui processar a imagem.');
    return pronta;
  } finally {
    largar();
  }
}
