import { gravarLocal, lerLocal } from '../../../shared/client/guardado.ts';

const CHAVE = 'quorbel.sobreposicao.posicao';

/** Frações da janela toda: noutro jogo, de outro tamanho, o painel fica no mesmo lugar dela. */
interface Lugar {
  x: number;
  y: number;
}

function ler(): Lugar | null {
  const { x, y } = lerLocal<Partial<Lugar>>(CHAVE, {});
  return Number.isFinite(x) && Number.isFinite(y) ? ({ x, y } as Lugar) : null;
}

const entre = (valor: number, maximo: number): number => Math.max(0, Math.min(valor, maximo));

/** Onde o painel fica, e como a pessoa o arrasta enquanto `podeArrastar`. */
export function criarLugar(painel: HTMLElement, podeArrastar: () => boolean) {
  let lugar = ler();
  /** Em que ponto do painel a pessoa pegou. */
  let pego: { x: number; y: number } | null = null;

  function aplicar(): void {
    if (!lugar || painel.hidden) return;
    painel.style.left = `${entre(lugar.x * innerWidth, innerWidth - painel.offsetWidth)}px`;
    painel.style.top = `${entre(lugar.y * innerHeight, innerHeight - painel.offsetHeight)}px`;
  }
  function soltar(): void {
    if (!pego) return;
    pego = null;
    painel.classList.remove('arrastando');
    gravarLocal(CHAVE, lugar);
  }

  painel.addEventListener('pointerdown', ({ button, pointerId, clientX, clientY }) => {
    if (button !== 0 || !podeArrastar()) return;
    const { left, top } = painel.getBoundingClientRect();
    pego = { x: clientX - left, y: clientY - top };
    painel.setPointerCapture(pointerId);
    painel.classList.add('arrastando');
  });
  painel.addEventListener('pointermove', ({ clientX, clientY }) => {
    if (!pego) return;
    const { offsetWidth, offsetHeight } = painel;
    // Quem fala no meio do arrasto faz o painel se desenhar, e ele não pode voltar para onde estava.
    lugar = {
      x: entre(clientX - pego.x, innerWidth - offsetWidth) / innerWidth,
      y: entre(clientY - pego.y, innerHeight - offsetHeight) / innerHeight,
    };
    aplicar();
  });
  painel.addEventListener('lostpointercapture', soltar);
  window.addEventListener('resize', aplicar);

  return { aplicar, soltar };
}
