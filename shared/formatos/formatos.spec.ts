import { expect, test } from '@playwright/test';
import { blocoPng, EXIF, segmento } from '../../testes/fotos.ts';
import { limparConteudo } from './index.ts';

/** Depois da assinatura do JPEG, e do primeiro bloco do PNG. */
const [DO_JPEG, DO_PNG] = [2, 33];

test('limpa, uma foto se vê como antes: de pé, com as cores e a transparência dela', async ({ page }) => {
  const desenhar = (tipo: string) =>
    page.evaluate((pedido) => {
      const tela = document.createElement('canvas');
      Object.assign(tela, { width: 60, height: 40 });
      const pincel = tela.getContext('2d', { colorSpace: 'display-p3' });
      if (!pincel) throw new Error('sem canvas');
      pincel.fillStyle = 'color(display-p3 1 0 0)';
      pincel.fillRect(0, 0, 40, 20);
      pincel.fillStyle = 'color(display-p3 0 1 0 / 50%)';
      pincel.fillRect(20, 10, 40, 30);
      return tela.toDataURL(pedido);
    }, tipo);
  const ver = (tipo: string, foto: Buffer) =>
    page.evaluate(
      async (endereco) => {
        const imagem = new Image();
        imagem.src = endereco;
        await imagem.decode();
        const { naturalWidth: width, naturalHeight: height } = imagem;
        const tela = Object.assign(document.createElement('canvas'), { width, height });
        const pincel = tela.getContext('2d', { colorSpace: 'display-p3' });
        pincel?.drawImage(imagem, 0, 0);
        return [width, height, pincel?.getImageData(0, 0, width, height).data.join()];
      },
      `data:${tipo};base64,${foto.toString('base64')}`,
    );

  const casos = [
    ['image/jpeg', DO_JPEG, segmento(0xe1, `Exif\0\0${EXIF}`)],
    ['image/png', DO_PNG, blocoPng('tEXt', `Local\0aqui`) + blocoPng('eXIf', EXIF)],
  ] as const;
  for (const [tipo, onde, anotacoes] of casos) {
    const foto = Buffer.from((await desenhar(tipo)).split(',')[1] ?? '', 'base64');
    const anotada = Buffer.concat([foto.subarray(0, onde), Buffer.from(anotacoes, 'latin1'), foto.subarray(onde)]);
    const antes = await ver(tipo, anotada);
    expect(antes.slice(0, 2), tipo).toEqual([40, 60]);
    expect(limparConteudo(anotada)).toBe(2400);
    expect(await ver(tipo, anotada), tipo).toEqual(antes);
  }
});
