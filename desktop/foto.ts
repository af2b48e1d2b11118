import { SERVIDOR, token } from './sessao.ts';

/** A foto de alguém só é servida a quem entrou: o que o sistema e o jogo mostram, quem baixa é a página. */
export async function baixarFoto(usuarioId: string, versao: string, signal?: AbortSignal): Promise<ImageBitmap | null> {
  const endereco = `${SERVIDOR}/api/avatares/${encodeURIComponent(usuarioId)}?v=${encodeURIComponent(versao)}`;
  const resposta = await fetch(endereco, { headers: { Authorization: `Bearer ${token()}` }, signal });
  return resposta.ok ? createImageBitmap(await resposta.blob()) : null;
}

/** O meio da foto, na tela quadrada toda. Desenhada, ela não ocupa mais memória. */
export function desenharFoto(pincel: CanvasRenderingContext2D, foto: ImageBitmap): void {
  const { width, height } = foto;
  const lado = Math.min(width, height);
  const { canvas } = pincel;
  pincel.imageSmoothingQuality = 'high';
  pincel.drawImage(foto, (width - lado) / 2, (height - lado) / 2, lado, lado, 0, 0, canvas.width, canvas.height);
  foto.close();
}
