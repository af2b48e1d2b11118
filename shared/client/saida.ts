import { gravarTextoLocal, lerTextoLocal } from './guardado.ts';

const CHAVE = 'quorbel.saida';

/**
 * A sessão de que a pessoa saiu neste navegador, enquanto o servidor não confirma. Até lá o cookie ainda vale, e
 * nenhuma página pode agir como se alguém estivesse dentro.
 */
export const saidaPendente = (): string | null => lerTextoLocal(CHAVE);

export const guardarSaida = (sessao: string | null): void => gravarTextoLocal(CHAVE, sessao);

/** Chama quando alguém começa a sair da conta noutra aba. A que sai não ouve as outras concluírem a saída dela. */
export function aoSairNoutraAba(fazer: () => void): void {
  addEventListener('storage', ({ key, newValue }) => {
    if (key === CHAVE && newValue !== null) fazer();
  });
}
