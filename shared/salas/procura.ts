import type { Banco } from '../db/banco.ts';
import { dobrar } from '../regras/texto.ts';
import { criarVez } from '../vez.ts';
import { LIMITES } from './base.ts';

/** Quantas mensagens do índice, que é do servidor inteiro, vale olhar antes de ler as conversas da pessoa. */
const CANDIDATAS_MAX = 10_000;
/** Alguns milésimos de segundo de leitura. */
const LIDAS_POR_VEZ = 2000;

export interface PedidoDeProcura {
  usuarioId: string;
  /** Sem sala, todas as conversas da pessoa. */
  salaId?: string;
  termos: readonly string[];
}

/** As mensagens mais novas que têm todos os termos. Nada quando a pessoa já começou a procurar outra coisa. */
export type Procurar = (pedido: PedidoDeProcura) => Promise<number[] | null>;

/** O índice guarda trios de caracteres: uma bandeira tem quatro unidades, mas só dois. */
const cabeNoIndice = (termo: string): boolean => [...dobrar(termo).normalize('NFC')].length >= 3;

const contem = (texto: string, termos: readonly string[]): string =>
  termos.map(() => `AND instr(dobrar(${texto}), ?) > 0`).join(' ');

/**
 * Acha mensagens por trechos delas, sem ligar para maiúsculas nem acentos. Só lê, e pode levar tempo: de um banco em
 * arquivo, quem procura é outro fio, com a própria conexão.
 */
export function criarProcura(db: Pick<Banco, 'prepare'>): Procurar {
  const proximaVez = criarVez();
  /** A busca que cada pessoa começou por último, enquanto ela anda. */
  const buscando = new Map<string, object>();
  let indice: boolean | undefined;

  function temIndice(): boolean {
    indice ??= db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'mensagens_fts'").get() !== undefined;
    return indice;
  }

  /**
   * As mais novas que o índice aponta. Nada se ele não ajuda: sem termo que caiba nele, ou com uma palavra que o
   * servidor inteiro usa e as conversas da pessoa quase não, que faria ler as mensagens de todo mundo.
   */
  function peloIndice({ usuarioId, salaId, termos }: PedidoDeProcura): number[] | null {
    const trios = temIndice() ? termos.filter(cabeNoIndice) : [];
    if (trios.length === 0) return null;
    const curtos = termos.filter((termo) => !trios.includes(termo)).map(dobrar);
    const frases = trios.map((termo) => `"${termo.replaceAll('"', '""')}"`).join(' ');
    const ids = db
      .prepare<{ id: number }>(
        `SELECT m.id FROM (
           SELECT rowid AS id FROM mensagens_fts WHERE mensagens_fts MATCH ? ORDER BY rowid DESC LIMIT ?
         ) f CROSS JOIN mensagens m ON m.id = f.id
         WHERE m.sala_id IN (SELECT sala_id FROM membros WHERE usuario_id = ? AND sala_id = ifnull(?, sala_id))
           ${contem('m.texto', curtos)}
         ORDER BY f.id DESC LIMIT ?`,
      )
      .all(frases, CANDIDATAS_MAX, usuarioId, salaId || null, ...curtos, LIMITES.resultadosBusca)
      .map(({ id }) => id);
    if (ids.length === LIMITES.resultadosBusca) return ids;
    const haMais = db
      .prepare('SELECT 1 FROM mensagens_fts WHERE mensagens_fts MATCH ? LIMIT 1 OFFSET ?')
      .get(frases, CANDIDATAS_MAX);
    return haMais ? null : ids;
  }

  /** Cada conversa da mais nova para trás, em pedaços, só até onde ainda pode haver uma das mais novas de todas. */
  async function conversaAConversa(
    { usuarioId, salaId, termos }: PedidoDeProcura,
    interessa: () => boolean,
  ): Promise<number[] | null> {
    const pedaco = db.prepare<{ lidas: number; ate: number | null }>(
      `SELECT count(*) AS lidas, min(id) AS ate FROM (
         SELECT id FROM mensagens WHERE sala_id = ? AND id < ? AND id > ? ORDER BY id DESC LIMIT ?
       )`,
    );
    const comTermos = db.prepare<{ id: number }>(
      `SELECT id FROM mensagens WHERE sala_id = ? AND id < ? AND id >= ? ${contem('texto', termos)}
       ORDER BY id DESC LIMIT ?`,
    );
    let achadas: number[] = [];
    let folego = LIDAS_POR_VEZ;
    for (const conversa of salaId ? [salaId] : conversasMaisNovas(usuarioId)) {
      let antesDe = Number.MAX_SAFE_INTEGER;
      for (;;) {
        if (folego <= 0) {
          await proximaVez();
          if (!interessa()) return null;
          folego = LIDAS_POR_VEZ;
        }
        const { lidas = 0, ate = null } =
          pedaco.get(conversa, antesDe, achadas[LIMITES.resultadosBusca - 1] ?? 0, folego) ?? {};
        // Também uma conversa vazia custa uma pergunta.
        folego -= lidas + 1;
        if (ate === null) break;
        const novas = comTermos.all(conversa, antesDe, ate, ...termos.map(dobrar), LIMITES.resultadosBusca);
        achadas = [...achadas, ...novas.map(({ id }) => id)].sort((a, b) => b - a).slice(0, LIMITES.resultadosBusca);
        antesDe = ate;
      }
    }
    return achadas;
  }

  /** As conversas da pessoa, a que teve a última mensagem primeiro. */
  const conversasMaisNovas = (usuarioId: string): string[] =>
    db
      .prepare<{ id: string }>(
        `SELECT sala_id AS id FROM membros WHERE usuario_id = ?
         ORDER BY (SELECT max(id) FROM mensagens WHERE sala_id = membros.sala_id) DESC`,
      )
      .all(usuarioId)
      .map(({ id }) => id);

  return async function procurar(pedido) {
    const { usuarioId } = pedido;
    const minha = {};
    buscando.set(usuarioId, minha);
    const interessa = () => buscando.get(usuarioId) === minha;
    try {
      // Quem ainda digita só quer a última: as que se juntaram enquanto outra andava nem começam.
      await proximaVez();
      if (!interessa()) return null;
      return peloIndice(pedido) ?? (await conversaAConversa(pedido, interessa));
    } finally {
      if (interessa()) buscando.delete(usuarioId);
    }
  };
}
