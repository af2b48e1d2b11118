/*
 * Keeps requests, friendships and blocks as directed rows of the amizades table, where de_id is
 * who acted and para_id who it was aimed at. A request enters as typed text or an id, and
 * pedirPorId reads the current relation to decide between refusing, accepting a waiting request
 * and inserting a new row. Accepting, removing and unblocking put their condition in the WHERE
 * clause and take the number of changed rows as the answer, while blocking replaces rows inside a
 * transaction.
 */
import * as bot from '../bot-musica.ts';
import { transacao } from '../db/banco.ts';
import { colunasPublicas, type LinhaPublica, pessoaPublica } from '../pessoa.ts';
import type { PessoaPublica } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { ListaDeAmigos, Relacao } from '../protocolo/rotas.ts';
import { interpretarAlvo } from './alvo.ts';
import { AmigosBase } from './base.ts';

export const LIMITES = { pedidosPendentes: 100 } as const;
/** A mesma resposta para um código errado e para quem bloqueou: um bloqueio não se descobre. */
export const NAO_ACHEI = 'Hum, não deu certo. Confira o nome e o código — por exemplo, maria#12345.';

type Estado = 'pendente' | 'amigos' | 'bloqueado';
interface Linha {
  de_id: string;
  para_id: string;
  estado: Estado;
}
type Pedido = Resultado<{ estado: 'enviado' | 'amigos'; usuario: PessoaPublica }>;
type ComPessoa = Resultado<{ usuario: PessoaPublica }>;

/**
 * compare is a getter that returns a bound function, so it works detached from the collator. Base
 * sensitivity ignores case and accents, so Éder sorts before eva.
 */
const { compare: porNome } = new Intl.Collator('pt-BR', { sensitivity: 'base' });

/**
 * Pedidos, amizades e bloqueios. Entre duas pessoas há no máximo um pedido ou uma amizade, nunca ao lado de um
 * bloqueio; cada uma pode ter o próprio bloqueio sobre a outra.
 */
export class AmigosComAmizades extends AmigosBase {
  private entre(uma: string, outra: string): Linha[] {
    return this.db
      .prepare<Linha>(
        `SELECT de_id, para_id, estado FROM amizades
         WHERE (de_id = ? AND para_id = ?) OR (de_id = ? AND para_id = ?)`,
      )
      .all(uma, outra, outra, uma);
  }

  /**
   * The own block is tested first, so under mutual blocks each side reads bloqueei and knows there
   * is one to lift. Swapping the arguments turns enviado into recebido.
   */
  relacao(eu: string, outro: string): Relacao {
    const linhas = this.entre(eu, outro);
    const tem = (estado: Estado, de?: string) =>
      linhas.some((linha) => linha.estado === estado && (de === undefined || linha.de_id === de));
    if (tem('bloqueado', eu)) return 'bloqueei';
    if (tem('bloqueado', outro)) return 'bloqueado';
    if (tem('amigos')) return 'amigos';
    if (tem('pendente', eu)) return 'enviado';
    return tem('pendente', outro) ? 'recebido' : null;
  }

  bloqueados(uma: string, outra: string): boolean {
    return this.entre(uma, outra).some(({ estado }) => estado === 'bloqueado');
  }

  pedir(eu: string, texto: unknown): Pedido {
    const alvo = interpretarAlvo(texto);
    if (!alvo) return falha('Digite o nome e o código da pessoa, como maria#12345.');
    // The code alone picks the person; the name can only veto. BIA#10001 matches bia in lower
    // case, and #10001 has no name to compare.
    const pessoa = this.db
      .prepare<{ id: string; usuario: string }>('SELECT id, usuario FROM usuarios WHERE codigo = ?')
      .get(alvo.codigo);
    // Só o código também serve; um nome, quando vem, tem de ser o dela.
    const eEla = !alvo.nome || pessoa?.usuario.toLowerCase() === alvo.nome.toLowerCase();
    return pessoa && eEla ? this.pedirPorId(eu, pessoa.id) : falha(NAO_ACHEI);
  }

  pedirPorId(eu: string, outro: string): Pedido {
    const usuario = this.usuarioPublico(outro);
    if (!usuario) return falha(NAO_ACHEI);
    if (outro === eu) return falha('Esse código é o seu. 🙂');
    if (bot.eh(outro)) return falha('O Bot de Música não faz amizades. 🎵');
    const relacao = this.relacao(eu, outro);
    if (relacao === 'amigos') return falha(`Você já é amigo de ${usuario.usuario}.`);
    if (relacao === 'enviado') return falha(`Você já mandou um pedido para ${usuario.usuario}.`);
    if (relacao === 'bloqueei') return falha(`Você bloqueou ${usuario.usuario}. Desbloqueie para adicionar.`);
    if (relacao === 'bloqueado') return falha(NAO_ACHEI);
    // A request already waits in the other direction, so it is accepted; inserting another would
    // leave two rows for the pair.
    if (relacao === 'recebido') return this.aceitar(eu, outro);

    const pendentes = this.db
      .prepare<{ n: number }>("SELECT count(*) AS n FROM amizades WHERE de_id = ? AND estado = 'pendente'")
      .get(eu);
    // Only requests sent by eu count, and the test runs before the insert: with 99 pending one
    // more fits, with 100 it does not.
    if ((pendentes?.n ?? 0) >= LIMITES.pedidosPendentes) {
      return falha('Você tem pedidos pendentes demais. Espere alguns responderem.');
    }
    this.gravar(eu, outro, 'pendente');
    return { ok: true, estado: 'enviado', usuario };
  }

  /**
   * A plain INSERT that replaces nothing: pedirPorId calls it only when there is no relation, and
   * bloquear after deleting what eu had with the other.
   */
  private gravar(de: string, para: string, estado: Estado): void {
    this.db
      .prepare('INSERT INTO amizades (de_id, para_id, estado, criado_em) VALUES (?, ?, ?, ?)')
      .run(de, para, estado, this.now());
  }

  aceitar(eu: string, quemPediu: string): Resultado<{ estado: 'amigos'; usuario: PessoaPublica }> {
    // The WHERE clause is the permission check: the row must run from quemPediu to eu and still be
    // pending, so the sender cannot accept and a second call changes nothing. criado_em becomes
    // the time of acceptance.
    const { changes: aceitou } = this.db
      .prepare(
        `UPDATE amizades SET estado = 'amigos', criado_em = ? WHERE de_id = ? AND para_id = ? AND estado = 'pendente'`,
      )
      .run(this.now(), quemPediu, eu);
    const usuario = this.usuarioPublico(quemPediu);
    return aceitou && usuario ? { ok: true, estado: 'amigos', usuario } : falha('Pedido não encontrado.');
  }

  /** Recusar, cancelar e desfazer são a mesma coisa: nada mais entre os dois, menos os bloqueios. */
  remover(eu: string, outro: string): ComPessoa {
    // Sparing blocked rows keeps a blocked person from lifting the block through this method.
    const { changes: desfez } = this.db
      .prepare(
        `DELETE FROM amizades WHERE estado != 'bloqueado'
         AND ((de_id = ? AND para_id = ?) OR (de_id = ? AND para_id = ?))`,
      )
      .run(eu, outro, outro, eu);
    const usuario = this.usuarioPublico(outro);
    return desfez && usuario ? { ok: true, usuario } : falha('Não há nada entre vocês para desfazer.');
  }

  bloquear(eu: string, outro: string): ComPessoa {
    if (outro === eu) return falha('Você não pode bloquear a si mesmo.');
    const usuario = this.usuarioPublico(outro);
    if (!usuario) return falha('Pessoa não encontrada.');
    try {
      transacao(this.db, () => {
        // Everything eu had towards the other goes, even an old block, so blocking twice still
        // leaves one row; from the other side only their own block survives. Delete and insert
        // share the transaction, so a failed insert does not cost the friendship.
        this.db
          .prepare(
            `DELETE FROM amizades
             WHERE (de_id = ? AND para_id = ?) OR (de_id = ? AND para_id = ? AND estado != 'bloqueado')`,
          )
          .run(eu, outro, outro, eu);
        this.gravar(eu, outro, 'bloqueado');
      });
    } catch {
      return falha('Não consegui bloquear agora.');
    }
    return { ok: true, usuario };
  }

  desbloquear(eu: string, outro: string): ComPessoa {
    // Only the block made by eu goes. The earlier friendship was deleted by bloquear and does not
    // return.
    const { changes: desfez } = this.db
      .prepare("DELETE FROM amizades WHERE de_id = ? AND para_id = ? AND estado = 'bloqueado'")
      .run(eu, outro);
    const usuario = this.usuarioPublico(outro);
    return desfez && usuario ? { ok: true, usuario } : falha('Essa pessoa não está bloqueada.');
  }

  listar(eu: string): ListaDeAmigos {
    // CASE joins the person at the other end: for eu = ana, a row from bia to ana brings bia.
    const linhas = this.db
      .prepare<LinhaPublica & Linha>(
        `SELECT a.de_id, a.para_id, a.estado, ${colunasPublicas('u')} FROM amizades a
         JOIN usuarios u ON u.id = CASE a.de_id WHEN ? THEN a.para_id ELSE a.de_id END
         WHERE a.de_id = ? OR a.para_id = ?`,
      )
      .all(eu, eu, eu);
    const pessoas = (escolher: (linha: Linha) => boolean) =>
      linhas
        .filter(escolher)
        .map(pessoaPublica)
        .sort((uma, outra) => porNome(uma.usuario, outra.usuario));
    // A block made by the other person fits none of the four lists, so eu cannot see it here.
    return {
      amigos: pessoas(({ estado }) => estado === 'amigos'),
      recebidos: pessoas(({ estado, para_id: para }) => estado === 'pendente' && para === eu),
      enviados: pessoas(({ estado, de_id: de }) => estado === 'pendente' && de === eu),
      bloqueados: pessoas(({ estado, de_id: de }) => estado === 'bloqueado' && de === eu),
    };
  }

  /** Todos em cujas listas a pessoa aparece. Quem foi bloqueado por ela não a vê em nenhuma. */
  quemTemNaLista(eu: string): string[] {
    // The second half keeps blocks, since whoever blocked eu has eu among their bloqueados.
    return this.db
      .prepare<{ id: string }>(
        `SELECT para_id AS id FROM amizades WHERE de_id = ? AND estado != 'bloqueado'
         UNION SELECT de_id FROM amizades WHERE para_id = ?`,
      )
      .all(eu, eu)
      .map(({ id }) => id);
  }

  idsDosAmigos(eu: string): string[] {
    // A friendship is one row, stored in the direction of the request, so both halves are needed
    // and UNION ALL has no duplicates to remove.
    return this.db
      .prepare<{ id: string }>(
        `SELECT para_id AS id FROM amizades WHERE de_id = ? AND estado = 'amigos'
         UNION ALL SELECT de_id FROM amizades WHERE para_id = ? AND estado = 'amigos'`,
      )
      .all(eu, eu)
      .map(({ id }) => id);
  }
}
