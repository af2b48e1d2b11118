/*
 * Draws an image behind a frame on a canvas and turns gestures into a crop. Pointer, wheel,
 * keyboard and slider input all end in aproximar, deslocar or recomecar, which change the shared
 * quadro and ask for a redraw. The geometry and its limits live in quadro, so nothing here clamps
 * a position. What is exported is drawn again from the source image, not copied from the stage, so
 * the veil and the screen's resolution don't reach it.
 */
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, svgIcone } from '../icones.ts';
import { codificar } from './codificar.ts';
import { criarEnquadramento, type Medida, type Ponto, ZOOM_MAX } from './enquadramento.ts';

const ICONES_DO_RECORTE = {
  menos: svgIcone('<path d="M5 12h14"/>'),
  recomecar: svgIcone('<path d="M5 12a7 7 0 1 1 2.2 5.1M5 12V7M5 12h5"/>'),
};
/**
 * Steps are in stage px, not image px. ArrowLeft moves the image 5 to the right, or 20 with Shift.
 */
const PASSO_PX = 5;
const PASSO_LARGO_PX = 20;
const SETAS: Record<string, readonly [number, number]> = {
  // A moldura anda para onde a seta aponta.
  ArrowLeft: [1, 0],
  ArrowRight: [-1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
};
const QUALIDADE = 0.9;

export interface OpcoesDoRecorte {
  /**
   * Must be loaded already, since its natural size is read once at the start.
   */
  imagem: HTMLImageElement;
  saida: Medida;
  /**
   * Changes only the opening drawn on the stage; the exported crop is a full rectangle either way.
   */
  redondo: boolean;
  /** Depois de cada desenho. */
  aoMudar: () => void;
}

/**
 * Resizing a canvas resets its context, so the smoothing quality is set again on each call.
 */
function comoPintar(tela: HTMLCanvasElement): CanvasRenderingContext2D {
  const pincel = tela.getContext('2d');
  if (!pincel) throw new Error('sem canvas');
  pincel.imageSmoothingQuality = 'high';
  return pincel;
}

/** Uma imagem atrás de uma moldura: arrasta-se, aproxima-se, e o que a moldura mostra é o que sai. */
export function criarRecorte({ imagem, saida, redondo, aoMudar }: OpcoesDoRecorte) {
  // An image with no size of its own reports 0, which would make the scale divide by zero.
  const medida = { largura: imagem.naturalWidth || 1, altura: imagem.naturalHeight || 1 };
  const quadro = criarEnquadramento(medida, saida);
  const { moldura, margem, palco } = quadro;
  // Capped at 2 to limit the pixels drawn: a square stage 272 px wide gets a 544 px canvas even on
  // a screen with ratio 3.
  const densidade = Math.min(devicePixelRatio, 2);
  // Last known point of each pressed pointer, by pointerId. Its size tells a drag from a pinch.
  const ponteiros = new Map<number, Ponto>();
  // Distance and zoom when the second finger landed; null outside a pinch.
  let pinca: { distancia: number; zoom: number } | null = null;
  let desenhoPedido = 0;

  const tela = el('canvas', {
    class: 'recorte-palco',
    width: Math.round(palco.largura * densidade),
    height: Math.round(palco.altura * densidade),
    tabindex: 0,
    role: 'img',
    'aria-label': 'Recorte da imagem: arraste para posicionar, setas movem, + e − dão zoom',
    onpointerdown: apertar,
    onpointermove: mover,
    onpointerup: soltar,
    onpointercancel: soltar,
    onwheel: rodar,
    onkeydown: teclar,
  });
  // Without this the canvas would show at its pixel width, 544 instead of 272 on a dense screen.
  tela.style.width = `${palco.largura}px`;
  const regua = el('input', {
    type: 'range',
    min: 1,
    max: ZOOM_MAX,
    step: 0.01,
    value: 1,
    'aria-label': 'Zoom',
    oninput: () => aproximar(regua.valueAsNumber),
  });

  function desenhar(): void {
    const pincel = comoPintar(tela);
    // setTransform replaces the previous matrix, so the density doesn't pile up from draw to draw.
    // From here on, coordinates are stage px.
    pincel.setTransform(densidade, 0, 0, densidade, 0, 0);
    pincel.clearRect(0, 0, palco.largura, palco.altura);
    const { x, y, largura, altura } = quadro.naTela();
    pincel.drawImage(imagem, x, y, largura, altura);

    const abertura = new Path2D();
    if (redondo) abertura.arc(palco.largura / 2, palco.altura / 2, moldura.largura / 2, 0, 2 * Math.PI);
    else abertura.rect(margem, margem, moldura.largura, moldura.altura);
    // The veil path holds the opening and the whole stage. Under evenodd, a point in the opening
    // is inside both and stays unpainted, while one around it is inside one and gets darkened.
    const veu = new Path2D(abertura);
    veu.rect(0, 0, palco.largura, palco.altura);
    pincel.fillStyle = 'rgb(5 5 8 / 66%)';
    pincel.fill(veu, 'evenodd');
    pincel.strokeStyle = 'rgb(255 255 255 / 85%)';
    pincel.lineWidth = 2;
    pincel.stroke(abertura);
    aoMudar();
  }
  /** Um dedo manda muito mais movimentos do que a tela mostra. */
  function redesenhar(): void {
    // Cancelling the pending frame leaves at most one draw waiting, and it reads the latest state.
    cancelAnimationFrame(desenhoPedido);
    desenhoPedido = requestAnimationFrame(desenhar);
  }

  function aproximar(zoom: number, ponto?: Ponto): void {
    quadro.aproximar(zoom, ponto);
    // Reads the zoom back because quadro limits it: asking for 7 puts 5 on the slider. Setting
    // value from code fires no input event, so this doesn't loop.
    regua.value = String(quadro.zoom());
    redesenhar();
  }
  function deslocar(dx: number, dy: number): void {
    quadro.mover(dx, dy);
    redesenhar();
  }
  function recomecar(): void {
    quadro.recomecar();
    regua.value = '1';
    redesenhar();
  }

  /** Num diálogo estreito o palco encolhe, e um px da janela vale mais que um dele. */
  function pontoDe({ clientX, clientY }: MouseEvent): Ponto {
    const { left, top, width } = tela.getBoundingClientRect();
    // If the 272 px stage is shown 136 px wide, vezes is 2: a click 68 px from the left is at 136
    // on the stage, and at 110 in the frame once the margin of 26 is taken off.
    const vezes = palco.largura / width;
    return { x: (clientX - left) * vezes - margem, y: (clientY - top) * vezes - margem };
  }
  function doisDedos(): { distancia: number; meio: Ponto } | null {
    const [um, outro] = [...ponteiros.values()];
    if (!um || !outro || ponteiros.size !== 2) return null;
    return {
      distancia: Math.hypot(um.x - outro.x, um.y - outro.y) || 1,
      meio: { x: (um.x + outro.x) / 2, y: (um.y + outro.y) / 2 },
    };
  }

  function apertar(evento: PointerEvent): void {
    // Capture keeps moves and the release coming after the pointer leaves the canvas; otherwise it
    // could stay in ponteiros as if still pressed.
    tela.setPointerCapture(evento.pointerId);
    ponteiros.set(evento.pointerId, pontoDe(evento));
    tela.classList.add('arrastando');
    const dedos = doisDedos();
    // A third finger makes doisDedos return null, which ends the pinch.
    pinca = dedos && { distancia: dedos.distancia, zoom: quadro.zoom() };
  }
  function mover(evento: PointerEvent): void {
    const antes = ponteiros.get(evento.pointerId);
    // A mouse passing over without being pressed has no entry and moves nothing.
    if (!antes) return;
    const agora = pontoDe(evento);
    ponteiros.set(evento.pointerId, agora);
    const dedos = doisDedos();
    // Measured from the start of the pinch, not from the last move, so rounding doesn't build up:
    // from zoom 1.5, fingers going from 100 to 200 apart give 3.
    if (dedos && pinca) aproximar((pinca.zoom * dedos.distancia) / pinca.distancia, dedos.meio);
    else deslocar(agora.x - antes.x, agora.y - antes.y);
  }
  function soltar({ pointerId }: PointerEvent): void {
    ponteiros.delete(pointerId);
    // The finger that stays goes on dragging from its own stored point, so the image doesn't jump.
    if (ponteiros.size < 2) pinca = null;
    if (ponteiros.size === 0) tela.classList.remove('arrastando');
  }
  function rodar(evento: WheelEvent): void {
    evento.preventDefault();
    // The exponential makes equal turns cancel out within the limits: a deltaY of 100 multiplies
    // the zoom by about 0.86, and -100 by about 1.16.
    aproximar(quadro.zoom() * Math.exp(-0.0015 * evento.deltaY), pontoDe(evento));
  }
  function teclar(evento: KeyboardEvent): void {
    const { key, shiftKey } = evento;
    const seta = SETAS[key];
    const passo = shiftKey ? PASSO_LARGO_PX : PASSO_PX;
    if (seta) deslocar(seta[0] * passo, seta[1] * passo);
    else if (key === '+' || key === '=') aproximar(quadro.zoom() + 0.2);
    else if (key === '-') aproximar(quadro.zoom() - 0.2);
    else return;
    // Reached only by keys handled above, so arrows don't scroll the page and Tab keeps working.
    evento.preventDefault();
  }

  const controle = (dica: string, desenho: string, aoClicar: () => void) =>
    botaoDeIcone(dica, desenho, aoClicar, { class: 'btn-icone recorte-zoom' });
  const elemento = el(
    'div',
    { class: 'recorte' },
    tela,
    el(
      'div',
      { class: 'recorte-regua' },
      controle('Diminuir zoom', ICONES_DO_RECORTE.menos, () => aproximar(quadro.zoom() - 0.25)),
      regua,
      controle('Aumentar zoom', ICONES.novo, () => aproximar(quadro.zoom() + 0.25)),
      controle('Recomeçar', ICONES_DO_RECORTE.recomecar, recomecar),
    ),
    el(
      'p',
      { class: 'recorte-dica' },
      'Arraste a imagem para posicionar · use a régua (ou a rodinha do mouse) para o zoom',
    ),
  );

  /** O que a moldura mostra, sobre a tela inteira que se der. */
  function recortarEm(destino: HTMLCanvasElement): void {
    // Stretches the crop over the whole destination, so a canvas with other proportions than saida
    // would distort it. Clearing first matters when the same canvas is painted again.
    const pincel = comoPintar(destino);
    const { x, y, largura, altura } = quadro.recorte();
    pincel.clearRect(0, 0, destino.width, destino.height);
    pincel.drawImage(imagem, x, y, largura, altura, 0, 0, destino.width, destino.height);
  }

  // The first draw must wait for a frame. Drawn right now, it would call aoMudar before
  // criarRecorte returned, and a callback that uses the returned object, as the one in index.ts
  // does, would fail.
  redesenhar();
  return {
    elemento,
    focar: () => tela.focus(),
    recortarEm,
    gerarBlob(): Promise<Blob | null> {
      // The size follows the pixels available: a 300 × 300 image for a 512 square gives 300 at
      // zoom 1 and 128 at zoom 5. A null from the encoder is passed on to the caller.
      const { largura: width, altura: height } = quadro.tamanhoDaSaida();
      const final = el('canvas', { width, height });
      recortarEm(final);
      return codificar(final, QUALIDADE);
    },
  };
}

export type Recorte = ReturnType<typeof criarRecorte>;
