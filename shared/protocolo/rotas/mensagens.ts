/*
 * Declares the routes that read messages: a stretch of a conversation, its pinned messages, search
 * results and the places a message can be forwarded to. Sending, editing and deleting go over the
 * real-time connection instead.
 */
import { id, numero, numeroDeLinha, texto } from '../campos.ts';
import type { Mensagem, PessoaPublica } from '../registros.ts';
import { le, responde } from './rota.ts';

export interface TrechoDaConversa {
  mensagens: Mensagem[];
  lidaAte: number | null;
}

export type ResultadoDaBusca = Mensagem & {
  conversa: string;
  conversa_tipo: 'sala' | 'dm';
  canal_nome: string | null;
};

/**
 * `tipo` alone does not settle the shape: two variants are 'dm', one with `salaId` and the other
 * with `usuarioId`. Check which key is present before reading either.
 */
export type DestinoDeEncaminhamento =
  | { tipo: 'canal'; salaId: string; canalId: string; nome: string; sala: string; cor: string; icone: boolean }
  | { tipo: 'dm'; salaId: string; nome: string; pessoa: PessoaPublica }
  | { tipo: 'dm'; usuarioId: string; nome: string; pessoa: PessoaPublica };

export const mensagens = {
  'GET /salas/:salaId/mensagens': le({
    limite: numero,
    antesDe: numeroDeLinha,
    canal: id,
    aoRedor: numeroDeLinha,
  }).responde<TrechoDaConversa>(),
  'GET /salas/:salaId/fixadas': le({ canal: id }).responde<{ mensagens: Mensagem[]; podeFixar: boolean }>(),
  'GET /busca': le({ q: texto, sala: id }).responde<{ resultados: ResultadoDaBusca[] }>(),
  'GET /encaminhar/destinos': responde<{ destinos: DestinoDeEncaminhamento[] }>(),
};
