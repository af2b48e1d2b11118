/*
 * Assembles the announcement of a border won in an event, ready for the prize queue to show:
 * title, presentation of the border and the choice of wearing it or leaving it.
 */
import type { PremioDoEvento } from '../../protocolo/registros.ts';
import type { Fundo } from '../../regras/fundos.ts';
import { estreia, nomeDePresente, usarOuDeixar } from '../bordas.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { OpcoesDoModal } from '../ui/index.ts';

/** O anúncio de uma borda ganha num evento. */
export function premio(nucleo: Nucleo, { evento, icone }: PremioDoEvento, borda: Fundo): OpcoesDoModal {
  const nome = nomeDePresente(borda);
  // An event saved without an icon is celebrated with the default emoji.
  const festa = icone || '🎉';
  const texto = `Você completou o evento ${evento}! A borda é sua para sempre e já está no seu painel de nível.`;
  return {
    titulo: `${festa} Você ganhou a ${nome}!`,
    conteudo: estreia(nucleo, borda, nome, texto),
    acoes: usarOuDeixar(nucleo, borda, festa),
  };
}
