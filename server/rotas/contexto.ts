/*
 * Builds the single object that the route families share: the options it receives plus the limits,
 * the router, the notices, and the helpers for links, media and uploads. The limits come first
 * because the router and the partial uploads must count on the same instance. It also starts the
 * periodic cleanups, so each call adds another set of timers.
 */
import { aCada } from '../../shared/relogio.ts';
import { criarEntregaDeMidia } from '../arquivos/midia.ts';
import { criarEnviosEmPartes } from '../arquivos/partes.ts';
import { criarRecebimento, type SemSessao } from '../arquivos/receber.ts';
import { criarLimites } from '../limites.ts';
import { tokenDaRequisicao } from '../sessao.ts';
import { criarAvisos } from './avisos.ts';
import { criarPublico } from './conta-propria.ts';
import { criarBaseDosLinks } from './links.ts';
import type { OpcoesDasRotas } from './opcoes.ts';
import { criarQuadro, semConta } from './quadro.ts';

/** O que todas as famílias de rotas usam, feito uma vez. */
export function criarContexto(opcoes: OpcoesDasRotas) {
  const { contas, anexos, midia, config, log, prazosValem } = opcoes;
  const limites = criarLimites(config);
  // Null means the session is valid; otherwise the value is the refusal to send.
  const semSessao: SemSessao = (req) =>
    contas.sessoes.usuarioPorToken(tokenDaRequisicao(req, config)) ? null : semConta();
  const enviosEmPartes = criarEnviosEmPartes({ limites, semSessao, log });
  aCada(60_000, limites.varrer, { log, falha: 'limpeza dos limites falhou' });
  aCada(60_000, enviosEmPartes.varrer, { log, falha: 'limpeza dos envios falhou' });
  for (const { pasta } of [anexos, midia]) {
    // `prazosValem` is asked again on each round, so cleanup can pause and resume without
    // restarting the timer.
    aCada(600_000, () => prazosValem() && pasta.limparTemporarios(), { log, falha: 'limpeza dos temporários falhou' });
  }
  return {
    ...opcoes,
    ...criarAvisos(opcoes),
    limites,
    quadro: criarQuadro({ ...opcoes, limites }),
    publico: criarPublico(opcoes),
    baseDosLinks: criarBaseDosLinks(config),
    entregarMidia: criarEntregaDeMidia(midia),
    enviosEmPartes,
    recebimento: criarRecebimento(semSessao),
  };
}

/**
 * Derived from the return value, so a field added there reaches the routes without a second
 * declaration.
 */
export type Contexto = ReturnType<typeof criarContexto>;
