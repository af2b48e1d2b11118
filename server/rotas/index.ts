import type { Router } from 'express';
import type { Amigos } from '../../shared/amigos/index.ts';
import type { Anexos } from '../../shared/anexos/index.ts';
import type { Canais } from '../../shared/canais/index.ts';
import type { Cargos } from '../../shared/cargos/index.ts';
import type { Configuracao } from '../../shared/config.ts';
import type { Contas } from '../../shared/contas/index.ts';
import { type Correio, SEM_CORREIO } from '../../shared/correio/index.ts';
import type { Exclusoes } from '../../shared/exclusoes.ts';
import type { Figurinhas } from '../../shared/figurinhas.ts';
import type { Log } from '../../shared/log.ts';
import type { Midia } from '../../shared/midia.ts';
import type { Previas } from '../../shared/previas/index.ts';
import type { Push } from '../../shared/push.ts';
import { aCada } from '../../shared/relogio.ts';
import type { Salas } from '../../shared/salas/index.ts';
import type { Transmissoes } from '../../shared/streams.ts';
import type { Voz } from '../../shared/voz.ts';
import { criarEnviosEmPartes } from '../arquivos/partes.ts';
import type { GanchosDeTempoReal } from '../ganchos.ts';
import { ligarAmigos } from './amigos.ts';
import { ligarAnexos } from './anexos.ts';
import { ligarAuth } from './auth.ts';
import { criarAvisos } from './avisos.ts';
import { ligarCanais } from './canais.ts';
import { ligarCargos } from './cargos.ts';
import { ligarConta } from './conta.ts';
import { criarPublico } from './conta-propria.ts';
import { ligarConvites } from './convites.ts';
import { ligarFigurinhas } from './figurinhas.ts';
import { criarEntregaDeMidia, ligarImagens } from './imagens.ts';
import { criarLimites } from './limites.ts';
import { criarBaseDosLinks } from './links.ts';
import { ligarMensagens } from './mensagens.ts';
import { ligarMusica } from './musica.ts';
import { ligarPerfil } from './perfil.ts';
import { ligarPrevias } from './previas.ts';
import { ligarPush } from './push.ts';
import { type Banimentos, criarQuadro } from './quadro.ts';
import { ligarSalas } from './salas.ts';
import { COOKIE, tokenDaRequisicao } from './sessao.ts';

export { COOKIE } from './sessao.ts';

export interface OpcoesDasRotas {
  contas: Contas;
  salas: Salas;
  canais: Canais;
  cargos: Cargos;
  amigos: Amigos;
  anexos: Anexos;
  midia: Midia;
  figurinhas: Figurinhas;
  previas: Previas;
  push: Push;
  exclusoes: Exclusoes;
  voz: Voz;
  transmissoes: Transmissoes;
  comunidade?: Banimentos | null;
  config: Configuracao;
  log: Log;
  correio?: Correio;
  ganchos: GanchosDeTempoReal;
}

/** A API JSON: o quadro, e cada família de rotas ligada a ele. */
export function montarRotas(opcoes: OpcoesDasRotas) {
  const { contas, anexos, midia, config, log, correio = SEM_CORREIO } = opcoes;
  const limites = criarLimites(config);
  const enviosEmPartes = criarEnviosEmPartes({ limites, log });
  aCada(60_000, limites.varrer, { log, falha: 'limpeza dos limites falhou' });
  aCada(60_000, enviosEmPartes.varrer, { log, falha: 'limpeza dos envios falhou' });
  for (const { pasta } of [anexos, midia]) {
    aCada(600_000, () => pasta.limparTemporarios(), { log, falha: 'limpeza dos temporários falhou' });
  }
  const quadro = criarQuadro({ ...opcoes, limites });
  const contexto = {
    ...opcoes,
    ...criarAvisos(opcoes),
    correio,
    limites,
    quadro,
    publico: criarPublico(contas),
    baseDosLinks: criarBaseDosLinks(config),
    entregarMidia: criarEntregaDeMidia(opcoes),
    enviosEmPartes,
  };

  const familias = [
    ligarAuth,
    ligarConta,
    ligarPerfil,
    ligarSalas,
    ligarConvites,
    ligarMensagens,
    ligarCanais,
    ligarCargos,
    ligarAmigos,
    ligarAnexos,
    ligarImagens,
    ligarMusica,
    ligarFigurinhas,
    ligarPrevias,
    ligarPush,
  ];
  for (const ligar of familias) ligar(contexto);

  const router: Router = quadro.router;
  return { router, tokenDaRequisicao, COOKIE, contexto };
}

/** O que cada família de rotas recebe. */
export type Contexto = ReturnType<typeof montarRotas>['contexto'];
