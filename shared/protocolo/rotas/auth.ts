import { texto } from '../campos.ts';
import type { ContaPropria } from '../registros.ts';
import { cadastro } from './conta.ts';
import { type Feito, le, responde } from './rota.ts';

/** O token e as provas de quem já entrou vão também no corpo, para o aplicativo guardar; as páginas usam cookies. */
interface SessaoAberta {
  usuario: ContaPropria;
  token: string;
  provas: string;
}

export const auth = {
  'POST /auth/cadastrar': le({
    email: texto,
    usuario: texto,
    senha: texto,
    provas: texto,
    ...cadastro,
  }).responde<SessaoAberta>(),
  'POST /auth/entrar': le({ email: texto, senha: texto, provas: texto }).responde<SessaoAberta>(),
  /** Com `sessao`, só termina essa: quem entrou depois dela continua. */
  'POST /auth/sair': le({ sessao: texto }).responde<Feito>(),
  /** `sessao` é um nome para a sessão do pedido, com o qual não se entra. */
  'GET /auth/eu': responde<{ usuario: ContaPropria; sessao: string }>(),
  'POST /auth/esqueci': le({ email: texto }).responde<{ ok: true; mensagem: string }>(),
  'POST /auth/redefinir/conferir': le({ token: texto }).responde<{ valido: boolean }>(),
  'POST /auth/redefinir': le({ token: texto, senha: texto }).responde<SessaoAberta>(),
};
