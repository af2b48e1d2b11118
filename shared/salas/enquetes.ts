/*
 * Turns an untyped poll request into a checked poll, and reads stored answers back from JSON. Bad
 * questions or answers stop validation with a failure, while an unknown duration quietly becomes
 * the default.
 */
import { numero } from '../protocolo/campos.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { limpar } from './texto.ts';

export const PRAZOS_ENQUETE = [1, 4, 8, 24, 72, 168] as const;
const PRAZO_PADRAO = 24;
const PERGUNTA_MAX = 300;
const RESPOSTA_MAX = 55;
const MAX_RESPOSTAS = 10;

/** O que a página manda: qualquer campo pode ser qualquer coisa. */
export interface PedidoDeEnquete {
  pergunta?: unknown;
  opcoes?: unknown;
  multipla?: unknown;
  horas?: unknown;
}

export interface EnqueteValida {
  pergunta: string;
  opcoes: string[];
  multipla: boolean;
  horas: number;
}

export function validarEnquete(pedido: PedidoDeEnquete | null | undefined): Resultado<EnqueteValida> {
  const pergunta = limpar(pedido?.pergunta, PERGUNTA_MAX);
  if (!pergunta) return falha('Escreva a pergunta da enquete.');
  const respostas = Array.isArray(pedido?.opcoes) ? pedido.opcoes : [];
  // Blank answers go out before the count, so two filled boxes and three empty ones make a valid
  // poll of 2.
  const opcoes = respostas.map((resposta) => limpar(resposta, RESPOSTA_MAX)).filter(Boolean);
  if (opcoes.length < 2) return falha('A enquete precisa de pelo menos 2 respostas.');
  if (opcoes.length > MAX_RESPOSTAS) return falha('No máximo 10 respostas.');
  // Lowercasing is only for the comparison: "Sim" and "sim" collide, yet accepted answers keep
  // their own case.
  if (new Set(opcoes.map((opcao) => opcao.toLowerCase())).size < opcoes.length) {
    return falha('Há respostas repetidas.');
  }
  const pedidas = numero(pedido?.horas);
  // Only a listed duration passes: 72 stays 72, while 5 or a missing value gives 24.
  const horas = PRAZOS_ENQUETE.find((prazo) => prazo === pedidas) ?? PRAZO_PADRAO;
  return { ok: true, pergunta, opcoes, multipla: Boolean(pedido?.multipla), horas };
}

/** As respostas guardadas; o que não é uma lista de textos conta como nenhuma. */
export function lerOpcoes(json: string): string[] {
  try {
    const lidas: unknown = JSON.parse(json);
    return Array.isArray(lidas) && lidas.every((opcao) => typeof opcao === 'string') ? lidas : [];
  } catch {
    return [];
  }
}
