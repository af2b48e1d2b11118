import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';

const CHAVE = 'quorbel.sons.volume';
const PADRAO = 0.3;

/** O volume dos sons neste aparelho, de 0 a 1. */
export function lerVolume(): number {
  const lido = Number.parseFloat(lerTextoLocal(CHAVE) ?? '');
  return Number.isFinite(lido) ? Math.min(1, Math.max(0, lido)) : PADRAO;
}

export const guardarVolume = (volume: number): void => gravarTextoLocal(CHAVE, String(volume));

/** O ouvido não percebe o volume em linha reta. */
export const ganhoDe = (volume: number): number => volume ** 2;
