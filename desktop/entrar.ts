import { criarApi } from '../shared/client/api.ts';
import { porId } from '../shared/client/dom.ts';
import { ligarLogin, type Modo } from '../shared/client/login/index.ts';
import { guardarToken, SERVIDOR } from './sessao.ts';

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

// As páginas legais são do site, e abrem no navegador.
for (const link of document.querySelectorAll<HTMLAnchorElement>('a[target=_blank]')) {
  link.href = `${SERVIDOR}/${link.getAttribute('href')}`;
}

ligarLogin({
  api: criarApi({ servidor: SERVIDOR, guardarToken }),
  textos: TEXTOS,
  caminhos: CAMINHOS,
  aoEntrar: () => location.replace('app.html'),
})('entrar');
porId('email').focus();
