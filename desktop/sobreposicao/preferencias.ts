/*
 * Keeps this computer's overlay choices under one local storage key and hands out the current set.
 * Reading rebuilds the whole set from what was stored, so a missing or unknown look choice becomes
 * its default; from then on a copy in memory answers. A change is merged into that copy, written
 * back whole, and then announced through the callback.
 */
import { gravarLocal, lerLocal } from '../../shared/client/guardado.ts';
import { lerConfig } from '../../shared/regras/sobreposicao.ts';
import type { EstadoDaSobreposicao } from '../ponte.ts';

type Aparencia = EstadoDaSobreposicao['aparencia'];
type Config = EstadoDaSobreposicao['config'];
export type Preferencias = Aparencia & Config;

const CHAVE = 'quorbel.sobreposicao';

/** O que cada escolha pode ser, com o nome que a pessoa lê. A primeira é a padrão. */
export const OPCOES = {
  quando: [
    ['jogo', 'Com um jogo em tela cheia'],
    ['sempre', 'Sempre que eu estiver em voz'],
  ],
  avatar: [
    ['grande', 'Grande'],
    ['pequeno', 'Pequeno'],
  ],
  nomes: [
    ['sempre', 'Sempre'],
    ['falando', 'Só de quem está falando'],
    ['nunca', 'Nunca'],
  ],
  pessoas: [
    ['sempre', 'Sempre'],
    ['falando', 'Só quem está falando'],
  ],
} as const satisfies { [Campo in keyof Aparencia | 'quando']: readonly (readonly [Preferencias[Campo], string])[] };

export function lerPreferencias(): Preferencias {
  const guardadas = lerLocal<Record<string, unknown>>(CHAVE, {});
  const escolhida = <Campo extends keyof Aparencia>(campo: Campo) => {
    const valores = OPCOES[campo].map(([valor]) => valor);
    // An unlisted value matches nothing: a stored avatar of 'enorme' gives 'grande', the first of
    // its list. Reordering a list in OPCOES therefore changes its default.
    return (valores.find((valor) => valor === guardadas[campo]) ?? valores[0]) as Aparencia[Campo];
  };
  return {
    ...lerConfig(guardadas),
    avatar: escolhida('avatar'),
    nomes: escolhida('nomes'),
    pessoas: escolhida('pessoas'),
  };
}

/** As escolhas deste computador. Sem onde guardar, valem até o aplicativo fechar. */
export function criarPreferencias(aoMudar = () => {}) {
  let atuais = lerPreferencias();
  return {
    atuais: (): Readonly<Preferencias> => atuais,
    mudar(campos: Partial<Preferencias>): void {
      // A new object replaces the old one, so a set handed out earlier keeps its values.
      atuais = { ...atuais, ...campos };
      gravarLocal(CHAVE, atuais);
      aoMudar();
    },
  };
}

export type EscolhasDaSobreposicao = ReturnType<typeof criarPreferencias>;
