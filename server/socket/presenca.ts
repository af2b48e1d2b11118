import * as bot from '../../shared/bot-musica.ts';
import type { StatusDePresenca, StatusEscolhido } from '../../shared/protocolo/registros.ts';
import type { Base } from './contexto.ts';
import { criarPresencaDasSalas, type VerStatus } from './presenca-das-salas.ts';

/** Como cada pessoa é vista: a mesma resposta em toda sala, conversa e lista de amigos. */
export function criarPresenca(base: Base) {
  const { contas, salas, amigos, voz, conexoes, aoUsuario, paraUsuarios } = base;
  const escolhidos = new Map<string, StatusEscolhido>();

  /** Quem pergunta por muita gente de uma vez olha a voz uma vez só. */
  function verAgora(): VerStatus {
    const parados = voz.quemEstaAfk();
    return (usuarioId) => {
      if (bot.eh(usuarioId)) return 'online';
      if (!conexoes.tem(usuarioId)) return 'offline';
      const escolhido = escolhidos.get(usuarioId) ?? 'online';
      if (escolhido === 'invisivel') return 'offline';
      return escolhido === 'online' && parados.has(usuarioId) ? 'ausente' : escolhido;
    };
  }

  const statusVisivel: VerStatus = (usuarioId) => verAgora()(usuarioId);
  const estaOnline = (usuarioId: string): boolean => statusVisivel(usuarioId) !== 'offline';
  const { presencasDaSala, contar } = criarPresencaDasSalas(base, { verAgora });

  /** Uma sala que ninguém vê não gasta a vez: quem a abre logo depois de se ligar recebe a lista na hora. */
  function avisarPresenca(salaId: string): void {
    if (conexoes.abertura(salaId)) contar(salaId);
  }

  /** Como cada pessoa foi vista por último; quem não está aqui foi visto fora. */
  const vistos = new Map<string, StatusDePresenca>();

  /**
   * A quem tem direito de saber: amigos, salas abertas e os outros aparelhos da própria pessoa. Quando nada mudou
   * para os outros eles não ouvem nada, ou o aviso contaria que alguém invisível acaba de chegar.
   */
  function avisarPresencaDeTodoJeito(usuarioId: string): void {
    const status = statusVisivel(usuarioId);
    if (status !== (vistos.get(usuarioId) ?? 'offline')) {
      const aviso = { usuarioId, status, online: status !== 'offline' };
      paraUsuarios(amigos.idsDosAmigos(usuarioId)).emit('amigos:presenca', aviso);
      for (const salaId of salas.idsDasSalasDoUsuario(usuarioId)) avisarPresenca(salaId);
      if (status === 'offline') vistos.delete(usuarioId);
      else vistos.set(usuarioId, status);
    }
    aoUsuario(usuarioId, 'perfil:status', { status: escolhidos.get(usuarioId) ?? 'online' });
  }

  return {
    statusVisivel,
    verAgora,
    estaOnline,
    presencasDaSala,
    avisarPresenca,
    avisarPresencaDeTodoJeito,
    contarOnline: (): number => conexoes.contas().filter(estaOnline).length,
    /** O que a pessoa escolheu vale para todos os aparelhos e fica lembrado enquanto ela estiver ligada. */
    lembrarStatus(usuarioId: string, status = contas.perfil.statusEscolhido(usuarioId)): void {
      escolhidos.set(usuarioId, status);
    },
    esquecerStatus: (usuarioId: string): boolean => escolhidos.delete(usuarioId),
  };
}

export type Presenca = ReturnType<typeof criarPresenca>;
