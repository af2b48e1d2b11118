/*
 * Builds the settings panel for the overlay: an on/off switch, four segmented choices, the
 * unlocking shortcut and the notifications switch. Controls take their starting values from atuais
 * and write each change straight through mudar, so there is no separate save step. Turning the
 * overlay off leaves the other settings visible but inert. The shortcut recorder is the one part
 * with a running state, and it has to be stopped when the overlay is turned off or the panel is
 * destroyed.
 */
import { interruptor } from '../../shared/client/ajustes/pecas.ts';
import { el } from '../../shared/client/dom.ts';
import { segmentos } from '../../shared/client/ui/index.ts';
import { ATALHO_PADRAO } from '../../shared/regras/sobreposicao.ts';
import type { PainelDoApp } from '../ajustes.ts';
import { ouvirTeclas } from '../atalhos/gravar.ts';
import { aceleradorDoEvento, paraTexto } from '../atalhos/teclas.ts';
import { type EscolhasDaSobreposicao, OPCOES } from './preferencias.ts';

const linha = (titulo: string, controle: HTMLElement): HTMLElement =>
  el('div', { class: 'ajuste' }, el('span', { class: 'ajuste-texto' }, el('b', {}, titulo)), controle);

function escolha(titulo: string, campo: keyof typeof OPCOES, { atuais, mudar }: EscolhasDaSobreposicao): HTMLElement {
  const { faixa, marcar } = segmentos<string>(titulo, OPCOES[campo], (valor) => mudar({ [campo]: valor }));
  marcar(atuais()[campo]);
  return linha(titulo, faixa);
}

/** Grava a combinação que destrava a sobreposição. Só a casca sabe se ela está livre, e só quando a toma. */
function gravador(titulo: string, { atuais, mudar }: EscolhasDaSobreposicao) {
  // Doubles as the recording flag: non-null means keys are being listened to, and calling it stops
  // that.
  let calar: (() => void) | null = null;
  const tecla = el('button', { type: 'button', class: 'atalho-tecla', onclick: () => (calar ? parar() : gravar()) });

  function pintar(): void {
    tecla.textContent = calar ? 'Pressione as teclas…' : paraTexto(atuais().atalho);
    tecla.ariaLabel = `${titulo}: ${tecla.textContent}`;
    tecla.classList.toggle('gravando', calar !== null);
  }
  // Works with no recording under way too: it then only repaints the button, so callers need not
  // check first.
  function parar(): void {
    calar?.();
    calar = null;
    pintar();
  }
  function gravar(): void {
    calar = ouvirTeclas((apertada) => {
      const atalho = aceleradorDoEvento(apertada);
      // A key press that gives no shortcut keeps the recording going, except Escape, which ends it
      // with the old shortcut intact.
      if (atalho) mudar({ atalho });
      if (atalho || apertada.key === 'Escape') parar();
    }, parar);
    pintar();
  }
  const aoPadrao = () => {
    // Saved before parar, whose repaint reads the shortcut back from atuais.
    mudar({ atalho: ATALHO_PADRAO });
    parar();
  };
  const dica = `Voltar para ${paraTexto(ATALHO_PADRAO)}`;
  const padrao = el('button', { type: 'button', class: 'btn-link', title: dica, onclick: aoPadrao }, 'Padrão');
  pintar();
  return { linha: linha(titulo, el('span', { class: 'atalho-com-botao' }, tecla, padrao)), parar };
}

/** O que se escolhe do que aparece por cima do jogo, nas configurações do aplicativo. */
export function criarPainel(preferencias: EscolhasDaSobreposicao): PainelDoApp {
  const { atuais, mudar } = preferencias;
  const atalho = gravador('Atalho para destravar', preferencias);
  const ativar = interruptor('Ativar a sobreposição no jogo', '', (ligada) => {
    // pintar reads ligada from atuais, so the change has to be stored first.
    mudar({ ligada });
    pintar();
  });
  const avisos = interruptor('Mostrar notificações de mensagem na sobreposição', '', (notificacoes) =>
    mudar({ notificacoes }),
  );
  ativar.marca.checked = atuais().ligada;
  avisos.marca.checked = atuais().notificacoes;
  const resto = el(
    'div',
    { class: 'desta-maquina' },
    escolha('Quando mostrar', 'quando', preferencias),
    escolha('Tamanho do avatar', 'avatar', preferencias),
    escolha('Mostrar nomes', 'nomes', preferencias),
    escolha('Mostrar pessoas', 'pessoas', preferencias),
    atalho.linha,
    avisos.linha,
  );
  function pintar(): void {
    const desligada = !atuais().ligada;
    resto.classList.toggle('desligada', desligada);
    resto.inert = desligada;
    // An inert button can no longer be clicked to cancel, so a recording in progress would go on
    // capturing keys.
    if (desligada) atalho.parar();
  }
  pintar();

  return {
    el: el(
      'div',
      {},
      el('div', { class: 'desta-maquina' }, ativar.linha),
      resto,
      el(
        'p',
        { class: 'dica' },
        'Funciona com jogos em janela ou em "tela cheia sem bordas" (a maioria hoje). Em "tela cheia exclusiva" o Windows desenha o jogo por cima de tudo — troque para "sem bordas" nas opções de vídeo do jogo. Destravada, dá para arrastar o painel para onde quiser.',
      ),
    ),
    destruir: atalho.parar,
  };
}
