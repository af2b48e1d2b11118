import type { Server } from 'socket.io';
import type { Amigos } from '../../shared/amigos/index.ts';
import type { Anexos } from '../../shared/anexos/index.ts';
import type { Atividades, Steam } from '../../shared/atividades/index.ts';
import type { Canais } from '../../shared/canais/index.ts';
import type { Cargos } from '../../shared/cargos/index.ts';
import type { Configuracao } from '../../shared/config.ts';
import type { Contas } from '../../shared/contas/index.ts';
import type { Eventos } from '../../shared/eventos/index.ts';
import type { Log } from '../../shared/log.ts';
import type { Push } from '../../shared/push.ts';
import type { Salas } from '../../shared/salas/index.ts';
import type { Sons } from '../../shared/sons.ts';
import type { Transmissoes } from '../../shared/transmissoes.ts';
import type { Turnos } from '../../shared/turnos.ts';
import type { Voz } from '../../shared/voz.ts';
import type { Musica } from '../musica/index.ts';

export interface OpcoesDoTempoReal {
  io: Server;
  contas: Contas;
  salas: Salas;
  canais: Canais;
  cargos: Cargos;
  amigos: Amigos;
  anexos: Anexos;
  sons: Sons;
  voz: Voz;
  transmissoes: Transmissoes;
  push: Push;
  atividades: Atividades;
  steam: Steam;
  eventos: Eventos;
  /** Nada quando o servidor não tem o bot de música. */
  musica: Musica | null;
  /** Traz as transmissões que a versão anterior do servidor deixou. */
  receberPassagem: () => void;
  /** Se o relógio merece confiança para tirar o que venceu. */
  prazosValem: () => boolean;
  config: Configuracao;
  log: Log;
  /** A mesma da API: uma pessoa tem uma vez só. */
  turnos: Turnos;
  agora?: () => number;
}
