import { el } from '../../dom.ts';

/** O que o Bot de Música atende, como a lista mostra. Quem entende os comandos é o servidor. */
const COMANDOS_BOT: readonly { nome: string; args?: string; descricao: string }[] = [
  { nome: 'play', args: '<nome ou link>', descricao: 'Toca uma música do YouTube (ou põe na fila)' },
  { nome: 'pause', descricao: 'Pausa a música' },
  { nome: 'resume', descricao: 'Continua a música pausada' },
  { nome: 'skip', descricao: 'Pula para a próxima' },
  { nome: 'stop', descricao: 'Para tudo e o bot sai do canal' },
  { nome: 'queue', descricao: 'Mostra a fila' },
  { nome: 'np', descricao: 'Mostra o que está tocando' },
  { nome: 'volume', args: '<1-150>', descricao: 'Muda o volume' },
  { nome: 'loop', descricao: 'Repete a música, a fila ou desliga' },
  { nome: 'shuffle', descricao: 'Embaralha a fila' },
  { nome: 'remove', args: '<nº>', descricao: 'Tira uma música da fila' },
  { nome: 'clear', descricao: 'Limpa a fila' },
  { nome: 'seek', args: '<1:23>', descricao: 'Vai para um ponto da música' },
  { nome: 'help', descricao: 'Lista os comandos' },
];
type Comando = (typeof COMANDOS_BOT)[number];

/** Um comando não vira mensagem. Quem sabe quais existem é o servidor. */
export const pareceComando = (texto: string): boolean => /^\/\S/.test(texto);
/** Um comando com certeza: os outros nomes por que o bot atende, só o servidor conhece. */
export const ehComando = (texto: string): boolean =>
  COMANDOS_BOT.some(({ nome }) => nome === /^\/(\S*)/.exec(texto)?.[1]?.toLowerCase());

/** O id da linha escolhida: o foco fica na caixa, e é por ele que um leitor de tela sabe qual é. */
const ESCOLHIDO = 'comando-escolhido';

function comandosPara(escrito: string): readonly Comando[] {
  const procurado = /^\/(\S*)$/.exec(escrito)?.[1]?.toLowerCase();
  if (procurado === undefined) return [];
  const achados = COMANDOS_BOT.filter(({ nome }) => nome.startsWith(procurado));
  // Escrito por inteiro, o Enter é para enviar.
  return achados.length === 1 && achados[0]?.nome === procurado ? [] : achados;
}

export interface OpcoesDasSugestoes {
  antesDe: HTMLElement;
  entrada: HTMLTextAreaElement;
  /** Se há um Bot de Música para responder. */
  ativo: () => boolean;
}

/** Completa os comandos do Bot de Música enquanto a pessoa escreve um. */
export function criarSugestoesDeComandos({ antesDe, entrada, ativo }: OpcoesDasSugestoes): void {
  let achados: readonly Comando[] = [];
  let escolhido = 0;
  const lista = el('div', { class: 'comandos-sugestao', role: 'listbox', hidden: true });
  antesDe.before(lista);

  function fechar(): void {
    entrada.removeAttribute('aria-activedescendant');
    lista.hidden = true;
    achados = [];
  }

  function completar(comando: Comando | undefined): void {
    if (!comando) return;
    entrada.value = `/${comando.nome}${comando.args ? ' ' : ''}`;
    fechar();
    entrada.focus();
    entrada.setSelectionRange(entrada.value.length, entrada.value.length);
  }

  function desenhar(): void {
    const linhas = achados.map((comando, posicao) => {
      const aoApertar = (evento: MouseEvent) => {
        // A caixa de texto não perde o foco.
        evento.preventDefault();
        completar(comando);
      };
      return el(
        'div',
        {
          class: posicao === escolhido ? 'comando ativo' : 'comando',
          id: posicao === escolhido && ESCOLHIDO,
          role: 'option',
          'aria-selected': String(posicao === escolhido),
          onmousedown: aoApertar,
        },
        el('b', {}, `/${comando.nome}`),
        comando.args && el('span', { class: 'comando-args' }, comando.args),
        el('small', {}, comando.descricao),
      );
    });
    lista.replaceChildren(el('div', { class: 'comandos-cabecalho' }, '🎵 Bot de Música'), ...linhas);
    lista.hidden = false;
    entrada.setAttribute('aria-activedescendant', ESCOLHIDO);
    lista.querySelector('.ativo')?.scrollIntoView({ block: 'nearest' });
  }

  entrada.addEventListener('input', () => {
    achados = ativo() ? comandosPara(entrada.value) : [];
    escolhido = Math.max(Math.min(escolhido, achados.length - 1), 0);
    if (achados.length > 0) desenhar();
    else fechar();
  });
  entrada.addEventListener('blur', fechar);

  // Na captura, antes de qualquer outro ouvinte: com a lista aberta, Enter completa em vez de enviar.
  entrada.addEventListener(
    'keydown',
    (evento) => {
      const { key, shiftKey, isComposing } = evento;
      if (lista.hidden || isComposing) return;
      const passo = { ArrowDown: 1, ArrowUp: achados.length - 1 }[key];
      if (passo) {
        escolhido = (escolhido + passo) % achados.length;
        desenhar();
      } else if (key === 'Tab' || (key === 'Enter' && !shiftKey)) completar(achados[escolhido]);
      else if (key === 'Escape') fechar();
      else return;
      evento.preventDefault();
      evento.stopImmediatePropagation();
    },
    true,
  );
}
