/*
 * Builds the login page of the desktop window: the page's `.entrada` goes inside the app's own
 * frame, and a successful login moves on to `app.html`. `emoldurar` has to run before the login
 * form and the wiring of links and updates, because they report through the `recados` and `aviso`
 * it returns.
 */
import { criarApi } from '../shared/client/api.ts';
import { el, porId } from '../shared/client/dom.ts';
import { ligarLogin, type Modo } from '../shared/client/login/index.ts';
import { criarTorradas } from '../shared/client/ui/index.ts';
import { abrirConfiguracoes } from './ajustes.ts';
import { criarAtalhos } from './atalhos/index.ts';
import { ligarBarra } from './barra.ts';
import { ligarJanela } from './janela.ts';
import { ligarLinks } from './links.ts';
import { pegar } from './passagem.ts';
import { ligarSaida } from './saida.ts';
import { guardarToken, provas, SERVIDOR } from './sessao.ts';
import { criarPainel } from './sobreposicao/painel.ts';
import { criarPreferencias } from './sobreposicao/preferencias.ts';
import { ligarVersao } from './versao.ts';

const TEXTOS = {
  entrar: {
    titulo: 'Entrar no Quorbel',
    subtitulo: 'Use a mesma conta do site.',
    botao: 'Entrar',
    troca: ['', 'Não tenho conta ainda', 'cadastrar'],
  },
  cadastrar: {
    titulo: 'Criar conta',
    subtitulo: 'A mesma conta serve para o site.',
    botao: 'Criar conta',
    troca: ['', 'Já tenho conta', 'entrar'],
  },
  esqueci: {
    titulo: 'Esqueceu a senha?',
    subtitulo: 'Digite o e-mail da sua conta e enviamos um link para criar uma senha nova.',
    botao: 'Enviar link',
    troca: ['', 'Voltar para entrar', 'entrar'],
  },
} as const;

/** Cada modo no site, para quem abre o link dele noutra janela. */
const CAMINHOS: Record<Modo, string> = {
  entrar: `${SERVIDOR}/entrar`,
  cadastrar: `${SERVIDOR}/cadastrar`,
  esqueci: `${SERVIDOR}/esqueci-senha`,
};

/**
 * Without a bridge this is an empty object, and functions such as `ligarJanela` and `ligarLinks`
 * skip the parts they don't find.
 */
const ponte = window.desktopStream ?? {};
const atalhos = criarAtalhos(ponte);
/**
 * A function, so the panel and its preferences are built only when somebody calls it.
 */
const sobreposicao = () => criarPainel(criarPreferencias());

/** A página de entrar do navegador, dentro da moldura do aplicativo. Devolve onde os avisos aparecem. */
function emoldurar() {
  const recados = el('div', { class: 'recados' });
  const topo = el('header', { class: 'topo' }, el('span', { class: 'topo-marca' }, 'quorbel'), recados);
  // `before` works because `recados` is already a child of `topo`: the bar's element lands between
  // the brand and the notices.
  recados.before(ligarBarra(topo, ponte, () => abrirConfiguracoes(ponte, { atalhos, sobreposicao })));
  const torradas = el('div', { class: 'torradas' });
  // O que é do site não tem lugar aqui: o caminho de volta a ele, e as abas que são páginas dele.
  for (const doSite of document.querySelectorAll('.entrada-marca, .abas')) doSite.remove();
  for (const link of document.querySelectorAll<HTMLAnchorElement>('a[target=_blank]')) {
    // `getAttribute` gives the address as written, while `link.href` would already be resolved
    // against this page.
    link.href = `${SERVIDOR}/${link.getAttribute('href')}`;
  }
  const entrada = document.querySelector('.entrada') as HTMLElement;
  document.body.prepend(el('div', { class: 'mesa-entrada' }, topo, entrada), torradas);
  return { recados, aviso: criarTorradas(torradas) };
}

ligarJanela(ponte);
const { recados, aviso } = emoldurar();
ligarLogin({
  api: criarApi({ servidor: SERVIDOR, guardarToken, provas }),
  textos: TEXTOS,
  caminhos: CAMINHOS,
  // `replace` keeps the login page out of the history, so going back does not return to it.
  aoEntrar: () => location.replace('app.html'),
})('entrar');
porId('senha', HTMLInputElement).placeholder = 'senha';

const porque = pegar('aviso');
if (porque) aviso(porque, true);
// Nothing here calls `aceitarCom`, so an invite that arrives on this page is kept under `convite`
// and only the notice appears.
ligarLinks(ponte, () => aviso('Entre na sua conta para aceitar o convite.'));
ligarVersao(ponte, { recados, aviso });
ligarSaida(ponte);
atalhos.aplicarAtalhos();
