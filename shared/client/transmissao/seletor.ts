import { el } from '../dom.ts';
import { FPS_RAPIDOS, type Qualidade, RESOLUCOES_RAPIDAS } from './qualidade.ts';

/** Os botões de resolução e de quadros. Mudam a própria `qualidade` recebida. */
export function criarSeletorQualidade(qualidade: Qualidade, aoMudar?: (qualidade: Qualidade) => void): HTMLElement {
  function grupo<Campo extends keyof Qualidade>(
    titulo: string,
    campo: Campo,
    valores: readonly Qualidade[Campo][],
    unidade: string,
  ): HTMLElement {
    const botoes = valores.map((valor) =>
      el(
        'button',
        {
          type: 'button',
          onclick() {
            if (qualidade[campo] === valor) return;
            qualidade[campo] = valor;
            pintar();
            aoMudar?.(qualidade);
          },
        },
        `${valor}${unidade}`,
      ),
    );
    function pintar(): void {
      for (const [i, botao] of botoes.entries()) {
        const escolhido = valores[i] === qualidade[campo];
        botao.classList.toggle('ativo', escolhido);
        botao.ariaPressed = String(escolhido);
      }
    }
    pintar();
    const faixa = el('div', { class: 'fontes-segmento', role: 'group', 'aria-label': titulo }, ...botoes);
    return el('div', { class: 'fontes-qualidade-grupo' }, titulo, faixa);
  }
  return el(
    'div',
    { class: 'fontes-qualidade' },
    grupo('Resolução', 'altura', RESOLUCOES_RAPIDAS, 'p'),
    grupo('Taxa de quadros', 'fps', FPS_RAPIDOS, ' FPS'),
  );
}
