import { codificar } from '../recorte/codificar.ts';

const ACEITOS = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
const LADO_MAX = 1440;
const QUALIDADE = 0.86;

export const ehFoto = ({ type }: Blob): boolean => ACEITOS.includes(type);
export const FOTOS_ACEITAS = ACEITOS.join(',');
export const ESCOLHA_UMA_FOTO = 'Escolha uma imagem PNG, JPEG, WebP ou GIF.';

/** A foto não pôde ser lida ou preparada: a mensagem é o que se diz à pessoa. */
export class FotoRecusada extends Error {}

/** A imagem já de pé: o navegador a vira pela orientação que a câmera anotou, e as medidas são as dela assim. */
async function abrir(arquivo: Blob): Promise<HTMLImageElement> {
  const endereco = URL.createObjectURL(arquivo);
  try {
    const imagem = new Image();
    imagem.src = endereco;
    await imagem.decode();
    return imagem;
  } catch {
    throw new FotoRecusada('Não consegui abrir a imagem.');
  } finally {
    URL.revokeObjectURL(endereco);
  }
}

/** A versão leve que o mural mostra. Um GIF vai como é, para não perder a animação. */
export async function prepararFoto(arquivo: Blob | null): Promise<Blob> {
  if (!arquivo || !ehFoto(arquivo)) throw new FotoRecusada(ESCOLHA_UMA_FOTO);
  if (arquivo.type === 'image/gif') return arquivo;
  const imagem = await abrir(arquivo);
  const [largura, altura] = [imagem.naturalWidth || 1, imagem.naturalHeight || 1];
  const escala = Math.min(1, LADO_MAX / Math.max(largura, altura));
  const tela = document.createElement('canvas');
  tela.width = Math.max(1, Math.round(largura * escala));
  tela.height = Math.max(1, Math.round(altura * escala));
  const pincel = tela.getContext('2d');
  if (pincel) {
    pincel.imageSmoothingQuality = 'high';
    pincel.drawImage(imagem, 0, 0, tela.width, tela.height);
  }
  const pronta = await codificar(tela, QUALIDADE);
  if (!pincel || !pronta) throw new FotoRecusada('Não consegui processar a imagem.');
  return pronta;
}
