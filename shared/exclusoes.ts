import type { Anexos } from './anexos/index.ts';
import type { Banco } from './db/banco.ts';
import type { Figurinhas } from './figurinhas.ts';
import { type Log, mensagemDe } from './log.ts';
import type { Midia } from './midia.ts';
import type { Sons } from './sons.ts';
import { criarVez } from './vez.ts';

/** Alguns milésimos de segundo de cada vez. */
const LINHAS_POR_VEZ = 100;

type Tipo = 'canal' | 'sala' | 'conta' | 'imagem';

/** O que a pessoa fez nas publicações dos outros, e o que fizeram nas dela. */
const DA_COMUNIDADE = [
  ['post_curtidas', 'usuario_id'],
  ['post_reacoes', 'usuario_id'],
  ['comentario_reacoes', 'usuario_id'],
  ['post_comentarios', 'usuario_id'],
  ['comunidade_avisos', 'usuario_id'],
  ['comunidade_avisos', 'de_id'],
] as const;

interface Exclusao {
  alvo: string;
  tipo: Tipo;
}

/** O que se decidiu excluir deixa de existir para todos aqui; o que há nele sai depois, aos poucos. */
export function marcarExclusao(db: Banco, tipo: Tipo, alvo: string, agora: number): void {
  db.prepare('INSERT OR IGNORE INTO exclusoes (alvo, tipo, criado_em) VALUES (?, ?, ?)').run(alvo, tipo, agora);
}

interface Opcoes {
  anexos: Pick<Anexos, 'apagarDe' | 'apagarDaSala'>;
  figurinhas: Pick<Figurinhas, 'apagarDaSala'>;
  sons: Pick<Sons, 'apagarDaSala' | 'removerEntrada'>;
  midia: Pick<Midia, 'remover'>;
  log: Log;
}

/**
 * Apaga o que foi excluído. Uma conversa de anos apagada de uma vez pararia o servidor para todo mundo, então ela sai
 * em pequenos passos, e cada passo pode ser o último: a marca fica no banco até o fim, e quem a encontra continua.
 */
export class Exclusoes {
  private readonly db: Banco;
  private readonly servicos: Opcoes;
  private readonly emCurso = new Map<string, Promise<void>>();
  /** Uma conta leva dezenas de salas: juntas elas dão um passo por volta, e não um cada uma. */
  private readonly proximaVez = criarVez();
  private parado = false;

  constructor(db: Banco, servicos: Opcoes) {
    this.db = db;
    this.servicos = servicos;
  }

  /** Termina tudo o que está marcado, por este processo ou por outro que não chegou ao fim. */
  async continuar(): Promise<void> {
    const marcadas = this.db.prepare<Exclusao>('SELECT alvo, tipo FROM exclusoes ORDER BY criado_em').all();
    await Promise.all(marcadas.map((exclusao) => this.apagar(exclusao)));
  }

  /** O servidor está saindo: quem vier depois continua daqui. */
  parar(): void {
    this.parado = true;
  }

  private apagar({ alvo, tipo }: Exclusao): Promise<void> {
    const emCurso = this.emCurso.get(alvo);
    if (emCurso) return emCurso;
    const apagar = {
      canal: this.apagarCanal,
      sala: this.apagarSala,
      conta: this.apagarConta,
      imagem: this.apagarImagem,
    }[tipo];
    const exclusao = apagar
      .call(this, alvo)
      .then(() => void this.db.prepare('DELETE FROM exclusoes WHERE alvo = ?').run(alvo))
      .catch((erro) => this.servicos.log('error', 'exclusão interrompida', { tipo, alvo, err: mensagemDe(erro) }))
      .finally(() => this.emCurso.delete(alvo));
    this.emCurso.set(alvo, exclusao);
    return exclusao;
  }

  private async apagarImagem(caminho: string): Promise<void> {
    this.servicos.midia.remover(caminho);
  }

  private async apagarCanal(id: string): Promise<void> {
    const topicos = this.db.prepare<{ id: string }>('SELECT id FROM canais WHERE topico_de = ?').all(id);
    for (const cada of [...topicos, { id }]) await this.esvaziar('mensagens', 'canal_id', cada.id);
    this.db.prepare('DELETE FROM canais WHERE id = ?').run(id);
  }

  private async apagarSala(id: string): Promise<void> {
    const { anexos, figurinhas, sons, midia } = this.servicos;
    await this.esvaziar('mensagens', 'sala_id', id);
    await this.esvaziar('anexos', 'sala_id', id);
    // Com cada canal vão as marcas de leitura de todos os que passaram por ele.
    await this.esvaziar('canais', 'sala_id', id, 1);
    midia.remover(this.db.prepare<{ icone: string | null }>('SELECT icone FROM salas WHERE id = ?').get(id)?.icone);
    this.db.prepare('DELETE FROM salas WHERE id = ?').run(id);
    // Só agora: um arquivo que ainda chegava já não tem onde ficar.
    await anexos.apagarDaSala(id);
    await figurinhas.apagarDaSala(id);
    await sons.apagarDaSala(id);
  }

  private async apagarConta(id: string): Promise<void> {
    const { anexos, midia, sons } = this.servicos;
    const dela = this.db.prepare<{ id: string }>('SELECT id FROM salas WHERE dono_id = ?').all(id);
    for (const sala of dela) await this.apagar({ alvo: sala.id, tipo: 'sala' });
    await this.esvaziar('reacoes', 'usuario_id', id);
    await this.esvaziar('mensagens', 'usuario_id', id);
    await this.aosPoucos(() => anexos.apagarDe(id));
    for (const [tabela, coluna] of DA_COMUNIDADE) await this.esvaziar(tabela, coluna, id);
    await this.aosPoucos(() => this.apagarPublicacao(id));
    const arquivos = this.db
      .prepare<{ avatar: string | null; capa: string | null; som: string | null }>(
        'SELECT avatar, capa, som_entrada AS som FROM usuarios WHERE id = ?',
      )
      .get(id);
    for (const imagem of [arquivos?.avatar, arquivos?.capa]) midia.remover(imagem);
    sons.removerEntrada(arquivos?.som);
    this.db.prepare('DELETE FROM usuarios WHERE id = ?').run(id);
  }

  /** Uma de cada vez: com ela vão as curtidas, os comentários e os avisos de todos os que passaram por ela. */
  private apagarPublicacao(usuarioId: string): number {
    const post = this.db
      .prepare<{ id: number; imagem: string | null; original: string | null }>(
        'SELECT id, imagem, original FROM posts WHERE usuario_id = ? LIMIT 1',
      )
      .get(usuarioId);
    if (!post) return 0;
    for (const foto of [post.imagem, post.original]) this.servicos.midia.remover(foto);
    return this.db.prepare('DELETE FROM posts WHERE id = ?').run(post.id).changes;
  }

  private esvaziar(
    tabela: 'mensagens' | 'reacoes' | 'anexos' | 'canais' | (typeof DA_COMUNIDADE)[number][0],
    coluna: 'canal_id' | 'sala_id' | 'usuario_id' | 'de_id',
    id: string,
    porVez = LINHAS_POR_VEZ,
  ): Promise<void> {
    const apagar = this.db.prepare(
      `DELETE FROM ${tabela} WHERE rowid IN (SELECT rowid FROM ${tabela} WHERE ${coluna} = ? LIMIT ${porVez})`,
    );
    return this.aosPoucos(() => apagar.run(id).changes);
  }

  /** Repete o passo até não sobrar nada, e antes de cada um os outros são atendidos. */
  private async aosPoucos(passo: () => number): Promise<void> {
    do {
      await this.proximaVez();
      // O banco vai se fechar: este passo fica para a próxima subida.
      if (this.parado) await new Promise(() => {});
    } while (passo() > 0);
  }
}
