import type { Banco } from '../db/banco.ts';
import { dobrar } from '../regras/texto.ts';
import { criarVez } from '../vez.ts';
import { LIMITES } from './base.ts';

/** Quantas mensagens do índice, que é do servidor inteiro, vale olhar antes de ler as conversas da pessoa. */
const CANDIDATAS_MAX = 10_000;
/** Alguns milésimos de segundo de leitura, mesmo dos textos mais longos. */
const LIDAS_POR_VEZ = 500;
/** Quanto uma busca lê ao todo: a que não acaba responde o que achou até ali. */
const LEITURA_MAX_MS = 1000;

export interface PedidoDeProcura {
  usuarioId: string;
  /** Sem sala, todas as conversas da pessoa. */
  salaId?: string;
  termos: readonly string[];
}

/** As mensagens mais novas que têm todos os termos. Nada quando a pessoa já começou a procurar outra coisa. */
export type Procurar = (pedido: PedidoDeProcura) => Promise<number[] | null>;

/** Deixa andar as buscas dos outros, e diz se esta continua. */
type Continua = () => Promise<boolean>;

/** Das letras que nestes alfabetos levam acento o índice não o tira: nele, "мой" não se acha pelo trio "мои". */
const COM_ACENTO_NO_INDICE = /[еиіугкαεηιουωσς]/u;

/** O índice guarda trios de caracteres: uma bandeira tem quatro unidades, mas só dois. */
function triosDe(termo: string): string[] {
  const letras = [...dobrar(termo).normalize('NFC')];
  const trios = letras.slice(2).map((_, i) => letras.slice(i, i + 3).join(''));
  return trios.filter((trio) => !COM_ACENTO_NO_INDICE.test(trio));
}

const contem = (texto: string, termos: readonly string[]): string =>
  termos.map(() => `AND instr(dobrar(${texto}), ?) > 0`).join(' ');

/**
 * Acha mensagens por trechos delas, sem ligar para maiúsculas nem acentos. Só lê, e pode levar tempo: de um banco em
 * arquivo, quem procura é outro fio, com a própria conexão.
 */
export function criarProcura(db: Pick<Banco, 'prepare'>, agora = () => performance.now()): Procurar {
  const proximaVez = criarVez();
  /** A busca que cada pessoa começou por último, enquanto ela anda. */
  const buscando = new Map<string, object>();
  let indice: boolean | undefined;

  function temIndice(): boolean {
    indice ??= db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'mensagens_fts'").get() !== undefined;
    return indice;
  }

  /**
   * As mais novas que o índice aponta. Nada se ele não ajuda: sem termo que caiba nele, ou com trios que o servidor
   * inteiro usa e as conversas da pessoa quase não, que fariam ler as mensagens de todo mundo.
   *
   * Ele só diz que os trios estão lá, e o texto diz se estão juntos: conferir isso no índice, num texto que repete
   * sempre o mesmo trio, levaria o quadrado do tamanho dele.
   */
  async function peloIndice(
    { usuarioId, salaId, termos }: PedidoDeProcura,
    continua: Continua,
  ): Promise<number[] | null> {
    const trios = temIndice() ? new Set(termos.flatMap(triosDe)) : [];
    const juntos = [...trios].map((trio) => `"${trio.replaceAll('"', '""')}"`).join(' AND ');
    if (!juntos) return null;
    const apontadas = db.prepare<{ id: number }>(
      'SELECT rowid AS id FROM mensagens_fts WHERE mensagens_fts MATCH ? ORDER BY rowid DESC LIMIT ?',
    );
    const comTermos = db.prepare<{ id: number }>(
      `SELECT id FROM mensagens WHERE id IN (SELECT value FROM json_each(?))
         AND sala_id IN (SELECT sala_id FROM membros WHERE usuario_id = ? AND sala_id = ifnull(?, sala_id))
         ${contem('texto', termos)}
       ORDER BY id DESC`,
    );
    const achadas: number[] = [];
    let olhadas = 0;
    // Quase sempre as primeiras bastam, e pedir só elas custa muito menos.
    for (const quantas of [LIDAS_POR_VEZ, CANDIDATAS_MAX]) {
      const ids = apontadas.all(juntos, quantas).map(({ id }) => id);
      while (olhadas < ids.length) {
        if (olhadas > 0 && !(await continua())) return achadas;
        const destas = JSON.stringify(ids.slice(olhadas, olhadas + LIDAS_POR_VEZ));
        const novas = comTermos.all(destas, usuarioId, salaId || null, ...termos.map(dobrar));
        achadas.push(...novas.map(({ id }) => id));
        if (achadas.length >= LIMITES.resultadosBusca) return achadas.slice(0, LIMITES.resultadosBusca);
        olhadas += LIDAS_POR_VEZ;
      }
      if (ids.length < quantas) return achadas;
    }
    return null;
  }

  /** Cada conversa da mais nova para trás, em pedaços, só até onde ainda pode haver uma das mais novas de todas. */
  async function conversaAConversa(
    { usuarioId, salaId, termos }: PedidoDeProcura,
    continua: Continua,
  ): Promise<number[]> {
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
          if (!(await continua())) return achadas;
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
    let desde = 0;
    let lendo = 0;
    // O tempo em que leram os outros não conta.
    async function continua(): Promise<boolean> {
      lendo += agora() - desde;
      await proximaVez();
      desde = agora();
      return interessa() && lendo < LEITURA_MAX_MS;
    }
    try {
      // Quem ainda digita só quer a última: as que se juntaram enquanto outra andava nem começam.
      await proximaVez();
      if (!interessa()) return null;
      desde = agora();
      const ids = (await peloIndice(pedido, continua)) ?? (await conversaAConversa(pedido, continua));
      return interessa() ? ids : null;
    } finally {
      if (interessa()) buscando.delete(usuarioId);
    }
  };
}
