import type { Server } from 'socket.io';
import type { Canais } from '../../shared/canais/index.ts';
import type { Cargos } from '../../shared/cargos/index.ts';
import type { PessoaPublica } from '../../shared/client/protocolo/registros.ts';
import type { Resultado } from '../../shared/client/protocolo/resultado.ts';
import type { Configuracao } from '../../shared/config.ts';
import type { Contas } from '../../shared/contas/index.ts';
import type { Log } from '../../shared/log.ts';
import type { Salas } from '../../shared/salas/index.ts';
import type { Transmissoes } from '../../shared/streams.ts';
import type { Voz } from '../../shared/voz.ts';
import type { Conexoes } from './conexoes.ts';
import type { Envio } from './envio.ts';
import type { Funil } from './funil.ts';

/** PROVISÓRIO até shared/amigos chegar. */
export interface Amigos {
  ehDm(salaId: string): { a_id: string; b_id: string } | undefined;
  outroDaDm(salaId: string, eu: string): string | undefined;
  dmBloqueada(salaId: string): boolean;
  idsDosAmigos(eu: string): string[];
  usuarioPublico(id: string): PessoaPublica | undefined;
  abrirDm(eu: string, outro: string): Resultado<{ nova: boolean; salaId: string; outro: PessoaPublica }>;
  reabrirDm(salaId: string): void;
}
/** PROVISÓRIO até shared/anexos chegar. */
export interface Anexo {
  id: string;
  expirado_em: number | null;
}
export interface Anexos {
  buscar(id: string): Anexo | undefined;
  copiarPara(anexo: Anexo, salaId: string, usuarioId: string): Promise<Resultado<{ anexo: Anexo }>>;
  limparOrfaos(): number;
  expirarVencidos(): number;
}

export interface OpcoesDoTempoReal {
  io: Server;
  contas: Contas;
  salas: Salas;
  /** Sem eles, cada evento de um canal vai à sala inteira. */
  canais?: Canais | null;
  /** Sem eles ninguém move ninguém de canal. */
  cargos?: Cargos | null;
  amigos?: Amigos | null;
  anexos?: Anexos | null;
  voz: Voz;
  transmissoes: Transmissoes;
  /** A transmissão que a versão anterior do servidor deixou, se for desta conta. */
  herdarTransmissao?: (id: string, usuarioId: string) => unknown;
  config: Pick<Configuracao, 'limits' | 'version' | 'gitSha' | 'redisUrl'>;
  log: Log;
  agora?: () => number;
}

/** O que cada parte do tempo real usa das outras, na ordem em que são montadas. */
export type Base = Omit<OpcoesDoTempoReal, 'agora'> & Envio & Funil & { conexoes: Conexoes; agora: () => number };
