/*
 * Holds the list of actions and keeps their combinations in local storage. Both loading and saving
 * go through limpar, so a map from either path has only known actions with combinations that
 * valido accepts.
 */
import { gravarLocal, lerLocal } from '../../shared/client/guardado.ts';
import type { AcaoDeAtalho, MapaDeAtalhos } from '../ponte.ts';
import { valido } from './teclas.ts';

/** Na ordem em que se mostram. */
export const ACOES: readonly { id: AcaoDeAtalho; rotulo: string; dica: string }[] = [
  { id: 'mic', rotulo: 'Ligar/desligar o microfone', dica: 'Fica mudo: ninguém te ouve' },
  { id: 'surdo', rotulo: 'Ligar/desligar o som', dica: 'Fica surdo: não ouve e não é ouvido' },
  {
    id: 'transmitir',
    rotulo: 'Começar/parar a transmissão',
    dica: 'Abre a escolha da tela ou encerra o que está no ar',
  },
  { id: 'sair-voz', rotulo: 'Sair do canal de voz', dica: 'Desliga a chamada' },
  { id: 'janela', rotulo: 'Mostrar/esconder a janela', dica: 'Traz o Quorbel da bandeja para a frente' },
];

const CHAVE = 'quorbel.atalhos';

/** Só ações que existem, com combinações que valem. O que se guardou pode ser de outra versão. */
export function limpar(mapa: unknown): MapaDeAtalhos {
  // Anything but an object counts as an empty map. An action with no entry gives undefined, which
  // valido refuses, so it is left out.
  const escolhidos = (typeof mapa === 'object' && mapa !== null ? mapa : {}) as Record<string, unknown>;
  return Object.fromEntries(ACOES.map(({ id }) => [id, escolhidos[id]]).filter(([, atalho]) => valido(atalho)));
}

/** As combinações de mais de uma ação. */
export function repetidos(mapa: MapaDeAtalhos): Set<string> {
  const atalhos = Object.values(mapa);
  // indexOf gives the first position, so only later copies pass: in F5, F6, F5 the third one does,
  // and the set holds F5.
  return new Set(atalhos.filter((atalho, lugar) => atalhos.indexOf(atalho) !== lugar));
}

export const carregar = (): MapaDeAtalhos => limpar(lerLocal(CHAVE, {}));

export function salvar(mapa: MapaDeAtalhos): MapaDeAtalhos {
  const limpo = limpar(mapa);
  gravarLocal(CHAVE, limpo);
  // Callers should keep this map rather than their own, which may hold entries that were dropped.
  return limpo;
}
