const RESPOSTA_MS = 2500;

/** Copia o código do Pix e responde no próprio botão; sem licença para copiar, ele diz como fazer à mão. */
export async function copiar(texto: string, botao: HTMLElement): Promise<void> {
  try {
    await navigator.clipboard.writeText(texto);
    botao.textContent = 'Copiado!';
  } catch {
    botao.textContent = 'Selecione e copie (Ctrl+C)';
  }
  setTimeout(() => {
    botao.textContent = 'Copiar código';
  }, RESPOSTA_MS);
}
