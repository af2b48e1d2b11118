import { gravarTextoLocal } from './guardado.ts';

const CHAVE = 'quorbel.entrou';

/** Quem entrou por último neste navegador. O cookie é um só, e as outras abas passam a pedir em nome dessa pessoa. */
export const guardarEntrada = (contaId: string): void => gravarTextoLocal(CHAVE, contaId);

/** Chama quando alguém entra na conta noutra aba. */
export function aoEntrarNoutraAba(fazer: (contaId: string) => void): void {
  addEventListener('storage', ({ key, newValue }) => {
    if (key === CHAVE && newValue !== null) fazer(newValue);
  });
}
