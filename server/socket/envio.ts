import type { Anuncios, NomeDeAnuncio } from '../../shared/protocolo/tempo-real.ts';
import type { SemSala } from '../ganchos.ts';
import { nomeDaSala, quarto } from './conexoes.ts';
import { criarNovidades } from './novidades.ts';
import type { OpcoesDoTempoReal } from './opcoes.ts';

/** A quem um aviso vai. */
export interface Destino {
  emit<Nome extends NomeDeAnuncio>(evento: Nome, dados: Anuncios[Nome]): unknown;
}

const NINGUEM: Destino = { emit: () => {} };

interface FiltroDoCanal {
  passo?: 'ver' | 'acessar';
  /** Uma conexão que fica de fora. */
  menos?: string;
  /** Conexões que recebem também com outra sala aberta. */
  mais?: readonly string[];
  /** Ninguém além de `mais`. */
  soMais?: boolean;
}

/** Os destinos de um aviso. Uma lista de pessoas é um pacote só, montado uma vez. */
export function criarEnvio({ io, salas, canais, config }: OpcoesDoTempoReal) {
  const { anotar, marcaDe } = criarNovidades({ config });
  const anotando = (destino: Destino): Destino => ({
    emit(evento, dados) {
      anotar(evento, dados);
      return destino.emit(evento, dados);
    },
  });
  const aConexao = (socketId: string): Destino => io.to(socketId);
  const paraSala = (salaId: string, menos: readonly string[] = []): Destino =>
    anotando(io.to(nomeDaSala(salaId)).except(menos.map(quarto)));
  // Para o transporte, uma lista vazia seria todo mundo.
  const paraUsuarios = (ids: readonly string[]): Destino => anotando(ids.length > 0 ? io.to(ids.map(quarto)) : NINGUEM);

  /** Quem está com a sala aberta, menos quem não pode ver ou entrar no canal. */
  function paraOCanal(
    salaId: string,
    canalId: string | null | undefined,
    { passo = 'acessar', menos, mais = [], soMais = false }: FiltroDoCanal = {},
  ): Destino {
    if (soMais && mais.length === 0) return NINGUEM;
    const fora = canalId ? canais.quemNaoPode(canalId, passo).map(quarto) : [];
    if (menos) fora.push(menos);
    return anotando(io.to(soMais ? [...mais] : [nomeDaSala(salaId), ...mais]).except(fora));
  }

  const aoUsuario = <Nome extends NomeDeAnuncio>(
    quem: string | readonly string[],
    evento: Nome,
    dados: Anuncios[Nome],
  ): void => {
    paraUsuarios([quem].flat()).emit(evento, dados);
  };

  const comSala = <Nome extends NomeDeAnuncio>(salaId: string, dados: SemSala<Nome>) =>
    ({ salaId, ...dados }) as Anuncios[Nome];

  const aoMudarSala = <Nome extends NomeDeAnuncio>(salaId: string, evento: Nome, dados: SemSala<Nome>): void => {
    paraSala(salaId).emit(evento, comSala<Nome>(salaId, dados));
  };

  const aoMembrosDaSala = <Nome extends NomeDeAnuncio>(salaId: string, evento: Nome, dados: SemSala<Nome>): void => {
    paraUsuarios(salas.idsDosMembros(salaId)).emit(evento, comSala<Nome>(salaId, dados));
  };

  const aoTodos = <Nome extends NomeDeAnuncio>(evento: Nome, dados: Anuncios[Nome]): void => {
    io.emit(evento, dados);
  };

  return { aConexao, paraSala, paraUsuarios, paraOCanal, aoUsuario, aoMudarSala, aoMembrosDaSala, aoTodos, marcaDe };
}

export type Envio = ReturnType<typeof criarEnvio>;
