/*
 * Declares the routes for the current event, for marking prizes as seen and for the admin panel.
 * Saving and deleting both answer with the panel's list, so the panel can redraw without a second
 * request.
 */
import { naoFalso, numero, texto } from '../campos.ts';
import type { ContaPropria, Evento, ProgressoDoEvento } from '../registros.ts';
import { type Feito, le, responde } from './rota.ts';

/** Um evento no painel do fundador. */
export interface EventoNoPainel extends Evento {
  participantes: number;
  premiados: number;
}

/**
 * The id travels among the fields and not in the path, as `POST /admin/eventos` is the only route
 * here that saves an event.
 */
const evento = {
  id: texto,
  nome: texto,
  descricao: texto,
  inicio: numero,
  fim: numero,
  minutos: numero,
  premio: texto,
  ativo: naoFalso,
  icone: texto,
  cor: texto,
  cor2: texto,
  enfeite: texto,
};

export const eventos = {
  'GET /eventos/atual': responde<ProgressoDoEvento & { usuario: ContaPropria }>(),
  'POST /eventos/premios/vistos': responde<Feito>(),

  'GET /admin/eventos': responde<{ eventos: EventoNoPainel[] }>(),
  'POST /admin/eventos': le(evento).responde<{ ok: true; evento: Evento; eventos: EventoNoPainel[] }>(),
  'DELETE /admin/eventos/:id': responde<{ ok: true; eventos: EventoNoPainel[] }>(),
};
