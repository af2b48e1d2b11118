/** A transmissão segue, e o console diz o que um espectador perdeu: nada mais o explicaria. */
export function anotarFalha(oQue: string, erro: unknown): void {
  // biome-ignore lint/suspicious/noConsole: só o navegador sabe por que a recusou.
  console.warn(`[transmissão] ${oQue}:`, erro);
}
