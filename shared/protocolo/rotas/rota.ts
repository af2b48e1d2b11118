import type { Tabela } from '../campos.ts';

/** Uma rota do contrato: os campos que lê, do corpo ou da pergunta do endereço, e o tipo do que responde. */
export interface Rota<Campos extends Tabela = Tabela, Resposta extends object = object> {
  campos: Campos;
  /** Só um tipo: nenhuma rota traz este campo de verdade. */
  resposta?: Resposta;
  /** Manda uma imagem ou um som, que a página pede pelo endereço. */
  midia?: true;
}

export const le = <Campos extends Tabela>(campos: Campos) => ({
  responde: <Resposta extends object>(): Rota<Campos, Resposta> => ({ campos }),
  mandaMidia: (): Rota<Campos, Arquivo> => ({ campos, midia: true }),
});

/** Uma rota que não lê campo nenhum, ou cujo corpo é o arquivo em si. */
export const { responde, mandaMidia } = le({});

export interface Feito {
  ok: true;
}

/** A rota manda um arquivo, e não um objeto: quem o quer usa o endereço dela, não `pedir`. */
export type Arquivo = never;
