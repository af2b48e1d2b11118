import { randomBytes } from 'node:crypto';

/** O id de contas, salas, canais, cargos e categorias: 24 caracteres que cabem em qualquer endereço. */
export const novoId = (): string => randomBytes(18).toString('base64url');
