import type { StatusDePresenca, StatusEscolhido } from '../protocolo/registros.ts';
import { el } from './dom.ts';

type IdDeStatus = StatusDePresenca | StatusEscolhido;

interface InfoDeStatus<Id extends IdDeStatus = IdDeStatus> {
  id: Id;
  nome: string;
  cor: string;
  descricao: string;
}

/** Os status que uma pessoa pode escolher, na ordem do menu. */
export const STATUS: readonly InfoDeStatus<StatusEscolhido>[] = [
  { id: 'online', nome: 'Online', cor: '#3ba55c', descricao: 'Todo mundo vê que você está aqui.' },
  {
    id: 'ocupado',
    nome: 'Ocupado',
    cor: '#ed4245',
    descricao: 'Continua tudo funcionando; é um recado de que você está no meio de algo.',
  },
  { id: 'ausente', nome: 'Ausente', cor: '#faa61a', descricao: 'Para quando você está longe do teclado.' },
  {
    id: 'invisivel',
    nome: 'Invisível',
    cor: '#747f8d',
    descricao: 'Você aparece offline para todo mundo, mas continua recebendo tudo.',
  },
];

const OFFLINE: InfoDeStatus = { id: 'offline', nome: 'Offline', cor: '#747f8d', descricao: '' };
const TODOS: readonly InfoDeStatus[] = [...STATUS, OFFLINE];

/** O status de um registro de pessoa; os antigos trazem só a marca `online`. */
export function de(pessoa: { status?: IdDeStatus; online?: boolean } | null | undefined): IdDeStatus {
  return pessoa?.status ?? (pessoa?.online ? 'online' : 'offline');
}

export const info = (status: string | null | undefined): InfoDeStatus =>
  TODOS.find(({ id }) => id === status) ?? OFFLINE;

export const rotulo = (status: string | null | undefined): string => info(status).nome;

/** Pinta a bolinha de presença; a forma também muda, para quem não distingue as cores. */
export function pintar(ponto: HTMLElement | null | undefined, status: string | null | undefined): void {
  if (!ponto) return;
  const { id, nome } = info(status);
  ponto.classList.remove(...TODOS.map((outro) => `st-${outro.id}`));
  ponto.classList.add(`st-${id}`);
  ponto.title = nome;
}

export function bolinha(status: string | null | undefined): HTMLElement {
  const ponto = el('span', { class: 'status' });
  pintar(ponto, status);
  return ponto;
}
