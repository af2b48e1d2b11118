/*
 * Builds the dialog in which a person picks a screen or window, the quality and, on Linux, the app
 * whose sound goes along. The grid lists the sources of the open tab and reports the marked one to
 * abrirSeletor, which holds it until the person goes live. When the system has its own picker, the
 * grid is left out and the choice leaves with no source. Nothing is handed over on the click
 * itself: the choice is stored, the dialog closes, and its closing handler calls either aoEscolher
 * or aoDesistir.
 */
import { botao } from '../../shared/client/botoes.ts';
import { el } from '../../shared/client/dom.ts';
import { icone } from '../../shared/client/icones.ts';
import { DE_NOVO } from '../../shared/client/transmissao/icones.ts';
import {
  type AjustesDaTela,
  presetDeQualidade,
  qualidadeDe,
  salvar,
} from '../../shared/client/transmissao/qualidade.ts';
import { criarSeletorQualidade } from '../../shared/client/transmissao/seletor.ts';
import { marcarUm, modal } from '../../shared/client/ui/index.ts';
import type { AppComSom, DesktopStream } from '../ponte.ts';
import { type Fonte, listarFontes, rotuloDeAudio } from './fontes.ts';
import { criarEscolhaDeSomLinux } from './som-linux.ts';

/**
 * The const assertion keeps tipo as the literal 'screen' or 'window' that listarFontes accepts.
 * The objects themselves are the keys of the button map, so they are compared by identity.
 */
const ABAS = [
  {
    tipo: 'screen',
    nome: 'Telas',
    procurando: 'Procurando telas…',
    nenhuma: 'Nenhuma tela encontrada.',
    dica: 'A tela inteira. Se houver um jogo em tela cheia nela, o áudio sai isolado só do jogo.',
    dicaNoLinux: 'A tela inteira.',
    desenho: '🖥️',
  },
  {
    tipo: 'window',
    nome: 'Janelas',
    procurando: 'Procurando janelas…',
    nenhuma: 'Nenhuma janela aberta para transmitir.',
    dica: 'Só aquela janela — vídeo e áudio isolados do app, sem levar o resto do sistema.',
    dicaNoLinux: 'Só aquela janela.',
    desenho: '🪟',
  },
] as const;
type Aba = (typeof ABAS)[number];

interface OpcoesDaGrade {
  /**
   * Null means nothing is marked, as happens whenever the grid is drawn again.
   */
  aoMarcar: (fonte: Fonte | null) => void;
  irAoVivo: () => void;
}

/** As telas e as janelas deste computador, cada uma com a imagem dela e o som que a acompanha. */
function criarGrade(ponte: Partial<DesktopStream>, { aoMarcar, irAoVivo }: OpcoesDaGrade) {
  const linux = ponte.plataforma?.linux === true;
  const grade = el('div', { class: 'fontes-grade' });
  const dica = el('p', { class: 'dica' });
  // Clicking the tab already open does nothing. These handlers read aberta, declared further down,
  // which works because they run only on a click.
  const botoes = new Map(
    ABAS.map((aba) => [aba, botao(aba.nome, () => aba === aberta || abrir(aba), { class: 'aba' })]),
  );
  const abas = el('nav', { class: 'abas', 'aria-label': 'O que transmitir' }, ...botoes.values());
  let aberta: Aba = ABAS[0];
  // Number of the latest drawing, used to discard lists that arrive late.
  let vez = 0;

  function cartao(fonte: Fonte, telaCheia: boolean): HTMLElement {
    const { name, thumbnail, appIcon } = fonte;
    const marcar = () => {
      marcarUm(grade, este);
      aoMarcar(fonte);
    };
    // A double click sends its click events first, so the source is already marked when irAoVivo
    // runs.
    const este = el(
      'button',
      {
        type: 'button',
        class: 'escolha fonte',
        title: name,
        onclick: marcar,
        ondblclick: irAoVivo,
      },
      thumbnail
        ? el('img', { class: 'fonte-imagem', src: thumbnail, alt: '' })
        : el('span', { class: 'fonte-imagem', 'aria-hidden': 'true' }, aberta.desenho),
      el('span', { class: 'fonte-nome' }, appIcon && el('img', { src: appIcon, alt: '' }), el('b', {}, name)),
      el('small', {}, rotuloDeAudio(fonte, { linux, telaCheia })),
    );
    return este;
  }
  const dizer = (texto: string) => grade.replaceChildren(el('p', { class: 'vazio', role: 'status' }, texto));

  async function desenhar(): Promise<void> {
    // With tab 1 still loading as drawing 1, opening tab 2 makes vez 2; when the first list
    // arrives, 1 differs from 2 and it is dropped.
    const esta = ++vez;
    const { tipo, procurando, nenhuma } = aberta;
    // Clears the mark before the wait, so that a card no longer on view cannot be sent to air.
    aoMarcar(null);
    dizer(procurando);
    const fontes = await listarFontes(ponte, [tipo]);
    // Outra aba já está à vista.
    if (esta !== vez) return;
    const telaCheia = (ponte.procAudio?.fullscreenApps() ?? []).length > 0;
    // A listing that failed also arrives empty, so it shows this same message.
    if (fontes.length === 0) return dizer(nenhuma);
    grade.replaceChildren(...fontes.map((fonte) => cartao(fonte, telaCheia)));
    marcarUm(grade, null);
  }
  function abrir(aba: Aba): void {
    // Has to change before desenhar, which takes the kind and the texts from it.
    aberta = aba;
    marcarUm(abas, botoes.get(aba));
    grade.ariaLabel = aba.nome;
    dica.textContent = linux ? aba.dicaNoLinux : aba.dica;
    desenhar();
  }

  return {
    partes: [abas, grade, dica],
    abrir: () => abrir(ABAS[0]),
    desenhar,
  };
}

export interface Escolha {
  /** Nada quando quem pergunta qual é o sistema. */
  fonte: Fonte | null;
  /**
   * Null outside Linux, and also when the Linux list has no app selected.
   */
  somLinux: AppComSom | null;
}

interface OpcoesDoSeletor {
  ajustes: AjustesDaTela;
  /** O sistema tem a própria janela para escolher. */
  peloSistema: boolean;
  /** Fecha o diálogo. */
  sinal: AbortSignal | undefined;
  /**
   * Called after the dialog has closed, and never together with aoDesistir.
   */
  aoEscolher: (escolha: Escolha) => void;
  aoDesistir: () => void;
}

/** O que vai ao ar, com que som e em que qualidade. */
export function abrirSeletor(ponte: Partial<DesktopStream>, opcoes: OpcoesDoSeletor): void {
  const { ajustes, peloSistema, sinal, aoEscolher, aoDesistir } = opcoes;
  const linux = ponte.plataforma?.linux === true;
  // The person edits this value; ajustes is written only in irAoVivo, so cancelling leaves the
  // earlier quality in force.
  const qualidade = qualidadeDe(ajustes);
  const som = linux ? criarEscolhaDeSomLinux(ponte.audioLinux) : null;
  let fonte: Fonte | null = null;
  // Stays null until the person goes live, which is how the closing handler tells a choice from a
  // withdrawal.
  let escolha: Escolha | null = null;

  function irAoVivo(): void {
    // With a grid, a source is required; with the system's picker, fonte is null by design and the
    // real source is asked for later.
    if (!fonte && !peloSistema) return;
    // Changes the caller's own object, so the broadcast that starts after closing already reads
    // the new quality.
    salvar(Object.assign(ajustes, presetDeQualidade(qualidade.altura, qualidade.fps)));
    escolha = { fonte, somLinux: som?.valor() ?? null };
    fechar();
  }
  const transmitir = botao('Transmitir ao vivo', irAoVivo, { class: 'btn btn-primario', disabled: !peloSistema });
  const grade = peloSistema
    ? null
    : criarGrade(ponte, {
        irAoVivo,
        aoMarcar(marcada) {
          fonte = marcada;
          transmitir.disabled = !marcada;
          // Marking a window moves the Linux sound to the app that matches its name; marking a
          // screen leaves the selected sound alone.
          if (marcada && !marcada.isScreen) som?.acompanhar(marcada.name);
        },
      });

  const conteudo = el(
    'div',
    { class: 'form' },
    !linux &&
      !ponte.procAudio?.available &&
      el(
        'p',
        { class: 'caixa-erro', role: 'alert' },
        el('b', {}, 'Áudio isolado indisponível nesta versão.'),
        ' O som vem da saída padrão do Windows e leva junto o navegador, os outros programas de conversa e as notificações.',
      ),
    ...(grade?.partes ?? [
      el(
        'p',
        { class: 'dica' },
        'Ao clicar em "Transmitir ao vivo", o sistema abre a janela dele para você escolher a tela ou a janela.',
      ),
    ]),
    el('div', { class: 'fontes-opcoes' }, som?.elemento, criarSeletorQualidade(qualidade)),
  );
  // The refresh button exists only with the grid. It redraws the open tab and so removes the mark,
  // which disables the transmit button.
  const acoes = el(
    'div',
    { class: 'modal-acoes' },
    grade && botao([icone(DE_NOVO), 'Atualizar'], grade.desenhar),
    botao('Cancelar', () => fechar()),
    transmitir,
  );
  const partes = new DocumentFragment();
  partes.append(conteudo, acoes);
  const fechar = modal({
    titulo: 'Compartilhar tela',
    cede: true,
    conteudo: partes,
    ...(grade && { classe: 'fontes' }),
    // Cancelling, an abort and going live all end here, so the caller hears back through a single
    // path.
    aoFechar: () => (escolha ? aoEscolher(escolha) : aoDesistir()),
  });
  // Aborting closes the dialog with no choice stored, so it counts as giving up.
  sinal?.addEventListener('abort', fechar);
  // Opens on the screens tab and starts the first listing, once the dialog is in place to show its
  // progress.
  grade?.abrir();
}
