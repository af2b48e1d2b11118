import type { Amigos } from '../../shared/amigos/index.ts';
import type { Anexos } from '../../shared/anexos/index.ts';
import type { Atividades, Capas, Steam } from '../../shared/atividades/index.ts';
import type { Canais } from '../../shared/canais/index.ts';
import type { Cargos } from '../../shared/cargos/index.ts';
import type { Comunidade } from '../../shared/comunidade/index.ts';
import type { Configuracao } from '../../shared/config.ts';
import type { Contas } from '../../shared/contas/index.ts';
import type { Correio } from '../../shared/correio/index.ts';
import type { Doacoes } from '../../shared/doacoes/index.ts';
import type { MercadoPago } from '../../shared/doacoes/mercado-pago.ts';
import type { Eventos } from '../../shared/eventos/index.ts';
import type { Exclusoes } from '../../shared/exclusoes.ts';
import type { Feedbacks } from '../../shared/feedbacks.ts';
import type { Figurinhas } from '../../shared/figurinhas.ts';
import type { Log } from '../../shared/log.ts';
import type { Loja } from '../../shared/loja/index.ts';
import type { Midia } from '../../shared/midia.ts';
import type { Previas } from '../../shared/previas/index.ts';
import type { Push } from '../../shared/push.ts';
import type { Salas } from '../../shared/salas/index.ts';
import type { Sons } from '../../shared/sons.ts';
import type { Transmissoes } from '../../shared/transmissoes.ts';
import type { Turnos } from '../../shared/turnos.ts';
import type { Voz } from '../../shared/voz.ts';
import type { GanchosDeTempoReal } from '../ganchos.ts';
import type { Musica } from '../musica/index.ts';

export interface OpcoesDasRotas {
  contas: Contas;
  salas: Salas;
  canais: Canais;
  cargos: Cargos;
  amigos: Amigos;
  anexos: Anexos;
  midia: Midia;
  figurinhas: Figurinhas;
  sons: Sons;
  previas: Previas;
  atividades: Atividades;
  capas: Capas;
  steam: Steam;
  push: Push;
  exclusoes: Exclusoes;
  doacoes: Doacoes;
  /** Sem ele, quem recebe confere cada doação à mão. */
  mercadoPago: MercadoPago | null;
  loja: Loja;
  eventos: Eventos;
  comunidade: Comunidade;
  feedbacks: Feedbacks;
  voz: Voz;
  /** Nada quando o servidor não tem o bot de música. */
  musica: Musica | null;
  transmissoes: Transmissoes;
  /** Se o relógio merece confiança para tirar o que venceu. */
  prazosValem: () => boolean;
  turnos: Turnos;
  config: Configuracao;
  log: Log;
  correio: Correio;
  ganchos: GanchosDeTempoReal;
}
