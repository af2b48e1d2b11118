import type { Nucleo } from '../nucleo/nucleo.ts';
import type { Plataforma } from '../nucleo/plataforma.ts';

/** Uma imagem de outro site às vezes só se deixa ler quando pedida assim. */
function carregarAnonima(fonte: string): Promise<HTMLImageElement> {
  return new Promise((pronta, falhar) => {
    const imagem = new Image();
    imagem.crossOrigin = 'anonymous';
    imagem.onload = () => pronta(imagem);
    imagem.onerror = () => falhar(new Error('a imagem não veio'));
    imagem.src = fonte;
  });
}

function desenhar(imagem: ImageBitmap | HTMLImageElement): Promise<Blob> {
  const { width, height } =
    imagem instanceof HTMLImageElement ? { width: imagem.naturalWidth, height: imagem.naturalHeight } : imagem;
  const tela = document.createElement('canvas');
  Object.assign(tela, { width, height });
  tela.getContext('2d')?.drawImage(imagem, 0, 0);
  return new Promise((pronto, falhar) => {
    tela.toBlob((png) => (png ? pronto(png) : falhar(new Error('a imagem não virou PNG'))), 'image/png');
  });
}

/** A área de transferência só aceita PNG. O token só vai ao próprio servidor: a imagem pode ser de outro site. */
async function pngDa(fonte: string, { servidor, token }: Pick<Plataforma, 'servidor' | 'token'>): Promise<Blob> {
  const meu = fonte.startsWith(`${servidor}/`) ? token() : null;
  const resposta = await fetch(fonte, { headers: meu ? { Authorization: `Bearer ${meu}` } : {} }).catch(() => null);
  if (!resposta?.ok) return desenhar(await carregarAnonima(fonte));
  const arquivo = await resposta.blob();
  return arquivo.type === 'image/png' ? arquivo : desenhar(await createImageBitmap(arquivo));
}

const deOutroSite = (fonte: string) => /^https?:/.test(fonte) && new URL(fonte).origin !== location.origin;

/** Copia a imagem como imagem; a que o site dela não deixa ler vai como link. */
export async function copiarImagem(
  imagem: HTMLImageElement,
  { plataforma, aviso }: Pick<Nucleo, 'plataforma' | 'aviso'>,
): Promise<void> {
  const { areaDeTransferencia } = plataforma;
  const fonte = imagem.currentSrc || imagem.src;
  const png = () => pngDa(fonte, plataforma);
  try {
    // Pedida dentro do clique, com o PNG ainda por vir: depois de uma espera, o navegador já não deixa.
    if (!areaDeTransferencia) await navigator.clipboard.write([new ClipboardItem({ 'image/png': png() })]);
    else if (!(await areaDeTransferencia.copiarImagem(imagem, png()))) throw new Error('o sistema a recusou');
    aviso('Imagem copiada.');
  } catch (erro) {
    // biome-ignore lint/suspicious/noConsole: só o navegador sabe por que a recusou.
    console.warn('[chat] copiar imagem:', erro);
    const link =
      !areaDeTransferencia &&
      deOutroSite(fonte) &&
      (await navigator.clipboard.writeText(fonte).then(
        () => true,
        () => false,
      ));
    if (link) aviso('O site dessa imagem não deixa copiá-la — copiei o link dela.');
    else aviso('Não consegui copiar a imagem.', true);
  }
}
