import { transacao } from '../db/banco.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { Conta, ContasBase } from './conta.ts';
import { emailValido, limparEmail } from './nomes.ts';
import { Parte } from './parte.ts';
import { hashSenha, hashToken, novoToken, validarSenha } from './senhas.ts';
import type { Sessoes } from './sessoes.ts';

export const REDEFINICAO_MS = 60 * 60 * 1000;
export const REDEFINICAO_INTERVALO_MS = 60 * 1000;
const TOKEN_REDEFINIR = 'redefinir_senha';
const TOKEN_MAX = 100;

const linkMorto = () => falha('Esse link expirou ou já foi usado. Peça um novo.');

/** Senha esquecida: um link por e-mail, que vale uma hora e uma vez. */
export class Redefinicao extends Parte {
  private readonly sessoes: Sessoes;

  constructor(contas: ContasBase, sessoes: Sessoes) {
    super(contas);
    this.sessoes = sessoes;
  }

  /**
   * Nada quando não há conta ou acabou de sair um link: quem pediu não pode saber a diferença. Os links de antes seguem
   * valendo: qualquer um pede um novo, e de minuto em minuto deixaria de fora quem só tem este caminho para entrar.
   */
  pedirRedefinicao(email: unknown): { usuario: Conta; token: string; expiraEm: number } | undefined {
    if (!emailValido(email)) return undefined;
    const id = this.idPorEmail(limparEmail(email));
    if (!id) return undefined;
    const agora = this.now();
    const recente = this.db
      .prepare(
        'SELECT 1 FROM tokens_email WHERE usuario_id = ? AND tipo = ? AND usado_em IS NULL AND criado_em > ? AND criado_em <= ?',
      )
      .get(id, TOKEN_REDEFINIR, agora - REDEFINICAO_INTERVALO_MS, agora);
    if (recente) return undefined;

    const token = novoToken();
    const expiraEm = agora + REDEFINICAO_MS;
    this.db
      .prepare('INSERT INTO tokens_email (token_hash, usuario_id, tipo, criado_em, expira_em) VALUES (?, ?, ?, ?, ?)')
      .run(hashToken(token), id, TOKEN_REDEFINIR, agora, expiraEm);
    return { usuario: this.contaCerta(id), token, expiraEm };
  }

  private donoDoLink(token: unknown): string | undefined {
    if (typeof token !== 'string' || !token || token.length > TOKEN_MAX) return undefined;
    return this.db
      .prepare<{ id: string }>(
        `SELECT usuario_id AS id FROM tokens_email
         WHERE token_hash = ? AND tipo = ? AND usado_em IS NULL AND expira_em > ?`,
      )
      .get(hashToken(token), TOKEN_REDEFINIR, this.now())?.id;
  }

  tokenRedefinicaoValido(token: unknown): boolean {
    return this.donoDoLink(token) !== undefined;
  }

  async redefinirSenha(token: unknown, senha: unknown): Promise<Resultado<{ usuario: Conta }>> {
    const id = this.donoDoLink(token);
    if (!id) return linkMorto();
    // Uma senha ruim não gasta o link: a pessoa corrige e tenta de novo.
    const erro = validarSenha(senha);
    if (erro) return falha(erro);

    const hash = await hashSenha(String(senha), 'da casa');
    const agora = this.now();
    const trocou = transacao(
      this.db,
      () => {
        // Dois usos ao mesmo tempo, até de processos diferentes: só um muda a linha.
        const { changes } = this.db
          .prepare('UPDATE tokens_email SET usado_em = ? WHERE token_hash = ? AND usado_em IS NULL AND expira_em > ?')
          .run(agora, hashToken(String(token)), agora);
        if (changes !== 1) return false;
        this.db.prepare('UPDATE usuarios SET senha_hash = ? WHERE id = ?').run(hash, id);
        this.db
          .prepare('DELETE FROM tokens_email WHERE usuario_id = ? AND tipo = ? AND token_hash != ?')
          .run(id, TOKEN_REDEFINIR, hashToken(String(token)));
        this.sessoes.encerrarTodasAsSessoes(id);
        return true;
      },
      { imediata: true },
    );
    return trocou ? { ok: true, usuario: this.contaCerta(id) } : linkMorto();
  }
}
