import {
  conferirDados,
  conferirNascimento,
  conferirNomeCompleto,
  type DadosCadastrais,
} from '../../regras/cadastro.ts';
import { ErroApi, type QuorbelApi, textoDaFalha } from '../api.ts';
import { el, porId } from '../dom.ts';
import { marcarVistas } from '../novidades/vistas.ts';
import { calar, dizerCerto, recusar } from './recados.ts';

export type Modo = 'entrar' | 'cadastrar' | 'esqueci';

interface Textos {
  titulo: string;
  subtitulo: string;
  botao: string;
  /** O que vem embaixo do formulário: um texto, e o link que leva a outro modo. */
  troca: readonly [texto: string, link: string, modo: Modo];
}

interface OpcoesDoLogin {
  api: QuorbelApi;
  textos: Record<Modo, Textos>;
  /** O endereço de cada modo, para quem abre o link dele noutra aba. */
  caminhos: Record<Modo, string>;
  aoMudarDeModo?: (modo: Modo) => void;
  aoEntrar: () => void;
}

/** O servidor manda um e-mail por conta a cada minuto; insistir antes não adianta. */
const NOVO_PEDIDO_MS = 5000;

/**
 * O formulário com que se entra, se cria a conta e se pede uma senha nova. A página traz os campos; daqui vem o que eles
 * fazem. Devolve como abrir um modo.
 */
export function ligarLogin({ api, textos, caminhos, aoMudarDeModo, aoEntrar }: OpcoesDoLogin): (modo: Modo) => void {
  const campo = (id: string) => porId(id, HTMLInputElement);
  const [email, senha, usuario] = [campo('email'), campo('senha'), campo('usuario')];
  const [nomeCompleto, nascimento, aceite] = [campo('nomeCompleto'), campo('nascimento'), campo('aceite')];
  const enviar = porId('enviar', HTMLButtonElement);
  let reabrirEnvio = 0;
  let modo: Modo = 'entrar';

  function mostrar(novo: Modo): void {
    modo = novo;
    clearTimeout(reabrirEnvio);
    const [cadastrando, esqueceu] = [modo === 'cadastrar', modo === 'esqueci'];
    calar();
    for (const campo of ['campo-usuario', 'dados-privados', 'dica-senha', 'aviso-privacidade']) {
      porId(campo).hidden = !cadastrando;
    }
    usuario.required = cadastrando;
    porId('campo-senha').hidden = esqueceu;
    senha.required = !esqueceu;
    senha.autocomplete = cadastrando ? 'new-password' : 'current-password';
    porId('link-esqueci').hidden = modo !== 'entrar';

    const { titulo, subtitulo, botao, troca } = textos[modo];
    porId('titulo').textContent = titulo;
    porId('subtitulo').textContent = subtitulo;
    enviar.textContent = botao;
    enviar.disabled = false;

    const [texto, link, outro] = troca;
    const onclick = (evento: Event) => trocar(evento, outro);
    porId('rodape-caixa').replaceChildren(texto, el('a', { href: caminhos[outro], onclick }, link));
    aoMudarDeModo?.(modo);
  }

  /** Troca de modo sem recarregar. */
  function trocar(evento: Event, novo: Modo): void {
    evento.preventDefault();
    abrir(novo);
  }

  /** Mostra um modo e começa pelo primeiro campo dele. */
  function abrir(novo: Modo): void {
    mostrar(novo);
    (novo === 'cadastrar' ? usuario : email).focus();
  }

  async function pedirLink(endereco: string): Promise<void> {
    if (!endereco) return recusar('Digite o e-mail da sua conta.', email);
    enviar.disabled = true;
    enviar.textContent = 'Enviando…';
    const [dizer, botao] = await api.esqueciSenha(endereco).then(
      ({ mensagem }) => [() => dizerCerto(mensagem), 'Enviar de novo'] as const,
      (falha) => [() => recusar(textoDaFalha(falha), recusadoPor(falha)), textos.esqueci.botao] as const,
    );
    // Quem já voltou para entrar não espera mais esta resposta.
    if (modo !== 'esqueci') return;
    dizer();
    enviar.textContent = botao;
    reabrirEnvio = window.setTimeout(() => {
      enviar.disabled = false;
    }, NOVO_PEDIDO_MS);
  }

  /** O que falta ou está errado antes de enviar, e em que campo, na ordem em que se veem; ou nada. */
  function conferir(
    dados: { email: string; senha: string; usuario: string } & DadosCadastrais,
  ): [texto: string, campo: HTMLInputElement] | null {
    const cadastrando = modo === 'cadastrar';
    if (cadastrando && dados.usuario.length < 3) {
      return ['Escolha um nome de usuário com pelo menos 3 caracteres.', usuario];
    }
    const cadastro = conferirDados(dados);
    const [nome, data] = [conferirNomeCompleto(dados.nomeCompleto), conferirNascimento(dados.nascimento)];
    if (cadastrando && !nome.ok) return [nome.erro, nomeCompleto];
    if (cadastrando && !data.ok) return [data.erro, nascimento];
    if (!dados.email || !dados.senha) return ['Preencha e-mail e senha.', dados.email ? senha : email];
    return cadastrando && !cadastro.ok ? [cadastro.erro, aceite] : null;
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
      if (pedido === 'cadastrar') {
        await api.cadastrar(dados);
        marcarVistas();
      } else await api.entrar(dados.email, dados.senha);
      aoEntrar();
    } catch (falha) {
      mostrar(pedido);
      recusar(textoDaFalha(falha), recusadoPor(falha));
      // Desligado, o botão perdeu o foco de quem usa o teclado.
      if (document.activeElement === document.body) enviar.focus();
    }
  });
  porId('link-esqueci').addEventListener('click', (evento) => trocar(evento, 'esqueci'));

  return abrir;
}
