import { el } from '../dom.ts';
import type { Recorte } from './editor.ts';

export type Formato = 'quadrado' | 'capa';

/** O perfil como está hoje, para mostrar a imagem nova ao lado da outra. */
export interface PerfilNaPrevia {
  nome: string;
  cor: string;
  avatarUrl: string | null;
  capaUrl: string | null;
}

interface OpcoesDaPrevia {
  formato: Formato;
  perfil?: PerfilNaPrevia;
}

/** Cada lado à vista, em px; a tela tem o dobro. */
const MINIATURAS = [64, 40, 24];

/** Como o recorte fica onde vai aparecer: no cartão da pessoa, na lista de membros, na conversa. */
export function criarPrevia({ formato, perfil }: OpcoesDaPrevia) {
  const telas: HTMLCanvasElement[] = [];
  function tela(width: number, height: number, classe?: string): HTMLCanvasElement {
    const nova = el('canvas', { class: classe, width, height });
    telas.push(nova);
    return nova;
  }
  const atual = (url: string | null) => url && el('img', { alt: '', src: url });

  function cartao({ nome, cor, avatarUrl, capaUrl }: PerfilNaPrevia): HTMLElement {
    const inicial = [...nome][0]?.toUpperCase() ?? '?';
    const faixa = el('div', { class: 'recorte-cartao-faixa' }, formato === 'capa' ? tela(480, 192) : atual(capaUrl));
    const foto = el(
      'div',
      { class: 'recorte-cartao-avatar' },
      formato === 'capa' ? atual(avatarUrl) || inicial : tela(176, 176),
    );
    for (const pintado of [faixa, foto]) pintado.style.background = cor;
    return el('div', { class: 'recorte-cartao' }, faixa, foto, el('div', { class: 'recorte-cartao-nome' }, nome));
  }
  function miniaturas(): HTMLElement {
    const todas = MINIATURAS.map((lado) => {
      const miniatura = tela(lado * 2, lado * 2, 'recorte-mini');
      miniatura.style.width = `${lado}px`;
      return miniatura;
    });
    return el('div', { class: 'recorte-tamanhos' }, ...todas);
  }

  return {
    elemento: el(
      'div',
      { class: 'recorte-previas' },
      el('span', { class: 'recorte-previas-titulo' }, 'Prévia'),
      perfil && cartao(perfil),
      formato !== 'capa' && miniaturas(),
    ),
    pintar({ recortarEm }: Recorte): void {
      telas.forEach(recortarEm);
    },
  };
}
