import { lembrarFoco } from '../dom.ts';
import { soltarTecla } from './tecla-presa.ts';

/**
 * Tudo o que se abre por cima da página. A ordem é uma só, e a folha de estilo conta com ela: quem abre por último fica
 * por cima. À frente de todos há a chamada que toca, porque alguém espera a resposta, e os avisos, que só se leem.
 *
 * Uma `solta` (um menu, o cartão de alguém) deixa a página viva em volta. As outras ficam com o teclado, e o que está
 * atrás delas espera.
 */
type TipoDeCamada = 'solta' | 'tela' | 'imagem' | 'chamada';

export const marcarCamada = (elemento: HTMLElement, tipo: TipoDeCamada): void => {
  elemento.dataset.camada = tipo;
};

/** O que está aberto agora, de qualquer tipo ou só destes. */
export const CAMADAS = '[data-camada]';
export const camadaAberta = (...tipos: readonly TipoDeCamada[]): boolean =>
  document.querySelector(tipos.map((tipo) => `[data-camada=${tipo}]`).join() || CAMADAS) !== null;

interface OpcoesDaCamada {
  /** Onde se começa a escrever. Sem isto o teclado fica na caixa: num botão, quem escrevia responderia sem querer. */
  campo?: () => HTMLElement | null | undefined;
  /** O Esc, quando ela é a de cima. Sem isto ele não faz nada, nem ao que está atrás. */
  aoEsc?: () => void;
  /** A pessoa vai ver outra coisa, e esta não pode ficar na frente. Sem isto ela espera uma resposta, e fica. */
  aoCeder?: () => void;
}

interface Camada extends OpcoesDaCamada {
  elemento: HTMLElement;
  devolverFoco: () => void;
}

const pilha: Camada[] = [];
const daChamada = ({ elemento }: Camada) => elemento.dataset.camada === 'chamada';
const deCima = (): Camada | undefined => pilha.find(daChamada) ?? pilha.at(-1);

/** Se o teclado é desta: nada se abriu por cima dela. */
export const estaPorCima = (elemento: HTMLElement): boolean => deCima()?.elemento === elemento;

/** O que está atrás da de cima espera, menos os avisos. O que se abriu a partir dela entrou na página depois. */
function prenderTeclado(): void {
  const alta = deCima();
  const partes = [...document.body.children].filter((parte) => parte instanceof HTMLElement);
  const lugar = alta ? partes.indexOf(alta.elemento) : -1;
  partes.forEach((parte, qual) => {
    if (parte.matches('.torradas, .modal-fundo-saindo')) return;
    parte.inert = alta !== undefined && parte !== alta.elemento && (qual < lugar || daChamada(alta));
  });
  soltarTecla();
}

const focoPerdido = (): boolean => document.activeElement === null || document.activeElement === document.body;

function tomarTeclado({ elemento, campo }: Camada): void {
  const caixa = elemento.matches('[tabindex]') ? elemento : elemento.querySelector<HTMLElement>('[tabindex="-1"]');
  caixa?.focus({ preventScroll: true });
  campo?.()?.focus({ preventScroll: true });
}

/** Na subida: o que está dentro dela, como uma lista de sugestões, responde antes. */
function aoTeclar(evento: KeyboardEvent): void {
  const alta = deCima();
  if (evento.key !== 'Escape' || evento.defaultPrevented || !alta) return;
  evento.preventDefault();
  evento.stopImmediatePropagation();
  alta.aoEsc?.();
}

/** Põe uma camada por cima da página, com o teclado. Devolve como tirá-la, uma vez só; `sair` a tira da página. */
export function abrirCamada(
  elemento: HTMLElement,
  tipo: Exclude<TipoDeCamada, 'solta'>,
  opcoes: OpcoesDaCamada = {},
): (sair?: (elemento: HTMLElement) => void) => void {
  const camada: Camada = { ...opcoes, elemento, devolverFoco: lembrarFoco() };
  marcarCamada(elemento, tipo);
  document.body.append(elemento);
  // Só um diálogo do navegador aparece, e responde, por cima de um vídeo em tela cheia.
  if (elemento instanceof HTMLDialogElement) elemento.showModal();
  // Atrás de uma tela cheia ninguém a veria.
  else if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
  if (pilha.length === 0) document.addEventListener('keydown', aoTeclar);
  pilha.push(camada);
  prenderTeclado();
  tomarTeclado(camada);

  return (sair = () => elemento.remove()) => {
    const lugar = pilha.indexOf(camada);
    if (lugar < 0) return;
    const foco = document.activeElement;
    const estavaAqui = focoPerdido() || elemento.contains(foco);
    pilha.splice(lugar, 1);
    delete elemento.dataset.camada;
    sair(elemento);
    prenderTeclado();
    const acima = pilha[lugar];
    if (acima) {
      // A de cima devolveria o foco a esta, que já se foi.
      const { devolverFoco } = acima;
      acima.devolverFoco = () => {
        devolverFoco();
        if (focoPerdido()) camada.devolverFoco();
      };
    }
    if (estavaAqui) {
      // Enquanto ela some devagar, o navegador ainda diz que o foco é dela.
      if (foco instanceof HTMLElement) foco.blur();
      camada.devolverFoco();
    }
    const alta = deCima();
    if (alta && focoPerdido()) tomarTeclado(alta);
    if (!alta) document.removeEventListener('keydown', aoTeclar);
  };
}

const outrasQueCedem = new Set<() => unknown>();
/** Para o que cobre a conversa e não está na pilha: uma gaveta, um menu, o palco que ocupa a janela. */
export const cederTambem = (recolher: () => unknown): void => void outrasQueCedem.add(recolher);

/** A pessoa foi a outro lugar: nada do que se fecha sem perda fica por cima do que ela veio ver. */
export function abrirCaminho(): void {
  if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
  for (const { aoCeder } of [...pilha].reverse()) aoCeder?.();
  for (const recolher of outrasQueCedem) recolher();
}
