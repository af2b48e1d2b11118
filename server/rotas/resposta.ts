import type { Resultado } from '../../shared/client/protocolo/resultado.ts';

/** O que uma rota responde quando não é só um 200 com um objeto. */
export class Resposta {
  readonly status: number;
  readonly corpo: object;

  constructor(status: number, corpo: object) {
    this.status = status;
    this.corpo = corpo;
  }
}

export const criado = (corpo: object): Resposta => new Resposta(201, corpo);

/** Uma recusa, com o texto que a pessoa vê. */
export const recusar = (status: number, erro: string, extras: object = {}): Resposta =>
  new Resposta(status, { erro, ...extras });

/** A resposta de uma operação aceita, ou a recusa dela com o status da rota. */
export function responder<Dados extends object>(
  resultado: Resultado<Dados>,
  statusDaRecusa: number,
  aceitar: (dados: Dados) => Resposta | object,
): Resposta | object {
  return resultado.ok ? aceitar(resultado) : recusar(statusDaRecusa, resultado.erro);
}
