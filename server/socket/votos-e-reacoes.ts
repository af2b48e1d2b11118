import type { Anuncios } from '../../shared/protocolo/tempo-real.ts';
import { juntarPorChave, SALA_PEQUENA } from '../juntar.ts';
import type { Conexao } from './conexoes.ts';
import type { Base } from './contexto.ts';

const INTERVALO_MS = 1000;

/**
 * Um voto ou uma reação mostra de novo os nomes de todos. Numa sala cheia, em que todo mundo responde ao mesmo aviso,
 * sai um destes por segundo de cada mensagem; quem clicou não espera pelos outros.
 */
export function criarVotosEReacoes({ salas, paraOCanal, aConexao, log }: Base) {
  function juntar(onde: string, mostrar: (salaId: string, mensagemId: number) => void) {
    const intervalo = (chave: string): number =>
      salas.idsDosMembros(chave.split(' ')[0] ?? '').length > SALA_PEQUENA ? INTERVALO_MS : 0;
    const pedir = juntarPorChave({ onde, log, intervalo }, (chave) => {
      const [salaId = '', mensagemId] = chave.split(' ');
      mostrar(salaId, Number(mensagemId));
    });
    return (salaId: string, mensagemId: number) => pedir(`${salaId} ${mensagemId}`);
  }

  // Até chegar a vez, a mensagem pode ter mudado de outro jeito, ou não existir mais.
  const mostrarVotos = juntar('votos', (salaId, mensagemId) => {
    const mensagem = salas.mensagens.buscarMensagem(mensagemId);
    if (mensagem) paraOCanal(salaId, mensagem.canal_id).emit('chat:editada', { salaId, mensagem });
  });
  const mostrarReacoes = juntar('reações', (salaId, mensagemId) => {
    const mensagem = salas.mensagens.mensagemDaSala(salaId, mensagemId);
    if (!mensagem) return;
    const canalId = mensagem.canal_id;
    const reacoes = salas.mensagens._reacoesDe([mensagemId]).get(mensagemId) ?? [];
    paraOCanal(salaId, canalId).emit('chat:reacoes', { salaId, canalId, mensagemId, reacoes });
  });

  return {
    votou({ id }: Conexao, aviso: Anuncios['chat:editada']): void {
      if (!mostrarVotos(aviso.salaId, aviso.mensagem.id)) aConexao(id).emit('chat:editada', aviso);
    },
    reagiu({ id }: Conexao, aviso: Anuncios['chat:reacoes']): void {
      if (!mostrarReacoes(aviso.salaId, aviso.mensagemId)) aConexao(id).emit('chat:reacoes', aviso);
    },
  };
}
