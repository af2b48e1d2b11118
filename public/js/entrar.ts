import { porId } from '../../shared/client/dom.ts';
import { ligarLogin, type Modo } from '../../shared/client/login/index.ts';
import { BASE, quorbelApi } from './api.ts';

const CAMINHOS: Record<Modo, string> = {
  entrar: `${BASE}/entrar`,
  cadastrar: `${BASE}/cadastrar`,
  esqueci: `${BASE}/esqueci-senha`,
};

const TEXTOS = {
  entrar: {
    titulo: 'Que bom te ver de novo',
    subtitulo: 'Entre para voltar às suas salas.',
    botao: 'Entrar',
    troca: ['Ainda não tem conta? ', 'Crie uma agora', 'cadastrar'],
  },
  cadastrar: {
    titulo: 'Bora criar sua conta',
    subtitulo: 'Leva menos de um minuto.',
    botao: 'Criar conta',
    troca: ['Já tem conta? ', 'Entrar', 'entrar'],
  },
  esqueci: {
    titulo: 'Esqueceu a senha?',
    subtitulo: 'Digite o e-mail da sua conta e enviamos um link para criar uma senha nova.',
    botao: 'Enviar link',
    troca: ['Lembrou? ', 'Voltar para entrar', 'entrar'],
  },
} as const;

const ABAS = ['entrar', 'cadastrar'] as const;
const voltar = new URLSearchParams(location.search).get('voltar');

/** Para onde a pessoa ia, se for uma página deste site. */
function destino(): string {
  if (voltar && /^\/(?![/\\])/.test(voltar)) {
    // Uma tabulação ou quebra de linha no endereço passaria pela regra acima e levaria a outro site.
    const endereco = new URL(voltar, location.href);
    if (endereco.origin === location.origin) return endereco.href;
  }
  return `${BASE}/app`;
}

const abrir = ligarLogin({
  api: quorbelApi,
  textos: TEXTOS,
  caminhos: CAMINHOS,
  aoMudarDeModo(modo) {
    porId('abas').hidden = modo === 'esqueci';
    for (const aba of ABAS) porId(`aba-${aba}`).setAttribute('aria-selected', String(aba === modo));
    history.replaceState(null, '', CAMINHOS[modo] + location.search);
  },
  aoEntrar: () => location.assign(destino()),
});
for (const aba of ABAS) porId(`aba-${aba}`).addEventListener('click', () => abrir(aba));

/** Quem já entrou não precisa do formulário; qualquer outra falha o deixa como está. */
function comecar(): void {
  quorbelApi
    .eu()
    .then((eu) => eu && location.replace(destino()))
    .catch(() => {});
  const modos = Object.keys(CAMINHOS) as Modo[];
  abrir(modos.find((modo) => location.pathname === CAMINHOS[modo]) ?? 'entrar');
}

comecar();
// Pelo botão de voltar, o navegador mostra a página como ela ficou: parada em "Entrando…".
addEventListener('pageshow', ({ persisted }) => {
  if (persisted) comecar();
});
