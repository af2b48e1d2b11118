import { falha } from '../../shared/protocolo/resultado.ts';
import type { Base } from './contexto.ts';

const CHAMOU_DEMAIS = 'Você já ligou várias vezes. Espere um pouco antes de tentar de novo.';

/** Ligar para alguém é entrar na voz da conversa e fazer tocar do outro lado: quanto toca, só os aparelhos sabem. */
export function ligarLigacaoDireta(base: Base) {
  const { amigos, voz, limites, ouvir, aoUsuario } = base;

  ouvir('dm:chamar', (conexao, { salaId }) => {
    const { conta } = conexao.data;
    const outro = amigos.outroDaDm(salaId, conta.id);
    if (!outro) return falha('Conversa não encontrada.');
    if (amigos.dmBloqueada(salaId)) return falha('Não é possível ligar para essa pessoa.');
    if (!limites.temFicha('chat', conexao)) return falha('Calma aí.');
    const participante = voz.participanteDoSocket(conexao.id);
    if (participante?.salaId !== salaId) return falha('Entre na chamada antes de ligar.');
    const { canalId } = participante;
    if (voz.doCanal(canalId).some(({ usuarioId }) => usuarioId === outro)) return { ok: true, jaEsta: true };
    // A linha de quem liga pode cair enquanto toca: de volta, a página chama de novo, e é a mesma ligação.
    const deVolta = Boolean(conexao.handshake.auth.anterior);
    const pode =
      limites.podeInterromper('ligar', conta.id, outro) ||
      (deVolta && limites.podeInterromper('ligarDeVolta', conta.id, outro));
    if (!pode) return falha(CHAMOU_DEMAIS);
    const de = amigos.usuarioPublico(conta.id);
    if (de) aoUsuario(outro, 'dm:chamada', { salaId, canalId, de });
    return { ok: true };
  });

  ouvir('dm:recusar', (conexao, { salaId, perdida }) => {
    const { conta } = conexao.data;
    const outro = amigos.outroDaDm(salaId, conta.id);
    const por = outro && amigos.usuarioPublico(conta.id);
    if (!por || amigos.dmBloqueada(salaId)) return;
    // Um computador que dormiu tocando só responde quando acorda: quem ligou já pode ter desistido, ou ter sido atendido
    // por outro aparelho.
    const espera = voz.doUsuario(outro, salaId).length > 0 && voz.doUsuario(conta.id, salaId).length === 0;
    if (espera) aoUsuario(outro, 'dm:recusada', { salaId, por, perdida });
    aoUsuario(conta.id, 'dm:chamada-fim', { salaId });
  });

  return {
    /** Os outros aparelhos de quem atendeu param de tocar. */
    aoEntrarNaVoz(salaId: string, usuarioId: string): void {
      const outro = amigos.outroDaDm(salaId, usuarioId);
      if (!outro) return;
      aoUsuario(usuarioId, 'dm:chamada-fim', { salaId });
      if (voz.doUsuario(outro, salaId).length > 0) limites.atendeu(usuarioId, outro);
    },

    /** A chamada acaba quando o canal dela fica vazio. */
    aoSairDaVoz(salaId: string, canalId: string): void {
      const conversa = amigos.ehDm(salaId);
      if (!conversa || voz.doCanal(canalId).length > 0) return;
      for (const id of [conversa.a_id, conversa.b_id]) aoUsuario(id, 'dm:chamada-fim', { salaId });
    },
  };
}

export type LigacaoDireta = ReturnType<typeof ligarLigacaoDireta>;
