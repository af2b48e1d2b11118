import { botaoDeIcone } from '../../botoes.ts';
import { el } from '../../dom.ts';
import { ICONES } from '../../icones.ts';
import { ajustarAltura, camadaAberta, escrevendo } from '../../ui/index.ts';

/** A caixa em que se escreve, com o botão que envia. */
export function criarCaixa(aoEnviar: () => void) {
  const entrada = el('textarea', {
    id: 'entrada',
    rows: 1,
    maxlength: 2000,
    // De volta a esta página, o navegador poria no canal que se abre o que se escrevia para outro.
    autocomplete: 'off',
    'aria-label': 'Mensagem',
    placeholder: 'Manda a real…',
    oninput: () => ajustarAltura(entrada),
    onkeydown(evento: KeyboardEvent) {
      // Um acento escrito em duas teclas também termina com Enter em alguns teclados.
      if (evento.key !== 'Enter' || evento.shiftKey || evento.isComposing) return;
      evento.preventDefault();
      formulario.requestSubmit();
    },
  });
  const enviar = botaoDeIcone('Enviar', ICONES.enviar, null, {
    type: 'submit',
    class: 'btn-icone enviar',
    // Num telefone, tirar o foco da caixa a cada envio fecharia o teclado.
    onmousedown: (evento: MouseEvent) => evento.preventDefault(),
  });
  const linha = el('div', { class: 'compositor-linha' }, entrada, enviar);
  const aoSubmeter = (evento: SubmitEvent) => {
    evento.preventDefault();
    aoEnviar();
  };
  const formulario = el('form', { class: 'compositor', id: 'formulario', onsubmit: aoSubmeter }, linha);

  return {
    formulario,
    linha,
    entrada,
    /** Vêm depois do texto para o teclado, que assim passa dele às mensagens num passo; o estilo diz o lugar de cada um. */
    acrescentar(...controles: HTMLElement[]): void {
      enviar.before(...controles);
    },
    liberar(pode: boolean, dica: string): void {
      for (const controle of linha.querySelectorAll<HTMLButtonElement | HTMLTextAreaElement>('button, textarea')) {
        controle.disabled = !pode;
      }
      entrada.placeholder = dica;
    },
    /**
     * Quem procura um emoji quando um canal se abre por si continua a procurar: as letras cairiam numa mensagem. Num
     * telefone, o foco abriria o teclado por cima da conversa.
     */
    focar(): void {
      if (entrada.disabled || camadaAberta() || escrevendo() || matchMedia('(pointer: coarse)').matches) return;
      entrada.focus();
    },
  };
}

export type Caixa = ReturnType<typeof criarCaixa>;
