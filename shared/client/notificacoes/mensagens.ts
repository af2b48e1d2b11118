import type { ResumoDeNotificacao } from '../../protocolo/registros.ts';
import type { PessoaComFoto } from '../avatares.ts';
import { botao } from '../botoes.ts';
import { el, naFrente } from '../dom.ts';
import { gravarLocal, lerLocal } from '../guardado.ts';
import { sons } from '../sons.ts';
import type { Aviso } from '../ui/index.ts';
import type { PreferenciasDeAviso } from './preferencias.ts';

const CHAVE_PERGUNTOU = 'quorbel.notificacoes.perguntou';
/** Uma rajada na mesma sala faz um som só. */
const INTERVALO_MS = 4000;
const FAIXA_DEPOIS_MS = 4000;

export interface AlvoDaNotificacao {
  salaId: string;
  canalId: string | null;
}

export interface AvisoDoSistema {
  titulo: string;
  corpo: string;
  /** Sem alvo, o clique só traz a página para a frente. */
  alvo?: AlvoDaNotificacao;
  /** De quem ele fala, para quem mostra também a foto. */
  autor?: PessoaComFoto;
}

export interface OpcoesDasNotificacoes {
  preferencias: PreferenciasDeAviso;
  euId: () => string | null;
  /** A conversa está na tela. */
  vendo: (salaId: string, canalId: string | null) => boolean;
  /** O fim dela está à vista, e o que chega já está lido. */
  lendo: (salaId: string, canalId: string) => boolean;
  silenciada: (salaId: string) => boolean;
  abrir: (alvo: AlvoDaNotificacao) => void;
  /** Uma a mais por ler num canal de uma sala. As conversas diretas contam as suas. */
  aoNaoLida: (salaId: string, canalId: string, mensagemId: number) => void;
  /** Depois que o navegador deixa notificar. Falso quando nada vai chegar com a página fechada. */
  inscrever: () => Promise<boolean>;
  /** Quem avisa no lugar do navegador. */
  notificar?: (aviso: AvisoDoSistema) => void;
  aviso: Aviso;
  /** Onde a pergunta espera resposta. */
  recados: HTMLElement;
}

/** Quanto as outras páginas deste navegador esperam pela que está na frente. */
const ESPERA_MS = 150;
const TOMADA_MS = 5000;

/**
 * Se é desta página avisar da mensagem. De várias abertas no mesmo navegador só uma avisa, e nenhuma quando a pessoa já
 * lê a conversa em uma delas. Fora de um endereço seguro não há como combinar, e cada uma avisa por si.
 */
function tomar(mensagemId: number): Promise<boolean> {
  if (!navigator.locks) return Promise.resolve(true);
  return new Promise((responder) => {
    const guardar = (tomada: Lock | null) => {
      responder(tomada !== null);
      return tomada && new Promise((soltar) => setTimeout(soltar, TOMADA_MS));
    };
    navigator.locks.request(`quorbel.aviso.${mensagemId}`, { ifAvailable: true }, guardar).catch(() => responder(true));
  });
}

/** O que cada mensagem nova, de qualquer conversa, faz nesta página: um som, uma contagem, um aviso do sistema. */
export function criarNotificacoes(opcoes: OpcoesDasNotificacoes) {
  const { preferencias, euId, vendo, lendo, silenciada, abrir, aoNaoLida, inscrever, notificar, aviso, recados } =
    opcoes;
  const ultimaPorSala = new Map<string, number>();

  function permissao(): NotificationPermission {
    if (notificar) return 'granted';
    return 'Notification' in window ? Notification.permission : 'denied';
  }

  function mostrar(pedido: AvisoDoSistema): void {
    if (!preferencias.ler().sistema || permissao() !== 'granted') return;
    if (notificar) {
      notificar(pedido);
      return;
    }
    const { titulo, corpo, alvo } = pedido;
    const tag = alvo ? `sala-${alvo.salaId}` : 'quorbel';
    const comoMostrar = { body: corpo, icon: 'favicon.png', tag, renotify: true, silent: true };
    try {
      const notificacao = new Notification(titulo, comoMostrar);
      notificacao.onclick = () => {
        window.focus();
        if (alvo) abrir(alvo);
        notificacao.close();
      };
    } catch {
      // No celular só o trabalhador notifica; ele também traz a pessoa de volta a esta página.
      const url = alvo && `app?${new URLSearchParams({ sala: alvo.salaId, canal: alvo.canalId ?? '' })}`;
      navigator.serviceWorker?.ready
        .then((registro) => registro.showNotification(titulo, { ...comoMostrar, data: { url } }))
        .catch(() => {});
    }
  }

  /** Só a partir de um clique: fora dele, o navegador nem pergunta. */
  async function pedirPermissao(): Promise<NotificationPermission> {
    return permissao() === 'default' ? Notification.requestPermission().catch(permissao) : permissao();
  }

  async function aoMensagem({ salaId, sala, canal, mensagem }: ResumoDeNotificacao): Promise<void> {
    if (mensagem.usuario_id === euId() || silenciada(salaId)) return;
    const canalId = canal?.id ?? null;
    if (canalId && sala.tipo !== 'dm' && !lendo(salaId, canalId)) aoNaoLida(salaId, canalId, mensagem.id);
    if (vendo(salaId, canalId) && naFrente()) return void tomar(mensagem.id);
    if (!naFrente()) await new Promise((passar) => setTimeout(passar, ESPERA_MS));
    if (!(await tomar(mensagem.id))) return;

    const agora = Date.now();
    const repetida = agora - (ultimaPorSala.get(salaId) ?? 0) < INTERVALO_MS;
    ultimaPorSala.set(salaId, agora);
    if (!repetida) sons.mensagem();
    if (naFrente()) return;
    const lugar = sala.tipo === 'dm' ? '' : ` · ${sala.nome}${canal ? ` #${canal.nome}` : ''}`;
    const { usuario_id: id, usuario, cor, avatar, texto } = mensagem;
    mostrar({
      titulo: usuario + lugar,
      corpo: texto || 'Mandou uma mensagem.',
      alvo: { salaId, canalId },
      autor: { id, usuario, cor, avatar },
    });
  }

  /** Pergunta uma vez por aparelho; o navegador só deixa pedir depois de um clique. */
  function oferecer(): void {
    if (permissao() !== 'default' || lerLocal(CHAVE_PERGUNTOU, null) !== null) return;
    const responder = async (sim: boolean) => {
      faixa.remove();
      gravarLocal(CHAVE_PERGUNTOU, 1);
      const resposta = sim && (await pedirPermissao());
      if (resposta === 'granted') {
        const ate = (await inscrever()) ? 'das mensagens novas' : 'enquanto o Quorbel estiver aberto';
        aviso(`Pronto! Você vai ser avisado ${ate}.`);
      }
      if (resposta === 'denied') {
        aviso('O navegador bloqueou as notificações. Dá para liberar no cadeado da barra de endereço.', true);
      }
    };
    const resposta = (texto: string, classe: string, sim: boolean) =>
      botao(texto, () => responder(sim), { class: `btn ${classe}` });
    const faixa = el(
      'div',
      { class: 'notif-faixa', role: 'region', 'aria-label': 'Notificações' },
      el('span', {}, '🔔 Quer ser avisado das mensagens mesmo com o Quorbel fechado?'),
      resposta('Ativar notificações', 'btn-primario', true),
      resposta('Agora não', 'btn-fantasma', false),
    );
    recados.append(faixa);
  }

  return {
    aoMensagem,
    mostrar,
    permissao,
    pedirPermissao,
    oferecerDepois: () => setTimeout(oferecer, FAIXA_DEPOIS_MS),
  };
}
