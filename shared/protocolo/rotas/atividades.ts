import { texto, verdadeiro } from '../campos.ts';
import type { AtividadeRecente, ConquistasSteam, ContaPropria, PerfilSteam } from '../registros.ts';
import { le, responde } from './rota.ts';

/** A imagem de um jogo ou de uma música; de uma música só se sabe o endereço. */
export interface CapaDeAtividade extends Partial<Record<'capa' | 'alt' | 'nome', string | null>> {
  url: string | null;
  /** Um logotipo se mostra inteiro, sem corte. */
  logo: boolean;
}

export const atividades = {
  'GET /usuarios/:userId/atividades': responde<{ recentes: AtividadeRecente[] }>(),
  'GET /atividades/capa': le({ jogo: texto, artista: texto, titulo: texto }).responde<CapaDeAtividade>(),

  'POST /perfil/steam': le({ perfil: texto }).responde<{ usuario: ContaPropria }>(),
  'DELETE /perfil/steam': responde<{ usuario: ContaPropria }>(),
  'POST /perfil/steam/tag': le({ tag: verdadeiro }).responde<{ usuario: ContaPropria }>(),
  'GET /usuarios/:userId/steam': responde<{ perfil: PerfilSteam }>(),
  'GET /usuarios/:userId/steam/conquistas/:appid': responde<{ ok: true } & ConquistasSteam>(),
};
