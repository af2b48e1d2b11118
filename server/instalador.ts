import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Router } from 'express';
import type { Estatisticas } from '../shared/estatisticas.ts';
import { type Log, mensagemDe } from '../shared/log.ts';
import { contarNoLog } from './juntar.ts';
import { RAIZ } from './raiz.ts';

/** Cada endereço com o índice da versão publicada e quanto subir até a raiz da aplicação. */
const INSTALADORES = [
  { endereco: '/baixar', indice: 'latest.yml', acima: '', plataforma: 'windows' },
  { endereco: '/baixar/windows', indice: 'latest.yml', acima: '../', plataforma: 'windows' },
  { endereco: '/baixar/linux', indice: 'latest-linux.yml', acima: '../', plataforma: 'linux' },
] as const;

const PUBLICADOS = join(RAIZ, 'public', 'updates');

interface Opcoes {
  estatisticas: Estatisticas;
  log: Log;
  pasta?: string;
}

function nomeDoInstalador(pasta: string, indice: string): string {
  const linhas = readFileSync(join(pasta, indice), 'utf8').split('\n');
  const nome = linhas
    .find((linha) => linha.startsWith('path:'))
    ?.slice('path:'.length)
    .trim();
  if (!nome) throw new Error(`${indice} não tem "path"`);
  return nome;
}

/** Se `/baixar` leva a algum lugar: antes disso, nenhuma página oferece o aplicativo. */
export function haInstalador(pasta = PUBLICADOS): boolean {
  try {
    return nomeDoInstalador(pasta, INSTALADORES[0].indice) !== '';
  } catch {
    return false;
  }
}

/** O nome do instalador leva a versão; estes endereços fixos levam sempre ao mais novo. */
export function criarInstaladores({ estatisticas, log, pasta = PUBLICADOS }: Opcoes): Router {
  // Com a barra no fim o endereço relativo levaria a outro lugar, então ela não vale.
  const rotas = Router({ strict: true });
  for (const { endereco, indice, acima, plataforma } of INSTALADORES) {
    const semInstalador = contarNoLog(log, 'warn', 'download indisponível');
    rotas.get([endereco, `/quorbel${endereco}`], (req, res) => {
      let instalador: string;
      try {
        instalador = nomeDoInstalador(pasta, indice);
      } catch (falha) {
        semInstalador({ feed: indice, err: mensagemDe(falha) });
        res
          .status(404)
          .type('text/plain')
          .send('Ainda não há instalador publicado para essa plataforma. Use a versão web por enquanto.');
        return;
      }
      try {
        estatisticas.contarDownload(plataforma, req.get('user-agent'));
      } catch (falha) {
        log('warn', 'contador de download falhou', { err: mensagemDe(falha) });
      }
      // Relativo de propósito: um endereço completo perderia o prefixo do proxy.
      res.status(302).setHeader('Location', `${acima}updates/${encodeURIComponent(instalador)}`);
      res.end();
    });
  }
  return rotas;
}
