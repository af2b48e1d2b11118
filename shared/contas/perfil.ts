/*
 * Reads and writes what an account shows of itself, the backgrounds it was given, and its xp.
 * Simple columns go through gravar, which updates one column and then reads the account back, so
 * callers get the stored state. Rules are checked before a write, and a refusal comes back as a
 * falha with the text to show. Special backgrounds live in their own table, presentes, and
 * definirFundo consults it when deciding whether one may be used.
 */
import { marcas } from '../db/banco.ts';
import type { StatusEscolhido } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { FUNDOS, fundoLiberado, fundoPorId } from '../regras/fundos.ts';
import { cortar } from '../regras/texto.ts';
import type { Conta } from './conta.ts';
import { Parte } from './parte.ts';

export const STATUS: readonly StatusEscolhido[] = ['online', 'ocupado', 'ausente', 'invisivel'];
const BIO_MAX = 190;
const BIO_LINHAS = 8;
const STEAM_NOME_MAX = 64;
const IDS_POR_CONSULTA = 500;

const naoEncontrada = () => falha('Conta não encontrada.');

/** Linha a linha: um padrão único sobre o texto todo levaria segundos num texto feito para isso. */
function limparBio(texto: unknown): string {
  // Order matters here. Line endings become \n first, since the control character step would
  // delete a lone \r and glue two lines together. Trailing spaces go before blank lines are
  // collapsed, so a line holding only spaces counts as blank: "a\n \n\nb" ends as "a\n\nb".
  return (
    (typeof texto === 'string' ? texto : String(texto ?? ''))
      .replace(/\r\n?/g, '\n')
      // biome-ignore lint/suspicious/noControlCharactersInRegex: são justamente eles que saem
      .replace(/[\u0000-\u0009\u000b-\u001f\u007f]/g, '')
      .split('\n')
      .map((linha) => linha.trimEnd())
      .join('\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim()
  );
}

/** Um valor infinito ficaria na conta para sempre: nenhuma soma o desfaz. */
const inteiroPositivo = (valor: unknown): number => {
  // Text is converted too: "12.9" gives 12, -5 gives 0, and "abc" or Infinity gives 0.
  const inteiro = Math.trunc(Number(valor));
  return Number.isFinite(inteiro) ? Math.max(inteiro, 0) : 0;
};

/** O que cada pessoa muda em si mesma, e o que ganha. */
export class Perfil extends Parte {
  /**
   * A placeholder cannot stand for a column name, so coluna goes into the SQL as is. Pass only
   * literals written in this class, never outside text.
   */
  private gravar(id: string, coluna: string, valor: string | number | null): Conta | undefined {
    this.db.prepare(`UPDATE usuarios SET ${coluna} = ? WHERE id = ?`).run(valor, id);
    return this.contas.buscarUsuario(id);
  }

  private gravarEResponder(id: string, coluna: string, valor: string | number | null): Resultado<{ usuario: Conta }> {
    const usuario = this.gravar(id, coluna, valor);
    return usuario ? { ok: true, usuario } : naoEncontrada();
  }

  definirBio(id: string, texto: unknown): Resultado<{ usuario: Conta }> {
    if (!this.contas.buscarUsuario(id)) return naoEncontrada();
    const bio = limparBio(texto);
    // Spreading counts code points, so an emoji that takes two units in length counts as one here.
    if ([...bio].length > BIO_MAX) return falha(`A biografia pode ter até ${BIO_MAX} caracteres.`);
    if (bio.split('\n').length > BIO_LINHAS) return falha(`No máximo ${BIO_LINHAS} linhas.`);
    return this.gravarEResponder(id, 'bio', bio || null);
  }

  definirFundo(id: string, fundoId: string | null | undefined): Resultado<{ usuario: Conta }> {
    const conta = this.contas.buscarUsuario(id);
    if (!conta) return naoEncontrada();
    // Taking the background off needs no unlocking, so this comes before the checks.
    if (!fundoId) return this.gravarEResponder(id, 'fundo', null);
    const fundo = fundoPorId.get(fundoId);
    if (!fundo) return falha('Esse fundo não existe.');
    // fundoLiberado alone decides; the branches inside just pick which reason to show, the level
    // being the last resort.
    if (!fundoLiberado(fundoId, conta.xp, conta.doadorEm !== null, this.especiaisDe(id))) {
      if (fundo.especial) return falha('Esse fundo é das Recompensas Quorbel.');
      if (fundo.soDoador) return falha('Esse fundo é dos doadores oficiais do Quorbel.');
      return falha(`Esse fundo libera no nível ${fundo.nivel}.`);
    }
    return this.gravarEResponder(id, 'fundo', fundoId);
  }

  /** Os fundos especiais que a conta tem, de qualquer origem, do mais antigo ao mais novo. */
  especiaisDe(id: string): string[] {
    // rowid settles the order between gifts with the same criado_em.
    return this.db
      .prepare<{ fundo: string }>('SELECT fundo FROM presentes WHERE usuario_id = ? ORDER BY criado_em, rowid')
      .all(id)
      .map(({ fundo }) => fundo);
  }

  presentesNaoVistos(id: string): { fundo: string; de: string }[] {
    // The LEFT JOIN keeps gifts with no sender, or whose sender has no row any more; those show 'O
    // Quorbel'.
    return this.db
      .prepare<{ fundo: string; de: string }>(
        `SELECT p.fundo, ifnull(u.usuario, 'O Quorbel') AS de
         FROM presentes p LEFT JOIN usuarios u ON u.id = p.de_id
         WHERE p.usuario_id = ? AND p.origem = 'presente' AND p.visto_em IS NULL ORDER BY p.criado_em, p.rowid`,
      )
      .all(id);
  }

  marcarPresentesVistos(id: string): void {
    // Rows already seen keep their first visto_em.
    this.db.prepare('UPDATE presentes SET visto_em = ? WHERE usuario_id = ? AND visto_em IS NULL').run(this.now(), id);
  }

  darPresente(id: string, fundoId: string, deId?: string | null): Resultado {
    if (!FUNDOS.some((fundo) => fundo.id === fundoId && fundo.especial)) return falha('Esse presente não existe.');
    if (!this.contas.buscarUsuario(id)) return naoEncontrada();
    const { changes } = this.db
      .prepare('INSERT OR IGNORE INTO presentes (usuario_id, fundo, de_id, criado_em) VALUES (?, ?, ?, ?)')
      .run(id, fundoId, deId ?? null, this.now());
    // OR IGNORE skips a row that would repeat an existing one, so zero changes is read as already
    // owned.
    return changes ? { ok: true } : falha('Essa pessoa já tem esse fundo.');
  }

  definirSteam(id: string, steamId: string | null | undefined, nome?: string | null): Conta | undefined {
    // The name never stays without its id: with an empty steamId both columns become null, even if
    // a name was passed.
    this.db
      .prepare('UPDATE usuarios SET steam_id = ?, steam_nome = ? WHERE id = ?')
      .run(steamId || null, (steamId && nome && cortar(nome, STEAM_NOME_MAX)) || null, id);
    return this.contas.buscarUsuario(id);
  }

  definirTagSteam(id: string, mostrar: boolean): Resultado<{ usuario: Conta }> {
    const conta = this.contas.buscarUsuario(id);
    if (!conta) return naoEncontrada();
    if (!conta.steamId) return falha('Conecte a sua Steam primeiro.');
    return this.gravarEResponder(id, 'steam_tag', mostrar ? 1 : 0);
  }

  steamIdsDe(ids: Iterable<string>): Map<string, string> {
    const todos = [...ids];
    const achados = new Map<string, string>();
    // Batches keep the number of bound parameters in a query bounded: 1200 ids make three queries,
    // of 500, 500 and 200. Ids without a Steam account are simply absent from the map.
    for (let inicio = 0; inicio < todos.length; inicio += IDS_POR_CONSULTA) {
      const lote = todos.slice(inicio, inicio + IDS_POR_CONSULTA);
      const linhas = this.db
        .prepare<{ id: string; steam_id: string }>(
          `SELECT id, steam_id FROM usuarios WHERE steam_id IS NOT NULL AND id IN (${marcas(lote)})`,
        )
        .all(...lote);
      for (const { id, steam_id: steamId } of linhas) achados.set(id, steamId);
    }
    return achados;
  }

  definirAvatar(id: string, caminho: string | null | undefined): Conta | undefined {
    return this.gravar(id, 'avatar', caminho || null);
  }

  definirCapa(id: string, caminho: string | null | undefined): Conta | undefined {
    return this.gravar(id, 'capa', caminho || null);
  }

  definirSomEntrada(id: string, caminho: string | null | undefined): Conta | undefined {
    return this.gravar(id, 'som_entrada', caminho || null);
  }

  definirStatus(id: string, status: string): Resultado<{ usuario: Conta }> {
    if (!STATUS.some((valido) => valido === status)) return falha('Status inválido.');
    return this.gravarEResponder(id, 'status', status);
  }

  statusEscolhido(id: string): StatusEscolhido {
    const linha = this.db.prepare<{ status: StatusEscolhido }>('SELECT status FROM usuarios WHERE id = ?').get(id);
    return linha?.status || 'online';
  }

  ganharXp(
    id: string,
    xp: unknown,
    segundos: unknown,
  ): { xpAntes: number; xp: number; vozSegundos: number } | undefined {
    // Adding inside the UPDATE, rather than reading and writing back, keeps two simultaneous gains
    // from overwriting each other.
    const depois = this.db
      .prepare<{ xp: number; vozSegundos: number }>(
        `UPDATE usuarios SET xp = xp + ?, voz_segundos = voz_segundos + ? WHERE id = ?
         RETURNING xp, voz_segundos AS vozSegundos`,
      )
      .get(inteiroPositivo(xp), inteiroPositivo(segundos), id);
    // The earlier total is worked out from the new one, so the same cleaned amount must be
    // subtracted: a gain of 20.9 adds 20, and a returned 120 gives xpAntes 100. An id with no row
    // yields undefined.
    return depois && { xpAntes: depois.xp - inteiroPositivo(xp), ...depois };
  }
}
