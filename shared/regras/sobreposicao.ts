import { cortar } from './texto.ts';

/** Quando a sobreposição aparece por cima do jogo, e como se mexe nela. */
export interface ConfigDaSobreposicao {
  ligada: boolean;
  quando: 'jogo' | 'sempre';
  atalho: string;
  notificacoes: boolean;
}

/** Vale com um jogo na frente: não pode ser o que escreve uma letra ou um sinal, em teclado nenhum. */
export const ATALHO_PADRAO = 'Ctrl+Shift+F1';
const ATALHO_MAX = 40;
const QUANDO: readonly unknown[] = ['jogo', 'sempre'] satisfies ConfigDaSobreposicao['quando'][];

/** A página guarda a escolha da pessoa no computador dela, onde qualquer coisa pode ter escrito. */
export function lerConfig(config?: { [Campo in keyof ConfigDaSobreposicao]?: unknown } | null): ConfigDaSobreposicao {
  const { ligada, quando, atalho, notificacoes } = config ?? {};
  return {
    ligada: ligada !== false,
    quando: QUANDO.includes(quando) ? (quando as ConfigDaSobreposicao['quando']) : 'jogo',
    atalho: typeof atalho === 'string' && atalho ? cortar(atalho, ATALHO_MAX) : ATALHO_PADRAO,
    notificacoes: notificacoes !== false,
  };
}
