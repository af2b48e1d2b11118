import type { CascaDaSala } from '../cache-salas.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { Direitos } from './direitos.ts';

export type NomeDaSecao = 'visao' | 'cargos' | 'membros' | 'convites';

/** O que se escreve e só vale depois de salvo. */
export interface Rascunho {
  sujo: () => boolean;
  redefinir: () => void;
  /** Uma recusa já foi dita a quem salvou, e o rascunho continua como estava. */
  salvar: () => Promise<unknown>;
}

/** Os ajustes abertos, para a seção que está neles. */
export interface Tela {
  nucleo: Nucleo;
  salaId: string;
  conteudo: HTMLElement;
  /** A sala como está agora. */
  detalhe: () => CascaDaSala;
  direitos: () => Direitos;
  /** O que uma resposta já contou, antes de o anúncio chegar. */
  mudarSala: (campos: Partial<CascaDaSala>) => void;
  /** Vai a outra seção, ou a um cargo; com algo por salvar, treme e fica. */
  irPara: (secao: NomeDaSecao, cargoId?: string) => void;
  /** O mesmo, largando o que não foi salvo. */
  mostrar: (secao: NomeDaSecao, cargoId?: string) => void;
  /** Se há algo por salvar; a barra treme para dizer que sim. */
  segurar: () => boolean;
  usarRascunho: (rascunho: Rascunho) => void;
  pintarBarra: () => void;
}

/** Enche o conteúdo, e devolve como acompanhar o que muda na sala. */
export type Secao = (tela: Tela, cargoId?: string) => () => void;
