const SEGUNDOS = 4;
const CANAIS = 2;

/**
 * As amostras que chegaram e ainda não tocaram, esquerda e direita alternadas. Cheio, o anel perde as mais antigas; quase
 * vazio, espera juntar um pouco, ou cada atraso de quem captura seria um estalo.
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
      const espera = guardadas < Math.min(4 * esquerda.length, 4096);
      for (let i = 0; i < esquerda.length; i++) {
        const toca = !espera && guardadas >= CANAIS;
        esquerda[i] = toca ? tirar() : 0;
        direita[i] = toca ? tirar() : 0;
      }
    },
  };
}
