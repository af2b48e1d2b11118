import type { Anuncios } from '../../shared/protocolo/tempo-real.ts';
import { juntarNaSala } from '../sala-cheia.ts';
import type { Conexao } from './conexoes.ts';
import type { Base } from './contexto.ts';

/**
 * Um voto ou uma reação mostra de novo os nomes de todos. Numa sala cheia, em que todo mundo responde ao mesmo aviso,
 * sai um destes por segundo de cada mensagem; quem clicou não espera pelos outros.
 */
export function criarVotosEReacoes(base: Base) {
  const { salas, paraOCanal, aConexao } = base;
  // Até chegar a vez, a mensagem pode ter mudado de outro jeito, ou não existir mais.
  const mostrarVotos = juntarNaSala(base, 'votos', (salaId, mensagemId) => {
    const mensagem = salas.mensagens.buscarMensagem(Number(mensagemId));
    if (mensagem) paraOCanal(salaId, mensagem.canal_id).emit('chat:editada', { salaId, mensagem });
  });
  const mostrarReacoes = juntarNaSala(base, 'reações', (salaId, qual) => {
    const mensagemId = Number(qual);
    const mensagem = salas.mensagens.mensagemDaSala(salaId, mensagemId);
    if (!mensagem) return;
    const canalId = mensagem.canal_id;
    const reacoes = salas.mensagens._reacoesDe([mensagemId]).get(mensagemId) ?? [];
    paraOCanal(salaId, canalId).emit('chat:reacoes', { salaId, canalId, mensagemId, reacoes });
  });

  return {
    votou({ id }: Conexao, aviso: Anuncios['chat:editada']): void {
      if (!mostrarVotos(aviso.salaId, String(aviso.mensagem.id))) aConexao(id).emit('chat:editada', aviso);
    },
    reagiu({ id }: Conexao, aviso: Anuncios['chat:reacoes']): void {
      if (!mostrarReacoes(aviso.salaId, String(aviso.mensagemId))) aConexao(id).emit('chat:reacoes', aviso);
    },
  };
}
