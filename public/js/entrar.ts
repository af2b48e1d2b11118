import { BASE, quorbelApi, textoDaFalha } from '../../shared/client/api.ts';
import { el, porId } from '../../shared/client/dom.ts';
import { conferirDados, type DadosCadastrais } from '../../shared/regras/cadastro.ts';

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
const [alerta, sucesso] = [porId('alerta'), porId('sucesso')];
const [email, senha, usuario] = [
  porId('email', HTMLInputElement),
  porId('senha', HTMLInputElement),
  porId('usuario', HTMLInputElement),
];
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

function dizer(caixa: HTMLElement, texto: string): void {
  esconderRecados();
  caixa.textContent = texto;
  caixa.classList.remove('oculto');
  // Num telefone o botão fica longe do recado, que apareceria fora da vista.
  caixa.scrollIntoView({ block: 'nearest' });
}

function esconderRecados(): void {
  for (const caixa of [alerta, sucesso]) caixa.classList.add('oculto');
}

function aplicarModo(novo: Modo): void {
  modo = novo;
  clearTimeout(reabrirEnvio);
  const [cadastrando, esqueceu] = [modo === 'cadastrar', modo === 'esqueci'];
  esconderRecados();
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
  if (!endereco) return dizer(alerta, 'Digite o e-mail da sua conta.');
  enviar.disabled = true;
  enviar.textContent = 'Enviando…';
  const [caixa, texto, botao] = await quorbelApi.esqueciSenha(endereco).then(
    ({ mensagem }) => [sucesso, mensagem, 'Enviar de novo'] as const,
    (falha) => [alerta, textoDaFalha(falha), TEXTOS.esqueci.botao] as const,
  );
  // Quem já voltou para entrar não espera mais esta resposta.
  if (modo !== 'esqueci') return;
  dizer(caixa, texto);
  enviar.textContent = botao;
  reabrirEnvio = window.setTimeout(() => {
    enviar.disabled = false;
  }, NOVO_PEDIDO_MS);
}

/** O que falta ou está errado antes de enviar, ou nada. */
function conferir(dados: { email: string; senha: string; usuario: string } & DadosCadastrais): string | null {
  if (!dados.email || !dados.senha) return 'Preencha e-mail e senha.';
  if (modo === 'entrar') return null;
  if (dados.usuario.length < 3) return 'Escolha um nome de usuário com pelo menos 3 caracteres.';
  const cadastro = conferirDados(dados);
  return cadastro.ok ? null : cadastro.erro;
}

porId('formulario').addEventListener('submit', async (evento) => {
  evento.preventDefault();
  esconderRecados();
  const endereco = email.value.trim();
  if (modo === 'esqueci') return pedirLink(endereco);

  const dados = {
    email: endereco,
    senha: senha.value,
    usuario: usuario.value.trim(),
    nomeCompleto: porId('nomeCompleto', HTMLInputElement).value,
    nascimento: porId('nascimento', HTMLInputElement).value,
    aceite: porId('aceite', HTMLInputElement).checked,
  };
  const recusa = conferir(dados);
  if (recusa) return dizer(alerta, recusa);

  const pedido = modo;
  enviar.disabled = true;
  enviar.textContent = pedido === 'cadastrar' ? 'Criando…' : 'Entrando…';
  try {
    if (pedido === 'cadastrar') await quorbelApi.cadastrar(dados);
    else await quorbelApi.entrar(dados.email, dados.senha);
    location.href = destino();
  } catch (falha) {
    aplicarModo(pedido);
    dizer(alerta, textoDaFalha(falha));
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
