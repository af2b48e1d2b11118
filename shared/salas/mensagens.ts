import * as bot from '../bot-musica.ts';
import {
  type GrupoDeReacao,
  type LinhaDeCanal,
  type Mensagem,
  TRECHO_DA_RESPOSTA,
  type ZeroOuUm,
} from '../client/protocolo/registros.ts';
import { falha, type Resultado } from '../client/protocolo/resultado.ts';
import { cortar } from '../client/texto.ts';
import { marcas, transacao } from '../db/banco.ts';
import * as fundador from '../fundador.ts';
import { LIMITES } from './base.ts';
import { SalasComConvites } from './convites.ts';
import { type EnqueteValida, enquetesDe, type PedidoDeEnquete, validarEnquete } from './enquetes.ts';
import { corDoCargo } from './membros.ts';
import { limpar } from './texto.ts';

const HORA_MS = 3_600_000;

type LinhaProjetada = Omit<
  Mensagem,
  'encaminhada' | 'parceiro' | 'figurinha' | 'resposta' | 'reacoes' | 'enquete' | 'fundador' | 'bot'
> & {
  encaminhada: ZeroOuUm;
  parceiro: ZeroOuUm;
  figurinha_id: string | null;
  figurinha_nome: string | null;
  figurinha_tipo: string | null;
  r_id: number | null;
  r_usuario_id: string;
  r_usuario: string;
  r_cor: string;
  r_avatar: string | null;
  r_texto: string | null;
  r_anexo: ZeroOuUm;
};

/** De onde sai toda mensagem, para que todas, em todo lugar, tenham os mesmos campos. */
export const PROJECAO = `
  SELECT m.id, m.sala_id, m.canal_id, m.texto, m.criado_em, m.editado_em, m.resposta_id, m.fixada_em, m.encaminhada,
    m.usuario_id, ifnull(nullif(eu.apelido, ''), u.usuario) AS usuario, u.cor, u.avatar, u.fundo,
    CASE WHEN u.doador_tag = 1 THEN u.doador_nivel ELSE 0 END AS doador,
    (u.steam_id IS NOT NULL AND u.steam_tag = 1) AS steamTag, u.parceiro_em IS NOT NULL AS parceiro,
    ${corDoCargo('m.sala_id', 'm.usuario_id')} AS cor_cargo,
    m.anexo_id, a.nome AS anexo_nome, a.tipo AS anexo_tipo, a.tamanho AS anexo_tamanho, a.expirado_em AS anexo_expirado,
    m.figurinha_id, f.nome AS figurinha_nome, f.tipo AS figurinha_tipo,
    r.id AS r_id, r.usuario_id AS r_usuario_id, ifnull(nullif(ra.apelido, ''), ru.usuario) AS r_usuario,
    ru.cor AS r_cor, ru.avatar AS r_avatar, r.texto AS r_texto, r.anexo_id IS NOT NULL AS r_anexo
  FROM mensagens m
  JOIN usuarios u ON u.id = m.usuario_id
  LEFT JOIN membros eu ON eu.sala_id = m.sala_id AND eu.usuario_id = m.usuario_id
  LEFT JOIN anexos a ON a.id = m.anexo_id
  LEFT JOIN figurinhas f ON f.id = m.figurinha_id
  LEFT JOIN mensagens r ON r.id = m.resposta_id
  LEFT JOIN usuarios ru ON ru.id = r.usuario_id
  LEFT JOIN membros ra ON ra.sala_id = r.sala_id AND ra.usuario_id = r.usuario_id`;

export interface PedidoDeMensagem {
  encaminhada?: boolean;
  enquete?: PedidoDeEnquete | null;
  figurinhaId?: string | null;
}

/** A mensagem como as outras operações a encontram: só dentro da sala dela. */
export type LinhaDeMensagem = Pick<Mensagem, 'id' | 'sala_id' | 'canal_id' | 'usuario_id' | 'texto' | 'anexo_id'>;

/** Escrever uma mensagem, e o único registro em que ela sai do servidor. */
export class SalasComMensagens extends SalasComConvites {
  protected canalDe(canalId: string): LinhaDeCanal | undefined {
    return this.db.prepare<LinhaDeCanal>('SELECT * FROM canais WHERE id = ?').get(canalId);
  }

  /** O primeiro canal de texto da sala. Um tópico copia a posição do canal dele, e não pode passar na frente. */
  protected primeiroCanalDeTexto(salaId: string): LinhaDeCanal | undefined {
    return this.db
      .prepare<LinhaDeCanal>(
        `SELECT * FROM canais WHERE sala_id = ? AND tipo = 'texto' AND topico_de IS NULL
         ORDER BY posicao, criado_em, rowid LIMIT 1`,
      )
      .get(salaId);
  }

  enviarMensagem(
    salaId: string,
    usuarioId: string,
    texto: unknown,
    anexoId?: string | null,
    canalId?: string | null,
    respostaId?: number | null,
    { encaminhada = false, enquete = null, figurinhaId = null }: PedidoDeMensagem = {},
  ): Resultado<{ mensagem: Mensagem }> {
    if (!this.ehMembro(salaId, usuarioId)) return falha('Você não participa dessa sala.');
    const canal = canalId ? this.canalDe(canalId) : this.primeiroCanalDeTexto(salaId);
    if (!canal) return falha('Canal não encontrado.');
    if (canal.sala_id !== salaId) return falha('Canal de outra sala.');
    if (canal.tipo !== 'texto') return falha('Esse canal não é de texto.');
    const acesso = this.canais?.acesso(canal, usuarioId);
    if (acesso && !acesso.acessar) return falha('Canal não encontrado.');
    if (acesso && !acesso.escrever) return falha('Só alguns cargos podem enviar mensagens neste canal.');

    let valida: EnqueteValida | null = null;
    if (enquete) {
      if (anexoId) return falha('Enquete não leva anexo.');
      const validada = validarEnquete(enquete);
      if (!validada.ok) return validada;
      valida = validada;
    }
    const escrito = valida?.pergunta ?? limpar(texto, LIMITES.mensagem);
    const recusa =
      this.recusaDoAnexo(salaId, usuarioId, anexoId) ??
      this.recusaDaFigurinha(salaId, figurinhaId, Boolean(anexoId || enquete));
    if (recusa) return falha(recusa);
    if (!escrito && !anexoId && !figurinhaId) return falha('Mensagem vazia.');
    if (respostaId !== undefined && respostaId !== null) {
      const original = this.mensagemDaSala(salaId, respostaId);
      if (original?.canal_id !== canal.id) return falha('A mensagem que você respondeu não existe mais.');
    }

    const agora = this.now();
    const id = transacao(this.db, () => {
      const { lastInsertRowid } = this.db
        .prepare(
          `INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em, anexo_id, resposta_id,
             encaminhada, figurinha_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          salaId,
          canal.id,
          usuarioId,
          escrito,
          agora,
          anexoId || null,
          respostaId ?? null,
          encaminhada ? 1 : 0,
          figurinhaId || null,
        );
      const nova = Number(lastInsertRowid);
      if (valida) {
        this.db
          .prepare('INSERT INTO enquetes (mensagem_id, opcoes, multipla, termina_em) VALUES (?, ?, ?, ?)')
          .run(nova, JSON.stringify(valida.opcoes), valida.multipla ? 1 : 0, agora + valida.horas * HORA_MS);
      }
      // Quem escreve leu tudo até ali.
      this.gravarLeitura(usuarioId, canal.id, nova);
      return nova;
    });
    return { ok: true, mensagem: this.mensagemCerta(id) };
  }

  private recusaDoAnexo(salaId: string, usuarioId: string, anexoId: string | null | undefined): string | null {
    if (!anexoId) return null;
    const anexo = this.db
      .prepare<{ sala_id: string; usuario_id: string }>('SELECT sala_id, usuario_id FROM anexos WHERE id = ?')
      .get(anexoId);
    if (!anexo) return 'Anexo não encontrado.';
    if (anexo.sala_id !== salaId) return 'Anexo de outra sala.';
    return anexo.usuario_id === usuarioId ? null : 'Esse anexo não é seu.';
  }

  private recusaDaFigurinha(salaId: string, figurinhaId: string | null, acompanhada: boolean): string | null {
    if (!figurinhaId) return null;
    if (acompanhada) return 'Figurinha vai sozinha.';
    const dela = this.db.prepare('SELECT 1 FROM figurinhas WHERE id = ? AND sala_id = ?').get(figurinhaId, salaId);
    return dela ? null : 'Figurinha não encontrada.';
  }

  /** Move a marca de leitura, só para a frente: dois aparelhos fora de ordem terminam no maior. */
  gravarLeitura(usuarioId: string, canalId: string, mensagemId: number): void {
    this.db
      .prepare(
        `INSERT INTO leituras (usuario_id, canal_id, mensagem_id) VALUES (?, ?, ?)
         ON CONFLICT (usuario_id, canal_id) DO UPDATE SET mensagem_id = max(mensagem_id, excluded.mensagem_id)`,
      )
      .run(usuarioId, canalId, mensagemId);
  }

  buscarMensagem(id: number): Mensagem | null {
    const linha = this.db.prepare<LinhaProjetada>(`${PROJECAO} WHERE m.id = ?`).get(id);
    return linha ? (this._completar([linha])[0] ?? null) : null;
  }

  protected mensagemCerta(id: number): Mensagem {
    const mensagem = this.buscarMensagem(id);
    if (!mensagem) throw new Error('a mensagem sumiu no meio da operação');
    return mensagem;
  }

  /** Um id que vem de um cliente só vale dentro da sala que ele diz. */
  mensagemDaSala(salaId: string, mensagemId: number): LinhaDeMensagem | undefined {
    return this.db
      .prepare<LinhaDeMensagem>(
        'SELECT id, sala_id, canal_id, usuario_id, texto, anexo_id FROM mensagens WHERE id = ? AND sala_id = ?',
      )
      .get(mensagemId, salaId);
  }

  _reacoesDe(ids: readonly number[]): Map<number, GrupoDeReacao[]> {
    const porMensagem = new Map<number, GrupoDeReacao[]>();
    if (ids.length === 0) return porMensagem;
    const linhas = this.db
      .prepare<{ mensagem_id: number; emoji: string; id: string; usuario: string }>(
        `SELECT r.mensagem_id, r.emoji, u.id, u.usuario FROM reacoes r JOIN usuarios u ON u.id = r.usuario_id
         WHERE r.mensagem_id IN (${marcas(ids)}) ORDER BY r.criado_em, r.rowid`,
      )
      .all(...ids);
    for (const { mensagem_id: mensagemId, emoji, id, usuario } of linhas) {
      const grupos = porMensagem.get(mensagemId) ?? [];
      let grupo = grupos.find((outro) => outro.emoji === emoji);
      if (!grupo) {
        grupo = { emoji, usuarios: [] };
        grupos.push(grupo);
      }
      grupo.usuarios.push({ id, usuario });
      porMensagem.set(mensagemId, grupos);
    }
    return porMensagem;
  }

  /** Reações e enquetes vêm numa consulta para a lista toda, nunca uma por mensagem. */
  _completar(linhas: readonly LinhaProjetada[]): Mensagem[] {
    if (linhas.length === 0) return [];
    const ids = linhas.map(({ id }) => id);
    const reacoes = this._reacoesDe(ids);
    const enquetes = enquetesDe(this.db, ids);
    return linhas.map((linha) => {
      const { figurinha_id: figurinhaId, figurinha_nome: nome, figurinha_tipo: tipo, ...comResposta } = linha;
      const { r_id, r_usuario_id, r_usuario, r_cor, r_avatar, r_texto, r_anexo, ...mensagem } = comResposta;
      return {
        ...mensagem,
        encaminhada: mensagem.encaminhada === 1,
        parceiro: mensagem.parceiro === 1,
        figurinha: figurinhaId ? { id: figurinhaId, nome, tipo } : null,
        resposta:
          r_id === null
            ? null
            : {
                id: r_id,
                usuario_id: r_usuario_id,
                usuario: r_usuario,
                cor: r_cor,
                avatar: r_avatar,
                texto: cortar(r_texto ?? '', TRECHO_DA_RESPOSTA),
                anexo: r_anexo === 1,
              },
        reacoes: reacoes.get(linha.id) ?? [],
        enquete: enquetes.get(linha.id) ?? null,
        fundador: fundador.eh(linha.usuario_id),
        bot: bot.eh(linha.usuario_id),
      };
    });
  }

  protected projetar(condicao: string, ...valores: (string | number)[]): Mensagem[] {
    return this._completar(this.db.prepare<LinhaProjetada>(`${PROJECAO} ${condicao}`).all(...valores));
  }
}
