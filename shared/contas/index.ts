/*
 * Puts the accounts service together and re-exports what callers need from its parts. The parts
 * get the same Contas instance, so they share its db and clock, and Registro and Redefinicao also
 * share one Sessoes.
 */
import { ContasBase } from './conta.ts';
import { Perfil } from './perfil.ts';
import { Provas } from './provas.ts';
import { Redefinicao } from './redefinicao.ts';
import { Registro } from './registro.ts';
import { Sessoes } from './sessoes.ts';

export { novoId } from '../id.ts';
export { codigoLivre } from './codigo.ts';
export type { Conta } from './conta.ts';
export { EMAIL_MAX, emailValido, limparEmail, validarCadastro } from './nomes.ts';
export { STATUS } from './perfil.ts';
export { REDEFINICAO_INTERVALO_MS, REDEFINICAO_MS } from './redefinicao.ts';
export { CORES, corAoAcaso } from './registro.ts';
export { conferirSenha, hashSenha, hashToken, validarSenha } from './senhas.ts';
export { SESSAO_MS } from './sessoes.ts';

/** O serviço de contas. Ele mesmo diz quem é cada pessoa; o resto se pede à parte de cada assunto. */
export class Contas extends ContasBase {
  readonly sessoes = new Sessoes(this);
  readonly provas = new Provas(this);
  /**
   * Fields initialise top to bottom, so sessoes must stay above registro and redefinicao, or they
   * would receive undefined.
   */
  readonly registro = new Registro(this, this.sessoes);
  readonly redefinicao = new Redefinicao(this, this.sessoes);
  readonly perfil = new Perfil(this);
}
