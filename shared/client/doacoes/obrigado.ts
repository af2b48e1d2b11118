/*
 * Turns a confirmed donation into the options of a thank-you modal, without opening it. The texts
 * depend on whether the donation raised the level; the body adds the jornada card and, when points
 * were earned, a line about them. Buttons to other screens appear where the caller supplied a way
 * to open them.
 */
import type { DoacaoConfirmada } from '../../protocolo/registros.ts';
import { infoNivel, reais } from '../../regras/doadores.ts';
import { numero } from '../../regras/niveis.ts';
import { el } from '../dom.ts';
import type { AcaoDoModal, OpcoesDoModal } from '../ui/index.ts';
import type { Caminhos } from './caminhos.ts';
import { jornada } from './jornada.ts';

const ESCONDER = 'Dá para esconder a tag quando quiser, em "Apoie o Quorbel".';

/** A doação chegou. É o único lugar em que o dinheiro comemora. */
export function agradecer(
  { centavos, nivelAntes, nivel, pontos, resumo }: DoacaoConfirmada,
  { abrirFundos, abrirLoja }: Caminhos,
): OpcoesDoModal {
  // Going from level 1 to 3 gives the entry of level 3; staying at 3 gives undefined, which
  // selects the plain thank-you texts.
  const novo = nivel > nivelAntes ? infoNivel(nivel) : undefined;
  // Goes into the level-up text alone, so it shows on the leap from 0 and not on later ones.
  const fundo = nivelAntes === 0 ? 'O fundo "Doador oficial" também está liberado. ' : '';
  const texto = novo
    ? `Sua tag agora é ${novo.nome}: ela aparece ao lado do seu nome, e o emblema do nível no canto da sua foto. ${fundo}${ESCONDER}`
    : `Sua doação somou no seu total e no placar de Top doadores. ${ESCONDER}`;
  // Returns an array so that a missing callback spreads into no button at all.
  const levar = (rotulo: string, abrir: (() => void) | undefined, classe?: string): AcaoDoModal[] =>
    abrir
      ? [
          {
            texto: rotulo,
            classe,
            aoClicar(fechar) {
              fechar();
              abrir();
            },
          },
        ]
      : [];
  return {
    titulo: novo ? `Você agora é ${novo.nome}!` : '💜 Doação confirmada!',
    sub: `Recebemos seus ${reais(centavos)}. Muito obrigado por apoiar o Quorbel!`,
    largo: true,
    conteudo: el(
      'div',
      { class: 'doacao-obrigado' },
      el('p', {}, texto),
      jornada(resumo),
      pontos > 0 &&
        el(
          'p',
          {},
          el('b', {}, `🪙 +${numero(pontos)} Pontos Quorbel!`),
          ' Resgate uma borda de dragão nas Recompensas.',
        ),
    ),
    acoes: [
      { texto: 'Fechar', aoClicar: (fechar) => fechar() },
      ...levar('Escolher meu fundo', abrirFundos),
      ...levar('🪙 Ver as Recompensas', abrirLoja, 'btn-primario'),
    ],
  };
}
