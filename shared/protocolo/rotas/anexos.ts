import { texto } from '../campos.ts';
import { le, responde } from './rota.ts';

export interface AnexoEnviado {
  id: string;
  nome: string;
  tipo: string;
  tamanho: number;
}

/** O corpo destes envios é o arquivo em si. */
export const anexos = {
  'POST /salas/:salaId/anexos': responde<{ anexo: AnexoEnviado }>(),
  /** Cada parte diz quanto já chegou; a última responde pelo arquivo inteiro. */
  'POST /salas/:salaId/anexos/partes': responde<{ envio: string; recebido: number } | { anexo: AnexoEnviado }>(),
  'GET /anexos/limites': responde<{ tamanhoMax: number | null; cotaPorSala: number }>(),
  'GET /anexos/:id': le({ baixar: texto }).mandaMidia(),
};
