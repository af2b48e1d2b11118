import { apagarTudo } from '../shared/client/cache-salas.ts';
import { gravarTextoLocal, lerTextoLocal } from '../shared/client/guardado.ts';

/** O endereço do site, sem barra no fim: fica no aplicativo quando ele é construído. */
declare const ENDERECO_DO_SITE: string;
export const SERVIDOR = ENDERECO_DO_SITE;

const TOKEN_KEY = 'quorbel.token';

export const token = (): string | null => lerTextoLocal(TOKEN_KEY) || null;
export const guardarToken = (novo: string): void => gravarTextoLocal(TOKEN_KEY, novo);

/** Nada da conta fica no aparelho, e a janela pede outra. */
export function esquecerConta(): void {
  gravarTextoLocal(TOKEN_KEY, null);
  apagarTudo();
  location.replace('entrar.html');
}
