import { ehRegistro, type Registro } from '../protocolo/campos.ts';

/** Quem faz os pedidos aos serviços de fora; os testes põem os seus servidores no lugar. */
export type Buscar = typeof fetch;

/*
 * O que um serviço de fora responde pode vir sem um campo, ou com outra coisa nele. Aqui ele vira o valor que se
 * espera, ou nada.
 */

export const objeto = (valor: unknown): Registro => (ehRegistro(valor) ? valor : {});

/** Os objetos de uma lista; nada quando não há lista nenhuma, que não é o mesmo que uma vazia. */
export const objetos = (valor: unknown): Registro[] | null => (Array.isArray(valor) ? valor.filter(ehRegistro) : null);

export const textoOuNada = (valor: unknown): string | null => (typeof valor === 'string' && valor ? valor : null);

export const numeroOuNada = (valor: unknown): number | null => {
  const lido = typeof valor === 'string' && valor ? Number(valor) : valor;
  return typeof lido === 'number' && Number.isFinite(lido) ? lido : null;
};

/** Um endereço que a página pode pôr num link ou numa imagem. */
export const enderecoOuNada = (valor: unknown): string | null => {
  const texto = textoOuNada(valor);
  return texto && /^https?:\/\//i.test(texto) ? texto : null;
};
