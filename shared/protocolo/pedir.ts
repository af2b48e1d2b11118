import type { NomeDeRota, PedidoDaRota, RespostaDaRota } from './rotas.ts';

export type Metodo = 'GET' | 'POST' | 'PATCH' | 'DELETE';

/** Um pedaço variável do caminho: `:salaId` no contrato, `${string}` no endereço que a página monta. */
type Pedaco<Texto extends string> = Texto extends `:${string}`
  ? ':'
  : Record<never, 1> extends Record<Texto, 1>
    ? ':'
    : Texto;

/** `GET /salas/:salaId` e `GET /salas/${string}` têm a mesma forma, `GET /salas/:`. */
type Forma<Texto extends string> = Texto extends `${infer Inicio}/${infer Resto}`
  ? `${Pedaco<Inicio>}/${Forma<Resto>}`
  : Pedaco<Texto>;

type PorForma = { [Nome in NomeDeRota as Forma<Nome>]: Nome };

type SemPergunta<Endereco extends string> = Endereco extends `${infer Caminho}?${string}` ? Caminho : Endereco;

/** Os nomes dos campos de `canal=${string}&aoRedor=${number}`. */
type Perguntados<Endereco extends string> = Endereco extends `${string}?${infer Pergunta}` ? Campos<Pergunta> : never;
type Campos<Pergunta extends string> = Pergunta extends `${infer Campo}=${infer Resto}`
  ? Campo | (Resto extends `${string}&${infer Outros}` ? Campos<Outros> : never)
  : never;

/** A rota de um endereço sem o `/api`; nenhuma, se o caminho ou um campo da pergunta não é do contrato. */
type RotaDe<M extends Metodo, Endereco extends string> =
  Forma<`${M} ${SemPergunta<Endereco>}`> extends infer F extends keyof PorForma
    ? Perguntados<Endereco> extends keyof PedidoDaRota<PorForma[F]>
      ? PorForma[F]
      : never
    : never;

/** O corpo como a página o envia: só com o que interessa. */
type Corpo<M extends Metodo, Nome extends NomeDeRota> = M extends 'GET'
  ? undefined
  : [keyof PedidoDaRota<Nome>] extends [never]
    ? undefined
    : Partial<PedidoDaRota<Nome>>;

/**
 * Um pedido à API: ``pedir('POST', `/amigos/${id}/aceitar`)``. O método e o endereço dizem sozinhos qual é a rota,
 * e ela diz o corpo e a resposta.
 */
export type Pedir = <M extends Metodo, Endereco extends string>(
  metodo: M,
  endereco: [RotaDe<M, Endereco>] extends [never] ? 'fora do contrato' : Endereco,
  corpo?: Corpo<M, RotaDe<M, Endereco>>,
  /** A resposta de agora, e não a que o navegador guardou. */
  deAgora?: 'no-cache',
) => Promise<RespostaDaRota<RotaDe<M, Endereco>>>;
