/** Um nome na cor da pessoa ou do cargo dela. O estilo clareia a cor que não se leria no escuro. */
export function pintarNome(nome: HTMLElement, cor: string): HTMLElement {
  nome.classList.add('nome-cor');
  nome.style.setProperty('--cor', cor);
  return nome;
}
