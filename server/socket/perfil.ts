import { buscarPessoa } from '../../shared/pessoa.ts';
import type { Base } from './contexto.ts';

/** Um nome, uma foto ou um nível novo aparecem na hora a quem convive com a pessoa. */
export function criarPerfilAoVivo({ salas, amigos, conexoes, paraUsuarios }: Base) {
  return function aoMudarPerfil(usuarioId: string): void {
    const pessoa = buscarPessoa(salas.db, usuarioId);
    if (!pessoa) return;
    const { usuario, cor, avatar } = pessoa;
    // As conversas e a voz já abertas usam o nome e a foto novos sem religar.
    for (const conexao of conexoes.da(usuarioId)) Object.assign(conexao.data.conta, { usuario, cor, avatar });
    const quem = new Set([usuarioId, ...salas.idsQueConvivemCom(usuarioId), ...amigos.idsDosAmigos(usuarioId)]);
    paraUsuarios([...quem]).emit('usuario:atualizado', { usuario: pessoa });
  };
}
