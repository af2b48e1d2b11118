/**
 * A leitura do que vem de fora. Cada pedido é uma tabela de campos, e o tipo do pedido sai da tabela.
 *
 * Ausente (`undefined` ou `null`) tem significado próprio, como "o primeiro canal". Por isso um campo enviado
 * errado nunca vira um campo ausente: vira um valor inofensivo, que não nomeia nada.
 */
export type Leitor<T> = (valor: unknown) => T;
export type Tabela = Readonly<Record<string, Leitor<unknown>>>;
export type Lido<T extends Tabela> = { [Campo in keyof T]: ReturnType<T[Campo]> };

/** Um id que nenhuma linha tem. */
export const ID_DE_NINGUEM = '?';

function comoTexto(valor: unknown, errado: string): string | undefined {
  if (valor === undefined || valor === null) return undefined;
  if (typeof valor === 'string') return valor;
  return typeof valor === 'number' || typeof valor === 'boolean' ? String(valor) : errado;
}

export const texto: Leitor<string | undefined> = (valor) => comoTexto(valor, '');

export const id: Leitor<string | undefined> = (valor) => comoTexto(valor, ID_DE_NINGUEM);

/** O id numérico de uma linha. Zero, vazio, lista ou falso não nomeiam nenhuma: `Number` os confundiria com 0. */
export const numeroDeLinha: Leitor<number | undefined> = (valor) => {
  if (valor === undefined || valor === null || valor === '') return undefined;
  const lido = typeof valor === 'number' || typeof valor === 'string' ? Number(valor) : Number.NaN;
  return Number.isSafeInteger(lido) && lido > 0 ? lido : -1;
};

/** Um id sem o qual o pedido não diz nada: faltar é o mesmo que não nomear ninguém. */
export const idExigido: Leitor<string> = (valor) => id(valor) ?? ID_DE_NINGUEM;

export const linhaExigida: Leitor<number> = (valor) => numeroDeLinha(valor) ?? -1;

/** Um número comum; o que não é número vira NaN, para a regra do campo decidir. */
export const numero: Leitor<number | undefined> = (valor) => {
  if (valor === undefined || valor === null || valor === '') return undefined;
  return typeof valor === 'number' || typeof valor === 'string' ? Number(valor) : Number.NaN;
};

/** O campo como chegou, para um serviço que o confere por si. `undefined` só quando ele não veio. */
export const comoVeio: Leitor<unknown> = (valor) => valor;

/** Qualquer valor verdadeiro conta como sim. */
export const verdadeiro: Leitor<boolean> = (valor) => Boolean(valor);

/** Só o `false` de verdade conta como não. */
export const naoFalso: Leitor<boolean> = (valor) => valor !== false;

/** `true` ou `false`; qualquer outra coisa é como se não tivesse vindo. */
export const booleano: Leitor<boolean | undefined> = (valor) => (typeof valor === 'boolean' ? valor : undefined);

/** Um texto de verdade, até vazio; qualquer outra coisa é como se não tivesse vindo. */
export const soTexto: Leitor<string | undefined> = (valor) => (typeof valor === 'string' ? valor : undefined);

export type Registro = Record<string, unknown>;

export const ehRegistro = (valor: unknown): valor is Registro =>
  typeof valor === 'object' && valor !== null && !Array.isArray(valor);

/** Um objeto JSON; o que não é objeto é ausente. */
export const registro: Leitor<Registro | undefined> = (valor) => (ehRegistro(valor) ? valor : undefined);

export const lista: Leitor<unknown[]> = (valor) => (Array.isArray(valor) ? valor : []);

/** Lê um pedido pela tabela dele. O que não é objeto lê-se como objeto vazio. */
export function ler<T extends Tabela>(tabela: T, pedido: unknown): Lido<T> {
  const dados = ehRegistro(pedido) ? pedido : {};
  const campo = (nome: string) => (Object.hasOwn(dados, nome) ? dados[nome] : undefined);
  return Object.fromEntries(Object.entries(tabela).map(([nome, leitor]) => [nome, leitor(campo(nome))])) as Lido<T>;
}
