import * as bot from '../bot-musica.ts';
import { transacao } from '../db/banco.ts';
import { lembrar } from '../db/lembrar.ts';
import type { LinhaDeCanal, Mensagem } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { LIMITES, type SalasBase } from './base.ts';
import type { Mensagens } from './mensagens.ts';
import { Parte } from './parte.ts';

/** Um canal nunca aberto conta só o que chegou nos últimos dias. */
const JANELA_NUNCA_ABERTO_MS = 7 * 24 * 60 * 60 * 1000;
const PAGINA_MAX = 100;
const EXPORTADAS_POR_VEZ = 200;

export interface PedidoDeHistorico {
  limite?: number;
  antesDe?: number;
  canalId?: string;
  aoRedor?: number;
}

export interface Leitura {
  salaId: string;
  usuarioId: string;
  canalId: string;
  mensagemId: number;
}

export interface MensagemExportada {
  id: number;
  sala: string;
  canal: string | null;
  texto: string;
  criado_em: number;
  editado_em: number | null;
  anexo: string | null;
}

const tamanhoDaPagina = (limite: number | undefined): number =>
  Math.min(Math.max(Math.trunc(limite || LIMITES.historico), 1), PAGINA_MAX);

/** Ler o passado, e até onde cada pessoa leu. */
export class Leituras extends Parte {
  private readonly mensagens: Mensagens;

  constructor(salas: SalasBase, mensagens: Mensagens) {
    super(salas);
    this.mensagens = mensagens;
    this.paginaMaisNova = lembrar(
      this.db,
      (canalId) => this.pagina(canalId, '', LIMITES.historico),
      this.db.aoMudarConversa,
    );
  }

  /** Depois de uma queda, todos pedem juntos a de cada canal: uma leitura serve a quem volta a ele. */
  private readonly paginaMaisNova: (canalId: string) => Mensagem[];

  private pagina(canalId: string, condicao: string, ...valores: number[]): Mensagem[] {
    return this.mensagens
      .projetar(`WHERE m.canal_id = ? ${condicao} ORDER BY m.id DESC LIMIT ?`, canalId, ...valores)
      .reverse();
  }

  /** Da mais antiga à mais nova. `aoRedor` traz a mensagem no meio da página. */
  historico(
    salaId: string,
    usuarioId: string,
    { limite, antesDe, canalId, aoRedor }: PedidoDeHistorico = {},
  ): Mensagem[] {
    const canal = canalId ? this.salas.canais.buscar(canalId) : this.salas.canais.padraoDeTexto(salaId, usuarioId);
    if (!canal || !this.podeLer(salaId, usuarioId, canal)) return [];
    const tamanho = tamanhoDaPagina(limite);
    if (aoRedor !== undefined) {
      const metade = Math.ceil(tamanho / 2);
      const depois = this.mensagens.projetar(
        'WHERE m.canal_id = ? AND m.id > ? ORDER BY m.id LIMIT ?',
        canal.id,
        aoRedor,
        metade,
      );
      return [...this.pagina(canal.id, 'AND m.id <= ?', aoRedor, metade), ...depois];
    }
    if (antesDe !== undefined) return this.pagina(canal.id, 'AND m.id < ?', antesDe, tamanho);
    return tamanho === LIMITES.historico ? this.paginaMaisNova(canal.id) : this.pagina(canal.id, '', tamanho);
  }

  fixadas(salaId: string, usuarioId: string, canalId: string | undefined): Mensagem[] {
    if (!this.podeLer(salaId, usuarioId, canalId ? this.salas.canais.buscar(canalId) : undefined)) return [];
    return this.mensagens.projetar(
      'WHERE m.canal_id = ? AND m.fixada_em IS NOT NULL ORDER BY m.fixada_em DESC, m.id DESC LIMIT ?',
      canalId ?? '',
      LIMITES.fixadasPorCanal,
    );
  }

  private podeLer(salaId: string, usuarioId: string, canal: LinhaDeCanal | undefined): boolean {
    return canal?.sala_id === salaId && this.salas.canais.podeAcessar(canal, usuarioId);
  }

  /** O arquivo de uma mensagem é de quem pode ler o canal dela; quem o enviou sempre o abre. */
  podeAbrirAnexo(anexo: { id: string; sala_id: string; usuario_id: string }, usuarioId: string): boolean {
    if (!this.salas.ehMembro(anexo.sala_id, usuarioId)) return false;
    if (anexo.usuario_id === usuarioId) return true;
    // O mesmo arquivo pode estar em dois canais: basta poder ler um deles.
    const onde = this.db
      .prepare<{ canal: string | null }>('SELECT DISTINCT canal_id AS canal FROM mensagens WHERE anexo_id = ?')
      .all(anexo.id);
    return onde.length === 0 || onde.some(({ canal }) => !canal || this.salas.canais.podeAcessar(canal, usuarioId));
  }

  /** Tudo o que a pessoa escreveu, para ela levar embora, uma página de cada vez. */
  *mensagensDe(usuarioId: string): Generator<MensagemExportada[]> {
    const pagina = this.db.prepare<MensagemExportada>(
      `SELECT m.id, s.nome AS sala, c.nome AS canal, m.texto, m.criado_em, m.editado_em, a.nome AS anexo
         FROM mensagens m JOIN salas s ON s.id = m.sala_id LEFT JOIN canais c ON c.id = m.canal_id
         LEFT JOIN anexos a ON a.id = m.anexo_id
         WHERE m.usuario_id = ? AND m.id > ? AND m.id <= ? ORDER BY m.id LIMIT ${EXPORTADAS_POR_VEZ}`,
    );
    // O que se escreve depois não entra: quem recebesse tudo bem devagar continuaria a ouvir a pessoa, já sem a sessão.
    const fim = this.db.prepare<{ id: number | null }>('SELECT max(id) AS id FROM mensagens').get()?.id ?? 0;
    let ate = 0;
    for (;;) {
      const mensagens = pagina.all(usuarioId, ate, fim);
      const ultima = mensagens.at(-1);
      if (!ultima) return;
      yield mensagens;
      ate = ultima.id;
    }
  }

  /** A última mensagem que a pessoa leu no canal; nada se ela nunca o abriu. */
  leitura(usuarioId: string, canalId: string): number | null {
    const linha = this.db
      .prepare<{ mensagem_id: number }>('SELECT mensagem_id FROM leituras WHERE usuario_id = ? AND canal_id = ?')
      .get(usuarioId, canalId);
    return linha?.mensagem_id ?? null;
  }

  /**
   * Quantas mensagens dos outros há por ler em cada canal, só onde há alguma; o que o bot de música conta não é para
   * ler depois. Cada conta olha no máximo as últimas cem, então o tamanho do canal não pesa.
   */
  naoLidas(usuarioId: string, canalIds: readonly string[]): Record<string, number> {
    if (canalIds.length === 0) return {};
    // A lista vem antes das tabelas: o planejador a leria de novo a cada canal da sala.
    const contas = this.db
      .prepare<{ canal: string; n: number }>(
        `SELECT c.value AS canal, (
           SELECT count(*) FROM (
             SELECT criado_em FROM mensagens
             WHERE canal_id = c.value AND id > ifnull(l.mensagem_id, 0) AND usuario_id NOT IN (?, '${bot.ID}')
             ORDER BY id DESC LIMIT ?
           ) WHERE l.mensagem_id IS NOT NULL OR criado_em >= max(m.entrou_em, ?)
         ) AS n
         FROM json_each(?) c CROSS JOIN canais ca ON ca.id = c.value
         CROSS JOIN membros m ON m.sala_id = ca.sala_id AND m.usuario_id = ?
         LEFT JOIN leituras l ON l.canal_id = c.value AND l.usuario_id = m.usuario_id`,
      )
      .all(usuarioId, LIMITES.naoLidas, this.now() - JANELA_NUNCA_ABERTO_MS, JSON.stringify(canalIds), usuarioId);
    return Object.fromEntries(contas.filter(({ n }) => n > 0).map(({ canal, n }) => [canal, n]));
  }

  /** Conversa direta → mensagens por ler, só as que têm alguma. Nelas cada um vê todos os canais. */
  naoLidasNasConversas(usuarioId: string, salaIds: readonly string[]): Record<string, number> {
    const canais = this.db
      .prepare<{ id: string; sala_id: string }>(
        "SELECT id, sala_id FROM canais WHERE tipo = 'texto' AND sala_id IN (SELECT value FROM json_each(?))",
      )
      .all(JSON.stringify(salaIds));
    const porCanal = this.naoLidas(
      usuarioId,
      canais.map(({ id }) => id),
    );
    const total: Record<string, number> = {};
    for (const { id, sala_id: salaId } of canais) {
      const quantas = porCanal[id];
      if (quantas) total[salaId] = (total[salaId] ?? 0) + quantas;
    }
    return total;
  }

  /** Quem só tinha por ler, no canal, a mensagem que se acaba de apagar: conta-se como em `naoLidas`. */
  soFaltava(salaId: string, canalId: string, apagada: number): string[] {
    const { ultima, quando } = this.db
      .prepare<{ ultima: number; quando: number }>(
        `SELECT id AS ultima, criado_em AS quando FROM mensagens
         WHERE canal_id = ? AND usuario_id <> '${bot.ID}' ORDER BY id DESC LIMIT 1`,
      )
      .get(canalId) ?? { ultima: 0, quando: 0 };
    if (ultima > apagada) return [];
    return this.db
      .prepare<{ id: string }>(
        `SELECT m.usuario_id AS id FROM membros m
         LEFT JOIN leituras l ON l.usuario_id = m.usuario_id AND l.canal_id = ?
         WHERE m.sala_id = ? AND iif(l.mensagem_id IS NULL, max(m.entrou_em, ?) > ?, l.mensagem_id >= ? AND l.mensagem_id < ?)`,
      )
      .all(canalId, salaId, this.now() - JANELA_NUNCA_ABERTO_MS, quando, ultima, apagada)
      .map(({ id }) => id);
  }

  /** As leituras de muita gente, numa transação só. Responde as que valeram. */
  marcarLidas(leituras: readonly Leitura[]): Leitura[] {
    return transacao(
      this.db,
      () =>
        leituras.filter(
          ({ salaId, usuarioId, canalId, mensagemId }) => this.marcarLida(salaId, usuarioId, canalId, mensagemId).ok,
        ),
      { imediata: true },
    );
  }

  marcarLida(salaId: string, usuarioId: string, canalId: string, mensagemId: number): Resultado {
    if (!this.salas.ehMembro(salaId, usuarioId)) return falha('Você não participa dessa sala.');
    // Sem esta conferência, um id qualquer marcaria o canal de outra sala.
    const mensagem = this.mensagens.mensagemDaSala(salaId, mensagemId);
    if (mensagem?.canal_id !== canalId) return falha('Mensagem não encontrada.');
    this.mensagens.gravarLeitura(usuarioId, canalId, mensagemId);
    return { ok: true };
  }
}
