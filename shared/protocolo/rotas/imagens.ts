import { texto } from '../campos.ts';
import type { ContaPropria, LinhaDaSala } from '../registros.ts';
import { le, responde } from './rota.ts';

/** O corpo dos envios é a imagem em si. */
export const imagens = {
  'POST /perfil/avatar': responde<{ usuario: ContaPropria }>(),
  'DELETE /perfil/avatar': responde<{ usuario: ContaPropria }>(),
  'GET /avatares/:userId': le({ v: texto }).mandaMidia(),
  'POST /perfil/capa': responde<{ usuario: ContaPropria }>(),
  'DELETE /perfil/capa': responde<{ usuario: ContaPropria }>(),
  'GET /capas/:userId': le({ v: texto }).mandaMidia(),
  'POST /salas/:salaId/icone': responde<{ sala: LinhaDaSala }>(),
  'DELETE /salas/:salaId/icone': responde<{ sala: LinhaDaSala }>(),
  'GET /salas/:salaId/icone': le({ t: texto }).mandaMidia(),
};
