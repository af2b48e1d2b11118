/*
 * Feeds XP messages from the connection into the page state, announces level-ups, and returns two
 * openers that import their screens only when called.
 */
import type { Nucleo } from '../nucleo/nucleo.ts';
import { umaPorVez } from '../tela-a-pedido.ts';

/** A experiência ganha em voz: o que chega dela, e as telas que a mostram. */
export function ligarNiveis(nucleo: Nucleo) {
  const { pagina, ligacao, aviso, trazer } = nucleo;

  ligacao.ouvir('perfil:xp', ({ xp, vozSegundos }) => {
    const { eu } = pagina.estado;
    // Only these two fields change in the copy; XP that arrives before `eu` is known is dropped.
    if (eu) pagina.mudar({ eu: { ...eu, xp, vozSegundos } });
  });
  ligacao.ouvir('nivel:subiu', ({ nivel, titulo, fundos }) => {
    const novos = fundos.length > 0 ? ` Fundo liberado: ${fundos.join(', ')}.` : '';
    aviso(`🎉 Você subiu para o nível ${nivel} (${titulo})!${novos}`);
  });

  // When `trazer` yields nothing, `?.` ends the opening there.
  return {
    abrirNivel: umaPorVez(async () => (await trazer(import('./painel.ts')))?.abrirPainelDeNivel(nucleo)),
    abrirRanking: umaPorVez(async (salaId: string) =>
      (await trazer(import('./ranking.ts')))?.abrirRankingDaSala(nucleo, salaId),
    ),
  };
}

export type Niveis = ReturnType<typeof ligarNiveis>;
