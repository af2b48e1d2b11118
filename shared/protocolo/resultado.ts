/** Uma recusa que a pessoa pode causar: `erro` é o texto mostrado a ela. */
export interface Falha {
  ok: false;
  erro: string;
}

/** A resposta de toda operação que pode ser recusada. Uma exceção quer dizer outra coisa: a máquina quebrou. */
export type Resultado<Dados extends object = object> = ({ ok: true } & Dados) | Falha;

export function falha(erro: string): Falha;
export function falha<Extras extends object>(erro: string, extras: Extras): Falha & Extras;
export function falha(erro: string, extras?: object): Falha {
  return { ok: false, erro, ...extras };
}
