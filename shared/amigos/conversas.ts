import * as bot from '../bot-musica.ts';
import { corAoAcaso } from '../contas/registro.ts';
import { transacao } from '../db/banco.ts';
import { novoId } from '../id.ts';
import { colunasPublicas, type LinhaPublica, pessoaPublica } from '../pessoa.ts';
import type { PessoaPublica } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { AmigosComAmizades } from './amizades.ts';

/** As duas pessoas de uma conversa, a de menor id primeiro, e na lista de quem ela aparece. */
export interface ParDaConversa {
  sala_id: string;
  a_id: string;
  b_id: string;
  a_visivel: number;
  b_visivel: number;
}

export interface ConversaAberta {
  salaId: string;
  outro: PessoaPublica;
  ultimaEm: number;
}

const emOrdem = (uma: string, outra: string): [string, string] => (uma < outra ? [uma, outra] : [outra, uma]);

/** As conversas diretas: uma sala comum de duas pessoas, em que ninguém manda. */
export class AmigosComConversas extends AmigosComAmizades {
  ehDm(salaId: string): ParDaConversa | undefined {
    return this.db.prepare<ParDaConversa>('SELECT * FROM dms WHERE sala_id = ?').get(salaId);
  }

  outroDaDm(salaId: string, eu: string): string | undefined {
    const par = this.ehDm(salaId);
    if (par?.a_id === eu) return par.b_id;
    return par?.b_id === eu ? par.a_id : undefined;
  }

  dmBloqueada(salaId: string): boolean {
    const par = this.ehDm(salaId);
    return par !== undefined && this.bloqueados(par.a_id, par.b_id);
  }

  compartilhamSala(uma: string, outra: string): boolean {
    const emComum = this.db
      .prepare(
        `SELECT 1 FROM membros a JOIN membros b ON b.sala_id = a.sala_id JOIN salas s ON s.id = a.sala_id
         WHERE a.usuario_id = ? AND b.usuario_id = ? AND s.tipo = 'sala' LIMIT 1`,
      )
      .get(uma, outra);
    return emComum !== undefined;
  }

  /** O que a pessoa joga é de amigos e de quem está numa sala com ela; um bloqueio, de qualquer lado, esconde. */
  podeVerJogos(eu: string, outro: string): boolean {
    if (eu === outro) return true;
    const relacao = this.relacao(eu, outro);
    if (relacao === 'bloqueei' || relacao === 'bloqueado') return false;
    return relacao === 'amigos' || this.compartilhamSala(eu, outro);
  }

  /** A Steam, também de quem só tem uma conversa com ela. */
  podeVerSteam(eu: string, outro: string): boolean {
    if (this.podeVerJogos(eu, outro)) return true;
    return this.conversaDe(eu, outro) !== undefined && !this.bloqueados(eu, outro);
  }

  podeAbrirDm(eu: string, outro: string): Resultado {
    if (!outro || outro === eu || !this.usuarioPublico(outro)) return falha('Pessoa não encontrada.');
    if (bot.eh(outro)) return falha('O Bot de Música só atende comandos no chat da sala (/play).');
    if (this.bloqueados(eu, outro)) return falha('Não é possível conversar com essa pessoa.');
    if (this.relacao(eu, outro) === 'amigos' || this.compartilhamSala(eu, outro)) return { ok: true };
    return falha('Adicione essa pessoa como amiga para mandar mensagem.');
  }

  /** A sala em que os dois conversam, se já houver uma. */
  conversaDe(uma: string, outra: string): string | undefined {
    return this.db
      .prepare<{ sala_id: string }>('SELECT sala_id FROM dms WHERE a_id = ? AND b_id = ?')
      .get(...emOrdem(uma, outra))?.sala_id;
  }

  /**
   * Abre a conversa dos dois, a mesma de sempre. Nova, só aparece para quem a abriu, até a primeira mensagem. `apareceu`
   * diz se ela não estava na lista dessa pessoa.
   */
  abrirDm(
    eu: string,
    outro: string,
  ): Resultado<{ nova: boolean; apareceu: boolean; salaId: string; outro: PessoaPublica }> {
    const pode = this.podeAbrirDm(eu, outro);
    const pessoa = this.usuarioPublico(outro);
    if (!pode.ok) return pode;
    if (!pessoa) return falha('Pessoa não encontrada.');
    const existente = this.conversaDe(eu, outro);
    if (existente) {
      return { ok: true, nova: false, apareceu: this._mostrarPara(existente, eu), salaId: existente, outro: pessoa };
    }
    try {
      return { ok: true, nova: true, apareceu: true, salaId: this.criarDm(eu, outro), outro: pessoa };
    } catch {
      return falha('Não consegui abrir a conversa.');
    }
  }

  private criarDm(quemAbre: string, outro: string): string {
    const [a, b] = emOrdem(quemAbre, outro);
    const id = novoId();
    const agora = this.now();
    transacao(this.db, () => {
      this.db
        .prepare("INSERT INTO salas (id, nome, dono_id, cor, criado_em, tipo) VALUES (?, '', ?, ?, ?, 'dm')")
        .run(id, quemAbre, corAoAcaso(), agora);
      const membro = this.db.prepare(
        "INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, ?, 'membro', ?)",
      );
      for (const pessoa of [a, b]) membro.run(id, pessoa, agora);
      const canal = this.db.prepare(
        'INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em) VALUES (?, ?, ?, ?, 0, ?)',
      );
      canal.run(novoId(), id, 'geral', 'texto', agora);
      canal.run(novoId(), id, 'Chamada', 'voz', agora);
      this.db
        .prepare('INSERT INTO dms (sala_id, a_id, b_id, a_visivel, b_visivel) VALUES (?, ?, ?, ?, ?)')
        .run(id, a, b, a === quemAbre ? 1 : 0, b === quemAbre ? 1 : 0);
    });
    return id;
  }

  private mostrar(salaId: string, eu: string, visivel: 0 | 1): boolean {
    const { changes } = this.db
      .prepare(
        `UPDATE dms SET a_visivel = CASE a_id WHEN ? THEN ? ELSE a_visivel END,
           b_visivel = CASE b_id WHEN ? THEN ? ELSE b_visivel END
         WHERE sala_id = ? AND (a_id = ? OR b_id = ?)`,
      )
      .run(eu, visivel, eu, visivel, salaId, eu, eu);
    return changes > 0;
  }

  /** Responde se ela estava escondida. */
  _mostrarPara(salaId: string, eu: string): boolean {
    const par = this.ehDm(salaId);
    const visivel = par?.a_id === eu ? par.a_visivel : par?.b_visivel;
    return visivel === 0 && this.mostrar(salaId, eu, 1);
  }

  /** Toda mensagem nova põe a conversa de volta na lista dos dois. */
  reabrirDm(salaId: string): void {
    this.db.prepare('UPDATE dms SET a_visivel = 1, b_visivel = 1 WHERE sala_id = ?').run(salaId);
  }

  /** Só tira da lista de quem pede; nada se apaga. */
  fecharDm(salaId: string, eu: string): Resultado {
    return this.mostrar(salaId, eu, 0) ? { ok: true } : falha('Conversa não encontrada.');
  }

  /** Da mais recente à mais antiga. */
  listarDms(eu: string): ConversaAberta[] {
    return this.db
      .prepare<LinhaPublica & { sala_id: string; ultima_em: number }>(
        `SELECT d.sala_id, ${colunasPublicas('u')}, ifnull(
           (SELECT criado_em FROM mensagens WHERE id = (SELECT max(id) FROM mensagens WHERE sala_id = d.sala_id)),
           s.criado_em) AS ultima_em
         FROM dms d JOIN salas s ON s.id = d.sala_id
         JOIN usuarios u ON u.id = CASE d.a_id WHEN ? THEN d.b_id ELSE d.a_id END
         WHERE (d.a_id = ? AND d.a_visivel = 1) OR (d.b_id = ? AND d.b_visivel = 1)
         ORDER BY ultima_em DESC, d.rowid DESC`,
      )
      .all(eu, eu, eu)
      .map((linha) => ({ salaId: linha.sala_id, outro: pessoaPublica(linha), ultimaEm: linha.ultima_em }));
  }
}
