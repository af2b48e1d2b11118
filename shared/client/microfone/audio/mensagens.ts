/** O nome do processador no fio de áudio. */
export const PROCESSADOR = 'qb-mic';

/** O que a página manda ao processador, ao criá-lo e a cada mudança. */
export interface AjustesDoProcessador {
  /** De 0 a 2. */
  ganho: number;
  /** O limiar acompanha o lugar. */
  auto: boolean;
  limiarDb: number;
  /** Passa pelo filtro de ruído. */
  ruido: boolean;
}

/** Uma leitura do medidor. */
export interface Nivel {
  /** De -100 a 0. */
  db: number;
  aberto: boolean;
  limiarDb: number;
}

export type ParaOProcessador =
  /** `relatar` pede as leituras do medidor: numa chamada ninguém as olha. */
  ({ tipo: 'ajustes'; relatar: boolean } & AjustesDoProcessador) | { tipo: 'encerrar' };

export type DoProcessador =
  /** `erro` diz por que não há filtro de ruído. */
  { tipo: 'pronto'; erro: string | null } | ({ tipo: 'nivel' } & Nivel);
