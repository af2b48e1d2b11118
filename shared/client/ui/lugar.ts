/** Um elemento da página ou um ponto dela. */
export type Alvo = Element | { x: number; y: number };

export interface OndeFica {
  lado?: 'direita' | 'abaixo' | 'acima';
  alinhar?: 'inicio' | 'meio' | 'fim';
  /** Entre o alvo e o elemento, e entre o elemento e a beira da janela. */
  folga?: number;
  margem?: number;
  /** Sem virar, o que não cabe embaixo sobe por cima do alvo em vez de ir para o outro lado dele. */
  virar?: boolean;
}

/**
 * Põe um elemento fixo, já na página, junto do alvo. Não cabendo daquele lado, ele vai para o oposto; e fica sempre
 * inteiro dentro da janela.
 */
export function colocar(
  elemento: HTMLElement,
  alvo: Alvo,
  { lado = 'abaixo', alinhar = 'inicio', folga = 0, margem = 8, virar = true }: OndeFica = {},
): void {
  const { left, right, top, bottom } =
    alvo instanceof Element
      ? alvo.getBoundingClientRect()
      : { left: alvo.x, right: alvo.x, top: alvo.y, bottom: alvo.y };
  const { clientWidth, clientHeight } = document.documentElement;
  const { offsetWidth: largura, offsetHeight: altura } = elemento;

  const prender = (inicio: number, tamanho: number, janela: number) =>
    Math.max(Math.min(inicio, janela - tamanho - margem), margem);
  const alinhado = (inicio: number, fim: number, tamanho: number) =>
    ({ inicio, meio: (inicio + fim - tamanho) / 2, fim: fim - tamanho })[alinhar];
  const depois = (inicio: number, fim: number, tamanho: number, janela: number) =>
    virar && fim + folga + tamanho > janela - margem ? inicio - folga - tamanho : fim + folga;

  const aoLado = lado === 'direita';
  const esquerda = aoLado ? depois(left, right, largura, clientWidth) : alinhado(left, right, largura);
  const acima = top - folga - altura;
  const topo = aoLado
    ? alinhado(top, bottom, altura)
    : lado === 'acima' && acima >= margem
      ? acima
      : depois(top, bottom, altura, clientHeight);
  elemento.style.left = `${prender(esquerda, largura, clientWidth)}px`;
  elemento.style.top = `${prender(topo, altura, clientHeight)}px`;
}
