import { gravarLocal, lerLocal } from '../guardado.ts';

const CHAVE = 'quorbel.emojis.suporte';
/** Os de antes existem em qualquer sistema de hoje. */
const PRIMEIRA_VERSAO_DUVIDOSA = 12;
const LADO = 32;
const FONTE = '24px "Segoe UI Emoji", "Apple Color Emoji", "Noto Color Emoji", sans-serif';
/** Uma sequência que o sistema não junta sai como vários desenhos lado a lado. */
const LARGURA_MAX = 1.4;
const GRAVAR_DEPOIS_MS = 500;

interface Sabido {
  /** O navegador em que se provou. */
  ua: string;
  r: Record<string, boolean>;
}

let sabido: Sabido | null = null;
let pincel: OffscreenCanvasRenderingContext2D | null = null;
let relogio = 0;

function opacidades(texto: string): string {
  pincel ??= new OffscreenCanvas(LADO, LADO).getContext('2d', { willReadFrequently: true });
  if (!pincel) return '';
  pincel.font = FONTE;
  pincel.textBaseline = 'top';
  pincel.clearRect(0, 0, LADO, LADO);
  pincel.fillText(texto, 0, 0);
  return pincel
    .getImageData(0, 0, LADO, LADO)
    .data.filter((_, posicao) => posicao % 4 === 3)
    .join();
}

function provar(emoji: string): boolean {
  try {
    // O último ponto do Unicode não tem desenho: mostra a caixinha que esta máquina põe no lugar do que falta.
    const caixinha = opacidades('\u{10FFFD}');
    const desenho = opacidades(emoji);
    const largura = (texto: string) => pincel?.measureText(texto).width ?? 0;
    const cabe = largura(emoji) <= (largura('😀') || 24) * LARGURA_MAX;
    return cabe && desenho !== caixinha && /[1-9]/.test(desenho);
  } catch {
    return true;
  }
}

/** Se as fontes desta máquina têm o emoji: ninguém manda um que aparece como caixa vazia. */
export function podeDesenhar(emoji: string, versao: number): boolean {
  if (versao < PRIMEIRA_VERSAO_DUVIDOSA) return true;
  if (!sabido) {
    const guardado = lerLocal<Partial<Sabido>>(CHAVE, {});
    const vale = guardado.ua === navigator.userAgent && guardado.r;
    sabido = { ua: navigator.userAgent, r: vale || {} };
  }
  const { r } = sabido;
  if (!Object.hasOwn(r, emoji)) {
    r[emoji] = provar(emoji);
    clearTimeout(relogio);
    relogio = window.setTimeout(gravarLocal, GRAVAR_DEPOIS_MS, CHAVE, sabido);
  }
  return r[emoji] ?? true;
}
