import { apagarTudo } from '../shared/client/cache-salas.ts';
import { gravarTextoLocal, lerTextoLocal } from '../shared/client/guardado.ts';
import { deixar } from './passagem.ts';

/** O endereço do site, sem barra no fim: fica no aplicativo quando ele é construído. */
declare const ENDERECO_DO_SITE: string;
export const SERVIDOR = ENDERECO_DO_SITE;

const TOKEN_KEY = 'quorbel.token';
/** Ficam depois da saída: dizem ao servidor quem já entrou por este aparelho. */
const PROVAS_KEY = 'quorbel.provas';

// Uma versão antiga guardava aqui o endereço do servidor.
gravarTextoLocal('quorbel.server.v2', null);

export const token = (): string | null => lerTextoLocal(TOKEN_KEY) || null;
export const provas = (): string => lerTextoLocal(PROVAS_KEY) ?? '';
export function guardarToken(novo: string, novasProvas: string): void {
  gravarTextoLocal(TOKEN_KEY, novo);
  gravarTextoLocal(PROVAS_KEY, novasProvas);
}

/** Nada da conta fica no aparelho, e a janela pede outra. Com `porque`, quem tinha entrado lê lá o que houve. */
export function esquecerConta(porque?: string): void {
  if (porque) deixar('aviso', porque);
  gravarTextoLocal(TOKEN_KEY, null);
  apagarTudo();
  location.replace('entrar.html');
}
