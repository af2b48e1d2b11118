import type { Falha } from '../protocolo/resultado.ts';
import { ErroApi, textoDaFalha } from './api.ts';
import { el, lembrarFoco } from './dom.ts';
import type { Nucleo } from './nucleo/nucleo.ts';
import { confirmar, type OpcoesDeConfirmar } from './ui/index.ts';

/**
 * Lê uma lista. Vale o último pedido, e só enquanto há quem o espere: fora disso não há o que fazer com a resposta, e
 * ela é `undefined`. Uma falha é dita, e é `null`.
 */
export function criarLeitor(dizerFalha: (texto: string) => void, esperado: () => boolean) {
  let atual: Promise<unknown> | null = null;
  return async <T>(pedido: Promise<T>): Promise<T | null | undefined> => {
    const vale = () => pedido === atual && esperado();
    atual = pedido;
    try {
      const resposta = await pedido;
      return vale() ? resposta : undefined;
    } catch (erro) {
      if (!vale()) return undefined;
      dizerFalha(textoDaFalha(erro));
      return null;
    }
  };
}

interface OpcoesDaLista<Item> {
  linha: (item: Item) => HTMLElement;
  /** O que se lê no lugar das linhas quando não há nenhuma. */
  nada: string;
  elemento?: HTMLElement;
  /** A classe do que se lê no lugar das linhas. */
  frase?: string;
}

/** A lista de um painel de quem cuida do lugar: sem linhas, ela diz em que pé está. */
export function criarLista<Item>({
  linha,
  nada,
  elemento = el('div', { class: 'painel-lista', tabindex: -1 }),
  frase = 'vazio',
}: OpcoesDaLista<Item>) {
  const dizer = (texto: string) => elemento.replaceChildren(el('p', { class: frase, role: 'status' }, texto));
  let esperando = false;
  const ler = criarLeitor(dizer, () => esperando && elemento.isConnected);

  /** Lê o que vem depois das linhas à vista. */
  function lerMais<T>(pedido: Promise<T>): Promise<T | null | undefined> {
    esperando = true;
    return ler(pedido);
  }
  return {
    elemento,
    lerMais,
    ler<T>(pedido: Promise<T>): Promise<T | null | undefined> {
      dizer('Carregando…');
      return lerMais(pedido);
    },
    mostrar(itens: readonly Item[]): void {
      // O que uma decisão trouxe é mais novo do que uma leitura que ainda vem.
      esperando = false;
      if (itens.length > 0) elemento.replaceChildren(...itens.map(linha));
      else dizer(nada);
    },
    tirar(qual: HTMLElement): void {
      qual.remove();
      if (!elemento.hasChildNodes()) dizer(nada);
    },
  };
}

interface Decisao<Resposta> {
  /** Sem ela, o clique já decide. */
  pergunta?: OpcoesDeConfirmar;
  pedir: () => Promise<Resposta>;
  /** O que se conta a quem decidiu. */
  feito?: string;
  /** Põe na tela o que mudou. */
  aplicar?: (resposta: Exclude<Resposta, Falha>) => unknown;
  /** Lê a lista de novo. Depois de uma recusa, porque noutro lugar já podem ter decidido. */
  reler: () => unknown;
}

/**
 * O clique num botão de uma linha. Do pedido até a tela mudar, ele e os do lado esperam, e quem usa o teclado continua
 * no mesmo botão; se ele se foi com a linha, na lista.
 */
export const decidir =
  <Resposta>(
    { tentar, aviso }: Pick<Nucleo, 'tentar' | 'aviso'>,
    { pergunta, pedir, feito, aplicar, reler }: Decisao<Resposta>,
  ) =>
  async ({ currentTarget }: MouseEvent): Promise<void> => {
    const botao = currentTarget as HTMLButtonElement;
    if (pergunta && !(await confirmar(pergunta))) return;
    const devolverFoco = lembrarFoco(botao);
    const emVolta = botao.closest<HTMLElement>('[tabindex]');
    const botoes = botao.parentElement?.querySelectorAll('button') ?? [];
    for (const um of botoes) um.disabled = true;
    let recusado = false;
    const pedido = pedir().catch((erro) => {
      recusado = erro instanceof ErroApi && erro.status < 500;
      throw erro;
    });
    const resposta = await tentar(pedido);
    if (resposta) {
      if (feito) aviso(feito);
      await aplicar?.(resposta);
    } else if (recusado && botao.isConnected) await reler();
    for (const um of botoes) um.disabled = false;
    if (document.activeElement === document.body) devolverFoco();
    if (document.activeElement === document.body) emVolta?.focus({ preventScroll: true });
  };
