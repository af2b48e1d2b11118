import { Atividade } from './atividade.ts';
import { ComunidadeBase } from './base.ts';
import { Conversa } from './conversa.ts';
import { Descoberta } from './descoberta.ts';
import { Moderacao } from './moderacao.ts';
import { Pessoas } from './pessoas.ts';
import { Publicacoes } from './publicacoes.ts';
import { Vitrine } from './vitrine.ts';

export { LIMITES } from './base.ts';
export { ACOES, MOTIVOS } from './moderacao.ts';

/**
 * A praça: o único lugar público fora das salas. O próprio serviço diz quem modera e quem está suspenso; o resto se
 * pede à parte de cada assunto.
 */
export class Comunidade extends ComunidadeBase {
  readonly publicacoes = new Publicacoes(this);
  readonly descoberta = new Descoberta(this, this.publicacoes);
  readonly atividade = new Atividade(this);
  readonly conversa = new Conversa(this, this.publicacoes, this.atividade);
  readonly moderacao = new Moderacao(this, this.contas.sessoes);
  readonly vitrine = new Vitrine(this, this.salas);
  readonly pessoas = new Pessoas(this);
}
