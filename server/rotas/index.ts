import type { Router } from 'express';
import type { Configuracao } from '../../shared/config.ts';
import type { Contas } from '../../shared/contas/index.ts';
import { type Correio, SEM_CORREIO } from '../../shared/correio/index.ts';
import type { Log } from '../../shared/log.ts';
import { aCada } from '../../shared/relogio.ts';
import type { GanchosDeTempoReal } from '../ganchos.ts';
import { ligarAuth } from './auth.ts';
import { criarPublico } from './conta-propria.ts';
import { criarLimites } from './limites.ts';
import { ligarPerfil } from './perfil.ts';
import { type Banimentos, criarQuadro } from './quadro.ts';
import { COOKIE, tokenDaRequisicao } from './sessao.ts';

export { COOKIE } from './sessao.ts';

export interface OpcoesDasRotas {
  contas: Contas;
  comunidade?: Banimentos | null;
  config: Configuracao;
  log: Log;
  correio?: Correio;
  ganchos: GanchosDeTempoReal;
}

/** A API JSON: o quadro, e cada família de rotas ligada a ele. */
export function montarRotas(opcoes: OpcoesDasRotas) {
  const { contas, comunidade, config, log, correio = SEM_CORREIO } = opcoes;
  const limites = criarLimites(config);
  aCada(60_000, limites.varrer, { log, falha: 'limpeza dos limites falhou' });
  const quadro = criarQuadro({ contas, comunidade, config, limites, log });
  const contexto = { ...opcoes, correio, limites, quadro, publico: criarPublico(contas) };

  ligarAuth(contexto);
  ligarPerfil(contexto);

  const router: Router = quadro.router;
  return { router, tokenDaRequisicao, COOKIE, contexto };
}

/** O que cada família de rotas recebe. */
export type Contexto = ReturnType<typeof montarRotas>['contexto'];
