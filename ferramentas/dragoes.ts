/**
 * Desenha as bordas de dragão em `public/img/`: um relevo de peças arredondadas, iluminado e pintado com as cores de
 * cada dragão. Só se roda de novo (`npx tsx ferramentas/dragoes.ts`) quando o desenho muda.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { abrirNavegador } from './navegador.ts';

/**
 * Red, green and blue from 0 to 1. The direction of the light borrows the same shape, with x, y
 * and z.
 */
type Cor = [number, number, number];
/** Onde fica uma ponta de uma peça (o desenho vai de -1 a 1), com o raio e a altura dela. */
type Ponta = [x: number, y: number, raio: number, altura: number];
type Material = 'corpo' | 'cabeca' | 'chifre' | 'olho' | 'dente' | 'espinho' | 'boca';
/**
 * A point stores its place in this list plus one, which leaves 0 to mean that nothing is there.
 */
const MATERIAIS: Material[] = ['corpo', 'cabeca', 'chifre', 'olho', 'dente', 'espinho', 'boca'];

/** O dobro do tamanho final: reduzir é o que alisa as beiradas. */
const LADO = 960;
const LADO_FINAL = 480;

/**
 * Skips the # and reads two digits for each channel: '#ff8000' gives 1, about 0.5 and 0.
 */
const cor = (hex: string): Cor => [1, 3, 5].map((i) => Number.parseInt(hex.slice(i, i + 2), 16) / 255) as Cor;
/**
 * Goes from 0 to 1 with no corner at either end, and stays flat outside the range: a quarter of
 * the way gives about 0.16. With the limits swapped it falls instead, so suave(0.22, 0, 0) is 1.
 */
const suave = (de: number, ate: number, x: number) => {
  const t = Math.min(1, Math.max(0, (x - de) / (ate - de)));
  return t * t * (3 - 2 * t);
};

/**
 * This grid and the three after it describe the same points, row by row, at index row * LADO +
 * column. The sculpting functions fill them and the later steps read them.
 */
const altura = new Float32Array(LADO * LADO);
const material = new Uint8Array(LADO * LADO);
/** O lugar de cada ponto na peça: ao longo dela, e de um lado (-1) ao outro (1). */
const aoLongo = new Float32Array(LADO * LADO);
const atravessado = new Float32Array(LADO * LADO);

/** Uma peça roliça entre duas pontas. Onde duas se cruzam, aparece a mais alta. */
function peca([x0, y0, r0, z0]: Ponta, [x1, y1, r1, z1]: Ponta, feitaDe: Material, inicio = 0, fim = 0): void {
  const maior = Math.max(r0, r1);
  // Takes a coordinate from -1 to 1 to a pixel, for rows as well as columns: 0 gives 480, and what
  // falls outside stops at the edge.
  const coluna = (x: number) => Math.min(LADO - 1, Math.max(0, Math.round(((x + 1) * LADO) / 2)));
  const [dx, dy] = [x1 - x0, y1 - y0];
  const comprimento = Math.hypot(dx, dy);
  // Visits only the rectangle around the piece, widened by its larger radius.
  for (let linha = coluna(Math.min(y0, y1) - maior); linha <= coluna(Math.max(y0, y1) + maior); linha++) {
    for (let i = coluna(Math.min(x0, x1) - maior); i <= coluna(Math.max(x0, x1) + maior); i++) {
      const x = ((i + 0.5) * 2) / LADO - 1 - x0;
      const y = ((linha + 0.5) * 2) / LADO - 1 - y0;
      // How far along the axis the nearest point lies. Holding it between 0 and 1 rounds both
      // ends. The two ends must be apart, since the length divides here and below.
      const t = Math.min(1, Math.max(0, (x * dx + y * dy) / comprimento ** 2));
      const raio = r0 + (r1 - r0) * t;
      const distancia = Math.hypot(x - dx * t, y - dy * t);
      // The height of the axis at this place plus the bulge of a round section, which is greatest
      // in the middle and nothing at the rim.
      const z = z0 + (z1 - z0) * t + Math.sqrt(Math.max(0, raio ** 2 - distancia ** 2));
      const k = linha * LADO + i;
      // On a tie the piece already there stays. The material is tested as well as the height, so a
      // piece below zero still shows on an empty point.
      if (distancia >= raio || (material[k] && z <= (altura[k] ?? 0))) continue;
      altura[k] = z;
      material[k] = MATERIAIS.indexOf(feitaDe) + 1;
      aoLongo[k] = inicio + (fim - inicio) * t;
      // The signed distance from the axis over the radius: the sign tells the side, which later
      // separates belly from back.
      atravessado[k] = (x * dy - y * dx) / comprimento / raio;
    }
  }
}

const RAIO_DO_CORPO = 0.658;
const ANGULO_DO_PESCOCO = -0.6 * Math.PI;

/** O corpo dá pouco mais de uma volta, da ponta do rabo (0) ao pescoço (1), que passa por cima do rabo. */
function noCorpo(t: number) {
  // From t = 0 to t = 1 the angle advances 2.12 pi, or 1.06 turns, and that extra 0.06 is where
  // the neck meets the tail.
  const angulo = ANGULO_DO_PESCOCO - 2.12 * Math.PI * (1 - t);
  // Grows from about 0.03 at the tail to 0.172 at t = 0.22, keeps that until 0.8 and loses 12% by
  // the neck.
  const grossura = 0.172 * suave(-0.08, 0.22, t) * (1 - 0.12 * suave(0.8, 1, t));
  /** Um ponto a `raio` do centro, `atras` para o lado do rabo. */
  const ponto = (raio: number, atras = 0): [number, number] => [
    Math.cos(angulo) * raio + Math.sin(angulo) * atras,
    Math.sin(angulo) * raio - Math.cos(angulo) * atras,
  ];
  // The height climbs with t, which is what puts the neck above the tail where they cross.
  return { angulo, grossura, ponto, z: t * 0.25 };
}

function esculpirCorpo(): void {
  const partes = 260;
  for (let i = 0; i < partes; i++) {
    const [a, b] = [noCorpo(i / partes), noCorpo((i + 1) / partes)];
    const pontas = [a, b].map(({ ponto, grossura, z }): Ponta => [...ponto(RAIO_DO_CORPO), grossura, z]);
    // Each short piece continues the numbering of the previous one, from 0 to 4.2 over the whole
    // body, so the scales run on without a seam.
    peca(pontas[0] as Ponta, pontas[1] as Ponta, 'corpo', (i / partes) * 4.2, ((i + 1) / partes) * 4.2);
  }
  // Starts and stops short of the ends, leaving the tip of the tail and the neck without spines.
  for (let i = 4; i < 34; i++) {
    const { grossura, ponto, z } = noCorpo(i / 35);
    const base = RAIO_DO_CORPO + grossura * 0.72;
    const tamanho = (0.05 + grossura * 0.75) * 0.62;
    // Passing the size as the second argument of ponto moves the tip towards the tail as well as
    // outwards, so the spines lean back.
    peca([...ponto(base), grossura * 0.3, z - 0.02], [...ponto(base + tamanho, tamanho), 0.004, z + 0.02], 'espinho');
  }
}

/** A cabeça de perfil: para a frente, para cima, raio e altura de cada ponta. Devolve onde fica a boca. */
function esculpirCabeca() {
  const pescoco = noCorpo(1);
  const [x, y] = pescoco.ponto(RAIO_DO_CORPO);
  // A quarter turn from the neck's angle is the way the body is heading; the head then tilts a
  // little further.
  const direcao = pescoco.angulo + Math.PI / 2 + 0.42;
  const [dx, dy] = [Math.cos(direcao), Math.sin(direcao)];
  const escala = 1.42;
  // Turns head measurements into places in the drawing: forward follows the direction, up is at
  // right angles to it, away from the body's centre. Radius and height grow by the same scale,
  // from a base above the neck's axis.
  const em = ([frente, cima, raio, z]: Ponta): Ponta => [
    x + (dx * frente + dy * cima) * escala,
    y + (dy * frente - dx * cima) * escala,
    raio * escala,
    0.34 + z * escala,
  ];
  // Joins neighbouring ends, so three ends make two pieces. No start or end is passed along, and
  // the distance along a head piece stays 0.
  const fila = (feitaDe: Material, ...pontas: Ponta[]) => {
    for (const [i, ponta] of pontas.slice(1).entries()) peca(em(pontas[i] as Ponta), em(ponta), feitaDe);
  };
  fila('cabeca', [-0.06, 0, 0.112, 0], [0.06, 0.012, 0.112, 0.01]);
  fila('cabeca', [0.06, 0.022, 0.1, 0.01], [0.2, 0.012, 0.066, 0.02], [0.31, 0.012, 0.05, 0.02]);
  fila('cabeca', [0.315, 0.022, 0.044, 0.03], [0.33, 0.014, 0.04, 0.03]);
  fila('cabeca', [0, -0.055, 0.085, -0.02], [0.12, -0.11, 0.045, -0.03], [0.27, -0.155, 0.026, -0.03]);
  fila('cabeca', [0.17, 0.058, 0.016, 0.06], [0.1, 0.085, 0.03, 0.075], [0, 0.1, 0.034, 0.07]);
  fila('cabeca', [0.295, 0.045, 0.02, 0.045], [0.2, 0.055, 0.012, 0.045]);
  fila('boca', [0.04, -0.045, 0.06, -0.02], [0.22, -0.075, 0.04, -0.05]);
  fila('boca', [0.315, 0.03, 0.011, 0.072], [0.325, 0.024, 0.008, 0.072]);
  fila('olho', [0.115, 0.04, 0.022, 0.088], [0.145, 0.034, 0.015, 0.083]);
  for (const [frente, cima, tamanho] of [
    [0.325, -0.015, -0.057],
    [0.29, -0.028, -0.035],
    [0.255, -0.034, -0.035],
    [0.22, -0.036, -0.035],
    [0.185, -0.038, -0.03],
    [0.255, -0.135, 0.034],
    [0.215, -0.12, 0.034],
    [0.175, -0.108, 0.034],
  ] as const) {
    // A negative size is a tooth hanging from the upper jaw, and it sits a little higher than
    // those that rise from the lower one. The first goes from -0.015 down to -0.072.
    const z = tamanho < 0 ? 0.03 : 0;
    fila('dente', [frente, cima, 0.012, z], [frente - 0.003, cima + tamanho, 0.002, z]);
  }
  fila(
    'chifre',
    [-0.02, 0.085, 0.042, 0.07],
    [-0.12, 0.13, 0.034, 0.08],
    [-0.23, 0.125, 0.022, 0.08],
    [-0.33, 0.07, 0.003, 0.08],
  );
  fila('chifre', [-0.05, 0.01, 0.034, 0.095], [-0.14, 0.03, 0.026, 0.1], [-0.24, 0.005, 0.003, 0.1]);
  fila('espinho', [-0.04, -0.07, 0.03, 0.04], [-0.16, -0.09, 0.003, 0.04]);
  fila('espinho', [-0.01, -0.095, 0.03, 0.04], [-0.11, -0.15, 0.003, 0.04]);
  fila('espinho', [0.05, -0.115, 0.03, 0.04], [-0.02, -0.185, 0.003, 0.04]);

  // Only the position matters here, so radius and height are zero. It is returned as angle and
  // distance from the centre because the fire travels around that centre.
  const [bocaX, bocaY] = em([0.24, -0.07, 0, 0]);
  return { angulo: Math.atan2(bocaY, bocaX), raio: Math.hypot(bocaX, bocaY) };
}

/** Escamas em fileiras desencontradas; na barriga, do lado de dentro, placas. Devolve o quanto cada ponto escurece. */
function gravarEscamas(): { relevo: Float32Array; barriga: Uint8Array; vao: Float32Array } {
  // Carving goes into a copy: the shadows are worked out later from the heights without scales.
  const relevo = altura.slice();
  const barriga = new Uint8Array(altura.length);
  const vao = new Float32Array(altura.length);
  // The distance from a point to the centre of its scale, from 0 to about 0.7 at a corner. Odd
  // rows shift by half a scale: x 0, y 1.5 falls in row 1 and is exactly a centre. The 100 keeps
  // the remainder positive for slightly negative x.
  const daEscama = (x: number, y: number) => {
    const fileira = Math.floor(y);
    return Math.hypot(((x + (fileira & 1) / 2 + 100) % 1) - 0.5, y - fileira - 0.5);
  };
  for (let k = 0; k < altura.length; k++) {
    // An empty point gives index -1 and so undefined, which enters none of the branches.
    const feitoDe = MATERIAIS[(material[k] ?? 0) - 1];
    const [u, v, z] = [aoLongo[k] ?? 0, atravessado[k] ?? 0, altura[k] ?? 0];
    if (feitoDe === 'cabeca') {
      // The head is made of many pieces with no shared measure along them, so its scales follow
      // the position in the image, in a grid of 44 by 44.
      const d = daEscama(((k % LADO) / LADO) * 44, (Math.floor(k / LADO) / LADO) * 44);
      relevo[k] = z + 0.005 * (1 - suave(0, 0.6, d));
      vao[k] = 0.28 * suave(0.42, 0.6, d);
    } else if (feitoDe === 'corpo' && v < -0.35) {
      const placa = (u * 14) % 1;
      // The distance to the nearer edge of the plate digs a groove: deepest at the edge, gone from
      // 0.22 inwards.
      relevo[k] = z - 0.016 * suave(0.22, 0, Math.min(placa, 1 - placa));
      barriga[k] = 1;
    } else if (feitoDe === 'corpo') {
      // The arcsine turns the flat distance from the axis into an angle around the body, so scales
      // look narrower near the rim. Only v from -0.35 up gets here, so the upper limit is the one
      // that needs holding.
      const d = daEscama(u * 12, Math.asin(Math.min(1, v)) * 2.6);
      relevo[k] = z + 0.016 * (1 - suave(0, 0.62, d)) - 0.012 * suave(0.45, 0.62, d);
      vao[k] = 0.6 * suave(0.4, 0.62, d);
    }
  }
  return { relevo, barriga, vao };
}

interface Cores {
  corpo: Cor;
  barriga: Cor;
  espinho: Cor;
  /** O fogo, do miolo para as pontas; a luz dele também bate no corpo. */
  miolo: Cor;
  fogo: Cor;
}

/**
 * Points to the light: up and to the left, since y grows downwards, and towards the viewer. Its
 * length is about 1, as the shading expects.
 */
const LUZ: Cor = [-0.448, -0.648, 0.617];

function pintar({ relevo, barriga, vao }: ReturnType<typeof gravarEscamas>, cores: Cores): Uint8ClampedArray {
  const tintas: Record<Material, Cor> = {
    corpo: cores.corpo,
    cabeca: cores.corpo,
    espinho: cores.espinho,
    olho: cores.miolo,
    chifre: cor('#f1d9b0'),
    dente: cor('#fff7e0'),
    boca: cor('#3a0a0a'),
  };
  const pixels = new Uint8ClampedArray(LADO * LADO * 4);
  // The shadows look as far as 20 rows up and 14 columns left, so the first 21 rows are skipped.
  // The last one is too, because the slope reads the row below.
  for (let k = LADO * 21; k < relevo.length - LADO; k++) {
    const feitoDe = MATERIAIS[(material[k] ?? 0) - 1];
    if (!feitoDe) continue;
    const z = relevo[k] ?? 0;
    // Um degrau é a beira de outra peça, não uma ladeira.
    const ao = (passo: number) => {
      const vizinho = relevo[k + passo] ?? 0;
      // An empty neighbour or one across a step counts as level with this point, so no false slope
      // appears at the outline.
      return material[k + passo] && Math.abs(vizinho - z) < 0.05 ? vizinho : z;
    };
    // The two neighbours are two pixels apart, which is 4 / LADO in the drawing's units; dividing
    // by that gives the slope.
    const inclinacao = [(ao(-1) - ao(1)) * (LADO / 4), (ao(-LADO) - ao(LADO)) * (LADO / 4)] as const;
    const tamanho = Math.hypot(...inclinacao, 1);
    const [nx, ny, nz] = [inclinacao[0] / tamanho, inclinacao[1] / tamanho, 1 / tamanho];
    const difusa = Math.max(0, nx * LUZ[0] + ny * LUZ[1] + nz * LUZ[2]);
    // Compares the surface with the direction halfway between light and viewer. The high power
    // keeps the shine to a small spot.
    const reflexo =
      (Math.max(0, nx * LUZ[0] + ny * LUZ[1] + nz * (LUZ[2] + 1)) / Math.hypot(LUZ[0], LUZ[1], LUZ[2] + 1)) ** 38;
    // Light from below and to the right, squared and weakened on surfaces that face the viewer, so
    // it colours mainly the edges.
    const doFogo = Math.max(0, nx * 0.6 + ny * 0.7) ** 2 * (1 - nz) * 0.9;
    // Looks at three points towards the light. Each one more than 0.06 higher casts a shadow and
    // takes 0.22 of the brightness, so all three leave 0.34.
    const cobertas = [-8 * LADO - 5, -14 * LADO - 9, -20 * LADO - 14].filter(
      (passo) => material[k + passo] && (altura[k + passo] ?? 0) - (altura[k] ?? 0) > 0.06,
    );
    const claridade = 1 - 0.22 * cobertas.length;
    // The eye ignores light and shadow and seems to glow.
    const luz = feitoDe === 'olho' ? 1.1 : (0.2 + 0.95 * difusa) * claridade * (1 - (vao[k] ?? 0));
    const tinta = barriga[k] ? cores.barriga : tintas[feitoDe];
    for (const canal of [0, 1, 2] as const) {
      const valor = tinta[canal] * luz + reflexo * 0.45 * claridade + doFogo * cores.fogo[canal];
      // The power lifts the middle tones: 0.5 becomes about 141 instead of 128. The array itself
      // limits anything above 255.
      pixels[k * 4 + canal] = 255 * valor ** 0.85;
    }
    pixels[k * 4 + 3] = 255;
  }
  return pixels;
}

/**
 * Each key becomes the name of an image file.
 */
const DRAGOES: Record<string, [corpo: string, barriga: string, espinho: string, miolo: string, fogo: string]> = {
  dragao: ['#d0230f', '#ffb05c', '#ff8a1f', '#ffc83a', '#ff4a12'],
  'dragao-amarelo': ['#d8920a', '#fff0b8', '#ffe04a', '#fff2a0', '#ffa51a'],
  'dragao-azul': ['#1450c8', '#a9dcff', '#3fc8ff', '#b4f0ff', '#2f8bff'],
  'dragao-verde': ['#12853a', '#dcf5a0', '#a6e83c', '#d8ff7a', '#2fd455'],
  'dragao-preto': ['#2c2738', '#7a699c', '#8d4dff', '#e0b8ff', '#8a3dff'],
  'dragao-rosa': ['#cf2286', '#ffd3ea', '#ff8ad2', '#ffd0f0', '#ff3fae'],
};

/** O fogo sai da boca e acompanha o corpo, em línguas que se somam à luz do que está embaixo. */
function soprarFogo(pixels: Uint8ClampedArray, boca: { angulo: number; raio: number }, { miolo, fogo }: Cores): void {
  const linguas = [
    { desvio: 0, ate: 1, onda: 0.028, fase: 0, grossura: 0.09 },
    { desvio: -0.055, ate: 0.75, onda: 0.022, fase: 2, grossura: 0.06 },
    { desvio: 0.06, ate: 0.7, onda: 0.024, fase: 4, grossura: 0.06 },
    { desvio: -0.02, ate: 1.25, onda: 0.045, fase: 1, grossura: 0.042 },
  ];
  // Four numbers for each pixel, with colour already multiplied by opacity. Decimals are kept
  // because a single touch of fire is too faint for whole bytes.
  const soma = new Float32Array(pixels.length);
  for (const { desvio, ate, onda, fase, grossura } of linguas) {
    // Each tongue is a trail of overlapping discs, from the mouth at 0 to the tip at 1.
    for (let t = 0; t < 1; t += 1 / 90) {
      const angulo = boca.angulo + t * ate;
      // The offset and the sway are multiplied by t, so all the tongues leave from the same point
      // and spread apart on the way.
      const distancia = boca.raio + (desvio * 1.6 + onda * Math.sin(t * 13 + fase) + 0.06) * t;
      const centro = [distancia * Math.cos(angulo), distancia * Math.sin(angulo)].map((v) => ((v + 1) * LADO) / 2);
      const [x = 0, y = 0] = centro;
      // The radius swells after the mouth and closes at the tip. The widest tongue starts at about
      // 17 pixels and ends near 1.4.
      const raio = ((grossura * (0.35 + 1.1 * Math.sqrt(t)) * (1 - t) ** 0.8 + 0.003) * LADO) / 2;
      for (let linha = Math.ceil(y - raio); linha < y + raio; linha++) {
        for (let coluna = Math.ceil(x - raio); coluna < x + raio; coluna++) {
          const longe = Math.hypot(coluna - x, linha - y) / raio;
          if (longe >= 1) continue;
          const k = (linha * LADO + coluna) * 4;
          // A disc adds at most 0.1 at its centre and nothing at its rim; it is the overlap that
          // makes the fire dense.
          const alfa = 0.1 * (1 - longe) ** 1.2;
          // Branco na boca, depois o miolo, e a cor do dragão nas pontas.
          const idade = t + longe * 0.25;
          for (const canal of [0, 1, 2] as const) {
            // White gives way to the core colour by an age of 0.16, and the next step moves on to
            // the outer colour between 0.18 and 0.6. The rim of a disc counts as older, so it
            // takes the outer colour sooner.
            const quente = 1 + (miolo[canal] - 1) * suave(0, 0.16, idade);
            soma[k + canal] =
              (soma[k + canal] ?? 0) + alfa * (quente + (fogo[canal] - quente) * suave(0.18, 0.6, idade));
          }
          soma[k + 3] = (soma[k + 3] ?? 0) + alfa;
        }
      }
    }
  }
  for (let k = 0; k < pixels.length; k += 4) {
    const embaixo = (pixels[k + 3] ?? 0) / 255;
    const alfa = Math.min(1, embaixo + (soma[k + 3] ?? 0));
    // Leaves points without fire as they were, and avoids dividing zero by zero where nothing was
    // painted either.
    if (!soma[k + 3]) continue;
    for (let canal = k; canal < k + 3; canal++) {
      // Adds the fire to what is below, then divides by the opacity because image data keeps
      // colour unmultiplied. Over an opaque 100, a sum of 0.2 gives 151; over nothing, 0.2 with
      // opacity 0.4 gives about 128.
      pixels[canal] = ((pixels[canal] ?? 0) * embaixo + 255 * (soma[canal] ?? 0)) / alfa;
    }
    pixels[k + 3] = 255 * alfa;
  }
}

/** Reduz e comprime: quem sabe fazer WebP é o navegador. */
async function comprimir({ pixels, lado, ladoFinal }: { pixels: string; lado: number; ladoFinal: number }) {
  // Runs inside the browser page, out of reach of this module's constants, so the sizes come as
  // arguments and the pixels as base64 text.
  const inteira = new OffscreenCanvas(lado, lado);
  const bytes = Uint8ClampedArray.from(atob(pixels), (letra) => letra.charCodeAt(0));
  inteira.getContext('2d')?.putImageData(new ImageData(bytes, lado), 0, 0);
  const reduzida = new OffscreenCanvas(ladoFinal, ladoFinal);
  const pincel = reduzida.getContext('2d');
  if (!pincel) throw new Error('sem onde desenhar');
  pincel.imageSmoothingQuality = 'high';
  pincel.drawImage(inteira, 0, 0, ladoFinal, ladoFinal);
  const imagem = await reduzida.convertToBlob({ type: 'image/webp', quality: 0.82 });
  return btoa(String.fromCharCode(...new Uint8Array(await imagem.arrayBuffer())));
}

// The body and head must both be in place before the scales, which copy the finished heights. The
// shape is made once and shared by all the dragons; only paint and fire are redone.
esculpirCorpo();
const boca = esculpirCabeca();
const escamas = gravarEscamas();
const navegador = await abrirNavegador();
const pagina = await navegador.newPage();
for (const [nome, paleta] of Object.entries(DRAGOES)) {
  const [corpo, barriga, espinho, miolo, fogo] = paleta.map(cor) as [Cor, Cor, Cor, Cor, Cor];
  const cores = { corpo, barriga, espinho, miolo, fogo };
  // A fresh array for each dragon, which the fire then changes in place.
  const pixels = pintar(escamas, cores);
  soprarFogo(pixels, boca, cores);
  const imagem = await pagina.evaluate(comprimir, {
    pixels: Buffer.from(pixels.buffer).toString('base64'),
    lado: LADO,
    ladoFinal: LADO_FINAL,
  });
  writeFileSync(join(import.meta.dirname, `../public/img/${nome}.webp`), Buffer.from(imagem, 'base64'));
}
await navegador.close();
