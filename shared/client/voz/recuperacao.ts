/** Uma conexão nova que não se ligou até aqui ganha uma tentativa. */
export const PRAZO_CONECTAR_MS = 15_000;
const RESPOSTA_LENTA_MS = 30_000;
/** Quem acabou de ofertar não mexe na conexão a pedido: a oferta está a caminho. */
export const RECENTE_MS = 5000;
/** Muitas quedas curtas passam sozinhas. */
const ESPERA_QUEDA_MS = 4000;
/** Perto de dez minutos. */
const MAX_TENTATIVAS = 20;
const REINICIOS = 2;

/**
 * Quanto a resposta a uma oferta pode demorar. Refazer a conexão a joga fora: com sempre o mesmo prazo, duas máquinas
 * ocupadas nunca se ligariam.
 */
export const prazoDaResposta = (tentativas: number): number =>
  tentativas === 0 ? PRAZO_CONECTAR_MS : RESPOSTA_LENTA_MS;

const esperaDaTentativa = (tentativa: number): number => Math.min(30_000, 5000 * tentativa);

/** Quanto esperar depois de perder o som, conforme o estado da conexão e as tentativas já feitas. */
export function esperaAposPerda(estado: 'disconnected' | 'failed', tentativas: number): number {
  if (tentativas > 0) return esperaDaTentativa(tentativas);
  return estado === 'failed' ? 0 : ESPERA_QUEDA_MS;
}

interface Situacao {
  /** Contando esta. */
  tentativa: number;
  /** Só o lado que fez a oferta mexe na conexão; o outro pede. */
  ofertante: boolean;
  /** A negociação anterior terminou. */
  estavel: boolean;
}

export type Passo =
  | { fazer: 'desistir' }
  | { fazer: 'recriar' }
  /** Procurar outro caminho mantém a conexão e o som dela. */
  | { fazer: 'pedir' | 'reiniciar'; esperarMs: number };

/** O que fazer agora por uma conexão em que não se ouve. */
export function proximoPasso({ tentativa, ofertante, estavel }: Situacao): Passo {
  if (tentativa > MAX_TENTATIVAS) return { fazer: 'desistir' };
  const esperarMs = esperaDaTentativa(tentativa);
  if (!ofertante) return { fazer: 'pedir', esperarMs };
  if (tentativa <= REINICIOS && estavel) return { fazer: 'reiniciar', esperarMs };
  return { fazer: 'recriar' };
}
