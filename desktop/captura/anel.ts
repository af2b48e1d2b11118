const SEGUNDOS = 4;
const CANAIS = 2;
const ATRASO_MAX_S = 0.5;

/**
 * As amostras que chegaram e ainda não tocaram, esquerda e direita alternadas. Cheio, o anel perde as mais antigas; quase
 * vazio, espera juntar um pouco, ou cada atraso de quem captura seria um estalo. O que se juntou numa pausa do aparelho de
 * som não toca: tudo o que viesse depois sairia atrasado.
 */
export function criarAnel(taxa: number) {
  const amostras = new Float32Array(Math.round(taxa * CANAIS * SEGUNDOS));
  let lida = 0;
  let escrita = 0;
  let guardadas = 0;

  function tirar(): number {
    const amostra = amostras[lida] ?? 0;
    lida = (lida + 1) % amostras.length;
    guardadas--;
    return amostra;
  }

  /** Só ficam as últimas. A esquerda está sempre num lugar par, também quando a direita dela ainda não chegou. */
  function pular(ficam: number): void {
    const sozinha = escrita % CANAIS;
    guardadas = ficam + sozinha;
    lida = (escrita - guardadas + amostras.length) % amostras.length;
  }

  return {
    receber(bloco: Int16Array): void {
      for (const amostra of bloco) {
        if (guardadas === amostras.length) tirar();
        amostras[escrita] = amostra / 32_768;
        escrita = (escrita + 1) % amostras.length;
        guardadas++;
      }
    },
    /** Preenche os dois lados até o fim. */
    tocar(esquerda: Float32Array, direita: Float32Array): void {
      const bastam = Math.min(4 * esquerda.length, 4096);
      if (guardadas > taxa * CANAIS * ATRASO_MAX_S) pular(2 * bastam);
      const espera = guardadas < bastam;
      for (let i = 0; i < esquerda.length; i++) {
        const toca = !espera && guardadas >= CANAIS;
        esquerda[i] = toca ? tirar() : 0;
        direita[i] = toca ? tirar() : 0;
      }
    },
  };
}
