import { cpSync, readdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs';
import { dirname, extname, join, relative } from 'node:path';
import express, { type RequestHandler, Router } from 'express';
import type { Configuracao } from '../shared/config.ts';
import { type Log, mensagemDe } from '../shared/log.ts';
import { aCada } from '../shared/relogio.ts';
import { RAIZ } from './raiz.ts';

const CONSTRUIDAS = join(RAIZ, 'dist', 'web');
const LISTA = join(RAIZ, 'dist', 'pecas.json');

const DIA_MS = 24 * 60 * 60 * 1000;
/** O tempo em que uma página aberta numa versão antiga ainda acha o que falta dela. */
const ANTIGAS_VALEM_MS = 30 * DIA_MS;

/** O nome de uma peça muda com o conteúdo: o navegador nunca precisa perguntar por ela de novo. */
const PARA_SEMPRE = { index: false, redirect: false, immutable: true, maxAge: '1y' } as const;
const FORMATOS = [
  ['br', '.br'],
  ['gzip', '.gz'],
] as const;

interface Peca {
  nome: string;
  traz: string[];
  /** O que só um clique pede. */
  depois: string[];
}

/**
 * Uma página com os nomes de agora dos códigos e estilos que pede. O que um código traz vem junto, sem esperar por ele;
 * o resto a página busca quando não tiver o que fazer.
 */
export function comPecas(html: string): string {
  const pecas = JSON.parse(readFileSync(LISTA, 'utf8')) as Record<string, Peca>;
  const trazidas = new Set<string>();
  const paraDepois = new Set<string>();
  const pagina = html.replace(/\b(js|css)\/[\w-]+\.\1\b/g, (pedida) => {
    const { nome = pedida, traz = [], depois = [] } = pecas[pedida] ?? {};
    for (const outra of traz) trazidas.add(outra);
    for (const outra of depois) paraDepois.add(outra);
    return nome;
  });
  const juntas = [...trazidas].map((nome) => `<link rel="modulepreload" href="${nome}">`);
  if (paraDepois.size > 0) juntas.push(`<meta name="pecas" content="${[...paraDepois].join(' ')}">`);
  return pagina.replace('</head>', `${juntas.join('')}</head>`);
}

/** A cópia comprimida de uma peça, para quem a aceita. Um pedaço de arquivo sai do original. */
function comprimidas(pasta: string): RequestHandler[] {
  return FORMATOS.map(([formato, fim]) => {
    const entregar = express.static(pasta, {
      ...PARA_SEMPRE,
      setHeaders(res, caminho) {
        res.type(extname(caminho.slice(0, -fim.length)));
        res.setHeader('Content-Encoding', formato);
      },
    });
    return (req, res, seguir) => {
      if (req.headers.range || !req.acceptsEncodings(formato)) return seguir();
      const { url } = req;
      req.url = req.path + fim;
      entregar(req, res, (falha) => {
        req.url = url;
        seguir(falha);
      });
    };
  });
}

const arquivosEm = (pasta: string): string[] =>
  readdirSync(pasta, { recursive: true, withFileTypes: true })
    .filter((entrada) => entrada.isFile())
    .map((entrada) => relative(pasta, join(entrada.parentPath, entrada.name)));

/**
 * Os códigos e estilos das páginas, desta versão e das de antes. A versão nova pode morar noutra pasta, sem nada da
 * antiga; a pasta dos dados é a mesma para as duas, e cada uma deixa nela o que é seu.
 */
export function criarPecas(
  { dbPath }: Configuracao,
  { log, prazosValem }: { log: Log; prazosValem: () => boolean },
): Router {
  const guardadas = join(dirname(dbPath), 'paginas');

  function guardar(): void {
    const agora = new Date();
    cpSync(CONSTRUIDAS, guardadas, { recursive: true, force: false });
    // Enquanto uma versão está no ar, as peças dela não envelhecem.
    for (const nome of arquivosEm(CONSTRUIDAS)) utimesSync(join(guardadas, nome), agora, agora);
    if (!prazosValem()) return;
    for (const nome of arquivosEm(guardadas)) {
      const caminho = join(guardadas, nome);
      if (statSync(caminho).mtimeMs < agora.getTime() - ANTIGAS_VALEM_MS) rmSync(caminho);
    }
  }
  const falha = 'não guardei as peças das páginas para depois da próxima versão';
  try {
    guardar();
  } catch (erro) {
    log('warn', falha, { err: mensagemDe(erro) });
  }
  aCada(DIA_MS, guardar, { log, falha });

  const rotas = Router();
  for (const pasta of [CONSTRUIDAS, guardadas]) rotas.use(...comprimidas(pasta), express.static(pasta, PARA_SEMPRE));
  return rotas;
}
