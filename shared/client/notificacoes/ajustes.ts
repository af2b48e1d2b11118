/*
 * Builds the dialog where a person chooses what may notify them on this device, system
 * notifications and groups of sounds, and tries the result. A switch writes straight to the
 * preferences through mudar, so closing the dialog has nothing left to save. In the browser a
 * status line also tells how far notifications reach: it combines the permission with the outcome
 * of the last push subscription, and is drawn again after a permission request or a renewed
 * subscription.
 */
import type { ContaPropria } from '../../protocolo/registros.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { type GruposDeSom, sons } from '../sons.ts';
import { modal, soToca } from '../ui/index.ts';
import type { criarNotificacoes } from './mensagens.ts';
import type { PreferenciasDeAviso } from './preferencias.ts';
import type { criarPush } from './push.ts';

/**
 * The first element is the key that gets written under sons in the preferences, so it has to match
 * a GruposDeSom key; the order here is the order of the switches on screen.
 */
const SONS: readonly [keyof GruposDeSom, string, string][] = [
  ['mensagem', 'Mensagens', 'Mensagem nova numa conversa que não está aberta.'],
  ['voz', 'Canal de voz', 'Você ou alguém entrando e saindo da voz em que você está.'],
  [
    'transmissao',
    'Transmissões',
    'Alguém começa ou termina de transmitir, entra ou sai da sua transmissão, e você entra ou sai de uma.',
  ],
];

const ESTADOS: Record<NotificationPermission, string> = {
  granted: '✅ Liberadas neste navegador — chegam até com a aba fechada.',
  denied: '⛔ Bloqueadas pelo navegador. Libere no cadeado ao lado do endereço do site.',
  default: 'O navegador ainda não deixou o Quorbel notificar.',
};
/**
 * Takes the place of ESTADOS.granted when permission was given but push has no subscription.
 */
const SO_ABERTO = '✅ Liberadas neste navegador, enquanto o Quorbel estiver aberto.';

function opcao(nome: string, dica: string, ligada: boolean, aoMudar: (ligada: boolean) => void): HTMLElement {
  // The handler reads marca.checked when the change happens, so aoMudar receives the new position
  // and not the initial ligada.
  const marca = el('input', {
    type: 'checkbox',
    role: 'switch',
    checked: ligada,
    onchange: () => aoMudar(marca.checked),
  });
  return el(
    'label',
    { class: 'ajuste' },
    el('span', { class: 'ajuste-texto' }, el('b', {}, nome), el('small', {}, dica)),
    marca,
  );
}

interface Opcoes {
  preferencias: PreferenciasDeAviso;
  notificacoes: ReturnType<typeof criarNotificacoes>;
  push: Pick<ReturnType<typeof criarPush>, 'inscrever' | 'inscrito'>;
  eu: ContaPropria | null;
  /** Só ele pergunta se pode avisar. */
  noNavegador: boolean;
}

/** O que avisa a pessoa, e como. */
export function abrirAjustesDeNotificacao({ preferencias, notificacoes, push, eu, noNavegador }: Opcoes): void {
  // This snapshot just sets the starting position of the switches. The sound handlers call ler()
  // again: after turning off voz and then mensagem, spreading this old grupos would switch voz
  // back on.
  const { sistema, sons: grupos } = preferencias.ler();
  const estado = el('div', { class: 'notif-estado', role: 'status' });
  async function pedirPermissao(): Promise<void> {
    // Stays disabled while the browser's question is open, so a second click can't ask again.
    permitir.disabled = true;
    await notificacoes.pedirPermissao();
    permitir.disabled = false;
    conferir();
  }
  const permitir = botao('Permitir notificações', pedirPermissao, { class: 'btn btn-primario' });
  function mostrarEstado(): void {
    const permissao = notificacoes.permissao();
    // With 'granted' and inscrito() false this gives SO_ABERTO; 'denied' and 'default' keep their
    // ESTADOS text whatever push says. Just 'default' brings the button, since that is the one
    // state in which the browser can still ask.
    const texto = permissao === 'granted' && !push.inscrito() ? SO_ABERTO : ESTADOS[permissao];
    estado.replaceChildren(texto, ...(permissao === 'default' ? [permitir] : []));
  }
  /** O navegador pode ter largado a inscrição desde a última vez. */
  async function conferir(): Promise<void> {
    // Drawn before the wait because inscrever may take up to its time limit; the second drawing
    // corrects the text if the answer changed inscrito().
    mostrarEstado();
    if (!noNavegador || notificacoes.permissao() !== 'granted') return;
    await push.inscrever();
    mostrarEstado();
  }
  conferir();

  modal({
    titulo: '🔔 Notificações e sons',
    sub: `Vale para este aparelho. Para calar uma sala só, ${soToca() ? 'segure o dedo nela' : 'clique nela com o botão direito'} e escolha "Silenciar".`,
    conteudo: el(
      'div',
      {},
      el('h4', {}, 'Notificações'),
      opcao(
        `Notificações do ${noNavegador ? 'navegador' : 'Windows'}`,
        `Mensagem nova aparece no canto da tela quando o Quorbel não está na frente${noNavegador ? '' : ' (inclusive minimizado na bandeja)'}.`,
        sistema,
        (ligada) => preferencias.mudar({ sistema: ligada }),
      ),
      noNavegador && 'Notification' in window && estado,
      el('h4', {}, 'Sons'),
      ...SONS.map(([grupo, nome, dica]) =>
        opcao(nome, dica, grupos[grupo], (ligado) =>
          preferencias.mudar({ sons: { ...preferencias.ler().sons, [grupo]: ligado } }),
        ),
      ),
    ),
    acoes: [
      {
        texto: 'Testar',
        aoClicar() {
          // Unlocking comes before playing, as the browser mutes sound until a gesture. The sample
          // notification has no alvo, so clicking it opens no conversation, and mostrar still
          // obeys the switch and the permission of this moment.
          sons.destravar();
          sons.mensagem();
          notificacoes.mostrar({
            titulo: 'Quorbel',
            corpo: 'É assim que as mensagens novas vão aparecer. 🔔',
            autor: eu ?? undefined,
          });
        },
      },
      { texto: 'Pronto', classe: 'btn-primario', aoClicar: (fechar) => fechar() },
    ],
  });
}
