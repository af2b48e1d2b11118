import { el } from '../../shared/client/dom.ts';
import { baixarFoto, desenharFoto } from '../foto.ts';

/** O maior círculo da sobreposição tem 32 px, e há monitores com dois pontos em cada um. */
const LADO = 64;
const NITIDEZ = 0.8;

async function reduzir(usuarioId: string, versao: string): Promise<string | null> {
  const foto = await baixarFoto(usuarioId, versao);
  if (!foto) return null;
  const tela = el('canvas', { width: LADO, height: LADO });
  desenharFoto(tela.getContext('2d') as CanvasRenderingContext2D, foto);
  return tela.toDataURL('image/webp', NITIDEZ);
}

/**
 * As fotos em texto, para quem não fala com o servidor. Cada uma se baixa uma vez, e vai com tudo o que se conta à
 * sobreposição: do tamanho em que foi enviada, cada sílaba copiaria megabytes.
 */
export function criarFotos(aoChegar: () => void) {
  /** Nada enquanto ela vem, e também quando não veio. */
  const prontas = new Map<string, string | null>();
  return (usuarioId: string, versao: string | null): string | null => {
    if (!versao) return null;
    const chave = `${usuarioId} ${versao}`;
    if (!prontas.has(chave)) {
      prontas.set(chave, null);
      reduzir(usuarioId, versao).then(
        (foto) => {
          prontas.set(chave, foto);
          aoChegar();
        },
        () => {},
      );
    }
    return prontas.get(chave) ?? null;
  };
}

export type FotoDe = ReturnType<typeof criarFotos>;
