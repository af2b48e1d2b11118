import type { Mensagem } from '../../../protocolo/registros.ts';
import { botaoDeIcone } from '../../botoes.ts';
import { el } from '../../dom.ts';
import { ICONES } from '../../icones.ts';
import { pintarNome } from '../../nomes.ts';
import { type Aviso, ajustarAltura } from '../../ui/index.ts';

export interface OpcoesDoCompositor {
  /** A barra entra antes deste elemento. */
  antesDe: HTMLElement;
  entrada: HTMLTextAreaElement;
  /** A última mensagem da própria pessoa no canal aberto. */
  ultimaMinha: () => Mensagem | null;
  aviso: Aviso;
}

type Alvo = Pick<Mensagem, 'id' | 'sala_id' | 'canal_id' | 'usuario' | 'cor' | 'texto'>;
export type Modo = { tipo: 'resposta'; alvo: Alvo } | { tipo: 'edicao'; alvo: Alvo; rascunho: string };

/** O modo fica guardado na aba, e o que outra pessoa disse não é para ficar nela. */
const semTexto = ({ id, sala_id, canal_id, usuario, cor }: Mensagem): Alvo => ({
  id,
  sala_id,
  canal_id,
  usuario,
  cor,
  texto: '',
});

/**
 * A barra que diz que o próximo envio é uma resposta ou uma edição. Editar usa a mesma caixa: o que a pessoa
 * escrevia espera, e volta quando a edição termina.
 */
export function criarCompositor({ antesDe, entrada, ultimaMinha, aviso }: OpcoesDoCompositor) {
  let modo: Modo | null = null;
  const texto = el('span', { class: 'compositor-barra-texto' });
  const barra = el(
    'div',
    { class: 'compositor-barra', hidden: true },
    texto,
    botaoDeIcone('Cancelar (Esc)', ICONES.fechar, () => cancelar(), { class: 'icone-btn' }),
  );
  antesDe.before(barra);

  function retomar(novo: Modo | null, escrito: string): void {
    modo = novo;
    barra.hidden = modo === null;
    barra.classList.toggle('editando', modo?.tipo === 'edicao');
    if (modo?.tipo === 'edicao') {
      texto.replaceChildren(el('b', {}, 'Editando mensagem'), el('small', {}, ' — Enter salva · Esc cancela'));
    } else if (modo) texto.replaceChildren('Respondendo a ', pintarNome(el('b', {}, modo.alvo.usuario), modo.alvo.cor));
    // Escrito de novo, o mesmo texto levaria o cursor de quem está no meio dele.
    if (entrada.value === escrito) return;
    entrada.value = escrito;
    ajustarAltura(entrada);
  }

  function responder(m: Mensagem): void {
    if (modo?.tipo === 'edicao') cancelar();
    retomar({ tipo: 'resposta', alvo: semTexto(m) }, entrada.value);
    entrada.focus();
  }

  function editar(m: Mensagem): void {
    const rascunho = modo?.tipo === 'edicao' ? modo.rascunho : entrada.value;
    retomar({ tipo: 'edicao', alvo: { ...semTexto(m), texto: m.texto }, rascunho }, m.texto);
    entrada.focus();
    entrada.setSelectionRange(m.texto.length, m.texto.length);
  }

  function cancelar(): void {
    retomar(null, modo?.tipo === 'edicao' ? modo.rascunho : entrada.value);
  }

  function esquecer(id: number): void {
    if (modo?.alvo.id !== id) return;
    if (modo.tipo === 'edicao') {
      // Quem ainda digita a edição a publicaria como uma mensagem nova.
      entrada.blur();
      aviso('A mensagem que você editava foi apagada.', true);
    }
    cancelar();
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
    modo: () => modo,
    /** Põe na caixa o que esperava por ela, sem levar o foco. */
    retomar,
    /** A mensagem foi apagada: responder a ela ou editá-la deixa de fazer sentido. */
    esquecer,
  };
}

export type Compositor = ReturnType<typeof criarCompositor>;
