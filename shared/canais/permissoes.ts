/*
 * Replaces the access rules of one channel: the three restriction flags on its row and the grants
 * to roles in canais_cargos. The request is read through REGRAS, then flags and grants are
 * rewritten in one transaction, and the answer is built from what was stored, not from what was
 * asked. Nothing is merged, so a grant left out of the request is gone afterwards.
 */
import { transacao } from '../db/banco.ts';
import { id, ler, lista, verdadeiro } from '../protocolo/campos.ts';
import type { LinhaDeCanal, RegrasDoCanal } from '../protocolo/registros.ts';
import { falha, type Resultado } from '../protocolo/resultado.ts';
import { CanaisComAcesso } from './acesso.ts';

/**
 * Entries that cannot be read as an id become undefined in the set, which matches no role.
 */
const ids = (valor: unknown): Set<string | undefined> => new Set(lista(valor).map(id));

/** As regras como vêm da tela do canal. O que falta conta como desligado ou vazio. */
const REGRAS = {
  verRestrito: verdadeiro,
  acessoRestrito: verdadeiro,
  escritaRestrita: verdadeiro,
  ver: ids,
  acessar: ids,
  escrever: ids,
} as const;

/** Mudar as regras de um canal. */
export class CanaisComPermissoes extends CanaisComAcesso {
  definirPermissoes(
    canalId: string,
    usuarioId: string,
    entrada: unknown,
  ): Resultado<{ canal: LinhaDeCanal; regras: RegrasDoCanal }> {
    const canal = this.buscar(canalId);
    if (!canal) return falha('Canal não encontrado.');
    // The right asked for is the one to bypass this channel's rules, so its creator may change
    // them without managing the other channels.
    if (!this._ignoraRegras(canal, usuarioId)) {
      return falha('Só quem criou o canal (ou gerencia os canais) muda as permissões dele.');
    }
    const pedido = ler(REGRAS, entrada);
    // Writing rules exist only for text channels; in a voice channel both the flag and the role
    // grants for writing are stored as 0, whatever was sent.
    const deTexto = canal.tipo === 'texto';
    const cargos = this.db.prepare<{ id: string }>('SELECT id FROM cargos WHERE sala_id = ?').all(canal.sala_id);
    try {
      transacao(this.db, () => {
        this.db
          .prepare('UPDATE canais SET ver_restrito = ?, acesso_restrito = ?, escrita_restrita = ? WHERE id = ?')
          .run(
            Number(pedido.verRestrito),
            Number(pedido.acessoRestrito),
            Number(deTexto && pedido.escritaRestrita),
            canalId,
          );
        // The old grants go first, so roles dropped from the request lose theirs and the inserts
        // below start from an empty set.
        this.db.prepare('DELETE FROM canais_cargos WHERE canal_id = ?').run(canalId);
        // Percorrer os cargos da sala já deixa de fora ids repetidos, de outra sala ou de cargo nenhum.
        for (const { id: cargoId } of cargos) {
          const ver = pedido.ver.has(cargoId);
          const acessar = pedido.acessar.has(cargoId);
          const escrever = deTexto && pedido.escrever.has(cargoId);
          // A role that is granted nothing gets no row.
          if (!ver && !acessar && !escrever) continue;
          this.db
            .prepare('INSERT INTO canais_cargos (canal_id, cargo_id, ver, acessar, escrever) VALUES (?, ?, ?, ?, ?)')
            .run(canalId, cargoId, Number(ver), Number(acessar), Number(escrever));
        }
      });
    } catch {
      return falha('Não consegui salvar as permissões.');
    }
    const { canal: gravado } = this.gravado(canalId);
    return { ok: true, canal: gravado, regras: this.regrasGuardadas(gravado) };
  }
}
