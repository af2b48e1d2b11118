/** Até um limite o número; depois dele, o limite e um "+". */
export const ate = (maximo: number, quantos: number): string => (quantos > maximo ? `${maximo}+` : String(quantos));

/** O nome de um lugar para quem ouve a tela: um número solto ao lado dele não diria nada. */
export const comPorLer = (nome: string, quantas: number): string =>
  quantas > 0 ? `${nome}: ${quantas} ${quantas === 1 ? 'mensagem nova' : 'mensagens novas'}` : nome;
