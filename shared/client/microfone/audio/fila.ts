/** Amostras de um quadro do filtro: 10 ms a 48 kHz. */
export const QUADRO = 480;
const VOLTA = 4 * QUADRO;

/**
 * O fio de áudio traz blocos de 128 amostras, e o filtro quer quadros de 480: a fila junta uns e reparte os outros.
 * Tudo sai exatamente um quadro depois, e por isso nunca falta som entre dois quadros.
 */
export function criarFila(limpar: (entrando: Float32Array, limpo: Float32Array) => void) {
  const entrando = new Float32Array(QUADRO);
  const limpo = new Float32Array(QUADRO);
  const saindo = new Float32Array(VOLTA);
  let cheias = 0;
  let lida = 0;
  let escrita = QUADRO;
  let prontas = QUADRO;

  /** Troca as amostras do bloco pelas limpas de um quadro atrás. */
  return (bloco: Float32Array): void => {
    for (const amostra of bloco) {
      entrando[cheias++] = amostra;
      if (cheias < QUADRO) continue;
      cheias = 0;
      limpar(entrando, limpo);
      saindo.set(limpo, escrita);
      escrita = (escrita + QUADRO) % VOLTA;
      prontas += QUADRO;
    }
    for (let i = 0; i < bloco.length; i++) {
      bloco[i] = prontas > 0 ? (saindo[lida] ?? 0) : 0;
      if (prontas === 0) continue;
      lida = (lida + 1) % VOLTA;
      prontas--;
    }
  };
}
