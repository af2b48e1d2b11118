import type { Server } from 'socket.io';
import type { Mensagem, StatusDePresenca, StatusEscolhido } from '../shared/client/protocolo/registros.ts';
import type { Anuncios, NomeDeAnuncio } from '../shared/client/protocolo/tempo-real.ts';

/** Um aviso de sala, sem o id dela: quem entrega o acrescenta. */
export type SemSala<Nome extends NomeDeAnuncio> = Omit<Anuncios[Nome], 'salaId'>;

/** Por onde a API JSON anuncia, em tempo real, o que mudou. */
export interface GanchosDeTempoReal {
  /** A quem está com a sala aberta. */
  aoMudarSala<Nome extends NomeDeAnuncio>(salaId: string, evento: Nome, dados: SemSala<Nome>): void;
  /** A cada membro, com a sala aberta ou não. */
  aoMembrosDaSala<Nome extends NomeDeAnuncio>(salaId: string, evento: Nome, dados: SemSala<Nome>): void;
  /** A todas as conexões de uma conta, ou de várias. */
  aoUsuario<Nome extends NomeDeAnuncio>(quem: string | readonly string[], evento: Nome, dados: Anuncios[Nome]): void;
  aoTodos<Nome extends NomeDeAnuncio>(evento: Nome, dados: Anuncios[Nome]): void;
  statusVisivel(usuarioId: string): StatusDePresenca;
  conectado(usuarioId: string): boolean;
  /** Alguém entrou na sala ou deixou de aparecer nela. */
  aoMudarPresenca(salaId: string): void;
  aoMudarPerfil(usuarioId: string): void;
  aoTrocarStatus(usuarioId: string, status: StatusEscolhido): void;
  aoExcluirCanal(canalId: string, salaId: string): void;
  aoNovaMensagem(salaId: string, mensagem: Mensagem): void;
  /** Quem saiu ou foi removido não ouve mais nada da sala. */
  aoSairDaSala(salaId: string, usuarioId: string): void;
  aoExcluirSala(salaId: string, de: { membros: string[]; canais: string[] }): void;
  /** Fecha as conexões de uma conta banida, excluída ou de senha trocada. */
  aoEncerrarConta(usuarioId: string): void;
}

const nada = () => {};

/**
 * A API é montada antes do tempo real existir: até ele ser ligado, os avisos não vão a lugar nenhum e todo mundo
 * parece ausente.
 */
export function criarGanchos(io: Server) {
  let ligado: GanchosDeTempoReal = {
    aoMudarSala: nada,
    aoMembrosDaSala: nada,
    aoUsuario: nada,
    aoTodos: (evento, dados) => io.emit(evento, dados),
    statusVisivel: () => 'offline',
    conectado: () => false,
    aoMudarPresenca: nada,
    aoMudarPerfil: nada,
    aoTrocarStatus: nada,
    aoExcluirCanal: nada,
    aoNovaMensagem: nada,
    aoSairDaSala: nada,
    aoExcluirSala: nada,
    aoEncerrarConta: nada,
  };
  const ganchos: GanchosDeTempoReal = {
    aoMudarSala: (...args) => ligado.aoMudarSala(...args),
    aoMembrosDaSala: (...args) => ligado.aoMembrosDaSala(...args),
    aoUsuario: (...args) => ligado.aoUsuario(...args),
    aoTodos: (...args) => ligado.aoTodos(...args),
    statusVisivel: (id) => ligado.statusVisivel(id),
    conectado: (id) => ligado.conectado(id),
    aoMudarPresenca: (id) => ligado.aoMudarPresenca(id),
    aoMudarPerfil: (id) => ligado.aoMudarPerfil(id),
    aoTrocarStatus: (...args) => ligado.aoTrocarStatus(...args),
    aoExcluirCanal: (...args) => ligado.aoExcluirCanal(...args),
    aoNovaMensagem: (...args) => ligado.aoNovaMensagem(...args),
    aoSairDaSala: (...args) => ligado.aoSairDaSala(...args),
    aoExcluirSala: (...args) => ligado.aoExcluirSala(...args),
    aoEncerrarConta: (id) => ligado.aoEncerrarConta(id),
  };
  const ligar = (tempoReal: Partial<GanchosDeTempoReal>) => {
    ligado = { ...ligado, ...tempoReal };
  };
  return { ganchos, ligar };
}
