const emTipo = (tela: HTMLCanvasElement, tipo: string, qualidade: number) =>
  new Promise<Blob | null>((pronto) => tela.toBlob(pronto, tipo, qualidade));

function temTransparencia(tela: HTMLCanvasElement): boolean {
  const pontos = tela.getContext('2d')?.getImageData(0, 0, tela.width, tela.height).data ?? [];
  for (let alfa = 3; alfa < pontos.length; alfa += 4) if (pontos[alfa] !== 255) return true;
  return false;
}

/**
 * O desenho pronto para subir, em WebP. O Safari não o escreve, e devolve um PNG sem avisar: ali uma foto vai em JPEG, e
 * só o que tem transparência continua PNG.
 */
export async function codificar(tela: HTMLCanvasElement, qualidade: number): Promise<Blob | null> {
  const pronta = await emTipo(tela, 'image/webp', qualidade);
  if (pronta?.type !== 'image/png' || temTransparencia(tela)) return pronta;
  const foto = await emTipo(tela, 'image/jpeg', qualidade);
  // Um desenho de poucas cores pesa menos em PNG.
  return foto && foto.size < pronta.size ? foto : pronta;
}
