import { ContasComPerfil } from './perfil.ts';

export { novoId } from '../id.ts';
export { codigoLivre } from './codigo.ts';
export type { Conta } from './conta.ts';
export { emailValido, validarCadastro } from './nomes.ts';
export { STATUS } from './perfil.ts';
export { REDEFINICAO_INTERVALO_MS, REDEFINICAO_MS } from './redefinicao.ts';
export { CORES, corAoAcaso } from './registro.ts';
export { conferirSenha, hashSenha, hashToken, validarSenha } from './senhas.ts';
export { SESSAO_MS } from './sessoes.ts';

/**
 * O serviço de contas. Cada camada traz uma ideia sobre a anterior: a conta, as sessões, a senha esquecida, o
 * registro e o perfil.
 */
export class Contas extends ContasComPerfil {}
