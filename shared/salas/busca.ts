import { marcas } from '../db/banco.ts';
import type { Mensagem } from '../protocolo/registros.ts';
import type { ResultadoDaBusca } from '../protocolo/rotas.ts';
import { criarVez } from '../vez.ts';
import { LIMITES, type SalasBase } from './base.ts';
import type { Mensagens } from './mensagens.ts';
import { Parte } from './parte.ts';
import { limpar } from './texto.ts';

const BUSCA_MAX = 200;
/** Quantas mensagens do índice, que é do servidor inteiro, vale olhar antes de ler as conversas da pessoa. */
const CANDIDATAS_MAX = 10_000;
/** Alguns milésimos de segundo de leitura. */
const LIDAS_POR_VEZ = 2000;

const paraLike = (termo: string): string => `%${termo.replace(/[\\%_]/g, '\\$&')}%`;

/** Achar uma mensagem por trechos dela, em todas as conversas de uma pessoa. */
export class Busca extends Parte {
  private readonly mensagens: Mensagens;
  private indiceDeBusca: boolean | undefined;
  private readonly proximaVez = criarVez();
  /** A busca que cada pessoa começou por último, enquanto ela anda. */
  private readonly buscando = new Map<string, object>();

  constructor(salas: SalasBase, mensagens: Mensagens) {
    super(salas);
    this.mensagens = mensagens;
  }

  private temIndice(): boolean {
    this.indiceDeBusca ??=
      this.db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'mensagens_fts'").get() !== undefined;
    return this.indiceDeBusca;
  }

  /** Uma busca de cada pessoa por vez: enquanto ela ainda digita, a nova toma o lugar da anterior, que responde nada. */
  async buscarMensagens(
    usuarioId: string,
    { q, salaId }: { q: unknown; salaId?: string },
  ): Promise<ResultadoDaBusca[] | null> {
    const termos = limpar(q, BUSCA_MAX)
      .split(/\s+/)
      .filter((termo) => termo.length >= 2)
      .slice(0, LIMITES.termosBusca);
    const minha = {};
    this.buscando.set(usuarioId, minha);
    const interessa = () => this.buscando.get(usuarioId) === minha;
    try {
      if (termos.length === 0 || (salaId && !this.salas.ehMembro(salaId, usuarioId))) return [];
      const ids =
        this.peloIndice(usuarioId, salaId, termos) ??
        (await this.conversaAConversa(usuarioId, salaId, termos, interessa));
      if (ids === null) return null;
      const achadas = this.mensagens.projetar(`WHERE m.id IN (${marcas(ids)}) ORDER BY m.id DESC`, ...ids);
      return this.comConversa(usuarioId, achadas);
    } finally {
      if (interessa()) this.buscando.delete(usuarioId);
    }
  }

  /**
   * As mais novas que o índice aponta. Nada se ele não ajuda: sem termo que caiba nele, ou com uma palavra que o
   * servidor inteiro usa e as conversas da pessoa quase não, que faria ler as mensagens de todo mundo.
   */
  private peloIndice(usuarioId: string, salaId: string | undefined, termos: readonly string[]): number[] | null {
    // O índice guarda trios de caracteres: uma bandeira tem quatro unidades, mas só dois.
    const trios = this.temIndice() ? termos.filter((termo) => [...termo].length >= 3) : [];
    if (trios.length === 0) return null;
    const frases = trios.map((termo) => `"${termo.replaceAll('"', '""')}"`).join(' ');
    const ids = this.db
      .prepare<{ id: number }>(
        `SELECT m.id FROM (
           SELECT rowid AS id FROM mensagens_fts WHERE mensagens_fts MATCH ? ORDER BY rowid DESC LIMIT ?
         ) f CROSS JOIN mensagens m ON m.id = f.id
         WHERE m.sala_id IN (SELECT sala_id FROM membros WHERE usuario_id = ? AND sala_id = ifnull(?, sala_id))
           AND ${termos.map(() => "m.texto LIKE ? ESCAPE '\\'").join(' AND ')}
         ORDER BY f.id DESC LIMIT ?`,
      )
      .all(frases, CANDIDATAS_MAX, usuarioId, salaId || null, ...termos.map(paraLike), LIMITES.resultadosBusca)
      .map(({ id }) => id);
    if (ids.length === LIMITES.resultadosBusca) return ids;
    const haMais = this.db
      .prepare('SELECT 1 FROM mensagens_fts WHERE mensagens_fts MATCH ? LIMIT 1 OFFSET ?')
      .get(frases, CANDIDATAS_MAX);
    return haMais ? null : ids;
  }

  /** Cada conversa da mais nova para trás, em pedaços, só até onde ainda pode haver uma das mais novas de todas. */
  private async conversaAConversa(
    usuarioId: string,
    salaId: string | undefined,
    termos: readonly string[],
    interessa: () => boolean,
  ): Promise<number[] | null> {
    const pedaco = this.db.prepare<{ lidas: number; ate: number | null }>(
      `SELECT count(*) AS lidas, min(id) AS ate FROM (
         SELECT id FROM mensagens WHERE sala_id = ? AND id < ? AND id > ? ORDER BY id DESC LIMIT ?
       )`,
    );
    const comTermos = this.db.prepare<{ id: number }>(
      `SELECT id FROM mensagens
       WHERE sala_id = ? AND id < ? AND id >= ? AND ${termos.map(() => "texto LIKE ? ESCAPE '\\'").join(' AND ')}
       ORDER BY id DESC LIMIT ?`,
    );
    let achadas: number[] = [];
    let folego = LIDAS_POR_VEZ;
    for (const conversa of salaId ? [salaId] : this.conversasMaisNovas(usuarioId)) {
      let antesDe = Number.MAX_SAFE_INTEGER;
      for (;;) {
        if (folego <= 0) {
          await this.proximaVez();
          if (!interessa()) return null;
          folego = LIDAS_POR_VEZ;
        }
        const { lidas = 0, ate = null } =
          pedaco.get(conversa, antesDe, achadas[LIMITES.resultadosBusca - 1] ?? 0, folego) ?? {};
        // Também uma conversa vazia custa uma pergunta.
        folego -= lidas + 1;
        if (ate === null) break;
        const novas = comTermos.all(conversa, antesDe, ate, ...termos.map(paraLike), LIMITES.resultadosBusca);
        achadas = [...achadas, ...novas.map(({ id }) => id)].sort((a, b) => b - a).slice(0, LIMITES.resultadosBusca);
        antesDe = ate;
      }
    }
    return achadas;
  }

  /** As conversas da pessoa, a que teve a última mensagem primeiro. */
  private conversasMaisNovas(usuarioId: string): string[] {
    return this.db
      .prepare<{ id: string }>(
        `SELECT sala_id AS id FROM membros WHERE usuario_id = ?
         ORDER BY (SELECT max(id) FROM mensagens WHERE sala_id = membros.sala_id) DESC`,
      )
      .all(usuarioId)
      .map(({ id }) => id);
  }

  /** Cada resultado diz de onde veio; o que a pessoa não pode abrir fica de fora. */
  private comConversa(usuarioId: string, mensagens: readonly Mensagem[]): ResultadoDaBusca[] {
    const lembrar = <T>(buscar: (id: string) => T) => {
      const sabidos = new Map<string, T>();
      return (id: string): T => {
        const sabido = sabidos.has(id) ? (sabidos.get(id) as T) : buscar(id);
        sabidos.set(id, sabido);
        return sabido;
      };
    };
    const podeAbrir = lembrar((canalId) => this.salas.canais.podeAcessar(canalId, usuarioId));
    const nomeDoCanal = lembrar((canalId) => this.salas.canais.buscar(canalId)?.nome ?? null);
    const conversa = lembrar((salaId) => {
      const sala = this.salas.buscar(salaId);
      if (sala?.tipo !== 'dm') return { conversa: sala?.nome ?? '', conversa_tipo: 'sala' as const };
      const outro = this.db
        .prepare<{ usuario: string }>(
          `SELECT u.usuario FROM membros m JOIN usuarios u ON u.id = m.usuario_id
           WHERE m.sala_id = ? AND m.usuario_id != ?`,
        )
        .get(salaId, usuarioId);
      return { conversa: `@${outro?.usuario ?? 'conversa'}`, conversa_tipo: 'dm' as const };
    });
    return mensagens
      .filter(({ canal_id: canalId }) => podeAbrir(canalId))
      .map((mensagem) => ({
        ...mensagem,
        ...conversa(mensagem.sala_id),
        canal_nome: nomeDoCanal(mensagem.canal_id),
      }));
  }
}
