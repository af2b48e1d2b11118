import type { Mensagem } from '../../../protocolo/registros.ts';
import { botaoDeIcone } from '../../botoes.ts';
import { el } from '../../dom.ts';
import { ICONES } from '../../icones.ts';
import { pintarNome } from '../../nomes.ts';
import { ajustarAltura } from '../../ui/index.ts';

export interface OpcoesDoCompositor {
  /** A barra entra antes deste elemento. */
  antesDe: HTMLElement;
  entrada: HTMLTextAreaElement;
  /** A última mensagem da própria pessoa no canal aberto. */
  ultimaMinha: () => Mensagem | null;
}

type Modo = { tipo: 'resposta'; alvo: Mensagem } | { tipo: 'edicao'; alvo: Mensagem; rascunho: string };

/**
 * A barra que diz que o próximo envio é uma resposta ou uma edição. Editar usa a mesma caixa: o que a pessoa
 * escrevia espera, e volta quando a edição termina.
 */
export function criarCompositor({ antesDe, entrada, ultimaMinha }: OpcoesDoCompositor) {
  let modo: Modo | null = null;
  const texto = el('span', { class: 'compositor-barra-texto' });
  const barra = el(
    'div',
    { class: 'compositor-barra', hidden: true },
    texto,
    botaoDeIcone('Cancelar (Esc)', ICONES.fechar, () => cancelar(), { class: 'icone-btn' }),
  );
  antesDe.before(barra);

  function escrever(valor: string): void {
    entrada.value = valor;
    ajustarAltura(entrada);
  }

  function entrarNoModo(novo: Modo, ...conteudo: (Node | string)[]): void {
    modo = novo;
    texto.replaceChildren(...conteudo);
    barra.classList.toggle('editando', novo.tipo === 'edicao');
    barra.hidden = false;
    entrada.focus();
  }

  function responder(m: Mensagem): void {
    if (modo?.tipo === 'edicao') cancelar();
    entrarNoModo({ tipo: 'resposta', alvo: m }, 'Respondendo a ', pintarNome(el('b', {}, m.usuario), m.cor));
  }

  /** `escrito` é o que entra na caixa: o texto da mensagem, ou uma edição que o servidor recusou. */
  function editar(m: Mensagem, escrito = m.texto): void {
    const rascunho = modo?.tipo === 'edicao' ? modo.rascunho : entrada.value;
    entrarNoModo(
      { tipo: 'edicao', alvo: m, rascunho },
      el('b', {}, 'Editando mensagem'),
      el('small', {}, ' — Enter salva · Esc cancela'),
    );
    escrever(escrito);
    entrada.setSelectionRange(escrito.length, escrito.length);
  }

  function cancelar(): void {
    if (!modo) return;
    if (modo.tipo === 'edicao') escrever(modo.rascunho);
    modo = null;
    barra.hidden = true;
  }

  entrada.addEventListener('keydown', (evento) => {
    if (evento.key === 'Escape' && modo) {
      evento.preventDefault();
      evento.stopPropagation();
      cancelar();
    } else if (evento.key === 'ArrowUp' && !modo && entrada.value === '') {
      const ultima = ultimaMinha();
      if (!ultima?.texto || ultima.enquete) return;
      evento.preventDefault();
      editar(ultima);
    }
  });

  return {
    responder,
    editar,
    cancelar,
    editando: () => (modo?.tipo === 'edicao' ? modo.alvo : null),
    respostaId: () => (modo?.tipo === 'resposta' ? modo.alvo.id : null),
    /** A mensagem foi apagada: responder a ela ou editá-la deixa de fazer sentido. */
    esquecer(id: number): void {
      if (modo?.alvo.id === id) cancelar();
    },
  };
}

export type Compositor = ReturnType<typeof criarCompositor>;
