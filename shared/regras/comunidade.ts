/** O que os textos da comunidade aceitam, em letras como o JavaScript as conta. */
export const TEXTOS_DA_COMUNIDADE = {
  post: 1000,
  comentario: 500,
  descricaoSala: 160,
  detalheDenuncia: 500,
  motivoBanimento: 200,
} as const;

export const TEXTO_DO_FEEDBACK = { minimo: 10, maximo: 2000 } as const;
