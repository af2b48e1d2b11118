/** Onde o desenho de uma borda começa, fecha e termina: frações da metade do lado, a partir do centro. */
export interface Medida {
  /** A beira do buraco por onde a foto aparece. */
  buraco: number;
  /** Daqui para fora o desenho é cheio em quase toda a volta: é onde a foto se corta. */
  recorte: number;
  fora: number;
}

const RAIOS = 90;
/** Com menos raios que isto encontrando desenho, não há uma volta inteira. */
const RAIOS_DE_UMA_BORDA = 60;
const ALFA_DESENHADO = 40;

const fracao = (valor: number) => Math.round(Math.min(1, valor) * 1000) / 1000;

/**
 * Mede uma borda pelos pixels RGBA de um quadro de `lado` por `lado`, ou responde que aquilo não é uma borda. São
 * medianas: uma cabeça ou um dente que invade o buraco não o diminui, nem um enfeite no canto aumenta a borda.
 */
export function medirArte(pixels: ArrayLike<number>, lado: number): Medida | null {
  const centro = (lado - 1) / 2;
  const raio = Math.floor(lado / 2);
  const inicios: number[] = [];
  const fins: number[] = [];
  for (let k = 0; k < RAIOS; k++) {
    const angulo = (2 * Math.PI * k) / RAIOS;
    let inicio = -1;
    let fim = -1;
    for (let r = 0; r < raio; r++) {
      const x = Math.round(centro + r * Math.cos(angulo));
      const y = Math.round(centro + r * Math.sin(angulo));
      if ((pixels[(y * lado + x) * 4 + 3] ?? 0) <= ALFA_DESENHADO) continue;
      if (inicio < 0) inicio = r;
      fim = r + 1;
    }
    if (inicio < 0) continue;
    inicios.push(inicio / raio);
    fins.push(fim / raio);
  }
  if (inicios.length < RAIOS_DE_UMA_BORDA) return null;

  const em = (valores: number[], parte: number) =>
    valores.toSorted((a, b) => a - b)[Math.floor(valores.length * parte)] ?? 0;
  const buraco = em(inicios, 0.5);
  const fora = em(fins, 0.5);
  if (buraco < 0.15 || fora - buraco < 0.1) return null;
  return { buraco: fracao(buraco), recorte: fracao(Math.min(em(inicios, 0.9), fora)), fora: fracao(fora) };
}
