import compression from 'compression';
import type { ErrorRequestHandler, Express, Request, Response, Router } from 'express';
import { isAllowedOrigin } from '../shared/config.ts';
import type { Banco } from '../shared/db/banco.ts';
import { versao } from '../shared/db/index.ts';
import type { Estatisticas } from '../shared/estatisticas.ts';
import { buildIceServers } from '../shared/ice.ts';
import { type Log, mensagemDe } from '../shared/log.ts';
import type { Transmissoes } from '../shared/transmissoes.ts';
import type { Voz } from '../shared/voz.ts';
import { criarInstaladores } from './instalador.ts';
import { contarNoLog } from './juntar.ts';
import { criarPaginas } from './paginas.ts';
import { type OpcoesDaVez, vezDoPedido } from './vez.ts';

interface Opcoes extends OpcoesDaVez {
  log: Log;
  db: Banco;
  api: Router;
  estatisticas: Estatisticas;
  voz: Voz;
  transmissoes: Transmissoes;
  prazosValem: () => boolean;
  encerrando: () => boolean;
}

/** Estes endereços respondem também sob o prefixo público, caso o proxy não o tire. */
const comPrefixo = (caminho: string): string[] => [caminho, `/quorbel${caminho}`];

/** A ordem em que um pedido HTTP encontra cada camada; a primeira que responde encerra o pedido. */
export function montarHttp(app: Express, opcoes: Opcoes): void {
  const { config, log, db, api, estatisticas, voz, transmissoes, encerrando, prazosValem } = opcoes;

  app.use((_req, res, seguir) => {
    res.setHeader('X-Content-Type-Options', 'nosniff');
    res.setHeader('Referrer-Policy', 'same-origin');
    res.setHeader('X-Frame-Options', 'SAMEORIGIN');
    seguir();
  });
  // Um pedaço de arquivo comprimido não se encaixaria nos outros pedaços.
  app.use(
    compression({
      filter: (req, res) => res.statusCode !== 206 && !res.locals.semCompressao && compression.filter(req, res),
    }),
  );

  app.get(comPrefixo('/healthz'), (_req, res) => {
    res.json({ ok: true, uptime: process.uptime() });
  });
  app.get(comPrefixo('/readyz'), (_req, res) => {
    const ok = !encerrando();
    const situacao = { ok, schema: versao(db), ...transmissoes.estatisticas(), ...voz.estatisticas() };
    res.status(ok ? 200 : 503).json(situacao);
  });
  app.get(comPrefixo('/version'), (_req, res) => {
    res.json({ version: config.version, gitSha: config.gitSha });
  });

  app.get(comPrefixo('/api/ice'), (req, res) => {
    if (!isAllowedOrigin(req.get('origin'), config.allowedOrigins)) {
      res.status(403).json({ erro: 'origem não permitida' });
      return;
    }
    try {
      const lista = buildIceServers(config.ice);
      res.setHeader('Cache-Control', 'no-store');
      res.json(lista);
    } catch (falha) {
      log('error', 'falha ao montar ICE servers', { err: mensagemDe(falha) });
      res.status(500).json({ erro: 'falha ao montar ICE servers' });
    }
  });
  app.get(comPrefixo('/api/estatisticas'), (_req, res) => {
    const resumo = estatisticas.resumo();
    res.setHeader('Cache-Control', 'public, max-age=15');
    res.json(resumo);
  });

  // Cada resposta é de quem a pediu: o navegador dela pode guardá-la, um cache no caminho não.
  app.use(comPrefixo('/api'), (_req, res, seguir) => {
    res.setHeader('Cache-Control', 'private, no-cache');
    seguir();
  });
  app.use(comPrefixo('/api'), api);

  const paginas = criarPaginas(config, { log, prazosValem });
  app.use(paginas.rotas);
  // Procurar no disco um arquivo que não há tirou o pedido da vez de quem o fez.
  app.use(async (req, _res, seguir) => {
    await vezDoPedido(req, opcoes);
    if (!req.socket.destroyed) seguir();
  });
  app.use(criarInstaladores({ estatisticas, log }));

  app.use((req: Request, res: Response) => {
    res.status(404);
    if (req.path.startsWith('/api/')) res.json({ erro: 'Rota não encontrada.' });
    else paginas.enviar(req, res, 'index');
  });

  const naRota = 'erro não tratado na rota';
  const recusado = contarNoLog(log, 'error', naRota);
  const aoFalhar: ErrorRequestHandler = (falha, req, res, _seguir) => {
    // Quem mandava fechou a página ou ficou sem rede: não há a quem responder.
    if (falha?.type === 'request.aborted') return;
    // A mensagem de um JSON quebrado repete um pedaço dele, e nele pode haver uma senha.
    const err = falha?.type === 'entity.parse.failed' ? 'o corpo não é JSON' : mensagemDe(falha);
    // Um pedido que nem se lê não é um defeito daqui, e vem de qualquer um.
    if (falha?.status < 500) recusado({ rota: req.path, err });
    else log('error', naRota, { rota: req.path, err });
    // Com a resposta já a caminho, só resta cortá-la: um corpo pela metade não pode parecer inteiro.
    if (res.headersSent) res.destroy();
    else res.status(500).json({ erro: 'Erro interno.' });
  };
  app.use(aoFalhar);
}
