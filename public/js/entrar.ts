import { ErroApi, textoDaFalha } from '../../shared/client/api.ts';
import { el, porId } from '../../shared/client/dom.ts';
import {
  conferirDados,
  conferirNascimento,
  conferirNomeCompleto,
  type DadosCadastrais,
} from '../../shared/regras/cadastro.ts';
import { BASE, quorbelApi } from './api.ts';
import { calar, dizerCerto, recusar } from './recados.ts';

const TEXTOS = {
  entrar: {
    caminho: '/entrar',
    titulo: 'Que bom te ver de novo',
    subtitulo: 'Entre para voltar às suas salas.',
    botao: 'Entrar',
  },
  cadastrar: {
    caminho: '/cadastrar',
    titulo: 'Bora criar sua conta',
    subtitulo: 'Leva menos de um minuto.',
    botao: 'Criar conta',
  },
  esqueci: {
    caminho: '/esqueci-senha',
    titulo: 'Esqueceu a senha?',
    subtitulo: 'Digite o e-mail da sua conta e enviamos um link para criar uma senha nova.',
    botao: 'Enviar link',
  },
} as const;
type Modo = keyof typeof TEXTOS;

const RODAPES: Record<Modo, { texto: string; link: string; modo: Modo }> = {
  entrar: { texto: 'Ainda não tem conta? ', link: 'Crie uma agora', modo: 'cadastrar' },
  cadastrar: { texto: 'Já tem conta? ', link: 'Entrar', modo: 'entrar' },
  esqueci: { texto: 'Lembrou? ', link: 'Voltar para entrar', modo: 'entrar' },
};

/** O servidor manda um e-mail por conta a cada minuto; insistir antes não adianta. */
const NOVO_PEDIDO_MS = 5000;

const voltar = new URLSearchParams(location.search).get('voltar');
const campo = (id: string) => porId(id, HTMLInputElement);
const [email, senha, usuario] = [campo('email'), campo('senha'), campo('usuario')];
const [nomeCompleto, nascimento, aceite] = [campo('nomeCompleto'), campo('nascimento'), campo('aceite')];
const enviar = porId('enviar', HTMLButtonElement);
let reabrirEnvio = 0;
let modo: Modo = location.pathname.endsWith('/cadastrar')
  ? 'cadastrar'
  : location.pathname.endsWith('/esqueci-senha')
    ? 'esqueci'
    : 'entrar';

/** Para onde a pessoa ia, se for uma página deste site. */
function destino(): string {
  if (voltar && /^\/(?![/\\])/.test(voltar)) {
    // Uma tabulação ou quebra de linha no endereço passaria pela regra acima e levaria a outro site.
    const endereco = new URL(voltar, location.href);
    if (endereco.origin === location.origin) return endereco.href;
  }
  return `${BASE}/app`;
}

function aplicarModo(novo: Modo): void {
  modo = novo;
  clearTimeout(reabrirEnvio);
  const [cadastrando, esqueceu] = [modo === 'cadastrar', modo === 'esqueci'];
  calar();
  porId('abas').hidden = esqueceu;
  porId('aba-entrar').setAttribute('aria-selected', String(modo === 'entrar'));
  porId('aba-cadastrar').setAttribute('aria-selected', String(cadastrando));
  for (const campo of ['campo-usuario', 'dados-privados', 'dica-senha', 'aviso-privacidade']) {
    porId(campo).hidden = !cadastrando;
  }
  usuario.required = cadastrando;
  porId('campo-senha').hidden = esqueceu;
  senha.required = !esqueceu;
  senha.autocomplete = cadastrando ? 'new-password' : 'current-password';
  porId('link-esqueci').hidden = modo !== 'entrar';

  const { caminho, titulo, subtitulo, botao } = TEXTOS[modo];
  porId('titulo').textContent = titulo;
  porId('subtitulo').textContent = subtitulo;
  enviar.textContent = botao;
  enviar.disabled = false;

  const rodape = RODAPES[modo];
  const onclick = (evento: Event) => trocar(evento, rodape.modo);
  const link = el('a', { href: BASE + TEXTOS[rodape.modo].caminho, onclick }, rodape.link);
  porId('rodape-caixa').replaceChildren(rodape.texto, link);
  history.replaceState(null, '', BASE + caminho + location.search);
}

/** Troca de modo sem recarregar. */
function trocar(evento: Event, novo: Modo): void {
  evento.preventDefault();
  aplicarModo(novo);
  email.focus();
}

async function pedirLink(endereco: string): Promise<void> {
  if (!endereco) return recusar('Digite o e-mail da sua conta.', email);
  enviar.disabled = true;
  enviar.textContent = 'Enviando…';
  const [dizer, botao] = await quorbelApi.esqueciSenha(endereco).then(
    ({ mensagem }) => [() => dizerCerto(mensagem), 'Enviar de novo'] as const,
    (falha) => [() => recusar(textoDaFalha(falha), recusadoPor(falha)), TEXTOS.esqueci.botao] as const,
  );
  // Quem já voltou para entrar não espera mais esta resposta.
  if (modo !== 'esqueci') return;
  dizer();
  enviar.textContent = botao;
  reabrirEnvio = window.setTimeout(() => {
    enviar.disabled = false;
  }, NOVO_PEDIDO_MS);
}

/** O que falta ou está errado antes de enviar, e em que campo; ou nada. */
function conferir(
  dados: { email: string; senha: string; usuario: string } & DadosCadastrais,
): [texto: string, campo: HTMLInputElement] | null {
  if (!dados.email || !dados.senha) return ['Preencha e-mail e senha.', dados.email ? senha : email];
  if (modo === 'entrar') return null;
  if (dados.usuario.length < 3) return ['Escolha um nome de usuário com pelo menos 3 caracteres.', usuario];
  const cadastro = conferirDados(dados);
  if (cadastro.ok) return null;
  if (!conferirNomeCompleto(dados.nomeCompleto).ok) return [cadastro.erro, nomeCompleto];
  return [cadastro.erro, conferirNascimento(dados.nascimento).ok ? aceite : nascimento];
}

/** O campo de que o servidor reclamou: ele só o diz no texto, e só quando é o campo que está errado. */
function recusadoPor(falha: unknown): HTMLInputElement | undefined {
  if (!(falha instanceof ErroApi) || falha.status !== 400) return undefined;
  if (/e-mail/i.test(falha.message)) return email;
  if (/senha/i.test(falha.message)) return senha;
  return /nome de usuário/i.test(falha.message) ? usuario : undefined;
}

porId('formulario').addEventListener('submit', async (evento) => {
  evento.preventDefault();
  calar();
  const endereco = email.value.trim();
  if (modo === 'esqueci') return pedirLink(endereco);

  const dados = {
    email: endereco,
    senha: senha.value,
    usuario: usuario.value.trim(),
    nomeCompleto: nomeCompleto.value,
    nascimento: nascimento.value,
    aceite: aceite.checked,
  };
  const recusa = conferir(dados);
  if (recusa) return recusar(...recusa);

  const pedido = modo;
  enviar.disabled = true;
  enviar.textContent = pedido === 'cadastrar' ? 'Criando…' : 'Entrando…';
  try {
    if (pedido === 'cadastrar') await quorbelApi.cadastrar(dados);
    else await quorbelApi.entrar(dados.email, dados.senha);
    location.href = destino();
  } catch (falha) {
    aplicarModo(pedido);
    recusar(textoDaFalha(falha), recusadoPor(falha));
    // Desligado, o botão perdeu o foco de quem usa o teclado.
    if (document.activeElement === document.body) enviar.focus();
  }
});

porId('aba-entrar').addEventListener('click', () => aplicarModo('entrar'));
porId('aba-cadastrar').addEventListener('click', () => aplicarModo('cadastrar'));
porId('link-esqueci').addEventListener('click', (evento) => trocar(evento, 'esqueci'));

/** Quem já entrou não precisa do formulário; qualquer outra falha o deixa como está. */
function comecar(): void {
  quorbelApi
    .eu()
    .then((eu) => eu && location.replace(destino()))
    .catch(() => {});
  aplicarModo(modo);
  email.focus();
}

comecar();
// Pelo botão de voltar, o navegador mostra a página como ela ficou: parada em "Entrando…".
addEventListener('pageshow', ({ persisted }) => {
  if (persisted) comecar();
});
