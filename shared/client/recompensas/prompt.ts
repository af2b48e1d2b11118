/*
 * Shows a fixed prompt in a modal and copies it on request. The text on screen and the text copied
 * come from the same constant, so the brackets are filled in after pasting, not here. Copying
 * tries the Clipboard API first and falls back to selecting the text area.
 */
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';

/** O pedido que o fundador cola no gerador de imagens, depois de trocar o que está entre colchetes. */
export const PROMPT_CHATGPT = `Crie uma imagem quadrada de 1024 × 1024 pixels, em PNG com fundo transparente (canal alfa), para servir de moldura animada da foto de perfil num aplicativo de conversa.

TEMA: [CRIATURA OU OBJETO, como uma fênix, um lobo de gelo ou uma coroa de flores], com [EFEITO EM VOLTA, como chamas, neve ou pétalas], na cor [COR PRINCIPAL].

COMPOSIÇÃO (obrigatório):
1. A criatura ou o objeto se enrola num anel completo em volta de um buraco redondo e vazio, no centro.
2. O buraco é um círculo perfeito, totalmente transparente, bem no centro, com 38% da largura (cerca de 390 px de 1024). Nada entra nele: ali vai a foto da pessoa.
3. O anel ocupa o espaço entre o buraco e a borda, com margem transparente de cerca de 30 px e nada cortado.
4. Se houver cabeça, ela fica no alto ou do lado, olhando ou soltando o efeito para fora, nunca para o buraco.

ESTILO: ilustração de fantasia, como num jogo, com cores vivas e saturadas, contornos nítidos, muito brilho e detalhe. Precisa continuar clara entre 60 e 120 px na tela. Vista de frente, como um anel redondo e equilibrado.

PROIBIDO:
- Qualquer fundo: céu, chão, cor sólida, degradê ou sombra no chão.
- Textos, letras ou marcas d'água.
- Moldura quadrada ou elementos soltos, longe do anel.

Entregue só o PNG final, transparente.`;

export function mostrarPrompt({ aviso }: Nucleo): void {
  // Read-only still allows focus and selection, which the fallback in copiar depends on.
  const texto = el('textarea', { class: 'prompt-texto', readonly: true, 'aria-label': 'Prompt' }, PROMPT_CHATGPT);
  async function copiar(): Promise<void> {
    try {
      // Awaited inside the try so that a refused permission lands in the catch. So does a missing
      // navigator.clipboard, as on a page served without HTTPS, because reading writeText from it
      // throws.
      await navigator.clipboard.writeText(PROMPT_CHATGPT);
    } catch {
      // Há navegadores que só copiam o que está selecionado.
      texto.focus();
      texto.select();
      // execCommand reports failure by returning false. The early return skips the success notice
      // and leaves the text selected for copying by hand.
      if (!document.execCommand('copy')) return aviso('Não consegui copiar. O texto está selecionado.', true);
    }
    aviso('Prompt copiado. Agora é só colar no ChatGPT.');
  }
  modal({
    titulo: '📋 Prompt para o ChatGPT',
    sub: 'Troque o que está entre [colchetes] e cole no ChatGPT. Se o buraco sair torto ou com fundo, peça de novo.',
    largo: true,
    conteudo: el('label', { class: 'campo' }, texto),
    acoes: [
      { texto: 'Fechar', aoClicar: (fechar) => fechar() },
      { texto: 'Copiar', classe: 'btn-primario', aoClicar: copiar },
    ],
  });
}
