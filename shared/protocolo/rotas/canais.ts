/*
 * Maps each method and path for a room's channels and categories to the fields it reads and the
 * type it answers with. At run time an entry holds only its field table; the answer is known to
 * the type checker alone. Routes that create or change one record wrap it in a one-key object,
 * while listing and reordering answer with arrays.
 */
import { comoVeio, id, registro, texto } from '../campos.ts';
import type { Canal, LinhaDeCanal, LinhaDeCategoria, ParticipanteNaLista } from '../registros.ts';
import { type Feito, le, responde } from './rota.ts';

interface UmCanal {
  canal: LinhaDeCanal;
}

interface UmaCategoria {
  categoria: LinhaDeCategoria;
}

/**
 * Path parameters such as `:canalId` live only in the key, so the tables given to `le` leave them
 * out.
 */
export const canais = {
  'GET /salas/:salaId/canais': responde<{ canais: Canal[]; vozes: Record<string, ParticipanteNaLista[]> }>(),
  'POST /salas/:salaId/canais': le({
    nome: texto,
    tipo: texto,
    categoriaId: id,
    permissoes: registro,
  }).responde<UmCanal>(),
  'POST /salas/:salaId/canais/ordem': le({ ordem: comoVeio }).responde<{ canais: LinhaDeCanal[] }>(),
  'POST /canais/:canalId/topicos': le({ nome: texto }).responde<UmCanal>(),
  'PATCH /canais/:canalId': le({ nome: comoVeio, categoriaId: comoVeio, permissoes: registro }).responde<UmCanal>(),
  'DELETE /canais/:canalId': responde<Feito>(),

  'POST /salas/:salaId/categorias': le({ nome: texto }).responde<UmaCategoria>(),
  'PATCH /categorias/:categoriaId': le({ nome: texto }).responde<UmaCategoria>(),
  'DELETE /categorias/:categoriaId': responde<Feito>(),
  'POST /categorias/:categoriaId/mover': le({ direcao: texto }).responde<Feito>(),
};
