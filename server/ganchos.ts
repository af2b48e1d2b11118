import type { Mensagem, StatusDePresenca, StatusEscolhido } from '../shared/protocolo/registros.ts';
import type { Anuncios, NomeDeAnuncio } from '../shared/protocolo/tempo-real.ts';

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
  /** Até onde estas salas estão contadas no que a API responde agora. */
  marcaDe(salaIds: readonly string[]): string;
  statusVisivel(usuarioId: string): StatusDePresenca;
  /** O mesmo, para muita gente de uma vez. */
  verAgora(): (usuarioId: string) => StatusDePresenca;
  conectado(usuarioId: string): boolean;
  aoMudarPerfil(usuarioId: string): void;
  aoTrocarStatus(usuarioId: string, status: StatusEscolhido): void;
  aoExcluirCanal(canalId: string, salaId: string): void;
  aoNovaMensagem(salaId: string, mensagem: Mensagem): void;
  /** As regras, os cargos ou os papéis da sala mudaram, ou um bloqueio fechou a conversa: quem já não pode, sai da voz. */
  aoMudarDireitos(salaId: string): void;
  /** Quem saiu ou foi removido não ouve mais nada da sala. */
  aoSairDaSala(salaId: string, usuarioId: string): void;
  aoExcluirSala(salaId: string, de: { membros: readonly string[]; canais: string[] }): void;
  /** Fecha as conexões de uma conta banida, excluída ou de senha trocada. */
  aoEncerrarConta(usuarioId: string): void;
  /** Fecha as conexões que se abriram com uma sessão que já não vale. */
  aoEncerrarSessao(usuarioId: string): void;
}
