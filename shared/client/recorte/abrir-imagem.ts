import { falha, type Resultado } from '../../protocolo/resultado.ts';
import { el } from '../dom.ts';

/** Um arquivo da pessoa como imagem. O endereço local ocupa memória até alguém o largar. */
export async function abrirImagem(
  arquivo: File | undefined,
): Promise<Resultado<{ imagem: HTMLImageElement; largar: () => void }>> {
  if (!arquivo?.type.startsWith('image/')) return falha('Selecione uma imagem.');
  const endereco = URL.createObjectURL(arquivo);
  const largar = () => URL.revokeObjectURL(endereco);
  const imagem = el('img', { src: endereco });
  try {
    await imagem.decode();
    return { ok: true, imagem, largar };
  } catch {
    largar();
    return falha('Não consegui abrir a imagem.');
  }
}
