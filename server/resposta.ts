import type { Resultado } from '../shared/protocolo/resultado.ts';

interface Recusa {
  erro: string;
}

/** O que uma rota responde quando não é só um 200 com um objeto. Sem dizer o corpo, é uma recusa. */
export class Resposta<Corpo extends object = Recusa> {
  readonly status: number;
  readonly corpo: Corpo;

  constructor(status: number, corpo: Corpo) {
    this.status = status;
    this.corpo = corpo;
  }
}

export const criado = <Corpo extends object>(corpo: Corpo): Resposta<Corpo> => new Resposta(201, corpo);

/** Uma recusa, com o texto que a pessoa vê. */
export const recusar = (status: number, erro: string, extras: object = {}): Resposta =>
  new Resposta(status, { erro, ...extras });

/** A resposta de uma operação aceita, ou a recusa dela com o status da rota. */
export function responder<Dados extends object, Aceita>(
  resultado: Resultado<Dados>,
  statusDaRecusa: number,
  aceitar: (dados: Dados) => Aceita,
): Aceita | Resposta {
  return resultado.ok ? aceitar(resultado) : recusar(statusDaRecusa, resultado.erro);
}
