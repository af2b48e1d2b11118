const PASSO = 1.5;
/** Uma imagem quase do tamanho da tela ganha mais dobrando do que indo ao tamanho real. */
const QUASE_REAL = 1.05;
const ARRASTO_MIN = 5;
const PIXELS_POR_LINHA = 33;

interface Ponto {
  x: number;
  y: number;
}

export interface OpcoesDoZoom {
  visor: HTMLElement;
  palco: HTMLElement;
  imagem: HTMLImageElement;
  fechar: () => void;
  /** Termina junto com o visor. */
  sinal: AbortSignal;
  /** Quanto da imagem de verdade se vê: 100 é um pixel dela por pixel da tela. */
  aoMudar: (porCento: number) => void;
}

const distancia = (um: Ponto, outro: Ponto) => Math.hypot(um.x - outro.x, um.y - outro.y);
const prender = (valor: number, folga: number) => Math.max(Math.min(valor, folga), -folga);

/** Aproximar e mover uma imagem com o ponteiro, os dedos ou o teclado. Ela nunca sai da tela. */
export function criarZoom({ visor, palco, imagem, fechar, sinal, aoMudar }: OpcoesDoZoom) {
  /** 1 é caber na tela. */
  let escala = 1;
  let [x, y] = [0, 0];
  const ponteiros = new Map<number, Ponto>();
  let comecou: { em: EventTarget | null; onde: Ponto } | null = null;
  let mexeu = false;
  let entreDedos = 0;

  const real = () => imagem.naturalWidth / imagem.offsetWidth || 1;

  function aplicar(): void {
    x = prender(x, Math.max((imagem.offsetWidth * escala - palco.clientWidth) / 2, 0));
    y = prender(y, Math.max((imagem.offsetHeight * escala - palco.clientHeight) / 2, 0));
    imagem.style.transform = escala === 1 ? '' : `translate(${x}px, ${y}px) scale(${escala})`;
    visor.classList.toggle('ampliado', escala > 1);
    aoMudar(Math.round((escala / real()) * 100));
  }

  /** O ponto da imagem sob o ponteiro continua sob ele. */
  function zoomPara(pedida: number, ponto?: Ponto): void {
    const nova = Math.max(Math.min(pedida, Math.max(4, 4 * real())), 1);
    const { left, top, width, height } = palco.getBoundingClientRect();
    const dx = ponto ? ponto.x - left - width / 2 : 0;
    const dy = ponto ? ponto.y - top - height / 2 : 0;
    x = nova === 1 ? 0 : dx - ((dx - x) * nova) / escala;
    y = nova === 1 ? 0 : dy - ((dy - y) * nova) / escala;
    escala = nova;
    aplicar();
  }
  const alternar = (ponto?: Ponto) => zoomPara(escala > 1 ? 1 : real() > QUASE_REAL ? real() : 2, ponto);
  const aproximar = () => zoomPara(escala * PASSO);
  const afastar = () => zoomPara(escala / PASSO);

  function aoApertar(evento: PointerEvent): void {
    if (evento.button !== 0) return;
    const onde = { x: evento.clientX, y: evento.clientY };
    ponteiros.set(evento.pointerId, onde);
    mexeu = ponteiros.size > 1;
    if (ponteiros.size === 1) comecou = { em: evento.target, onde };
    const [um, outro] = ponteiros.values();
    entreDedos = um && outro ? distancia(um, outro) : 0;
    try {
      // Daqui em diante o alvo é o palco, e por isso se lembra em que a pressão começou.
      palco.setPointerCapture(evento.pointerId);
    } catch {
      // O ponteiro já se foi.
    }
  }

  function aoMover(evento: PointerEvent): void {
    const antes = ponteiros.get(evento.pointerId);
    if (!antes || !comecou) return;
    const agora = { x: evento.clientX, y: evento.clientY };
    ponteiros.set(evento.pointerId, agora);
    const [um, outro] = ponteiros.values();
    if (um && outro) {
      const nova = distancia(um, outro);
      if (entreDedos > 0) zoomPara((escala * nova) / entreDedos, { x: (um.x + outro.x) / 2, y: (um.y + outro.y) / 2 });
      entreDedos = nova;
      return;
    }
    if (!mexeu && distancia(agora, comecou.onde) < ARRASTO_MIN) return;
    mexeu = true;
    if (escala === 1) return;
    x += agora.x - antes.x;
    y += agora.y - antes.y;
    visor.classList.add('arrastando');
    aplicar();
  }

  function aoSoltar({ pointerId }: PointerEvent): void {
    ponteiros.delete(pointerId);
    visor.classList.remove('arrastando');
  }

  const ouvir = { signal: sinal };
  palco.addEventListener('pointerdown', aoApertar, ouvir);
  palco.addEventListener('pointermove', aoMover, ouvir);
  for (const fim of ['pointerup', 'pointercancel'] as const) palco.addEventListener(fim, aoSoltar, ouvir);
  palco.addEventListener(
    'click',
    ({ clientX, clientY }) => {
      if (mexeu) return;
      if (comecou?.em === imagem) alternar({ x: clientX, y: clientY });
      else fechar();
    },
    ouvir,
  );
  palco.addEventListener(
    'wheel',
    (evento) => {
      evento.preventDefault();
      const delta = evento.deltaY * (evento.deltaMode === 0 ? 1 : PIXELS_POR_LINHA);
      zoomPara(escala * Math.exp(-0.0015 * delta), { x: evento.clientX, y: evento.clientY });
    },
    { passive: false, signal: sinal },
  );
  imagem.addEventListener('load', aplicar, ouvir);
  window.addEventListener('resize', aplicar, ouvir);
  document.addEventListener('fullscreenchange', aplicar, ouvir);

  return {
    aplicar,
    alternar: () => alternar(),
    aproximar,
    afastar,
    teclas: { '+': aproximar, '=': aproximar, '-': afastar, '0': () => zoomPara(1) },
  };
}
