import type { Banco } from '../db/banco.ts';
import type { ResumoDoDoador } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import type { LinhaDoPlacar, PeriodoDoPlacar } from '../protocolo/rotas.ts';
import { BRASILIA_MS } from '../regras/brasilia.ts';
import { MINIMO, proximoNivel } from '../regras/doadores.ts';

export const MINIMO_CENTAVOS = MINIMO * 100;
const DOADORES_MAX = 1000;
const ANONIMO = 'Doador anônimo';
/** O que as rotas do placar prometem a quem as guarda. */
const VALE_MS = 30_000;

interface NoPlacar {
  id: string;
  usuario: string;
  cor: string;
  avatar: string | null;
  /** Quem esconde a tag, ou foi banido, não tem o nome à vista de todos. */
  mostra: number;
  nivel: number;
  centavos: number;
  doacoes: number;
}

/** Ninguém doa menos que o mínimo: dizer que falta menos seria mentira. */
const aoMenosUma = (centavos: number): number => Math.max(centavos, MINIMO_CENTAVOS);

/** Quem doou, quanto, e onde está. */
export class PlacarDeDoadores {
  protected readonly db: Banco;
  protected readonly now: () => number;
  private readonly guardados = new Map<string, { em: number; versao: string; linhas: unknown[] }>();

  constructor(db: Banco, { now = Date.now }: { now?: () => number } = {}) {
    this.db = db;
    this.now = now;
  }

  /**
   * Ler todas as doações leva dezenas de milésimos de segundo, e qualquer um as pede, quantas vezes quiser. O que se
   * responde é de todos, e ninguém o muda.
   */
  private guardar<Linha>(lista: string, desde: number, ler: () => Linha[]): Linha[] {
    // O que uma transação escreveu ainda pode ser desfeito.
    if (this.db.inTransaction) return ler();
    const em = this.now();
    // As que outro servidor confirmou este processo não vê acontecer.
    const ultima = this.db
      .prepare<{ em: number | null }>("SELECT max(resolvido_em) AS em FROM doacoes WHERE estado = 'confirmada'")
      .get()?.em;
    const versao = `${this.db.versaoDosDoadores()} ${ultima} ${desde}`;
    const guardada = this.guardados.get(lista);
    if (guardada?.versao === versao && Math.abs(em - guardada.em) < VALE_MS) return guardada.linhas as Linha[];
    const linhas = ler();
    this.guardados.set(lista, { em, versao, linhas });
    return linhas;
  }

  inicioDoMes(): number {
    const la = new Date(this.now() + BRASILIA_MS);
    return Date.UTC(la.getUTCFullYear(), la.getUTCMonth(), 1) - BRASILIA_MS;
  }

  /** Entre somas iguais, fica na frente quem doou primeiro no período. */
  private placar(periodo: PeriodoDoPlacar): NoPlacar[] {
    const desde = periodo === 'mes' ? this.inicioDoMes() : 0;
    return this.guardar(periodo, desde, () =>
      this.db
        .prepare<NoPlacar>(
          `SELECT u.id, u.usuario, u.cor, u.avatar, u.doador_nivel AS nivel,
             u.doador_tag AND u.banido IS NOT 'conta' AS mostra, sum(d.centavos) AS centavos, count(*) AS doacoes
           FROM doacoes d JOIN usuarios u ON u.id = d.usuario_id
           WHERE d.estado = 'confirmada' AND d.resolvido_em >= ?
           GROUP BY u.id ORDER BY sum(d.centavos) DESC, min(d.resolvido_em), u.id LIMIT ${DOADORES_MAX}`,
        )
        .all(desde),
    );
  }

  ranking(periodo: PeriodoDoPlacar = 'geral', limite = 50): LinhaDoPlacar[] {
    const linhas = this.placar(periodo).slice(0, limite);
    return linhas.map(({ id: _, mostra, usuario, cor, avatar, ...resto }, lugar) => ({
      posicao: lugar + 1,
      ...(mostra
        ? { usuario, cor, avatar, anonimo: false }
        : { usuario: ANONIMO, cor: null, avatar: null, anonimo: true }),
      ...resto,
    }));
  }

  resumo(usuarioId: string): ResumoDoDoador {
    const { centavos, nivel } = this.db
      .prepare<{ centavos: number; nivel: number }>(
        'SELECT doador_centavos AS centavos, doador_nivel AS nivel FROM usuarios WHERE id = ?',
      )
      .get(usuarioId) ?? { centavos: 0, nivel: 0 };
    const proximo = proximoNivel(centavos);
    const noMes = this.placar('mes');
    const lugar = noMes.findIndex(({ id }) => id === usuarioId);
    const eu = noMes[lugar];
    const acima = noMes[lugar - 1];
    return {
      centavos,
      nivel,
      proximo: proximo && { ...proximo, faltam: aoMenosUma(proximo.faltam) },
      mes: {
        centavos: eu?.centavos ?? 0,
        posicao: eu ? lugar + 1 : null,
        // Com somas iguais quem está acima continua acima: é preciso um centavo a mais.
        paraPassar:
          eu && acima
            ? {
                usuario: acima.mostra ? acima.usuario : ANONIMO,
                faltam: aoMenosUma(acima.centavos - eu.centavos + 1),
              }
            : null,
      },
    };
  }

  /** A lista pública, do doador mais antigo ao mais novo. */
  doadores(): { usuario: string; desde: number }[] {
    return this.guardar('doadores', 0, () =>
      this.db
        .prepare<{ usuario: string; desde: number }>(
          `SELECT usuario, doador_em AS desde FROM usuarios WHERE doador_em IS NOT NULL AND banido IS NOT 'conta'
           ORDER BY doador_em, rowid LIMIT ${DOADORES_MAX}`,
        )
        .all(),
    );
  }

  /** Quem esconde a tag aparece no placar como anônimo. */
  definirTag(usuarioId: string, mostrar: boolean): Resultado {
    const conta = this.db
      .prepare<{ desde: number | null }>('SELECT doador_em AS desde FROM usuarios WHERE id = ?')
      .get(usuarioId);
    if (!conta) return falha('Conta não encontrada.');
    if (conta.desde === null) return falha('A tag é para quem já doou.');
    this.db.prepare('UPDATE usuarios SET doador_tag = ? WHERE id = ?').run(mostrar ? 1 : 0, usuarioId);
    return { ok: true };
  }
}
