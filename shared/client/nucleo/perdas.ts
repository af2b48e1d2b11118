/** O que a pessoa está para fazer, como a pergunta o diz: "atualizar encerra a transmissão". */
type Ato = 'atualizar' | 'reiniciar' | 'sair';

/** A frase do que se perde agora; nada quando não se perde nada. */
type Perda = (ato: Ato) => string | false | null | undefined;

/**
 * O que acaba quando a página se vai: cada recurso põe aqui o que é seu. O navegador pergunta antes de sair, e quem
 * oferece sair pergunta com as mesmas frases.
 */
export function criarPerdas() {
  const perdas: Perda[] = [];
  let decidida = false;
  /** Tudo o que se perderia neste instante, ou nada. */
  const agora = (ato: Ato): string | null => perdas.flatMap((perda) => perda(ato) || []).join(' ') || null;

  addEventListener('beforeunload', (evento) => {
    if (!decidida && agora('sair')) evento.preventDefault();
  });

  return {
    vigiar: (perda: Perda) => void perdas.push(perda),
    agora,
    /** A página sai por querer, e o navegador não pergunta: já se perguntou, ou a sessão acabou. */
    largar(): void {
      decidida = true;
    },
  };
}

export type Perdas = ReturnType<typeof criarPerdas>;
