import type { Fundo } from '../../regras/fundos.ts';
import { estreia, nomeDePresente, usarOuDeixar } from '../bordas.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { OpcoesDoModal } from '../ui/index.ts';

/** O anúncio de um presente. */
export const recebido = (nucleo: Nucleo, borda: Fundo, de: string): OpcoesDoModal => ({
  titulo: `🎁 ${de} lhe enviou um presente!`,
  conteudo: estreia(
    nucleo,
    borda,
    nomeDePresente(borda),
    `${borda.descricao} Ela já está liberada no seu painel de nível.`.trim(),
  ),
  acoes: usarOuDeixar(nucleo, borda, '🐉'),
});
