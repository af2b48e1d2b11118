import { botao, botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { abrirCamada } from './camadas.ts';
import { CAMPO_DE_ESCREVER } from './campo.ts';
import { semMovimento } from './movimento.ts';

/** A folga para a animação de saída; uma aba ao fundo nunca avisa que ela terminou. */
const SAIDA_MS = 260;

export interface AcaoDoModal {
  texto: string;
  classe?: string;
  /** Clicar não fecha o diálogo: quem decide é a ação. */
  aoClicar: (fechar: () => void) => void;
}

export interface OpcoesDoModal {
  titulo: string;
  sub?: string;
  conteudo?: Node;
  acoes?: readonly AcaoDoModal[];
  aoFechar?: () => void;
  largo?: boolean;
  classe?: string;
  x?: boolean;
  /** Só as ações fecham. */
  fixo?: boolean;
  /** É do lugar em que se abriu: fecha-se quando a pessoa vai a outro, como quem atende uma chamada. */
  cede?: boolean;
}

export type Modal = (opcoes: OpcoesDoModal) => () => void;

/** Some devagar, mas na hora deixa de contar como aberto para quem procura `.modal-fundo`. */
function sair(fundo: HTMLElement): void {
  if (semMovimento() || !fundo.isConnected) {
    fundo.remove();
    return;
  }
  const { backgroundColor, backdropFilter } = getComputedStyle(fundo);
  Object.assign(fundo.style, { backgroundColor, backdropFilter });
  fundo.className = 'modal-fundo-saindo';
  fundo.inert = true;
  const tirar = () => {
    clearTimeout(relogio);
    fundo.remove();
  };
  const relogio = setTimeout(tirar, SAIDA_MS);
  fundo.addEventListener('animationend', ({ target }) => {
    if (target === fundo) tirar();
  });
}

let contagem = 0;

/** Abre um diálogo e devolve como fechá-lo. `aoFechar` roda uma vez só, qualquer que seja o caminho. */
export const modal: Modal = ({ titulo, sub, conteudo, acoes = [], aoFechar, largo, classe, x, fixo = false, cede }) => {
  const idDoTitulo = `modal-titulo-${++contagem}`;
  let aberto = true;

  function fechar(): void {
    if (!aberto) return;
    aberto = false;
    tirar(sair);
    aoFechar?.();
  }

  const botoes = acoes.map(({ texto, classe: estilo = 'btn-fantasma', aoClicar }) =>
    botao(texto, () => aoClicar(fechar), { class: `btn ${estilo}` }),
  );
  const caixa = el(
    'div',
    {
      class: ['modal', largo && 'modal-largo', classe].filter(Boolean).join(' '),
      role: 'dialog',
      tabindex: -1,
      'aria-modal': 'true',
      'aria-labelledby': idDoTitulo,
    },
    el('h3', { id: idDoTitulo }, titulo),
    sub && el('p', { class: 'sub' }, sub),
    conteudo,
    x && !fixo && botaoDeIcone('Fechar', ICONES.fechar, fechar, { class: 'icone-btn modal-x' }),
    botoes.length > 0 && el('div', { class: 'modal-acoes' }, ...botoes),
  );
  const fundo = el('div', { class: 'modal-fundo' }, caixa);
  // Selecionar um texto e soltar o botão do lado de fora também termina em clique no fundo: esse não fecha.
  let apertouDentro = false;
  fundo.addEventListener('pointerdown', ({ target }) => {
    apertouDentro = target !== fundo;
  });
  fundo.addEventListener('click', ({ target }) => {
    if (target === fundo && !apertouDentro && !fixo) fechar();
  });
  const tirar = abrirCamada(fundo, 'tela', {
    aoEsc: fixo ? undefined : fechar,
    aoCeder: cede ? fechar : undefined,
    campo: () => caixa.querySelector<HTMLElement>(CAMPO_DE_ESCREVER),
  });
  return fechar;
};

export interface OpcoesDeConfirmar {
  titulo: string;
  texto?: string;
  botao?: string;
  perigo?: boolean;
  cancelar?: string;
}

export type Confirmar = (opcoes: OpcoesDeConfirmar) => Promise<boolean>;

/** Uma pergunta de sim ou não. Só o botão de confirmar responde sim. */
export const confirmar: Confirmar = ({ titulo, texto, botao = 'Confirmar', perigo = false, cancelar = 'Cancelar' }) =>
  new Promise((responder) => {
    let sim = false;
    modal({
      titulo,
      sub: texto,
      acoes: [
        { texto: cancelar, aoClicar: (fechar) => fechar() },
        {
          texto: botao,
          classe: perigo ? 'btn-perigo' : 'btn-primario',
          aoClicar(fechar) {
            sim = true;
            fechar();
          },
        },
      ],
      aoFechar() {
        clearTimeout(focar);
        responder(sim);
      },
    });
    const focar = setTimeout(() => {
      const topo = [...document.querySelectorAll('.modal-fundo')].at(-1);
      topo?.querySelector<HTMLElement>('.modal-acoes button:last-child')?.focus();
    });
  });

/** Um campo de uma linha com o seu rótulo. */
export function campoTexto(rotulo: string, valor?: string, dica?: string, limite = 60) {
  const input = el('input', { maxlength: limite, placeholder: dica });
  if (valor) input.value = valor;
  return { campo: el('label', { class: 'campo' }, el('span', {}, rotulo), input), input };
}
