/*
 * Builds one tile of the wall, a video with title, status and control bar, and returns the handle
 * its owner drives it with. Sound and fullscreen state are not copied into variables: the buttons
 * are repainted from the video element and the document. Highlighting and closing are only
 * requested through callbacks; the tile changes when the owner calls back into the handle.
 */
import type { Transmissao } from '../../protocolo/registros.ts';
import { botaoDeIcone, dizerNoBotao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { type Aviso, ligarControlesFlutuantes } from '../ui/index.ts';

interface OpcoesDaJanela {
  nomeDe: (usuarioId: string) => string;
  /** A própria câmera, direto da captura. */
  local?: boolean;
  volume: number;
  aviso: Aviso;
  aoEscolherVolume: (volume: number) => void;
  aoDestacar: () => void;
  aoFechar: () => void;
}

function controle(dica: string, desenho: string, classe: string, aoClicar: () => void): HTMLButtonElement {
  return botaoDeIcone(dica, desenho, aoClicar, { class: `icone-btn tx-icone ${classe}` });
}

function pintar(alvo: HTMLButtonElement, dica: string, desenho: string, { classe = 'ativo', ligado = false }): void {
  alvo.classList.toggle(classe, ligado);
  dizerNoBotao(alvo, dica);
  alvo.replaceChildren(icone(desenho));
}

/** Um vídeo do mural, com os controles por cima. */
export function criarJanela(transmissao: Transmissao, opcoes: OpcoesDaJanela) {
  const { nomeDe, local = false, aviso } = opcoes;
  const { id, tipo, usuarioId, fonte } = transmissao;
  const camera = tipo === 'camera';
  const video = el('video', { autoplay: true, playsinline: true });
  video.volume = opcoes.volume;
  // The person's own camera starts muted, so they don't hear themselves.
  video.muted = local;

  const titulo = el('span', { class: 'mural-titulo' });
  const situacao = el('span', { class: 'palco-status mural-status', role: 'status' });
  const mudo = controle('Silenciar esta transmissão', ICONES.volume, 'tx-mudo', () => {
    // Only the flag flips here; the volumechange listener repaints the button.
    video.muted = !video.muted;
  });
  const volume = el('input', {
    type: 'range',
    class: 'palco-volume mural-volume',
    min: 0,
    max: 100,
    value: Math.round(video.volume * 100),
    'aria-label': 'Volume desta transmissão',
    oninput() {
      // The slider runs from 0 to 100 and the element from 0 to 1, so 30 becomes 0.3.
      video.volume = Number(volume.value) / 100;
      // Moving the slider of a muted tile means wanting to hear it; otherwise the level would
      // change in silence.
      video.muted = false;
      opcoes.aoEscolherVolume(video.volume);
    },
  });
  const foco = controle('Destacar esta janelinha', ICONES.destacar, 'mural-destacar', opcoes.aoDestacar);
  const inteira = controle('Tela cheia', ICONES.telaCheia, 'tx-tela-cheia', alternarTelaCheia);
  const raiz = el(
    'div',
    { class: ['mural-item', camera && 'camera', local && 'local'].filter(Boolean).join(' '), 'data-id': id },
    video,
    el(
      'div',
      { class: 'mural-topo' },
      el('span', { class: 'ao-vivo' }, camera ? 'câmera' : 'ao vivo'),
      titulo,
      situacao,
    ),
    el(
      'div',
      { class: 'mural-barra' },
      el('div', { class: 'mural-som' }, mudo, volume),
      el('span', { class: 'espaco' }),
      document.pictureInPictureEnabled && controle('Picture-in-picture', ICONES.pip, 'tx-pip', alternarJanelaSolta),
      foco,
      document.fullscreenEnabled && inteira,
      controle('Parar de assistir', ICONES.fechar, 'tx-fechar', opcoes.aoFechar),
    ),
  );

  // The browser may reject either request, for instance when the video has no metadata yet, so a
  // rejection becomes a notice instead of an unhandled error.
  async function alternarJanelaSolta(): Promise<void> {
    try {
      if (document.pictureInPictureElement === video) await document.exitPictureInPicture();
      else await video.requestPictureInPicture();
    } catch (erro) {
      aviso(`Picture-in-picture indisponível: ${(erro as Error).message}`, true);
    }
  }
  async function alternarTelaCheia(): Promise<void> {
    try {
      if (document.fullscreenElement === raiz) await document.exitFullscreen();
      else await raiz.requestFullscreen();
    } catch (erro) {
      aviso(`Tela cheia indisponível: ${(erro as Error).message}`, true);
    }
  }
  function pintarSom(): void {
    // Volume zero and muted look alike in the icon only. The label and the red class follow the
    // muted flag, since that is what the button flips: at volume 0 and not muted, it still offers
    // to silence.
    const calada = video.muted || video.volume === 0;
    mudo.replaceChildren(icone(calada ? ICONES.foneMudo : ICONES.volume));
    dizerNoBotao(mudo, video.muted ? 'Ouvir esta transmissão' : 'Silenciar esta transmissão');
    mudo.classList.toggle('ativo-perigo', video.muted);
  }
  // Nothing in the tile listens for fullscreen changes, and Esc leaves fullscreen without touching
  // the button, so the holder of the handle has to call this.
  function pintarTelaCheia(): void {
    const ligado = document.fullscreenElement === raiz;
    const [dica, desenho] = ligado ? ['Sair da tela cheia', ICONES.contrair] : ['Tela cheia', ICONES.telaCheia];
    pintar(inteira, dica, desenho, { ligado });
  }
  function nomear(): void {
    // Empty strings fall through as well: a screen with no source name uses its title, then the
    // generic word.
    const oQue = camera ? 'câmera' : fonte || transmissao.titulo || 'Transmissão';
    titulo.textContent = `${nomeDe(usuarioId)} · ${oQue}`;
    video.ariaLabel = titulo.textContent;
  }
  // This event fires for mute and for volume, whether a control or a script changed them, so one
  // listener keeps the button right.
  video.addEventListener('volumechange', pintarSom);
  if (document.fullscreenEnabled) video.addEventListener('dblclick', alternarTelaCheia);
  ligarControlesFlutuantes(raiz);
  nomear();

  return {
    transmissao,
    local,
    raiz,
    video,
    nomear,
    pintarTelaCheia,
    dizer(texto: string): void {
      situacao.textContent = texto;
      // O selo já diz isto.
      situacao.hidden = texto === 'ao vivo';
    },
    // Changes only the looks of this tile; keeping a single tile highlighted is up to the caller.
    destacar(ligado: boolean): void {
      raiz.classList.toggle('focado', ligado);
      pintar(foco, ligado ? 'Voltar ao tamanho da grade' : 'Destacar esta janelinha', ICONES.destacar, { ligado });
    },
    /** Sai da tela inteira e da página. */
    tirar(): void {
      // Checked first so that removing this tile doesn't throw another one out of fullscreen. A
      // failed exit is ignored because the tile leaves anyway.
      if (document.fullscreenElement === raiz) document.exitFullscreen().catch(() => {});
      // A janela solta ficaria aberta, e preta.
      if (document.pictureInPictureElement === video) document.exitPictureInPicture().catch(() => {});
      // Detaching does not stop the tracks: a local tile's capture goes on until its owner ends
      // it.
      video.srcObject = null;
      raiz.remove();
    },
  };
}

export type Janela = ReturnType<typeof criarJanela>;
