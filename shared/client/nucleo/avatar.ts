import { quorbelApi } from '../api.ts';
import { criarAvatar, type PessoaComFoto } from '../avatares.ts';

/** O avatar de uma pessoa, com as fotos que esta página pode pedir. */
export const avatar = (pessoa: PessoaComFoto, classe?: string): HTMLElement =>
  criarAvatar(pessoa, classe, quorbelApi.avatarUrl);
export type Avatar = typeof avatar;
