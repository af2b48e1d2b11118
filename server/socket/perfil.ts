import { buscarPessoa } from '../../shared/pessoa.ts';
import { juntarPorChave, SALA_PEQUENA } from '../juntar.ts';
import type { Base } from './contexto.ts';

const INTERVALO_MS = 1000;

/** Um nome, uma foto ou um nível novo aparecem na hora a quem convive com a pessoa. */
export function criarPerfilAoVivo({ salas, amigos, voz, conexoes, config, paraUsuarios, log }: Base) {
  function mostrar(usuarioId: string): void {
    const pessoa = buscarPessoa(salas.db, usuarioId);
    if (!pessoa) return;
    // Só quem está ligado ouve; a outra instância, porém, ninguém aqui sabe quem está.
    const ligados = config.redisUrl ? undefined : conexoes.contas();
    const quem = new Set([
      usuarioId,
      ...salas.idsQueConvivemCom(usuarioId, ligados),
      ...amigos.idsDosAmigos(usuarioId),
    ]);
    paraUsuarios([...quem]).emit('usuario:atualizado', { usuario: pessoa });
  }

  /** Quem está em muitas salas cheias é visto por milhares de pessoas: as mudanças seguidas vão numa só. */
  const intervalo = (usuarioId: string): number => (salas.conviveComMaisDe(SALA_PEQUENA, usuarioId) ? INTERVALO_MS : 0);
  const avisar = juntarPorChave({ onde: 'perfil', log, intervalo }, mostrar);

  return function aoMudarPerfil(usuarioId: string): void {
    const pessoa = buscarPessoa(salas.db, usuarioId);
    if (!pessoa) return;
    const { id, usuario, cor, avatar } = pessoa;
    // As conversas e a voz já abertas usam o nome e a foto novos sem religar.
    for (const conexao of conexoes.da(id)) Object.assign(conexao.data.conta, { usuario, cor, avatar });
    voz.mudarPessoa({ id, usuario, cor, avatar });
    avisar(usuarioId);
  };
}
