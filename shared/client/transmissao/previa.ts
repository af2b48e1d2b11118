/*
 * Wires two controls of a transmission: the button that opens the quality menu, and the preview of
 * the person's own screen with its on/off button. The menu keeps no quality of its own and reads
 * the caller's settings again each time it paints. The preview works everything out again in one
 * function, from the saved choice, the current track and whether the page is in front, then shows
 * or releases a cloned track. Both hand back their repaint function, because neither notices by
 * itself when the settings or the stream change elsewhere.
 */
import { dizerNoBotao } from '../botoes.ts';
import { el, naFrente } from '../dom.ts';
import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';
import { ICONES, icone } from '../icones.ts';
import { type Qualidade, qualidadeDe, textoQualidade } from './qualidade.ts';
import { criarSeletorQualidade } from './seletor.ts';

const CHAVE_PREVIA = 'quorbel.previa.v1';
const FPS_PREVIA = 30;

interface OpcoesDaQualidade {
  ajustes: () => Parameters<typeof qualidadeDe>[0];
  aoTrocar: (qualidade: Qualidade) => void;
}

/** O botão que diz a qualidade de agora e abre as outras. Uma escolha vale na hora, e o menu fica. */
export function ligarBotaoQualidade(botao: HTMLButtonElement, { ajustes, aoTrocar }: OpcoesDaQualidade) {
  // Null means closed. The controller removes both document listeners with a single abort.
  let aberto: { menu: HTMLElement; vigia: AbortController } | null = null;

  function pintar(): void {
    botao.textContent = textoQualidade(qualidadeDe(ajustes()));
    botao.ariaHasPopup = 'true';
    botao.ariaExpanded = String(aberto !== null);
  }
  function fechar(): void {
    if (!aberto) return;
    const { menu, vigia } = aberto;
    // Checked before the menu is removed, because removal takes the focus away from whatever was
    // inside it.
    const devolverFoco = menu.contains(document.activeElement);
    aberto = null;
    vigia.abort();
    menu.remove();
    if (devolverFoco) botao.focus({ preventScroll: true });
    pintar();
  }
  function abrir(): void {
    const seletor = criarSeletorQualidade(qualidadeDe(ajustes()), (qualidade) => {
      // The caller stores the choice first, since pintar reads it back through ajustes().
      aoTrocar(qualidade);
      pintar();
    });
    const titulo = 'Qualidade da transmissão';
    const menu = el(
      'div',
      { class: 'tx-menu', role: 'group', 'aria-label': titulo },
      el('div', { class: 'tx-menu-titulo' }, titulo),
      seletor,
    );
    const vigia = new AbortController();
    // Capturing on the document hears the event before the elements below it can stop it.
    const ouvir = { capture: true, signal: vigia.signal };
    const seFora = ({ target }: Event) => {
      // The button is left out: closing on its pointerdown would make the click that follows open
      // the menu again.
      if (target instanceof Node && !menu.contains(target) && !botao.contains(target)) fechar();
    };
    document.addEventListener('pointerdown', seFora, ouvir);
    const seEsc = (evento: KeyboardEvent) => {
      if (evento.key !== 'Escape') return;
      // Este Esc é só do menu: o palco e a conversa não o veem.
      evento.stopImmediatePropagation();
      fechar();
    };
    document.addEventListener('keydown', seEsc, ouvir);
    botao.before(menu);
    aberto = { menu, vigia };
    pintar();
    // Only possible once the menu is in the page, as a detached element cannot take focus.
    menu.querySelector<HTMLElement>('.ativo')?.focus({ preventScroll: true });
  }
  botao.addEventListener('click', (evento) => {
    evento.stopPropagation();
    if (aberto) fechar();
    else abrir();
  });
  pintar();
  return { pintar, fechar };
}

interface OpcoesDaPrevia {
  video: HTMLVideoElement;
  botao: HTMLButtonElement;
  stream: () => MediaStream | null;
}

/**
 * A própria tela, como os outros a veem, pelo menor custo: uma cópia de poucos quadros, e só com a página à frente.
 * Nada daqui muda o que os outros recebem.
 */
export function ligarPrevia({ video, botao, stream }: OpcoesDaPrevia): { aplicar: () => void } {
  // Anything but '0' counts as on, including nothing saved yet.
  let ligada = lerTextoLocal(CHAVE_PREVIA) !== '0';
  // The source track is kept beside its clone to tell when the stream has switched to another one.
  let copia: { trilha: MediaStreamTrack; de: MediaStreamTrack } | null = null;
  const titulo = el('b');
  const explicacao = el('span');
  const recado = el('div', { class: 'tx-previa-aviso', hidden: true }, titulo, explicacao);
  // Embaixo dos controles, que continuam à mão.
  video.after(recado);

  function soltar(): void {
    if (!copia) return;
    // Stops the clone alone; the source track goes on feeding the viewers.
    copia.trilha.stop();
    copia = null;
    video.pause();
    video.srcObject = null;
  }

  function mostrar(de: MediaStreamTrack): void {
    // aplicar runs on every focus change, so a clone that is still good is kept rather than made
    // again.
    if (copia?.de === de && copia.trilha.readyState === 'live') return;
    soltar();
    const trilha = de.clone();
    copia = { trilha, de };
    // Constraints on a clone leave the source at its own rate. If they are refused, the preview
    // simply runs at the rate it has.
    trilha.applyConstraints({ frameRate: { max: FPS_PREVIA } }).catch(() => {});
    video.srcObject = new MediaStream([trilha]);
    video.play().catch(() => {});
  }

  function aplicar(): void {
    const [trilha] = stream()?.getVideoTracks() ?? [];
    const aFrente = naFrente();
    const dica = ligada ? 'Esconder a prévia' : 'Mostrar a prévia';
    botao.replaceChildren(icone(ligada ? ICONES.olho : ICONES.olhoFechado));
    dizerNoBotao(botao, dica);
    botao.ariaPressed = String(!ligada);
    document.documentElement.classList.toggle('tx-poupando', trilha !== undefined && !aFrente);
    // Hidden with nothing on air, or when the preview is really showing. With a track, it appears
    // if the preview is off or the page is behind.
    recado.hidden = !trilha || (ligada && aFrente);
    titulo.textContent = ligada ? 'Prévia pausada' : 'Prévia desligada';
    explicacao.textContent = ligada
      ? 'Ela volta quando você voltar para o Quorbel.'
      : 'Quem assiste continua vendo normalmente.';
    if (trilha && ligada && aFrente) mostrar(trilha);
    else soltar();
  }

  botao.addEventListener('click', (evento) => {
    evento.stopPropagation();
    ligada = !ligada;
    gravarTextoLocal(CHAVE_PREVIA, ligada ? '1' : '0');
    aplicar();
  });
  // A window can lose focus while still visible, and visibilitychange does not fire then.
  for (const nome of ['focus', 'blur']) addEventListener(nome, aplicar);
  document.addEventListener('visibilitychange', aplicar);
  aplicar();
  return { aplicar };
}
