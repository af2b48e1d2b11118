import type { Conversa } from '../conversa/index.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { sons } from '../sons.ts';
import type { Trilha } from '../trilha/index.ts';
import { criarNotificacoes } from './mensagens.ts';

/** O que uma mensagem nova de qualquer conversa faz nesta página. */
export function ligarNotificacoes(
  { pagina, ligacao, casca, aviso }: Nucleo,
  { conversa, trilha }: { conversa: Conversa; trilha: Trilha },
) {
  const { euId, salaAtual, canalAtual, modo } = pagina;
  const notificacoes = criarNotificacoes({
    euId,
    vendo: (salaId, canalId) =>
      salaId === salaAtual() && (canalId === null || modo() === 'dm' || canalId === canalAtual()),
    silenciada: pagina.estaMuda,
    async abrir({ salaId, canalId }) {
      if (salaId !== salaAtual() && !(await conversa.abrirSala(salaId))) return;
      if (canalId && canalId !== canalAtual() && modo() === 'sala') await conversa.abrirCanal(canalId);
    },
    aoNaoLida: trilha.marcarNaoLida,
    aviso,
    recados: casca.recados,
  });
  ligacao.ouvir('notif:mensagem', notificacoes.aoMensagem);
  // O navegador cala todo som até o primeiro gesto da pessoa.
  for (const gesto of ['pointerdown', 'keydown'] as const) {
    document.addEventListener(gesto, sons.destravar, { once: true });
  }
  return { iniciar: notificacoes.iniciar };
}
