/** Numa sala cheia o Tab não pode passar por todos: para ele a coluna é uma parada só, e as setas andam nela. */
export function ligarSetas(coluna: HTMLElement, qual: string): void {
  coluna.tabIndex = 0;
  coluna.addEventListener('keydown', (evento) => {
    const { key, ctrlKey, altKey, metaKey, shiftKey } = evento;
    if (ctrlKey || altKey || metaKey || shiftKey || !['ArrowDown', 'ArrowUp'].includes(key)) return;
    const linhas = [...coluna.querySelectorAll<HTMLElement>(qual)];
    const atual = linhas.indexOf(document.activeElement as HTMLElement);
    const topo = coluna.getBoundingClientRect().top;
    const aVista = linhas.find((linha) => linha.getBoundingClientRect().top >= topo);
    const destino = atual < 0 ? aVista : linhas[atual + (key === 'ArrowDown' ? 1 : -1)];
    if (!destino) return;
    evento.preventDefault();
    destino.focus();
  });
}
