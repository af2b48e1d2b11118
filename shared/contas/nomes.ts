import { falha, type Resultado } from '../protocolo/resultado.ts';
import { validarSenha } from './senhas.ts';

export const EMAIL_MAX = 254;
const NOME_MIN = 3;
const NOME_MAX = 24;

export const limparEmail = (email: unknown): string => (typeof email === 'string' ? email.trim().toLowerCase() : '');

/**
 * Se o texto pode ser um e-mail: sem espaços, uma arroba com algo antes e um ponto com algo dos dois lados.
 * O tamanho vem antes de tudo, e não há padrão que volte atrás: qualquer pessoa manda o que quiser aqui.
 */
export function emailValido(email: unknown): boolean {
  const limpo = limparEmail(email);
  if (limpo.length > EMAIL_MAX || /\s/.test(limpo)) return false;
  const [caixa, dominio, ...resto] = limpo.split('@');
  if (!caixa || !dominio || resto.length > 0) return false;
  // Depois do ponto têm de vir pelo menos dois caracteres: o primeiro ponto que não abre o domínio decide.
  const ponto = dominio.indexOf('.', 1);
  return ponto > 0 && ponto <= dominio.length - 3;
}

function erroDoNome(nome: string): string | undefined {
  if (nome.length < NOME_MIN || nome.length > NOME_MAX) return 'O nome de usuário precisa ter de 3 a 24 caracteres.';
  if (!/^[\p{L}\p{N} ._-]+$/u.test(nome)) {
    return 'O nome de usuário só aceita letras, números, espaço, ponto, hífen e _.';
  }
  return undefined;
}

export interface PedidoDeCadastro {
  email?: unknown;
  usuario?: unknown;
  senha?: unknown;
}

/** Confere os três campos e junta todas as falhas, na ordem em que a pessoa os preencheu. */
export function validarCadastro({ email, usuario, senha }: PedidoDeCadastro) {
  const limpo = {
    email: limparEmail(email),
    usuario: typeof usuario === 'string' ? usuario.trim() : '',
    senha: typeof senha === 'string' ? senha : '',
  };
  const erros = [
    emailValido(limpo.email) ? undefined : 'E-mail inválido.',
    erroDoNome(limpo.usuario),
    validarSenha(limpo.senha),
  ].filter((erro) => erro !== undefined);
  return { ok: erros.length === 0, erros, ...limpo };
}

/** A regra de quem muda de nome: aqui os espaços de dentro também se arrumam. */
export function validarNome(nome: unknown): Resultado<{ usuario: string }> & { usuario: string } {
  const usuario = typeof nome === 'string' ? nome.replace(/\s+/g, ' ').trim() : '';
  const erro = erroDoNome(usuario);
  return erro ? falha(erro, { usuario }) : { ok: true, usuario };
}
