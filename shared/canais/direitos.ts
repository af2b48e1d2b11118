import type { AcessoAoCanal, LinhaDeCanal, Papel, ZeroOuUm } from '../protocolo/registros.ts';

/** O que um canal concede a um cargo. */
export interface Concessao {
  ver: ZeroOuUm;
  acessar: ZeroOuUm;
  escrever: ZeroOuUm;
}

/** O que a regra pergunta. Quem responde é o banco, ponto a ponto, ou uma sala já lida inteira. */
export interface Fatos {
  buscar(canalId: string): LinhaDeCanal | undefined;
  papelDe(salaId: string, usuarioId: string): Papel | undefined;
  gerenciaCanais(salaId: string, usuarioId: string): boolean;
  /** As concessões deste canal aos cargos da pessoa. */
  regrasDoMembro(canal: LinhaDeCanal, usuarioId: string): readonly Concessao[];
}

const NENHUM: AcessoAoCanal = Object.freeze({ ver: false, acessar: false, escrever: false, gerenciar: false });

/** Quem passa por cima das regras de um canal é também quem pode mudá-las. */
export function ignoraRegras(canal: LinhaDeCanal, usuarioId: string, fatos: Fatos): boolean {
  const papel = fatos.papelDe(canal.sala_id, usuarioId);
  if (!papel) return false;
  if (papel === 'dono' || papel === 'admin' || canal.criado_por === usuarioId) return true;
  return fatos.gerenciaCanais(canal.sala_id, usuarioId);
}

/**
 * O que uma pessoa pode num canal: a única regra, para uma pessoa ou para a sala toda. Um passo concedido abre os
 * de baixo, e um passo fechado fecha os de cima. Um tópico não tem regras próprias: valem as do canal dele.
 */
export function direitos(canal: LinhaDeCanal | undefined, usuarioId: string, fatos: Fatos): AcessoAoCanal {
  if (!canal || !fatos.papelDe(canal.sala_id, usuarioId)) return NENHUM;
  if (canal.topico_de !== null) {
    const doCanal = direitos(fatos.buscar(canal.topico_de), usuarioId, fatos);
    return doCanal.acessar && canal.criado_por === usuarioId ? { ...doCanal, gerenciar: true } : doCanal;
  }
  const deTexto = canal.tipo === 'texto';
  if (ignoraRegras(canal, usuarioId, fatos)) return { ver: true, acessar: true, escrever: deTexto, gerenciar: true };

  const temRegras = canal.ver_restrito || canal.acesso_restrito || canal.escrita_restrita;
  const concessoes = temRegras ? fatos.regrasDoMembro(canal, usuarioId) : [];
  const escreve = concessoes.some((concessao) => concessao.escrever);
  const acessa = escreve || concessoes.some((concessao) => concessao.acessar);
  const ve = acessa || concessoes.some((concessao) => concessao.ver);

  const ver = !canal.ver_restrito || ve;
  const acessar = ver && (!canal.acesso_restrito || acessa);
  const escrever = acessar && deTexto && (!canal.escrita_restrita || escreve);
  return { ver, acessar, escrever, gerenciar: false };
}
