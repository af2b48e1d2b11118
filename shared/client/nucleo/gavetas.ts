import type { Pagina } from './pagina.ts';

/** Em telas pequenas, as colunas dos lados entram por cima da conversa, uma por vez. */
export function criarGavetas({ app, lateral, membros, conversa, inicio, ...elementos }: Pagina) {
  let quemAbriu: HTMLElement | null = null;

  /** Falso quando não havia nenhuma aberta. */
  function fechar(): boolean {
    if (!quemAbriu) return false;
    app.classList.remove('lateral-aberta', 'membros-abertos');
    for (const atras of [conversa, inicio]) atras.inert = false;
    quemAbriu.focus({ preventScroll: true });
    quemAbriu = null;
    return true;
  }

  function aoClicar(botao: HTMLElement, gaveta: HTMLElement, classe: 'lateral-aberta' | 'membros-abertos'): void {
    botao.addEventListener('click', () => {
      quemAbriu = botao;
      app.classList.add(classe);
      for (const atras of [conversa, inicio]) atras.inert = true;
      gaveta.focus();
    });
  }

  for (const botao of elementos.botoesLateral) aoClicar(botao, lateral, 'lateral-aberta');
  aoClicar(elementos.botaoMembros, membros, 'membros-abertos');
  elementos.veu.addEventListener('click', fechar);
  app.addEventListener('keydown', (evento) => {
    if (evento.key === 'Escape' && fechar()) evento.stopPropagation();
  });
  // Com espaço para tudo não há gavetas, e nada pode continuar atrás de uma.
  matchMedia('(min-width: 901px)').addEventListener('change', fechar);
  return { fechar };
}

export type Gavetas = ReturnType<typeof criarGavetas>;
