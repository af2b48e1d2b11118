/** Quem usa o teclado não volta ao começo da página porque o botão em que estava foi embora com o resto. */
export function guardarFoco(lugar: HTMLElement | null | undefined): void {
  if (document.activeElement === document.body) lugar?.focus({ preventScroll: true });
}
