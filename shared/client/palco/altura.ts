import { el } from '../dom.ts';
import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';

const ALTURA_MIN = 140;

/** Quanto o palco pode ocupar da coluna da conversa, e quanto ocupa enquanto ninguém escolhe. */
export interface MedidaDoPalco {
  /** Onde fica a altura escolhida. */
  chave: string;
  medir: (coluna: HTMLElement) => { padrao: number; maximo: number };
}

const DO_NAVEGADOR: MedidaDoPalco = {
  chave: 'quorbel.palco.altura',
  medir: () => ({ padrao: innerHeight * 0.42, maximo: Math.max(ALTURA_MIN + 60, innerHeight - 150) }),
};

interface OpcoesDoDivisor {
  coluna: HTMLElement;
  /** O que tem a altura do palco. */
  videos: readonly HTMLElement[];
  aVista: () => HTMLElement | null;
  medida?: MedidaDoPalco;
}

/** O traço entre o palco e a conversa. Uma altura só vale para o mural e para a própria tela. */
export function criarDivisor({ coluna, videos, aVista, medida = DO_NAVEGADOR }: OpcoesDoDivisor) {
  const { chave, medir } = medida;
  const limitar = (altura: number) => Math.max(ALTURA_MIN, Math.min(medir(coluna).maximo, altura));
  function alturaSalva(): number {
    const guardada = Number.parseInt(lerTextoLocal(chave) ?? '', 10);
    return Number.isFinite(guardada) ? guardada : Math.round(medir(coluna).padrao);
  }
  const divisor = el('div', {
    class: 'divisor',
    id: 'divisor',
    role: 'separator',
    tabindex: 0,
    'aria-orientation': 'horizontal',
    'aria-label': 'Altura da transmissão',
    title: 'Arraste para ajustar a transmissão e o chat (duplo clique volta ao padrão)',
    hidden: true,
  });

  function porAltura(altura: number): void {
    for (const video of videos) video.style.height = `${altura}px`;
    divisor.ariaValueNow = String(Math.round(altura));
  }
  function aplicar(): void {
    // Quem entra e quem sai no meio de um arrasto não puxa o traço de volta.
    if (!divisor.classList.contains('arrastando')) porAltura(limitar(alturaSalva()));
  }
  const guardar = (altura: number) => gravarTextoLocal(chave, String(Math.round(altura)));

  divisor.addEventListener('pointerdown', (evento) => {
    const alvo = aVista();
    if (!alvo || evento.button !== 0) return;
    const [de, antes] = [evento.clientY, alvo.getBoundingClientRect().height];
    const arrasto = new AbortController();
    const { signal } = arrasto;
    divisor.setPointerCapture(evento.pointerId);
    divisor.classList.add('arrastando');
    document.body.style.userSelect = 'none';
    divisor.addEventListener('pointermove', ({ clientY }) => porAltura(limitar(antes + clientY - de)), { signal });
    const soltar = () => {
      arrasto.abort();
      divisor.classList.remove('arrastando');
      document.body.style.userSelect = '';
      const altura = aVista()?.getBoundingClientRect().height;
      if (altura) guardar(altura);
    };
    for (const nome of ['pointerup', 'pointercancel']) divisor.addEventListener(nome, soltar, { signal });
  });
  divisor.addEventListener('dblclick', () => {
    gravarTextoLocal(chave, null);
    aplicar();
  });
  divisor.addEventListener('keydown', (evento) => {
    const passo = { ArrowUp: -16, ArrowDown: 16 }[evento.key];
    const alvo = aVista();
    if (!passo || !alvo) return;
    evento.preventDefault();
    const altura = limitar(alvo.getBoundingClientRect().height + passo);
    porAltura(altura);
    guardar(altura);
  });
  addEventListener('resize', () => {
    if (!divisor.hidden) aplicar();
  });

  return {
    divisor,
    aplicar,
    /** Na janela inteira quem manda na altura é o lugar que há. */
    soltar(): void {
      for (const video of videos) video.style.height = '';
    },
  };
}
