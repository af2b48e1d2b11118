/** A conta do bot de música: a mesma em todas as salas, e ninguém entra nela. */
export const ID = 'bot-musica';
export const NOME = 'Bot de Música';
export const EMAIL = 'bot-musica@quorbel.invalid';
export const COR = '#1db954';

/** No canal de voz o bot não tem conexão: aparece com este prefixo e o id da sala. */
export const PREFIXO_SOCKET = 'bot-musica:';

let avatar: string | null = null;

export const eh = (usuarioId: string | null | undefined): boolean => usuarioId === ID;
export const socketDaSala = (salaId: string): string => PREFIXO_SOCKET + salaId;
export const ehSocket = (socketId: unknown): boolean =>
  typeof socketId === 'string' && socketId.startsWith(PREFIXO_SOCKET);

export function definirAvatar(caminho: string | null | undefined): void {
  avatar = caminho || null;
}

/** O bot na forma em que os serviços conhecem uma pessoa. */
export const usuario = () => ({ id: ID, usuario: NOME, cor: COR, avatar });
