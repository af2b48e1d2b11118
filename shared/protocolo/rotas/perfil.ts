/*
 * Declares the routes that check a name and change one part of the person's own profile at a time.
 * Each change answers with the account, so a page can replace its copy.
 */
import { id, texto } from '../campos.ts';
import type { ContaPropria } from '../registros.ts';
import { le } from './rota.ts';

interface PerfilMudado {
  usuario: ContaPropria;
}

interface NomeConferido {
  /**
   * A plain boolean, unlike the `ok` of `Feito`: a reply that arrives may still carry false.
   */
  ok: boolean;
  disponivel: boolean;
  /** É o nome que a pessoa já tem. */
  atual: boolean;
  erro: string | null;
  usuario: string;
}

export const perfil = {
  'GET /perfil/nome/disponivel': le({ nome: texto }).responde<NomeConferido>(),
  'POST /perfil/nome': le({ usuario: texto }).responde<PerfilMudado>(),
  'POST /perfil/status': le({ status: texto }).responde<PerfilMudado>(),
  'POST /perfil/bio': le({ bio: texto }).responde<PerfilMudado>(),
  'POST /perfil/fundo': le({ fundo: id }).responde<PerfilMudado>(),
};
