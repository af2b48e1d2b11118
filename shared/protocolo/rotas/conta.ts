import { comoVeio, texto, verdadeiro } from '../campos.ts';
import type { ContaPropria } from '../registros.ts';
import { type Arquivo, type Feito, le, responde } from './rota.ts';

/** O que a lei pede de cada pessoa, ao criar a conta ou depois. */
export const cadastro = { nomeCompleto: texto, nascimento: texto, aceite: comoVeio };

export const conta = {
  'POST /conta/cadastro': le(cadastro).responde<{ usuario: ContaPropria }>(),
  'POST /conta/atividade': le({ visivel: verdadeiro }).responde<{ usuario: ContaPropria }>(),
  'GET /conta/dados': responde<Arquivo>(),
  'DELETE /conta': le({ senha: texto }).responde<Feito>(),
};
