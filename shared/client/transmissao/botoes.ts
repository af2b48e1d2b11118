/*
 * Places the camera and screen-share controls and keeps their look in step with the page state. A
 * click only calls a callback from opcoes and paints nothing itself. When minhaTransmissao,
 * minhaCamera or detalhe changes, pintar reads the state again and redraws the buttons together,
 * so the copies in different places can't disagree.
 */
import { botao, dizerNoBotao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { aoPedirMenu, soToca } from '../ui/index.ts';
import type { VozDaPagina } from '../voz/index.ts';

/** O segundo clique de um duplo não desfaz o primeiro. */
const soUmaVez = (fazer: () => unknown) => (evento: MouseEvent) => {
  // detail counts clicks in a row: the first has 1 and passes, the second of a double click has 2
  // and is dropped. A click made with the keyboard has 0, so it passes too.
  if (evento.detail < 2) fazer();
};

interface OpcoesDosBotoes {
  voz: VozDaPagina;
  podeCompartilhar: boolean;
  alternarTela: (onde?: { aqui: true }) => unknown;
  alternarCamera: () => unknown;
  /** Com o outro botão do mouse, ou segurando, escolhe qual. */
  escolherCamera: () => unknown;
}

/** A câmera e a tela na barra da chamada e na cabeça da conversa, e a tela sozinha numa conversa direta. */
export function ligarBotoes({ plataforma, pagina, casca }: Nucleo, opcoes: OpcoesDosBotoes): void {
  const { voz, podeCompartilhar, alternarTela, alternarCamera, escolherCamera } = opcoes;
  const { estado } = pagina;
  // soUmaVez calls its function with no arguments, so the click event never reaches alternarTela
  // as its onde; only the conversation button passes a place.
  const tela = (id: string) =>
    botao(icone(ICONES.tela), soUmaVez(alternarTela), { class: 'btn-icone', id, hidden: !podeCompartilhar });
  function camera(id: string): HTMLElement {
    const dela = el('button', { type: 'button', class: 'btn-icone', id, onclick: soUmaVez(alternarCamera) });
    aoPedirMenu(dela, escolherCamera);
    return dela;
  }
  // An element can sit in one place only, so each place gets its own pair, keyed by the onde that
  // voz passes in.
  const cameras = { '': camera('btn-camera'), '-topo': camera('btn-camera-topo') };
  const telas = { '': tela('btn-transmitir-voz'), '-topo': tela('btn-transmitir-voz-topo') };
  voz.acrescentarBotoes((onde) => [cameras[onde], telas[onde]]);
  const rotulo = el('span', { class: 'rotulo' });
  const naConversa = botao(
    [icone(ICONES.tela), rotulo],
    soUmaVez(() => alternarTela({ aqui: true })),
    { class: 'cabecalho-acao', id: 'btn-transmitir', 'data-modos': 'dm' },
  );
  casca.cabecalho.append(naConversa);

  function pintar(): void {
    const [noAr, ligada] = [estado.minhaTransmissao !== null, estado.minhaCamera !== null];
    const dica = noAr ? 'Parar de compartilhar a tela' : 'Compartilhar tela';
    for (const botao of Object.values(telas)) {
      botao.classList.toggle('ativo', noAr);
      // A platform without comAtalho, or with no shortcut text to give, falls back to the plain
      // hint.
      dizerNoBotao(botao, plataforma.comAtalho?.(dica, 'transmitir') ?? dica);
    }
    const gesto = soToca() ? 'segure' : 'botão direito';
    for (const botao of Object.values(cameras)) {
      botao.classList.toggle('ativo', ligada);
      botao.replaceChildren(icone(ligada ? ICONES.camera : ICONES.cameraDesligada));
      if (ligada) dizerNoBotao(botao, `Desligar câmera (${gesto}: trocar de câmera)`);
      else dizerNoBotao(botao, `Ligar câmera (${gesto}: escolher a câmera)`);
    }
    rotulo.textContent = noAr ? 'Parar' : 'Transmitir tela';
    naConversa.classList.toggle('perigo', noAr);
    // Com um bloqueio não se transmite nem se liga.
    naConversa.hidden = !podeCompartilhar || (!noAr && !pagina.podeEscrever());
    dizerNoBotao(naConversa, noAr ? 'Parar de compartilhar a tela' : 'Transmitir tela');
  }
  // The camera buttons are created with no icon or hint, so this first call has to fill them
  // before any change arrives.
  pintar();
  pagina.observar(['minhaTransmissao', 'minhaCamera', 'detalhe'], pintar);
}
