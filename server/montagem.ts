/*
 * Builds the whole server from a configuration and a log: services, HTTP server, real time,
 * routes, statistics and periodic tasks. The order follows what each part needs from the one
 * before: routes take the hooks that real time returns, and the HTTP app comes last because it
 * takes the finished router and the statistics. Nothing here starts listening; the assembled parts
 * go back to the caller.
 */
import { createServer } from 'node:http';
import express from 'express';
import type { Configuracao } from '../shared/config.ts';
import { Estatisticas } from '../shared/estatisticas.ts';
import type { Log } from '../shared/log.ts';
import { aCada } from '../shared/relogio.ts';
import { criarTurnos } from '../shared/turnos.ts';
import { darPrazo } from './arquivos/prazo.ts';
import { montarHttp } from './http.ts';
import { criarPassagem } from './passagem.ts';
import { montarRotas } from './rotas/index.ts';
import { type DeFora, montarServicos } from './servicos.ts';
import { montarSocket } from './socket/index.ts';
import { criarTempoReal } from './tempo-real.ts';
import { atenderPorVez } from './vez.ts';

/** O único lugar onde serviços, API e tempo real se encontram. Tudo é construído na hora, sem esperar nada. */
export function montar(config: Configuracao, log: Log, encerrando: () => boolean, deFora: DeFora = {}) {
  const servicos = montarServicos(config, log, deFora);
  const { db, contas, voz, transmissoes, exclusoes, loja, atividades, mercadoPago, prazosValem } = servicos;

  const app = express();
  app.disable('x-powered-by');
  // Um salto só: confiar em todos aceitaria o endereço que o próprio cliente escreveu.
  app.set('trust proxy', config.trustProxy ? 1 : false);
  const server = createServer(app);
  const io = criarTempoReal(server, { config, contas, encerrando });
  // A single set of turns serves the request queue, the sockets and the routes. Separate ones
  // would not know of each other.
  const turnos = criarTurnos();
  atenderPorVez(server, { contas, config, turnos });
  darPrazo(server);
  // Undefined unless the caller brings its own clock, which then holds for the handover, the
  // sockets and the statistics alike.
  const { agora } = deFora;
  const passagem = criarPassagem({ dbPath: config.dbPath, transmissoes, log, agora });
  const { receberPassagem } = passagem;

  const tempoReal = montarSocket({ ...servicos, turnos, io, receberPassagem, agora });
  const { router, sincronizarDoacoes } = montarRotas({ ...servicos, turnos, ganchos: tempoReal.ganchos });

  const estatisticas = new Estatisticas({
    db,
    now: agora,
    prazosValem,
    // A function and not values, so the counts are those of the moment it is called, not the zeros
    // of startup.
    aoVivo: () => ({
      online: tempoReal.contarOnline(),
      emVoz: voz.estatisticas().emVoz,
      transmissoes: transmissoes.estatisticas().transmissoes,
    }),
  });
  const amostra = { log, falha: 'amostra de online falhou', campo: 'erro' } as const;
  const conferencia = { log, falha: 'conferência de doações falhou', campo: 'erro' } as const;
  // Gathers everything periodic in one list, deletions included, and returns it with the rest. The
  // hourly cleanup does nothing while `prazosValem()` is false, and the donation check exists only
  // when there is a `mercadoPago`.
  const relogios = [
    ...tempoReal.relogios,
    aCada(60_000, () => estatisticas.amostrar(), amostra),
    // A versão anterior pode ter saído com uma exclusão pela metade depois de esta já ter subido.
    aCada(60_000, () => exclusoes.continuar(), { log, falha: 'exclusões pendentes falharam' }),
    aCada(5000, () => loja.acompanhar(), { log, falha: 'leitura da loja falhou' }),
    aCada(3_600_000, () => prazosValem() && atividades.limpar(), { log, falha: 'limpeza das atividades falhou' }),
    exclusoes,
    ...(mercadoPago ? [aCada(60_000, sincronizarDoacoes, conferencia)] : []),
  ];
  montarHttp(app, { ...servicos, turnos, api: router, estatisticas, encerrando });

  return {
    ...servicos,
    app,
    server,
    io,
    sincronizarDoacoes,
    estatisticas,
    tempoReal,
    passagem,
    relogios,
  };
}
