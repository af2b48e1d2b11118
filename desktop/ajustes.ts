import { interruptor } from '../shared/client/ajustes/pecas.ts';
import { el } from '../shared/client/dom.ts';
import { modal } from '../shared/client/ui/index.ts';
import type { Atalhos } from './atalhos/index.ts';
import { criarPainel } from './atalhos/painel.ts';
import type { DesktopStream, EstadoDoInicio } from './ponte.ts';

/** Um pedaço das configurações. `destruir` corre quando elas se fecham. */
export interface PainelDoApp {
  el: HTMLElement;
  destruir: () => void;
}

interface OpcoesDasConfiguracoes {
  atalhos: Atalhos;
  /** As dicas que dizem um atalho já são outras. */
  aoMudarAtalhos?: () => void;
  /** O que se escolhe do que aparece por cima do jogo. */
  sobreposicao: () => PainelDoApp;
}

const SEM_INICIO: EstadoDoInicio = { suportado: false, motivo: '', ligado: false, minimizado: true };

function painelDosAtalhos({ atalhos, aoMudarAtalhos }: OpcoesDasConfiguracoes): PainelDoApp {
  let pedidos = 0;
  // Quem termina de gravar solta os de antes e manda os novos: só vale o que se disser destes.
  async function mostrarErrosDe(pedido: ReturnType<Atalhos['pausar']>): Promise<void> {
    const este = ++pedidos;
    const erros = await pedido;
    if (este === pedidos) painel.mostrarErros(erros);
  }
  const painel = criarPainel({
    atalhos: atalhos.mapa(),
    aoMudar(mapa) {
      mostrarErrosDe(atalhos.salvar(mapa));
      aoMudarAtalhos?.();
    },
    aoGravar(gravando) {
      if (gravando) atalhos.pausar(true);
      else mostrarErrosDe(atalhos.pausar(false));
    },
  });
  // Quem abriu o aplicativo só ouviu que um deles foi recusado, e não qual.
  mostrarErrosDe(atalhos.aplicarAtalhos());
  return painel;
}

/** Abrir com o computador. O que não dá para mudar diz sempre por quê. */
function painelDoInicio(inicio: DesktopStream['inicio'] | undefined): HTMLElement {
  const abrir = interruptor('Abrir o Quorbel quando o Windows iniciar', '', definir);
  const esconder = interruptor('Começar minimizado, nos ícones ocultos', '', definir);
  const nota = el('p', { class: 'dica', role: 'status' });
  function pintar({ suportado, motivo, ligado, minimizado }: EstadoDoInicio): void {
    Object.assign(abrir.marca, { checked: ligado, disabled: !suportado });
    Object.assign(esconder.marca, { checked: minimizado, disabled: !suportado || !ligado });
    nota.textContent = motivo;
    nota.hidden = motivo === '';
  }
  async function esperar(pedido: Promise<EstadoDoInicio> | undefined, seFalhar: string): Promise<void> {
    abrir.marca.disabled = true;
    esconder.marca.disabled = true;
    const foco = document.activeElement;
    pintar((await pedido?.catch(() => null)) ?? { ...SEM_INICIO, motivo: seFalhar });
    // Desligada, a caixa perdeu o foco de quem usa o teclado.
    if (document.activeElement === document.body && foco instanceof HTMLElement) foco.focus();
  }
  function definir(): void {
    const escolha = { ligado: abrir.marca.checked, minimizado: esconder.marca.checked };
    esperar(inicio?.definir(escolha), 'Não consegui mudar essa opção no sistema.');
  }
  if (inicio) esperar(inicio.obter(), 'Não consegui ler essa configuração no sistema.');
  else pintar({ ...SEM_INICIO, minimizado: false, motivo: 'Abra pelo app do Quorbel para usar esta opção.' });
  return el('div', {}, el('div', { class: 'desta-maquina' }, abrir.linha, esconder.linha), nota);
}

const secao = (titulo: string, dica: string | null, painel: HTMLElement) =>
  el('section', {}, el('h4', {}, titulo), dica && el('p', { class: 'dica' }, dica), painel);

/** O que é deste computador, e não da conta. */
export function abrirConfiguracoes({ inicio }: Partial<DesktopStream>, opcoes: OpcoesDasConfiguracoes): void {
  const teclas = painelDosAtalhos(opcoes);
  const jogo = opcoes.sobreposicao();
  modal({
    titulo: 'Configurações do app',
    sub: 'Valem só neste computador.',
    largo: true,
    conteudo: el(
      'div',
      {},
      secao(
        'Atalhos de teclado',
        'Valem mesmo com o jogo na frente. Clique na tecla ao lado da ação e pressione a combinação (Esc cancela). Letras e números precisam de Ctrl, Alt ou Win; F1–F24, Insert, Home, End, Page Up/Down, Pause e o teclado numérico podem ficar sozinhos.',
        teclas.el,
      ),
      secao('Ao ligar o computador', null, painelDoInicio(inicio)),
      secao(
        'Sobreposição do jogo',
        'Mostra quem está no seu canal de voz por cima do jogo, com o anel verde em quem está falando.',
        jogo.el,
      ),
    ),
    acoes: [{ texto: 'Pronto', classe: 'btn-primario', aoClicar: (fechar) => fechar() }],
    aoFechar() {
      teclas.destruir();
      jogo.destruir();
    },
  });
}
