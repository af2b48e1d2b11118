/*
 * Moves images between the page and the computer, through the clipboard or a file dialog. The
 * clipboard functions share one wrapper that logs a failure and answers with a fallback, so they
 * don't reject. The file picker has no such wrapper: a read error reaches its caller.
 */
import { readFile } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type {
  BrowserWindow,
  Clipboard,
  ClipboardItem,
  Dialog,
  nativeImage,
  OpenDialogOptions,
  WebContents,
} from 'electron';
import type { DesktopStream, Imagem } from '../../desktop/ponte.ts';
import type { Log } from '../tipos.ts';

const PNG = 'image/png';
const TIPOS: Readonly<Record<string, string>> = {
  '.png': PNG,
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
};

interface DaAreaDeTransferencia {
  clipboard: Pick<Clipboard, 'read' | 'write'>;
  ClipboardItem: typeof ClipboardItem;
  nativeImage: Pick<typeof nativeImage, 'createFromBuffer'>;
  pagina: () => Pick<WebContents, 'copyImageAt' | 'getZoomFactor'> | undefined;
  log: Log;
}

/** Só imagens passam: o texto copiado é da pessoa. */
export function criarAreaDeTransferencia(opcoes: DaAreaDeTransferencia): DesktopStream['areaDeTransferencia'] {
  const { clipboard, ClipboardItem, nativeImage, pagina, log } = opcoes;

  async function tentar<Valor>(que: string, fazer: () => Promise<Valor>, senao: Valor): Promise<Valor> {
    try {
      // The await matters: returning the bare promise would let its rejection escape this catch.
      return await fazer();
    } catch (erro) {
      log(`área de transferência: não consegui ${que}:`, erro);
      return senao;
    }
  }

  return {
    imagem: () =>
      tentar<Imagem | null>(
        'ler a imagem',
        async () => {
          const achada = (await clipboard.read()).find(({ types }) => types.includes(PNG));
          if (!achada) return null;
          const blob = await achada.getType('image/png');
          // A PNG entry with no bytes counts as no image.
          return blob.size > 0 ? { tipo: PNG, dados: new Uint8Array(await blob.arrayBuffer()) } : null;
        },
        null,
      ),
    copiarImagem: (dados) =>
      tentar(
        'gravar a imagem',
        async () => {
          const imagem = nativeImage.createFromBuffer(Buffer.from(dados));
          // Bytes that can't be decoded give an empty image, which would otherwise replace what
          // the clipboard holds. Whatever was decoded is written back as PNG.
          if (imagem.isEmpty()) return false;
          const png = new Blob([new Uint8Array(imagem.toPNG())], { type: PNG });
          await clipboard.write([new ClipboardItem({ [PNG]: png })]);
          return true;
        },
        false,
      ),
    copiarImagemNaTela: (x, y) =>
      tentar(
        'copiar a imagem da tela',
        async () => {
          const alvo = pagina();
          if (!alvo || !Number.isFinite(x) || !Number.isFinite(y)) return false;
          // Page coordinates are scaled by the zoom before copying: at 1.5, the point (100, 41)
          // becomes (150, 62) after rounding.
          const zoom = alvo.getZoomFactor() || 1;
          alvo.copyImageAt(Math.round(x * zoom), Math.round(y * zoom));
          // True means the copy was requested; `copyImageAt` returns nothing to confirm that an
          // image was there.
          return true;
        },
        false,
      ),
  };
}

interface DaEscolha {
  dialog: Pick<Dialog, 'showOpenDialog'>;
  janela: () => BrowserWindow | null;
}

/** Uma imagem do computador, que a própria pessoa aponta. */
export function criarEscolhaDeImagem({ dialog, janela }: DaEscolha): DesktopStream['escolherImagem'] {
  return async () => {
    const alvo = janela();
    const pergunta: OpenDialogOptions = {
      title: 'Escolher imagem',
      properties: ['openFile'],
      filters: [{ name: 'Imagens', extensions: ['png', 'jpg', 'jpeg', 'webp', 'gif'] }],
    };
    // With a parent window the dialog is attached to it; without one it opens on its own.
    const { canceled, filePaths } = await (alvo
      ? dialog.showOpenDialog(alvo, pergunta)
      : dialog.showOpenDialog(pergunta));
    const [caminho] = filePaths;
    if (canceled || !caminho) return null;
    // The type comes from the extension, not the content: "Foto.JPG" gives image/jpeg, and an
    // unlisted extension falls back to the generic binary type.
    return {
      nome: basename(caminho),
      tipo: TIPOS[extname(caminho).toLowerCase()] ?? 'application/octet-stream',
      dados: new Uint8Array(await readFile(caminho)),
    };
  };
}
