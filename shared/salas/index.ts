import type { Banco } from '../db/banco.ts';
import { Acoes } from './acoes.ts';
import type { OpcoesDasSalas } from './base.ts';
import { Busca } from './busca.ts';
import { Convites } from './convites.ts';
import { Leituras } from './leituras.ts';
import { Membros } from './membros.ts';
import { Mensagens } from './mensagens.ts';
import { criarProcura, type Procurar } from './procura.ts';
import { SalasComVida } from './salas.ts';

export { LIMITES, PAPEIS } from './base.ts';
export type { ConviteDaSala } from './convites.ts';
export { type PedidoDeEnquete, PRAZOS_ENQUETE, validarEnquete } from './enquetes.ts';
export { emojiValido, limpar } from './texto.ts';

/**
 * O serviço de salas. Ele mesmo diz quem participa do quê e cuida da sala em si; o resto se pede à parte de cada
 * assunto.
 */
export class Salas extends SalasComVida {
  readonly membros = new Membros(this);
  readonly convites = new Convites(this);
  readonly mensagens = new Mensagens(this);
  readonly acoes = new Acoes(this, this.mensagens);
  readonly busca: Busca;
  readonly leituras = new Leituras(this, this.mensagens);

  /** `procurar` é de quem tem onde ler muito sem parar os outros. */
  constructor(db: Banco, { procurar = criarProcura(db), ...opcoes }: OpcoesDasSalas & { procurar?: Procurar } = {}) {
    super(db, opcoes);
    this.busca = new Busca(this, this.mensagens, procurar);
  }
}
