import type { AjustesDoProcessador, Nivel } from './mensagens.ts';

const PISO_DB = -100;
/** Quanto o filtro precisa acreditar que é fala para abrir. */
const FALA = 0.5;

const entre = (valor: number, minimo: number, maximo: number) => Math.min(maximo, Math.max(minimo, valor));

/** De quanto em quanto o ganho anda para o alvo, para chegar perto dele neste tempo. */
const passo = (segundos: number, taxa: number) => 1 - Math.exp(-1 / (segundos * taxa));

function nivelDe(bloco: Float32Array): number {
  let soma = 0;
  for (const amostra of bloco) soma += amostra * amostra;
  const media = Math.sqrt(soma / bloco.length);
  return media > 0.00001 ? entre(20 * Math.log10(media), PISO_DB, 0) : PISO_DB;
}

/**
 * Volume, portão e medidor do microfone. Abaixo do limiar nada sai; no automático ele acompanha o barulho do lugar, ou
 * a certeza do filtro de que há fala. `relatar` recebe uma leitura a cada 50 ms.
 */
export function criarPortao(taxa: number, relatar: (nivel: Nivel) => void) {
  const abrir = passo(0.004, taxa);
  const fechar = passo(0.06, taxa);
  const segura = Math.round(0.25 * taxa);
  const janela = Math.round(0.05 * taxa);
  let relogio = 0;
  let abertoAte = 0;
  let ganhoDoPortao = 0;
  let barulhoDb = -70;
  let medidas = 0;
  let picoDb = PISO_DB;
  let abriu = false;

  /** `fala` é a certeza do filtro, de 0 a 1; nada sem ele. */
  return (bloco: Float32Array, ajustes: AjustesDoProcessador, fala: number | null): void => {
    const { ganho, auto } = ajustes;
    for (let i = 0; i < bloco.length; i++) bloco[i] = (bloco[i] ?? 0) * ganho;
    const db = nivelDe(bloco);

    // Desce depressa e sobe devagar: as pausas entre palavras o trazem de volta ao barulho do lugar.
    barulhoDb += db < barulhoDb ? (db - barulhoDb) * 0.2 : (3 * bloco.length) / taxa;
    barulhoDb = entre(barulhoDb, -90, -20);
    const limiarDb = auto ? entre(barulhoDb + 14, -65, -20) : ajustes.limiarDb;
    const peloNivel = db > limiarDb || (!auto && limiarDb <= PISO_DB);
    const passa = auto && fala !== null ? fala >= FALA && db > -80 : peloNivel;
    if (passa) abertoAte = relogio + segura;

    const alvo = relogio < abertoAte ? 1 : 0;
    const andar = alvo > ganhoDoPortao ? abrir : fechar;
    for (let i = 0; i < bloco.length; i++) {
      ganhoDoPortao += (alvo - ganhoDoPortao) * andar;
      bloco[i] = (bloco[i] ?? 0) * ganhoDoPortao;
    }
    relogio += bloco.length;

    picoDb = Math.max(picoDb, db);
    abriu ||= alvo === 1;
    medidas += bloco.length;
    if (medidas < janela) return;
    relatar({ db: picoDb, aberto: abriu, limiarDb });
    medidas = 0;
    picoDb = PISO_DB;
    abriu = false;
  };
}
