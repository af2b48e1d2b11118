import { readFileSync, statSync } from 'node:fs';
import { join, posix } from 'node:path';
import express, { type Request, type Response, Router } from 'express';
import type { Configuracao } from '../shared/config.ts';
import { escapar } from '../shared/correio/modelos.ts';
import type { Log } from '../shared/log.ts';
import { haInstalador } from './instalador.ts';
import { comPecas, criarPecas } from './pecas.ts';
import { POLITICA_DAS_PAGINAS } from './politica.ts';
import { RAIZ } from './raiz.ts';

const PUBLICO = join(RAIZ, 'public');

/** Cada endereço com a sua página. As de entrada são uma só, que escolhe o modo pelo endereço. */
const PAGINAS = {
  '/': 'index',
  '/app': 'app',
  '/entrar': 'entrar',
  '/cadastrar': 'entrar',
  '/esqueci-senha': 'entrar',
  '/redefinir-senha': 'redefinir-senha',
  '/privacidade': 'privacidade',
  '/termos': 'termos',
} as const;
/** Sem ler o código: quem o lê é a página, e um código que nem se decodifica é um convite que não vale. */
const CONVITE = /^\/convite\/[^/]*$/i;

/**
 * O que em `public/` só sai depois de preparado: as páginas, que têm textos a preencher, e as fontes de códigos e
 * estilos. Olha o caminho já decodificado e resolvido, como quem vai abrir o arquivo.
 */
function naoSaiCru(caminho: string): boolean {
  try {
    return /^\/(js|css)\/|\.html$/i.test(posix.normalize(decodeURIComponent(caminho)));
  } catch {
    return true;
  }
}

/**
 * Os endereços dentro das páginas são relativos à raiz da aplicação, que o servidor não conhece atrás de um
 * proxy. Uma página respondida mais fundo ganha uma base também relativa, que vale com e sem prefixo.
 */
function baseDe({ path }: Request): string {
  const profundidade = path.split('/').length - 2;
  return profundidade > 0 ? `<base href="${'../'.repeat(profundidade)}">` : '';
}

export function criarPaginas(config: Configuracao, servicos: { log: Log; prazosValem: () => boolean }) {
  const { contatoEmail, responsavel } = config;
  const textos = {
    '{{responsavel}}': responsavel || 'o operador deste servidor',
    '{{contato}}': contatoEmail || 'o contato divulgado pelo operador',
    '{{endereco}}': config.publicUrl,
    /** Um instalador é publicado com o servidor de pé. */
    get '{{instalador}}'() {
      return haInstalador() ? 'sim' : 'nao';
    },
  };

  function enviar(req: Request, res: Response, pagina: string): void {
    const caminho = join(PUBLICO, `${pagina}.html`);
    let html = comPecas(readFileSync(caminho, 'utf8')).replace('<head>', `<head>${baseDe(req)}`);
    for (const [marca, texto] of Object.entries(textos)) html = html.replaceAll(marca, () => escapar(texto));
    if (!res.hasHeader('Cache-Control')) res.setHeader('Cache-Control', 'no-cache');
    res.setHeader('Content-Security-Policy', POLITICA_DAS_PAGINAS);
    res.setHeader('Last-Modified', statSync(caminho).mtime.toUTCString());
    res.type('html').send(html);
  }

  const rotas = Router({ strict: true });
  // A página que troca a senha carrega um segredo no endereço: não fica em cache nem conta de onde veio.
  rotas.get('/redefinir-senha', (_req, res, seguir) => {
    res.setHeader('Cache-Control', 'no-store');
    res.setHeader('Referrer-Policy', 'no-referrer');
    seguir();
  });
  // Com uma barra a mais no fim é o mesmo convite: um endereço só, e relativo, porque o prefixo é do proxy.
  rotas.get(/^\/convite\/[^/]+\/$/i, (req, res) => res.redirect(`../${req.path.split('/')[2]}`));
  rotas.get(CONVITE, (req, res) => enviar(req, res, 'convite'));
  for (const [endereco, pagina] of Object.entries(PAGINAS)) {
    rotas.get(endereco, (req, res) => enviar(req, res, pagina));
  }
  // Pelo nome do arquivo a página sai igual, com os mesmos textos preenchidos.
  for (const pagina of new Set([...Object.values(PAGINAS), 'convite'])) {
    rotas.get(`/${pagina}.html`, (req, res) => enviar(req, res, pagina));
  }
  rotas.use(criarPecas(config, servicos));
  rotas.use((req, _res, seguir) => (naoSaiCru(req.path) ? seguir('router') : seguir()));
  // Aqui estão os instaladores: um proxy guardaria no disco cada um que alguém pede e não lê.
  const setHeaders = (res: Response) => res.setHeader('X-Accel-Buffering', 'no');
  rotas.use(express.static(PUBLICO, { index: false, redirect: false, maxAge: '1d', setHeaders }));
  return { rotas, enviar };
}
