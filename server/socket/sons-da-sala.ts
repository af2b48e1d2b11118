import type { Participante } from '../../shared/protocolo/registros.ts';
import { falha } from '../../shared/protocolo/resultado.ts';
import type { Anuncios } from '../../shared/protocolo/tempo-real.ts';
import { EMOJI_PADRAO } from '../../shared/sons.ts';
import type { Base } from './contexto.ts';

/** O que se ouve num canal de voz além das vozes. Daqui sai só o aviso: cada aparelho toca o seu arquivo. */
export function ligarSonsDaSala(base: Base) {
  const { contas, salas, sons, voz, limites, ouvir, aConexao } = base;

  function tocar<Nome extends 'som:tocar' | 'som:entrada'>(canalId: string, nome: Nome, dados: Anuncios[Nome]): void {
    for (const { socketId } of voz.doCanal(canalId)) aConexao(socketId).emit(nome, dados);
  }

  ouvir('som:tocar', (conexao, { somId }) => {
    const quem = voz.participanteDoSocket(conexao.id);
    if (!quem) return falha('Entre num canal de voz para tocar um som.');
    const som = sons.buscar(somId);
    if (som?.sala_id !== quem.salaId) return falha('Esse som não existe mais.');
    if (!limites.temFicha('som', conexao)) return falha('Calma: espere um pouco antes do próximo som.');
    const { canalId, socketId, usuarioId, usuario } = quem;
    const { id, nome, emoji } = som;
    tocar(canalId, 'som:tocar', {
      somId: id,
      nome,
      emoji: emoji || EMOJI_PADRAO,
      canalId,
      socketId,
      usuarioId,
      usuario,
    });
    return { ok: true };
  });

  return {
    /** Todos no canal ouvem um doador chegar; não quem volta de uma queda, nem quem só trocou de aparelho. */
    tocarEntrada(salaId: string, { canalId, socketId, usuarioId }: Participante): void {
      if (salas.ehDm(salaId)) return;
      const conta = contas.buscarUsuario(usuarioId);
      if (!conta?.doadorEm || !conta.somEntrada) return;
      tocar(canalId, 'som:entrada', { canalId, socketId, usuarioId, v: conta.somEntrada });
    },
  };
}

export type SonsDaSala = ReturnType<typeof ligarSonsDaSala>;
