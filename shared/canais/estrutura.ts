/*
 * Creates, renames, deletes, orders and groups the channels of a room, and opens topics, which are
 * rows of the same table with topico_de set to their parent channel. Each operation loads what it
 * needs, checks permission, then validates the input against the room's current list before it
 * writes. Channels and topics share one insert, and the row handed back is read through gravado
 * after the write. Deletion is the exception: it decides and marks inside one transaction.
 */
import { transacao } from '../db/banco.ts';
import { marcarExclusao } from '../exclusoes.ts';
import { novoId } from '../id.ts';
import { id as lerId } from '../protocolo/campos.ts';
import type { LinhaDeCanal } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { limpar } from '../salas/texto.ts';
import { CanaisComCategorias } from './categorias.ts';
import { LIMITES, normalizarNome, TIPOS } from './nomes.ts';

/**
 * The name is unknown and the type a plain string because both come unchecked; criar validates
 * them before anything is stored.
 */
interface NovoCanal {
  nome?: unknown;
  tipo?: string;
  categoriaId?: string | null;
}

/** Criar, mudar e ordenar os canais de uma sala, e os tópicos debaixo deles. */
export class CanaisComEstrutura extends CanaisComCategorias {
  /**
   * The id and the creation time are set here, so a caller may pass a whole existing row, as
   * criarTopico does, without those two leaking into the new one.
   */
  private inserir(
    canal: Pick<LinhaDeCanal, 'sala_id' | 'nome' | 'tipo' | 'posicao' | 'categoria_id' | 'criado_por' | 'topico_de'>,
  ): { ok: true; canal: LinhaDeCanal } {
    const id = novoId();
    this.db
      .prepare(
        `INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em, categoria_id, criado_por, topico_de)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        id,
        canal.sala_id,
        canal.nome,
        canal.tipo,
        canal.posicao,
        this.now(),
        canal.categoria_id,
        canal.criado_por,
        canal.topico_de,
      );
    return this.gravado(id);
  }

  criar(salaId: string, usuarioId: string, { nome, tipo, categoriaId }: NovoCanal): Resultado<{ canal: LinhaDeCanal }> {
    if (!this._podeGerenciar(salaId, usuarioId)) return falha('Você não tem permissão para criar canais.');
    // Finding the value in TIPOS both rejects unknown types and narrows the string to the type
    // that the later calls need.
    const tipoCerto = TIPOS.find((valido) => valido === tipo);
    if (!tipoCerto) return falha('Tipo de canal inválido.');
    if (categoriaId && !this.categoriaDaSala(categoriaId, salaId)) return falha('Categoria não encontrada.');
    const normalizado = normalizarNome(nome, tipoCerto);
    if (!normalizado) return falha('Dê um nome ao canal.');
    const canais = this.listar(salaId);
    // Topics have their own limits, so they count neither toward porSala nor as a name clash for a
    // new channel.
    const semTopicos = canais.filter(({ topico_de }) => topico_de === null);
    if (semTopicos.length >= LIMITES.porSala) return falha('Esta sala já tem canais demais.');
    if (semTopicos.some((canal) => canal.tipo === tipoCerto && canal.nome === normalizado)) {
      return falha('Já existe um canal com esse nome.');
    }
    // Text and voice are numbered apart. The -1 covers a type with no channels yet: Math.max(-1) +
    // 1 is 0, while positions 0, 1 and 4 give 5.
    const posicoes = canais.filter((canal) => canal.tipo === tipoCerto).map(({ posicao }) => posicao);
    return this.inserir({
      sala_id: salaId,
      nome: normalizado,
      tipo: tipoCerto,
      posicao: Math.max(-1, ...posicoes) + 1,
      categoria_id: categoriaId || null,
      criado_por: usuarioId,
      topico_de: null,
    });
  }

  /** Quem escreve num canal de texto abre tópicos nele, sem permissão nenhuma. */
  criarTopico(canalId: string, usuarioId: string, nome: unknown): Resultado<{ canal: LinhaDeCanal }> {
    const canal = this.buscar(canalId);
    // The optional chaining lets a missing channel and a voice channel fall into the same refusal.
    if (canal?.tipo !== 'texto') return falha('Canal não encontrado.');
    if (canal.topico_de !== null) return falha('Não dá para criar um tópico dentro de outro tópico.');
    if (this.salas.ehDm(canal.sala_id)) return falha('Conversa direta não tem tópicos.');
    const { acessar, escrever } = this.acesso(canal, usuarioId);
    // Someone without access gets the same words as for a channel that does not exist, so the
    // answer does not reveal it. Only a person who can already enter is told that writing is what
    // they lack.
    if (!acessar) return falha('Canal não encontrado.');
    if (!escrever) return falha('Você não pode escrever neste canal.');
    const limpo = limpar(nome, LIMITES.nome);
    if (!limpo) return falha('Dê um nome ao tópico.');
    const topicos = this.listar(canal.sala_id).filter(({ topico_de }) => topico_de !== null);
    if (topicos.length >= LIMITES.topicosPorSala) {
      return falha('Esta sala já tem tópicos demais. Exclua alguns antigos.');
    }
    const meus = topicos.filter(({ criado_por }) => criado_por === usuarioId);
    // The personal limit is waived for those who manage channels, but the room limit above applies
    // to them too.
    if (meus.length >= LIMITES.topicosPorPessoa && !this._podeGerenciar(canal.sala_id, usuarioId)) {
      return falha(`Você já abriu ${LIMITES.topicosPorPessoa} tópicos nesta sala. Exclua algum antes.`);
    }
    // Names only clash under the same parent, so two channels may each have a topic with the same
    // name.
    if (topicos.some((topico) => topico.topico_de === canalId && topico.nome === limpo)) {
      return falha('Já existe um tópico com esse nome neste canal.');
    }
    // The spread carries over the parent's room, type, position and category; only the name, the
    // creator and the parent link are the topic's own.
    return this.inserir({ ...canal, nome: limpo, criado_por: usuarioId, topico_de: canalId });
  }

  renomear(canalId: string, usuarioId: string, nome: unknown): Resultado<{ canal: LinhaDeCanal }> {
    const canal = this.buscar(canalId);
    if (!canal) return falha('Canal não encontrado.');
    if (!this._podeGerenciar(canal.sala_id, usuarioId)) {
      return falha('Você não tem permissão para renomear canais.');
    }
    const normalizado = normalizarNome(nome, canal.tipo);
    if (!normalizado) return falha('Nome inválido.');
    // The channel itself is left out of the comparison, so saving its current name again is not a
    // clash. The comparison uses the normalized name, since that is the form stored.
    const repetido = this.listar(canal.sala_id).some(
      (outro) => outro.id !== canalId && outro.tipo === canal.tipo && outro.nome === normalizado,
    );
    if (repetido) return falha('Já existe um canal com esse nome.');
    this.db.prepare('UPDATE canais SET nome = ? WHERE id = ?').run(normalizado, canalId);
    return this.gravado(canalId);
  }

  /**
   * Answers without changing anything. The result holds only for that moment, which is why excluir
   * asks again inside its own transaction.
   */
  podeExcluir(canalId: string, usuarioId: string): Resultado<{ canal: LinhaDeCanal }> {
    const canal = this.buscar(canalId);
    if (!canal) return falha('Canal não encontrado.');
    const ehTopico = canal.topico_de !== null;
    // acesso also grants gerenciar to the creator of a topic who can still enter its channel. The
    // ehTopico test keeps that path to topics; for an ordinary channel only _podeGerenciar counts.
    const pode = this._podeGerenciar(canal.sala_id, usuarioId) || (ehTopico && this.acesso(canal, usuarioId).gerenciar);
    if (!pode) return falha('Você não tem permissão para excluir canais.');
    // Topics are text too, but they cannot stand in for the last text channel, so they are neither
    // counted nor held back by this rule.
    if (canal.tipo === 'texto' && !ehTopico) {
      const deTexto = this.listar(canal.sala_id).filter(
        ({ tipo, topico_de }) => tipo === 'texto' && topico_de === null,
      );
      if (deTexto.length <= 1) return falha('A sala precisa de pelo menos um canal de texto.');
    }
    return { ok: true, canal };
  }

  /**
   * Mensagens, tópicos, marcas de leitura e regras vão junto, depois. Responde o canal como era. A vez de escrever vem
   * antes da pergunta: de dois excluídos juntos, um pode ser o último da sala.
   */
  excluir(canalId: string, usuarioId: string): Resultado<{ canal: LinhaDeCanal }> {
    const decidir = () => {
      const pode = this.podeExcluir(canalId, usuarioId);
      // Marked only when allowed, in the same transaction as the check, so no other writer can
      // change the count of text channels in between.
      if (pode.ok) marcarExclusao(this.db, 'canal', canalId, this.now());
      return pode;
    };
    return transacao(this.db, decidir, { imediata: true });
  }

  /** A posição de cada canal vira o lugar dele na lista; quem não está nela fica onde estava. */
  reordenar(salaId: string, usuarioId: string, ordem: unknown): Resultado<{ canais: LinhaDeCanal[] }> {
    if (!this._podeGerenciar(salaId, usuarioId)) return falha('Você não tem permissão para reordenar canais.');
    if (!Array.isArray(ordem)) return falha('Ordem inválida.');
    // A lista que chega pode ter qualquer tamanho; a sala tem poucos canais.
    const lugares = new Map(ordem.map((canalId, posicao) => [lerId(canalId), posicao]));
    const mover = this.db.prepare('UPDATE canais SET posicao = ? WHERE id = ?');
    try {
      transacao(this.db, () => {
        // Walking the room's own channels ignores ids from elsewhere. With a, b, c at 0, 1, 2 and
        // the list [c, a], c gets 0, a gets 1 and b keeps 1, so ties can happen. For an id
        // repeated in the list, the Map keeps its last place.
        for (const { id, posicao } of this.listar(salaId)) mover.run(lugares.get(id) ?? posicao, id);
      });
    } catch {
      return falha('Não consegui reordenar.');
    }
    return { ok: true, canais: this.listar(salaId) };
  }

  definirCategoria(
    canalId: string,
    usuarioId: string,
    categoriaId: string | null | undefined,
  ): Resultado<{ canal: LinhaDeCanal }> {
    const canal = this.buscar(canalId);
    if (!canal) return falha('Canal não encontrado.');
    if (!this._podeGerenciar(canal.sala_id, usuarioId)) {
      return falha('Você não tem permissão para organizar canais.');
    }
    // A category of another room is refused here. A falsy id skips the check and is stored as
    // null, which takes the channel out of its category.
    if (categoriaId && !this.categoriaDaSala(categoriaId, canal.sala_id)) return falha('Categoria não encontrada.');
    this.db.prepare('UPDATE canais SET categoria_id = ? WHERE id = ?').run(categoriaId || null, canalId);
    return this.gravado(canalId);
  }
}
