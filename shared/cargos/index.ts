import { falha, type Resultado } from '../protocolo/resultado.ts';
import { limpar } from '../salas/texto.ts';
import { CargosDaSala, LIMITES } from './edicao.ts';

export { type DadosDoCargo, LIMITES } from './edicao.ts';
export { NIVEL_ADMIN, NIVEL_DONO, type SalasDosCargos } from './hierarquia.ts';

/** Os cargos de uma sala, quem os tem, e o apelido de cada pessoa nela. */
export class Cargos extends CargosDaSala {
  /** Dá (`sim`) ou tira um cargo. Repetir não muda nada. */
  atribuir(salaId: string, quem: string, alvoId: string, cargoId: string, sim: boolean): Resultado {
    const cargo = this.buscar(cargoId);
    const guarda = this._podeMexerNoCargo(cargo?.sala_id === salaId ? cargo : undefined, quem);
    if (!guarda.ok) return guarda;
    if (!this.salas.ehMembro(salaId, alvoId)) return falha('Essa pessoa não está na sala.');
    if (alvoId !== quem && !this.acimaDe(salaId, quem, alvoId)) {
      return falha('Essa pessoa está acima (ou no mesmo nível) de você.');
    }
    // Senão quem cuida dos cargos vestiria um que pode mais do que ele.
    if (sim && guarda.cargo.permissoes & ~this.permissoesDe(salaId, quem)) {
      return falha('Esse cargo dá permissões que você não tem.');
    }
    this.db
      .prepare(
        sim
          ? 'INSERT OR IGNORE INTO membros_cargos (sala_id, usuario_id, cargo_id) VALUES (?, ?, ?)'
          : 'DELETE FROM membros_cargos WHERE sala_id = ? AND usuario_id = ? AND cargo_id = ?',
      )
      .run(salaId, alvoId, cargoId);
    return { ok: true };
  }

  /** Sem apelido, a sala volta a mostrar o nome da conta. */
  definirApelido(
    salaId: string,
    quem: string,
    alvoId: string,
    apelido: unknown,
  ): Resultado<{ apelido: string | null }> {
    if (!this.salas.ehMembro(salaId, alvoId) || !this.salas.ehMembro(salaId, quem)) {
      return falha('Essa pessoa não está na sala.');
    }
    if (this.salas.ehDm(salaId)) return falha('Conversa direta não tem apelido.');
    if (alvoId !== quem) {
      if (!this.pode(salaId, quem, 'gerenciar_apelidos')) {
        return falha('Você não tem permissão para alterar apelidos.');
      }
      if (!this.acimaDe(salaId, quem, alvoId)) return falha('Essa pessoa está acima (ou no mesmo nível) de você.');
    }
    const novo = limpar(apelido, LIMITES.apelido) || null;
    this.db.prepare('UPDATE membros SET apelido = ? WHERE sala_id = ? AND usuario_id = ?').run(novo, salaId, alvoId);
    return { ok: true, apelido: novo };
  }
}
