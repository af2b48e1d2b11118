import { lembrarFoco } from '../dom.ts';
import { CAMADAS, cederTambem, marcarCamada } from './camadas.ts';
import { CAMPO_DE_ESCREVER } from './campo.ts';
import { colocar, type OndeFica } from './lugar.ts';
import { soltarTecla } from './tecla-presa.ts';

const PARADAS = ':is(a[href], button, input, select, textarea, [tabindex]):not(:disabled, [tabindex="-1"])';

/** No fim da caixa o Tab volta ao começo dela: a página de trás segue viva, e ali o foco andaria por baixo da caixa. */
function darAVolta(caixa: HTMLElement, evento: KeyboardEvent): void {
  if (evento.key !== 'Tab' || evento.defaultPrevented) return;
  const paradas = [...caixa.querySelectorAll<HTMLElement>(PARADAS)].filter((parada) =>
    parada.checkVisibility({ visibilityProperty: true }),
  );
  const adiante = evento.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const foco = document.activeElement;
  if (paradas.some((parada) => foco && foco.compareDocumentPosition(parada) & adiante)) return;
  evento.preventDefault();
  paradas.at(evento.shiftKey ? -1 : 0)?.focus();
}

/**
 * Guarda o Tab na caixa, e chama `aoSair` quando a pessoa clica fora dela ou aperta Esc; não no clique que está
 * acontecendo agora, nem no que se abriu a partir dela. Devolve como desistir.
 */
export function vigiarSaida(caixa: HTMLElement, aoSair: () => void, ancora?: Element): () => void {
  const vigia = new AbortController();
  const ouvir = { capture: true, signal: vigia.signal };
  const veioDepois = (camada: Element) =>
    (caixa.compareDocumentPosition(camada) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

  function aoClicar({ target }: MouseEvent): void {
    if (!(target instanceof Element) || caixa.contains(target) || ancora?.contains(target)) return;
    const camada = target.closest(CAMADAS);
    if (!camada || !veioDepois(camada)) aoSair();
  }
  function aoTeclar(evento: KeyboardEvent): void {
    if (evento.key !== 'Escape' || [...document.querySelectorAll(CAMADAS)].some(veioDepois)) return;
    evento.stopPropagation();
    aoSair();
  }
  document.addEventListener('keydown', aoTeclar, ouvir);
  caixa.addEventListener('keydown', (evento) => darAVolta(caixa, evento), { signal: vigia.signal });
  const armar = setTimeout(() => document.addEventListener('click', aoClicar, ouvir));
  return () => {
    clearTimeout(armar);
    vigia.abort();
  };
}

interface ComoAbre extends OndeFica {
  /** Para o que fala de uma linha da lista: rolada por baixo, ela deixa a caixa ao lado de outra. */
  fechaAoRolar?: boolean;
}

export interface Popover {
  abrir<Elemento extends HTMLElement>(elemento: Elemento, ancora: Element, onde?: ComoAbre): Elemento;
  fechar(): void;
  reposicionar(): void;
  aberto(): HTMLElement | null;
}

/** Põe um elemento fixo ao lado da âncora, do lado em que couber. */
export const posicionarAncorado = (elemento: HTMLElement, ancora: Element, onde: OndeFica = {}): void =>
  colocar(elemento, ancora, { lado: 'direita', folga: 8, margem: 10, ...onde });

/** Uma caixa aberta por vez, ao lado do que a abriu. A página tem uma só, que todos dividem. */
export function criarPopover(): Popover {
  let atual: {
    elemento: HTMLElement;
    ancora: Element;
    onde?: ComoAbre;
    largar: () => void;
    devolverFoco: () => void;
  } | null = null;

  function fechar(): void {
    if (!atual) return;
    const { elemento, largar, devolverFoco } = atual;
    const estavaAqui = elemento.contains(document.activeElement);
    atual = null;
    largar();
    elemento.remove();
    soltarTecla();
    if (estavaAqui) devolverFoco();
  }

  function reposicionar(): void {
    if (atual?.ancora.isConnected) posicionarAncorado(atual.elemento, atual.ancora, atual.onde);
  }
  // Um telefone que gira, ou o teclado dele que sobe, deixaria a caixa fora da tela.
  window.addEventListener('resize', reposicionar);
  const escrita = () =>
    [...(atual?.elemento.querySelectorAll<HTMLInputElement>(CAMPO_DE_ESCREVER) ?? [])].some(({ value }) =>
      value.trim(),
    );
  // O que se escrevia no cartão de alguém espera por quem foi atender uma chamada.
  cederTambem(() => escrita() || fechar());

  return {
    abrir(elemento, ancora, onde) {
      fechar();
      elemento.dataset.popover = '1';
      marcarCamada(elemento, 'solta');
      document.body.append(elemento);
      posicionarAncorado(elemento, ancora, onde);
      const rolagem = new AbortController();
      const seFora = ({ target }: Event) => {
        if (!(target instanceof Node) || !elemento.contains(target)) fechar();
      };
      for (const gesto of onde?.fechaAoRolar ? ['wheel', 'touchmove'] : []) {
        document.addEventListener(gesto, seFora, { capture: true, passive: true, signal: rolagem.signal });
      }
      const desistir = vigiarSaida(elemento, fechar);
      const largar = () => {
        rolagem.abort();
        desistir();
      };
      atual = { elemento, ancora, onde, largar, devolverFoco: lembrarFoco(ancora) };
      soltarTecla();
      return elemento;
    },
    fechar,
    reposicionar,
    aberto: () => atual?.elemento ?? null,
  };
}
