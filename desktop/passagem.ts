/** O que uma página do aplicativo deixa para a seguinte. Acaba com a janela. */
type Recado = 'convite' | 'aviso';

const chave = (qual: Recado) => `quorbel.passagem.${qual}`;

export const deixar = (qual: Recado, texto: string): void => sessionStorage.setItem(chave(qual), texto);

export const ha = (qual: Recado): boolean => sessionStorage.getItem(chave(qual)) !== null;

/** Quem pega fica com ele. */
export function pegar(qual: Recado): string | null {
  const texto = sessionStorage.getItem(chave(qual));
  sessionStorage.removeItem(chave(qual));
  return texto;
}
