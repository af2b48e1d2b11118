export interface Medida {
  largura: number;
  altura: number;
}

export interface Ponto {
  x: number;
  y: number;
}

export const ZOOM_MAX = 5;
/** O que se vê da imagem em volta da moldura. */
const MARGEM = 26;

const entre = (valor: number, minimo: number, maximo: number) => Math.min(Math.max(valor, minimo), maximo);

/**
 * Onde a imagem está em relação à moldura, que ela sempre cobre inteira. Os pontos são da moldura, em px do palco: a
 * moldura com a margem em volta.
 */
export function criarEnquadramento(imagem: Medida, saida: Medida) {
  const proporcao = saida.largura / saida.altura;
  const largura = proporcao > 1 ? 320 : 220;
  const moldura: Medida = { largura, altura: Math.round(largura / proporcao) };
  const escalaMinima = Math.max(moldura.largura / imagem.largura, moldura.altura / imagem.altura);
  const meio: Ponto = { x: moldura.largura / 2, y: moldura.altura / 2 };
  let zoom = 1;
  let canto: Ponto = { x: 0, y: 0 };

  const escala = () => escalaMinima * zoom;
  function porCantoEm({ x, y }: Ponto): void {
    canto = {
      x: entre(x, moldura.largura - imagem.largura * escala(), 0),
      y: entre(y, moldura.altura - imagem.altura * escala(), 0),
    };
  }
  function recomecar(): void {
    zoom = 1;
    porCantoEm({ x: meio.x - (imagem.largura * escala()) / 2, y: meio.y - (imagem.altura * escala()) / 2 });
  }
  recomecar();

  return {
    moldura,
    margem: MARGEM,
    palco: { largura: moldura.largura + 2 * MARGEM, altura: moldura.altura + 2 * MARGEM } as Medida,
    zoom: () => zoom,
    recomecar,
    mover: (dx: number, dy: number) => porCantoEm({ x: canto.x + dx, y: canto.y + dy }),
    /** O que está sob o ponto continua sob ele, até a moldura ficar descoberta. */
    aproximar(novo: number, { x, y }: Ponto = meio): void {
      const antes = escala();
      zoom = entre(novo, 1, ZOOM_MAX);
      const vezes = escala() / antes;
      porCantoEm({ x: x - (x - canto.x) * vezes, y: y - (y - canto.y) * vezes });
    },
    /** A imagem inteira, no palco. */
    naTela: (): Ponto & Medida => ({
      x: canto.x + MARGEM,
      y: canto.y + MARGEM,
      largura: imagem.largura * escala(),
      altura: imagem.altura * escala(),
    }),
    /** O que a moldura mostra, em px da imagem. */
    recorte: (): Ponto & Medida => ({
      x: -canto.x / escala(),
      y: -canto.y / escala(),
      largura: moldura.largura / escala(),
      altura: moldura.altura / escala(),
    }),
    /** Uma imagem pequena não é aumentada além dos próprios px; só não sai miúda demais. */
    tamanhoDaSaida(): Medida {
      const pixels = Math.max(moldura.largura / escala(), saida.largura / 4);
      const final = Math.round(Math.min(saida.largura, pixels));
      return { largura: final, altura: Math.max(1, Math.round(final / proporcao)) };
    },
  };
}
