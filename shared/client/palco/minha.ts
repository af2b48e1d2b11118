/*
 * Builds the panel in which a person sees their own screen share: a muted preview, the viewer
 * count, and controls for quality, preview, fullscreen and stopping. The capture belongs to the
 * object passed in as tela; this code reads it and asks it to change or stop. The caller places
 * the panel and runs desenhar after state changes, which hides or shows the panel and refreshes
 * its texts. Fullscreen state is read from the document each time, not stored here.
 */
import { botao, dizerNoBotao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ligarBotaoQualidade, ligarPrevia } from '../transmissao/previa.ts';
import type { Qualidade } from '../transmissao/qualidade.ts';
import type { TelaDaPagina } from '../transmissao/tela.ts';
import { ligarControlesFlutuantes } from '../ui/index.ts';

function contar(espectadores: number): string {
  if (espectadores === 0) return 'Ninguém assistindo ainda';
  return espectadores === 1 ? '1 pessoa assistindo' : `${espectadores} pessoas assistindo`;
}

/** A tela que esta pessoa transmite, com quantos a veem e os seus controles. */
export function criarMinhaTela({ pagina, aviso }: Nucleo, tela: TelaDaPagina) {
  const { estado } = pagina;
  const video = el('video', { id: 'preview', autoplay: true, playsinline: true });
  // Muted so that captured sound is not played back to the person sharing it; browsers also let
  // muted video autoplay.
  video.muted = true;
  const fonte = el('span', { id: 'live-fonte' });
  const quantos = el('span');
  const espectadores = el('span', { id: 'live-espectadores', role: 'status' }, icone(ICONES.olho), quantos);
  const botaoQualidade = el('button', { type: 'button', class: 'btn btn-fantasma', id: 'btn-qualidade' });
  const botaoPrevia = el('button', { type: 'button', class: 'btn-icone tx-icone', id: 'btn-live-previa' });
  const inteira = el('button', {
    type: 'button',
    class: 'btn-icone tx-icone',
    id: 'btn-live-tela-cheia',
    onclick: alternarTelaCheia,
  });
  const painel = el(
    'section',
    { class: 'palco-live', id: 'palco-live', 'aria-label': 'Sua transmissão', hidden: true },
    video,
    el('div', { class: 'live-topo' }, el('span', { class: 'ao-vivo' }, 'ao vivo'), fonte, espectadores),
    el(
      'div',
      { class: 'live-controles' },
      botaoQualidade,
      botaoPrevia,
      document.fullscreenEnabled && inteira,
      botao('Parar transmissão', () => tela.parar(), { class: 'btn btn-perigo', id: 'btn-parar' }),
    ),
  );
  ligarControlesFlutuantes(painel);
  const qualidade = ligarBotaoQualidade(botaoQualidade, {
    ajustes: () => tela.ajustes,
    aoTrocar: trocarQualidade,
  });
  // A count, not a flag: if two quality changes overlap it goes 1, 2, 1, 0, and the preview is
  // offered no stream until the last one ends.
  let trocando = 0;
  const previa = ligarPrevia({
    video,
    botao: botaoPrevia,
    stream: () => (trocando > 0 ? null : tela.captura()),
  });
  /** O navegador levanta uma captura já aberta, mas só sem nenhuma cópia dela. */
  async function trocarQualidade(nova: Qualidade): Promise<void> {
    trocando++;
    // Must follow the increment and precede the change, so that the preview finds a null stream
    // and lets go of its copy first.
    previa.aplicar();
    // The decrement also runs when the change is rejected; otherwise stream() would return null
    // from then on.
    await tela.mudarQualidade(nova).finally(() => trocando--);
    previa.aplicar();
  }

  async function alternarTelaCheia(): Promise<void> {
    try {
      if (document.fullscreenElement === painel) await document.exitFullscreen();
      else await painel.requestFullscreen();
    } catch (erro) {
      aviso(`Tela cheia indisponível: ${(erro as Error).message}`, true);
    }
  }
  function pintarTelaCheia(): void {
    const ligada = document.fullscreenElement === painel;
    inteira.replaceChildren(icone(ligada ? ICONES.contrair : ICONES.telaCheia));
    dizerNoBotao(inteira, ligada ? 'Sair da tela cheia' : 'Tela cheia');
  }
  if (document.fullscreenEnabled) video.addEventListener('dblclick', alternarTelaCheia);
  // Esc leaves fullscreen without a click on the button, so the icon and label follow the
  // document's event.
  document.addEventListener('fullscreenchange', pintarTelaCheia);
  pintarTelaCheia();

  return {
    painel,
    video,
    /** Só na sala dela; a transmissão segue em qualquer tela. */
    desenhar(): void {
      const minha = estado.minhaTransmissao;
      const aqui = minha !== null && minha.salaId === pagina.salaAtual();
      if (!aqui) {
        qualidade.fechar();
        if (document.fullscreenElement === painel) document.exitFullscreen().catch(() => {});
      }
      painel.hidden = !aqui;
      // Also runs while the panel is hidden in another room, so the texts are already current on
      // return.
      if (minha) {
        const som = tela.som();
        fonte.textContent = minha.fonte;
        fonte.title = som ? `${minha.fonte} — ${som}` : '';
        quantos.textContent = String(minha.espectadores);
        espectadores.title = contar(minha.espectadores);
      }
      qualidade.pintar();
      previa.aplicar();
    },
  };
}
