import { randomBytes } from 'node:crypto';

/** O id de contas, salas, canais, cargos e categorias: 24 caracteres que cabem em qualquer endereço. */
export const novoId = (): string => randomBytes(18).toString('base64url');

/** Sem 0, 1, I, L e O, que se confundem quando alguém dita o código ou o lê num extrato. */
export const ALFABETO = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789';

/** Um código curto que gente lê e digita. */
export const gerarCodigo = (tamanho: number): string =>
  Array.from(randomBytes(tamanho), (byte) => ALFABETO[byte % ALFABETO.length]).join('');
