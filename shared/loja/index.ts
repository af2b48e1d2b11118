/*
 * Keeps the shop's items in a table and sells them for points held on each user's row. Saving and
 * removing run in immediate transactions and then rebuild the in-memory catalogue, which the panel
 * and purchases read instead of the table. A purchase first catches up with changes made by other
 * processes, then debits the points, records the item as owned and writes the statement entry in
 * one transaction. Refusals come back as falha values.
 */
import { randomBytes } from 'node:crypto';
import { type Banco, transacao } from '../db/banco.ts';
import { type Log, mensagemDe } from '../log.ts';
import type { ItemDaLoja } from '../protocolo/registros.ts';
import { type Falha, falha, type Resultado } from '../protocolo/resultado.ts';
import type { ItemDoPainelDaLoja, MovimentoDePontos, PedidoDaRota } from '../protocolo/rotas.ts';
import { ehEmbutido, FUNDOS, type Fundo, itensAVenda, registrarItensLoja } from '../regras/fundos.ts';
import { numero } from '../regras/niveis.ts';
import { umaLinha } from '../salas/texto.ts';
import { anotar } from './pontos.ts';

/**
 * The table stores art with this prefix and itens() cuts it off: loja/abc.webp leaves as abc.webp.
 */
const PASTA = 'loja/';
/**
 * The name takes no slash or dot before the extension, so the path cannot leave the folder:
 * loja/../a.png is refused.
 */
const ARTE = /^loja\/[\w-]+\.(webp|png|jpg|gif)$/;
export const COR = /^#[\da-f]{6}$/i;
const PRECO_MAX = 100_000_000;

type DadosDoItem = Partial<PedidoDaRota<'POST /admin/loja/itens'>>;

interface Salvo {
  id: string;
  /** A arte que a nova substituiu, para quem chama apagar. */
  arteAntiga: string | null;
  /** O item, quando acaba de chegar à vitrine pela primeira vez. */
  novidade: { id: string; nome: string } | null;
}

interface LinhaDaLoja extends Omit<ItemDaLoja, 'aVenda'> {
  a_venda: number;
}

/**
 * faltam is filled in only when the refusal is for lack of points.
 */
type Compra = { ok: true; item: Fundo; saldo: number } | (Falha & { faltam?: number });

const naoExiste = () => falha('Esse item não existe mais.');

/**
 * A loja de bordas: o que está à venda, quem comprou, e o saldo de cada um. O catálogo que o resto do servidor
 * consulta é o de `regras/fundos`, refeito daqui a cada mudança.
 */
export class Loja {
  private readonly db: Banco;
  private readonly now: () => number;
  private readonly log: Log | undefined;
  /**
   * NaN differs from every number, so the first acompanhar, called by the constructor, is sure to
   * load the catalogue.
   */
  private versao = Number.NaN;

  constructor(db: Banco, { now = Date.now, log }: { now?: () => number; log?: Log } = {}) {
    this.db = db;
    this.now = now;
    this.log = log;
    this.acompanhar();
  }

  itens(): ItemDaLoja[] {
    return this.db
      .prepare<LinhaDaLoja>(
        `SELECT id, nome, descricao, cor, faisca, preco, a_venda, arte FROM loja_itens ORDER BY criado_em, id`,
      )
      .all()
      .map(({ a_venda: aVenda, arte, ...item }) => ({
        ...item,
        aVenda: aVenda === 1,
        arte: arte?.slice(PASTA.length) ?? null,
      }));
  }

  recarregar(): void {
    registrarItensLoja(this.itens(), { base: '/api' });
  }

  /** Outro processo pode ter mudado a loja, e o catálogo deste ainda é o de antes. */
  acompanhar(): void {
    // The version is read before the reload and kept only after it. If the reload throws, the old
    // number stays and the next call tries again.
    const versao = this.db.versaoDosOutros();
    if (versao === this.versao) return;
    this.recarregar();
    this.versao = versao;
  }

  /**
   * Starts from the catalogue rather than the table, so built-in items without a row appear too.
   * donos counts everyone who has the item and vendas only those who bought it: one purchase and
   * two gifts give 3 and 1.
   */
  painel(): ItemDoPainelDaLoja[] {
    const linhas = this.db
      .prepare<{ fundo: string; donos: number; vendas: number }>(
        `SELECT fundo, count(*) AS donos, sum(origem = 'loja') AS vendas FROM presentes GROUP BY fundo`,
      )
      .all();
    const contas = new Map(linhas.map(({ fundo, ...conta }) => [fundo, conta]));
    return FUNDOS.filter(({ especial }) => especial).map(
      ({ id, nome, descricao, cor = '', faisca = null, preco = 0, aVenda }) => ({
        id,
        nome,
        descricao,
        cor,
        faisca,
        preco,
        aVenda: aVenda !== false,
        embutido: ehEmbutido(id),
        ...(contas.get(id) ?? { donos: 0, vendas: 0 }),
      }),
    );
  }

  /** Cria um item, ou muda um que existe. Um dragão de fábrica só ganha uma linha quando é ajustado. */
  salvarItem({
    id,
    aVenda = true,
    faisca = '#ffffff',
    cor = '',
    preco = 0,
    arte,
    ...textos
  }: DadosDoItem): Resultado<Salvo> {
    const nome = umaLinha(textos.nome);
    const descricao = umaLinha(textos.descricao);
    if (nome.length < 2 || nome.length > 40) return falha('O nome precisa ter de 2 a 40 letras.');
    if (descricao.length > 160) return falha('A descrição passa de 160 letras.');
    // The default price of 0 fails here, so an omitted price is refused instead of making the item
    // free. The empty default colour fails its own test below in the same way.
    if (!Number.isInteger(preco) || preco < 1 || preco > PRECO_MAX) {
      return falha('O custo precisa ser um número inteiro de pontos, maior que zero.');
    }
    if (!COR.test(cor) || !COR.test(faisca)) return falha('Cor inválida.');
    if (arte && !ARTE.test(arte)) return falha('Arte inválida. Envie a imagem de novo.');

    const embutido = id !== undefined && ehEmbutido(id);
    // Both statements below list these six columns first and in this order; changing one means
    // changing all three places.
    const valores = [nome, descricao, cor, faisca, preco, aVenda ? 1 : 0] as const;
    const salvo = transacao(
      this.db,
      (): Resultado<Salvo> => {
        // An id with a row is updated. A built-in id without one is inserted under its own id, and
        // no id at all creates a new item. An unknown id is refused, so saving a deleted item does
        // not bring it back. These refusals return before the first write, leaving nothing to
        // undo.
        const guardado = id && this.linha(id);
        if (id && !embutido && !guardado) return naoExiste();
        if (embutido && arte) return falha('A arte dos dragões que vêm com o Quorbel não muda.');
        if (!id && !arte) return falha('Envie a arte do item.');
        const agora = this.now();
        const certo = id || `loja-${randomBytes(5).toString('hex')}`;
        if (guardado) {
          // When no new art is sent the parameter is null, and ifnull keeps the stored path.
          this.db
            .prepare(
              `UPDATE loja_itens SET nome = ?, descricao = ?, cor = ?, faisca = ?, preco = ?, a_venda = ?,
                 arte = ifnull(?, arte), atualizado_em = ? WHERE id = ?`,
            )
            .run(...valores, arte || null, agora, certo);
        } else {
          this.db
            .prepare(
              `INSERT INTO loja_itens
                 (nome, descricao, cor, faisca, preco, a_venda, arte, criado_em, atualizado_em, id)
               VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
            )
            .run(...valores, arte || null, agora, agora, certo);
        }
        // The update matches only while anunciado_em is empty, so an item is announced once. One
        // saved off sale is announced when it first goes on sale; taking it down and putting it
        // back announces nothing.
        const estreia =
          !embutido &&
          aVenda &&
          this.db
            .prepare('UPDATE loja_itens SET anunciado_em = ? WHERE id = ? AND anunciado_em IS NULL')
            .run(agora, certo).changes > 0;
        const antiga = guardado ? guardado.arte : null;
        return {
          ok: true,
          id: certo,
          arteAntiga: arte && antiga !== arte ? antiga : null,
          novidade: estreia ? { id: certo, nome } : null,
        };
      },
      { imediata: true },
    );
    if (salvo.ok) this.recarregar();
    return salvo;
  }

  private linha(id: string): { arte: string | null } | undefined {
    return this.db.prepare<{ arte: string | null }>('SELECT arte FROM loja_itens WHERE id = ?').get(id);
  }

  /** Só sai de vez o que ninguém tem nem vai ganhar. */
  removerItem(id: string): Resultado<{ arte: string | null }> {
    if (ehEmbutido(id)) {
      return falha('Os dragões que vêm com o Quorbel não podem ser apagados. Tire da vitrine.');
    }
    // The checks and the delete share one transaction, so a purchase cannot slip in between them
    // and leave someone owning an item that is gone.
    const removido = transacao(
      this.db,
      (): Resultado<{ arte: string | null }> => {
        const linha = this.linha(id);
        if (!linha) return naoExiste();
        if (this.db.prepare('SELECT 1 FROM presentes WHERE fundo = ? LIMIT 1').get(id)) {
          return falha('Alguém já tem esse item: tire da vitrine em vez de apagar.');
        }
        // Only events still to end hold the item; a finished one does not.
        if (this.db.prepare('SELECT 1 FROM eventos WHERE premio = ? AND fim > ? LIMIT 1').get(id, this.now())) {
          return falha('Esse item é o prêmio de um evento: tire da vitrine em vez de apagar.');
        }
        this.db.prepare('DELETE FROM loja_itens WHERE id = ?').run(id);
        return { ok: true, arte: linha.arte };
      },
      { imediata: true },
    );
    if (removido.ok) this.recarregar();
    return removido;
  }

  /** Os itens anunciados desde que a pessoa olhou pela última vez; quem chegou depois de um anúncio não o recebe. */
  novidadesPara(usuarioId: string): string[] {
    // The later of the last visit and the account's creation is the cutoff. For an account created
    // at 100 that has not looked since, an item announced at 90 is left out and one at 150 is
    // listed, provided it is still on sale.
    return this.db
      .prepare<{ id: string }>(
        `SELECT i.id FROM loja_itens i JOIN usuarios u ON u.id = ?
         WHERE i.a_venda = 1 AND i.anunciado_em > max(u.loja_vista_em, u.criado_em) ORDER BY i.anunciado_em, i.id`,
      )
      .all(usuarioId)
      .map(({ id }) => id);
  }

  marcarNovidadesVistas(usuarioId: string): void {
    this.db.prepare('UPDATE usuarios SET loja_vista_em = ? WHERE id = ?').run(this.now(), usuarioId);
  }

  /**
   * An unknown user counts as having zero points.
   */
  saldo(usuarioId: string): number {
    return this.db.prepare<{ pontos: number }>('SELECT pontos FROM usuarios WHERE id = ?').get(usuarioId)?.pontos ?? 0;
  }

  extrato(usuarioId: string, limite = 30): MovimentoDePontos[] {
    return this.db
      .prepare<MovimentoDePontos>(
        'SELECT pontos, motivo, ref, criado_em FROM pontos_extrato WHERE usuario_id = ? ORDER BY id DESC LIMIT ?',
      )
      .all(usuarioId, limite);
  }

  /** `precoVisto` é o que a pessoa aceitou pagar, que pode já não ser o da vitrine. */
  comprar(usuarioId: string, itemId: string | undefined, precoVisto?: number): Compra {
    try {
      return transacao(
        this.db,
        (): Compra => {
          // Aqui dentro ninguém mais muda a vitrine: paga-se o preço de agora, por algo que ainda existe.
          this.acompanhar();
          const item = itensAVenda().find(({ id }) => id === itemId);
          if (!item) return falha('Esse item não está disponível.');
          const { id, nome, preco = 0 } = item;
          // An item received as a gift blocks the purchase as well, since the origin is not looked
          // at.
          if (this.db.prepare('SELECT 1 FROM presentes WHERE usuario_id = ? AND fundo = ?').get(usuarioId, id)) {
            return falha(`Você já tem o ${nome}.`);
          }
          // Someone who accepted 500 is not charged 700 without knowing. With no precoVisto, the
          // current price is taken as accepted.
          if (precoVisto !== undefined && precoVisto !== preco) {
            return falha(`O preço do ${nome} mudou para ${numero(preco)} pontos.`);
          }
          const agora = this.now();
          // Checking and debiting in a single statement keeps the balance from going below zero.
          // With 300 points and a price of 500 no row changes, and the refusal reports 200
          // missing.
          const { changes: pagou } = this.db
            .prepare('UPDATE usuarios SET pontos = pontos - ? WHERE id = ? AND pontos >= ?')
            .run(preco, usuarioId, preco);
          if (!pagou) {
            const faltam = preco - this.saldo(usuarioId);
            return falha(`Faltam ${numero(faltam)} pontos.`, { faltam });
          }
          // visto_em gets the purchase time, so the item is stored as already seen by its buyer.
          this.db
            .prepare(
              `INSERT INTO presentes (usuario_id, fundo, criado_em, visto_em, origem) VALUES (?, ?, ?, ?, 'loja')`,
            )
            .run(usuarioId, id, agora, agora);
          // The statement entry carries the negative price and the same time as the item, and
          // belongs to the same transaction as the debit.
          anotar(this.db, usuarioId, { pontos: -preco, motivo: 'compra', ref: id, criado_em: agora });
          return { ok: true, item, saldo: this.saldo(usuarioId) };
        },
        { imediata: true },
      );
    } catch (erro) {
      // Only thrown errors arrive here; ordinary refusals were already returned above. The cause
      // goes to the log and the buyer gets a general message.
      this.log?.('error', 'não consegui concluir o resgate', { item: itemId, err: mensagemDe(erro) });
      return falha('Não consegui concluir o resgate agora.');
    }
  }
}
