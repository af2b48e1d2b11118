import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { Conta } from './conta.ts';
import { limparEmail } from './nomes.ts';
import { Parte } from './parte.ts';
import { conferirSenha, HASH_DE_NINGUEM, hashToken, novoToken, type Quem } from './senhas.ts';

export const SESSAO_MS = 30 * 24 * 60 * 60 * 1000;
const AGENTE_MAX = 200;

const comoSenha = (senha: unknown): string => (typeof senha === 'string' ? senha : '');

/** Entrar, continuar dentro e sair. */
export class Sessoes extends Parte {
  async senhaConfere(id: string | undefined, senha: unknown, quem?: Quem): Promise<boolean> {
    const hash = this.hashDe(id);
    const confere = await conferirSenha(comoSenha(senha), hash ?? HASH_DE_NINGUEM, quem);
    // Durante o cálculo a senha pode ter sido trocada, ou a conta excluída.
    return confere && hash !== undefined && hash === this.hashDe(id);
  }

  async autenticar(email: unknown, senha: unknown, quem?: Quem): Promise<Resultado<{ usuario: Conta }>> {
    const id = this.idPorEmail(limparEmail(email));
    const confere = await this.senhaConfere(id, senha, quem);
    if (!id || !confere) return falha('E-mail ou senha incorretos.');
    return { ok: true, usuario: this.contaCerta(id) };
  }

  /** Os aparelhos em que a conta está aberta, do mais novo ao mais antigo. */
  sessoesDe(id: string): { criado_em: number; expira_em: number; agente: string | null }[] {
    return this.db
      .prepare<{ criado_em: number; expira_em: number; agente: string | null }>(
        'SELECT criado_em, expira_em, agente FROM sessoes WHERE usuario_id = ? ORDER BY criado_em DESC, rowid DESC',
      )
      .all(id);
  }

  /** O token só existe em claro nesta resposta. */
  criarSessao(id: string, agente?: string): { token: string; expiraEm: number } {
    const token = novoToken();
    const agora = this.now();
    const expiraEm = agora + SESSAO_MS;
    this.db
      .prepare('INSERT INTO sessoes (token_hash, usuario_id, criado_em, expira_em, agente) VALUES (?, ?, ?, ?, ?)')
      .run(hashToken(token), id, agora, expiraEm, (agente ?? '').slice(0, AGENTE_MAX));
    return { token, expiraEm };
  }

  usuarioPorToken(token: string | null | undefined): Conta | undefined {
    if (!token) return undefined;
    const sessao = this.db
      .prepare<{ usuario_id: string; expira_em: number }>(
        'SELECT usuario_id, expira_em FROM sessoes WHERE token_hash = ?',
      )
      .get(hashToken(token));
    if (!sessao) return undefined;
    // Com o relógio em dúvida, ninguém é posto para fora por ele.
    if (sessao.expira_em <= this.now() && this.contas.prazosValem()) {
      this.encerrarSessao(token);
      return undefined;
    }
    return this.contas.buscarUsuario(sessao.usuario_id);
  }

  /** De quem é a sessão, sem conferir se ela ainda vale. */
  donoDaSessao(token: string | null): string | undefined {
    if (!token) return undefined;
    return this.db
      .prepare<{ id: string }>('SELECT usuario_id AS id FROM sessoes WHERE token_hash = ?')
      .get(hashToken(token))?.id;
  }

  /** Um nome que a página pode guardar: diz qual é a sessão, e não a abre. */
  nomeDaSessao(token: string): string {
    return hashToken(token).slice(0, 16);
  }

  encerrarSessao(token: string | null | undefined): void {
    if (token) this.db.prepare('DELETE FROM sessoes WHERE token_hash = ?').run(hashToken(token));
  }

  /** Um aparelho que ficou de fora também não recebe mais as notificações, que trazem as mensagens. */
  encerrarTodasAsSessoes(id: string): void {
    for (const tabela of ['sessoes', 'push_inscricoes']) {
      this.db.prepare(`DELETE FROM ${tabela} WHERE usuario_id = ?`).run(id);
    }
  }

  /** Tira também os links de senha vencidos ou usados; responde quantas sessões saíram. */
  limparSessoesExpiradas(): number {
    const agora = this.now();
    const { changes } = this.db.prepare('DELETE FROM sessoes WHERE expira_em <= ?').run(agora);
    this.db.prepare('DELETE FROM tokens_email WHERE expira_em <= ? OR usado_em IS NOT NULL').run(agora);
    return changes;
  }
}
