import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { VozDaPagina } from '../voz/index.ts';

/** O segundo clique de um duplo não desfaz o primeiro. */
const soUmaVez = (fazer: () => unknown) => (evento: MouseEvent) => {
  if (evento.detail < 2) fazer();
};

interface OpcoesDosBotoes {
  voz: VozDaPagina;
  podeCompartilhar: boolean;
  alternarTela: (onde?: { aqui: true }) => unknown;
  alternarCamera: () => unknown;
  /** Com o outro botão do mouse, escolhe qual. */
  escolherCamera: () => unknown;
}

/** A câmera e a tela na barra da chamada e na cabeça da conversa, e a tela sozinha numa conversa direta. */
export function ligarBotoes({ pagina, casca }: Nucleo, opcoes: OpcoesDosBotoes): void {
  const { voz, podeCompartilhar, alternarTela, alternarCamera, escolherCamera } = opcoes;
  const { estado } = pagina;
  const tela = (id: string) =>
    botao(icone(ICONES.tela), soUmaVez(alternarTela), { class: 'btn-icone', id, hidden: !podeCompartilhar });
  const camera = (id: string) =>
    el('button', {
      type: 'button',
      class: 'btn-icone',
      id,
      onclick: soUmaVez(alternarCamera),
      oncontextmenu(evento: Event) {
        evento.preventDefault();
        escolherCamera();
      },
    });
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

  function dizer(botao: HTMLElement, dica: string): void {
    botao.title = dica;
    botao.ariaLabel = dica;
  }
  function pintar(): void {
    const [noAr, ligada] = [estado.minhaTransmissao !== null, estado.minhaCamera !== null];
    for (const botao of Object.values(telas)) {
      botao.classList.toggle('ativo', noAr);
      dizer(botao, noAr ? 'Parar de compartilhar a tela' : 'Compartilhar tela');
    }
    for (const botao of Object.values(cameras)) {
      botao.classList.toggle('ativo', ligada);
      botao.replaceChildren(icone(ligada ? ICONES.camera : ICONES.cameraDesligada));
      if (ligada) dizer(botao, 'Desligar câmera (botão direito: trocar de câmera)');
      else dizer(botao, 'Ligar câmera (botão direito: escolher a câmera)');
    }
    rotulo.textContent = noAr ? 'Parar' : 'Transmitir tela';
    naConversa.classList.toggle('perigo', noAr);
    // Com um bloqueio não se transmite nem se liga.
    naConversa.hidden = !podeCompartilhar || (!noAr && !pagina.podeEscrever());
    dizer(naConversa, noAr ? 'Parar de compartilhar a tela' : 'Transmitir tela');
  }
  pintar();
  pagina.observar(['minhaTransmissao', 'minhaCamera', 'detalhe'], pintar);
}
