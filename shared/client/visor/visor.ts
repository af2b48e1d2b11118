/*
 * Builds a modal dialog around one image or video and returns the function that closes it. The
 * media sits on a stage beside a bar of buttons; images are also handed to criarZoom, which
 * reports the scale back to the label in the bar. One abort signal ties the key, load and zoom
 * listeners to the life of the dialog. The layer is opened before the source is set and the zoom
 * first applied, because zooming measures elements that are already laid out.
 */
import { baixarAnexo } from '../baixar.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone, svgIcone } from '../icones.ts';
import { semBaixar } from '../imagens.ts';
import { abrirCamada, estaPorCima } from '../ui/index.ts';
import { criarZoom } from './zoom.ts';

/**
 * The sign is appended to the same path as the handle, so it must be path data itself: M8 11h6
 * draws a bar through the centre of the circle.
 */
const lupa = (sinal: string) => svgIcone(`<circle cx="11" cy="11" r="6.5"/><path d="m20 20-4-4${sinal}"/>`);
const ICONES_VISOR = { menos: lupa('M8 11h6'), mais: lupa('M8 11h6M11 8v6') };

/**
 * Only images use fonte and previa, and fonte wins when both are given. With externo, the download
 * button gives way to one that opens that address.
 */
interface OpcoesDoVisor {
  /** A imagem como a página já a tem: aparece sem baixar de novo. */
  fonte?: string;
  /** Uma versão leve, enquanto a inteira vem. */
  previa?: string;
  /** O endereço de fora de onde a imagem veio. */
  externo?: string;
}

/** Mostra uma imagem ou um vídeo na janela inteira. Devolve como fechar. */
export function abrirVisor(
  url: string,
  tipo: string,
  nome: string,
  token: string | null,
  { fonte, previa, externo }: OpcoesDoVisor = {},
): () => void {
  const ehVideo = tipo.startsWith('video/');
  const vigia = new AbortController();
  const midia = ehVideo
    ? el('video', {
        class: 'visor-midia',
        controls: true,
        controlslist: semBaixar(token),
        autoplay: true,
        playsinline: true,
      })
    : el('img', { class: 'visor-midia', alt: nome, draggable: 'false' });
  const palco = el('div', { class: 'visor-palco' }, midia);
  const barra = el('div', { class: 'visor-barra' });
  const visor = el(
    'div',
    {
      class: 'visor',
      role: 'dialog',
      'aria-modal': 'true',
      'aria-label': nome || (ehVideo ? 'Vídeo' : 'Imagem'),
      tabindex: -1,
    },
    palco,
    barra,
  );

  function fechar(): void {
    // Closing can be asked for more than once; when the dialog is not in the document there is
    // nothing to undo.
    if (!visor.isConnected) return;
    vigia.abort();
    if (document.fullscreenElement === visor) document.exitFullscreen().catch(() => {});
    tirar();
  }
  // The whole dialog goes fullscreen, not just the media, so the bar stays visible. A refusal
  // leaves it as it was.
  const telaCheia = () =>
    (document.fullscreenElement ? document.exitFullscreen() : visor.requestFullscreen()).catch(() => {});
  const botaoDoVisor = (dica: string, conteudo: Node | string, aoClicar: () => unknown, classe = '') =>
    botao(conteudo, () => aoClicar(), { class: `visor-btn${classe && ` ${classe}`}`, title: dica, 'aria-label': dica });

  // The label and the zoom need each other: the click reads zoom only later, so the label can be
  // created first.
  const rotulo = botaoDoVisor('Tamanho real / caber na tela', '100%', () => zoom?.alternar(), 'visor-zoom');
  const zoom =
    midia instanceof HTMLImageElement
      ? criarZoom({
          visor,
          palco,
          imagem: midia,
          fechar,
          sinal: vigia.signal,
          // An image 2000 pixels wide shown at 1000 reads 50%; doubled, it reads 100%.
          aoMudar: (porCento) => {
            rotulo.textContent = `${porCento}%`;
          },
        })
      : null;
  const abrirFora = () => window.open(externo, '_blank', 'noopener,noreferrer');
  barra.append(
    ...(zoom
      ? [
          botaoDoVisor('Afastar (−)', icone(ICONES_VISOR.menos), zoom.afastar),
          rotulo,
          botaoDoVisor('Aproximar (+)', icone(ICONES_VISOR.mais), zoom.aproximar),
        ]
      : []),
    ...(document.fullscreenEnabled ? [botaoDoVisor('Tela cheia (F)', icone(ICONES.telaCheia), telaCheia)] : []),
    externo
      ? botaoDoVisor('Abrir o endereço original', icone(ICONES.abrir), abrirFora)
      : botaoDoVisor('Baixar', icone(ICONES.baixar), () => baixarAnexo(url, nome, token).catch(() => {})),
    botaoDoVisor('Fechar (Esc)', icone(ICONES.fechar), fechar),
  );
  if (!ehVideo) {
    visor.append(
      el('div', { class: 'visor-dica' }, 'Clique para ver no tamanho real · a rodinha aproxima · arraste para mover'),
    );
  } else {
    palco.addEventListener('click', ({ target }) => {
      // Clicks on the video and its controls must not close the dialog. For images, criarZoom
      // handles the click.
      if (target === palco) fechar();
    });
  }

  function carregar(): void {
    const trocarPor = (endereco: string) => {
      midia.src = endereco;
    };
    if (!ehVideo && fonte) {
      trocarPor(fonte);
      // Um endereço local pode já ter sido largado.
      midia.addEventListener('error', () => trocarPor(url), { once: true });
    } else if (!ehVideo && previa && previa !== url) {
      trocarPor(previa);
      const inteira = el('img');
      const trocar = () => {
        // A failed image is also complete, but has no width, so the preview stays. Comparing the
        // addresses stops the swap from repeating when midia loads again.
        if (inteira.complete && inteira.naturalWidth > 0 && midia.src !== inteira.src) trocarPor(inteira.src);
      };
      for (const uma of [midia, inteira]) uma.addEventListener('load', trocar, { signal: vigia.signal });
      inteira.src = url;
    } else trocarPor(url);
  }

  function aoTeclar(evento: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey } = evento;
    // Um diálogo pode ter-se aberto por cima, e nele se escreve.
    if (ctrlKey || metaKey || altKey || !estaPorCima(visor)) return;
    const comandos: Record<string, (() => unknown) | undefined> = { f: telaCheia, ...zoom?.teclas };
    const comando = comandos[key.toLowerCase()];
    if (!comando) return;
    evento.preventDefault();
    // Nada do que está por baixo pode responder à mesma tecla.
    evento.stopImmediatePropagation();
    comando();
  }
  // Capturing lets this run before the page's own key handlers, which stopImmediatePropagation
  // then silences.
  document.addEventListener('keydown', aoTeclar, { capture: true, signal: vigia.signal });
  const tirar = abrirCamada(visor, 'imagem', { aoEsc: fechar, aoCeder: fechar });
  carregar();
  zoom?.aplicar();
  return fechar;
}
