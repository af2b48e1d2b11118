import { transacao } from '../db/banco.ts';
import { marcarExclusao } from '../exclusoes.ts';
import { novoId } from '../id.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { minusculo } from '../regras/texto.ts';
import { codigoLivre } from './codigo.ts';
import type { Conta, ContasBase } from './conta.ts';
import { type PedidoDeCadastro, validarCadastro, validarNome } from './nomes.ts';
import { Parte } from './parte.ts';
import { hashSenha } from './senhas.ts';
import type { Sessoes } from './sessoes.ts';

/** As cores com que contas e salas nascem. */
export const CORES = ['#5865f2', '#3ba55c', '#faa61a', '#ed4245', '#eb459e', '#00a8fc', '#9b59b6', '#e67e22'] as const;

export const corAoAcaso = (): string => CORES[Math.floor(Math.random() * CORES.length)] ?? CORES[0];

interface NovaConta extends PedidoDeCadastro {
  nomeCompleto?: string | null;
  nascimento?: string | null;
  termosAceitosEm?: number | null;
}

type NomeConsultado = { usuario: string; disponivel: boolean; ok: boolean; erro?: string };

/** Criar uma conta, mudar o que a identifica, e acabar com ela. */
export class Registro extends Parte {
  private readonly sessoes: Sessoes;

  constructor(contas: ContasBase, sessoes: Sessoes) {
    super(contas);
    this.sessoes = sessoes;
  }

  /** Duas contas podem ter o mesmo nome: o código é que as distingue. */
  async criarUsuario(
    pedido: NovaConta,
  ): Promise<Resultado<{ usuario: Conta }> | (ReturnType<typeof falha> & { erros: string[] })> {
    const { ok, erros, email, usuario, senha } = validarCadastro(pedido);
    if (!ok) return falha(erros[0] ?? '', { erros });
    const repetido = falha('Já existe uma conta com esse e-mail.');
    if (this.idPorEmail(email)) return repetido;

    const hash = await hashSenha(senha);
    const id = novoId();
    const agora = this.now();
    // Durante o cálculo outro cadastro pode ter ficado com o e-mail.
    const { changes } = this.db
      .prepare(
        `INSERT INTO usuarios (id, email, usuario, nome_minusculo, senha_hash, cor, criado_em, visto_em, codigo,
           nome_completo, nascimento, termos_aceitos_em)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (email) DO NOTHING`,
      )
      .run(
        id,
        email,
        usuario,
        minusculo(usuario),
        hash,
        corAoAcaso(),
        agora,
        agora,
        codigoLivre(this.db),
        pedido.nomeCompleto ?? null,
        pedido.nascimento ?? null,
        pedido.termosAceitosEm ?? null,
      );
    if (changes === 0) return repetido;
    return { ok: true, usuario: this.contaCerta(id) };
  }

  private nomeDeOutro(nome: string, exceto: string): boolean {
    const outro = this.db.prepare('SELECT 1 FROM usuarios WHERE nome_minusculo = ? AND id != ?');
    return outro.get(minusculo(nome), exceto) !== undefined;
  }

  nomeDisponivel(nome: unknown, exceto = ''): NomeConsultado {
    const regra = validarNome(nome);
    if (!regra.ok) return { ...regra, disponivel: false };
    const { usuario } = regra;
    return this.nomeDeOutro(usuario, exceto)
      ? { ok: true, disponivel: false, usuario, erro: 'Esse nome já está em uso. Tente outro.' }
      : { ok: true, disponivel: true, usuario };
  }

  trocarNome(id: string, nome: unknown): Resultado<{ usuario: Conta }> {
    const conta = this.contas.buscarUsuario(id);
    if (!conta) return falha('Conta não encontrada.');
    const consulta = this.nomeDisponivel(nome, id);
    if (!consulta.ok) return falha(consulta.erro ?? '');
    // Antes de "em uso": nomes podem se repetir desde o cadastro, e o próprio nome continua sendo o próprio.
    if (consulta.usuario === conta.usuario) return falha('Esse já é o seu nome.');
    if (!consulta.disponivel) return falha(consulta.erro ?? '');
    this.db
      .prepare('UPDATE usuarios SET usuario = ?, nome_minusculo = ? WHERE id = ?')
      .run(consulta.usuario, minusculo(consulta.usuario), id);
    return { ok: true, usuario: this.contaCerta(id) };
  }

  /** Os dados chegam conferidos; o primeiro aceite dos termos é o que fica. */
  atualizarCadastro(id: string, dados: { nomeCompleto: string; nascimento: string }): Conta | undefined {
    this.db
      .prepare(
        `UPDATE usuarios SET nome_completo = ?, nascimento = ?, termos_aceitos_em = ifnull(termos_aceitos_em, ?)
         WHERE id = ?`,
      )
      .run(dados.nomeCompleto, dados.nascimento, this.now(), id);
    return this.contas.buscarUsuario(id);
  }

  /**
   * Ninguém mais entra por ela, e o e-mail, o nome e o código ficam livres. O que a pessoa escreveu e enviou sai depois,
   * e a conta por último.
   */
  excluir(id: string): void {
    transacao(this.db, () => {
      marcarExclusao(this.db, 'conta', id, this.now());
      this.db
        .prepare(
          `UPDATE usuarios SET email = id, usuario = 'Conta excluída', nome_minusculo = NULL, codigo = NULL,
             senha_hash = '!' WHERE id = ?`,
        )
        .run(id);
      this.sessoes.encerrarTodasAsSessoes(id);
      for (const tabela of ['tokens_email', 'membros']) {
        this.db.prepare(`DELETE FROM ${tabela} WHERE usuario_id = ?`).run(id);
      }
      this.db.prepare('DELETE FROM amizades WHERE de_id = ? OR para_id = ?').run(id, id);
    });
  }
}
