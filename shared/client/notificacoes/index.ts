import type { Conversa } from '../conversa/index.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { sons } from '../sons.ts';
import type { Trilha } from '../trilha/index.ts';
import { abrirCaminho } from '../ui/index.ts';
import { type AlvoDaNotificacao, criarNotificacoes } from './mensagens.ts';
import { criarPreferencias } from './preferencias.ts';
import { type Caminhos, criarPush } from './push.ts';

/** O que uma mensagem nova de qualquer conversa faz nesta página, e neste navegador sem ela. */
export function ligarNotificacoes(nucleo: Nucleo, { conversa, trilha }: { conversa: Conversa; trilha: Trilha }) {
  const { plataforma, pagina, ligacao, casca, aviso, trazer } = nucleo;
  const { notificar } = plataforma;
  const { euId, salaAtual, canalAtual, modo } = pagina;
  const preferencias = criarPreferencias();
  const push = criarPush(nucleo);

  async function abrir(alvo: AlvoDaNotificacao): Promise<void> {
    abrirCaminho();
    await conversa.verNovas(alvo);
  }
  const notificacoes = criarNotificacoes({
    preferencias,
    euId,
    vendo: (salaId, canalId) =>
      salaId === salaAtual() && (canalId === null || modo() === 'dm' || canalId === canalAtual()),
    lendo: conversa.lendo,
    silenciada: pagina.estaMuda,
    abrir,
    aoNaoLida: trilha.marcarNaoLida,
    inscrever: push.inscrever,
    notificar,
    aviso,
    recados: casca.recados,
  });
  ligacao.ouvir('notif:mensagem', notificacoes.aoMensagem);
  const abrirConversa = (salaId: string, pergunta: URLSearchParams) =>
    abrir({ salaId, canalId: pergunta.get('canal') });
  const caminhos: Caminhos = { sala: abrirConversa, dm: abrirConversa };
  push.aoAbrir(caminhos);
  // O navegador cala todo som até o primeiro gesto da pessoa.
  for (const gesto of ['pointerdown', 'keydown'] as const) {
    document.addEventListener(gesto, sons.destravar, { once: true });
  }

  return {
    iniciar(): void {
      // A cada começo o servidor recebe a inscrição de novo: ele pode ter perdido a dele.
      if (notificacoes.permissao() === 'granted') push.inscrever();
      else push.registrar();
      notificacoes.oferecerDepois();
    },
    mostrar: notificacoes.mostrar,
    /** O clique num aviso do sistema. */
    abrir,
    /** Uma notificação que leva a este nome do endereço abre isto, sem carregar a página de novo. */
    aoAbrir(nome: string, fazer: () => void): void {
      caminhos[nome] = fazer;
    },
    /** Antes de a sessão acabar: depois, o servidor não saberia mais de quem é este navegador. */
    sair: push.sair,
    async abrirAjustes(): Promise<void> {
      const modulo = await trazer(import('./ajustes.ts'));
      modulo?.abrirAjustesDeNotificacao({
        preferencias,
        notificacoes,
        push,
        eu: pagina.estado.eu,
        noNavegador: !notificar,
      });
    },
  };
}

export type Notificacoes = ReturnType<typeof ligarNotificacoes>;
