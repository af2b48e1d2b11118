/*
 * Typed text becomes a few terms, an injected search turns the terms into message ids, and the
 * messages behind those ids are loaded and labelled with their conversation and channel. Channel
 * access is checked here after loading, so the answer can be shorter than the list of ids. A null
 * from the search goes on to the caller unchanged and is not the same as an empty list.
 */
import { marcas } from '../db/banco.ts';
import type { Mensagem } from '../protocolo/registros.ts';
import type { ResultadoDaBusca } from '../protocolo/rotas.ts';
import { dobrar } from '../regras/texto.ts';
import { LIMITES, type SalasBase } from './base.ts';
import type { Mensagens } from './mensagens.ts';
import { Parte } from './parte.ts';
import type { Procurar } from './procura.ts';
import { limpar } from './texto.ts';

const BUSCA_MAX = 200;

/** Achar uma mensagem por trechos dela, em todas as conversas de uma pessoa. */
export class Busca extends Parte {
  private readonly mensagens: Mensagens;
  private readonly procurar: Procurar;

  constructor(salas: SalasBase, mensagens: Mensagens, procurar: Procurar) {
    super(salas);
    this.mensagens = mensagens;
    this.procurar = procurar;
  }

  /** Uma busca de cada pessoa por vez: enquanto ela ainda digita, a nova toma o lugar da anterior, que responde nada. */
  async buscarMensagens(
    usuarioId: string,
    { q, salaId }: { q: unknown; salaId?: string },
  ): Promise<ResultadoDaBusca[] | null> {
    // NFC joins a letter typed as base plus accent before lengths are measured. Pieces that dobrar
    // reduces to nothing, such as bare accents, go out before the cut to six, so they take no
    // term's place.
    const termos = limpar(q, BUSCA_MAX)
      .normalize('NFC')
      .split(/\s+/)
      .filter((termo) => termo.length >= 2 && dobrar(termo))
      .slice(0, LIMITES.termosBusca);
    if (termos.length === 0 || (salaId && !this.salas.ehMembro(salaId, usuarioId))) return [];
    const ids = await this.procurar({ usuarioId, salaId, termos });
    if (ids === null) return null;
    const achadas = this.mensagens.projetar(`WHERE m.id IN (${marcas(ids)}) ORDER BY m.id DESC`, ...ids);
    return this.comConversa(usuarioId, achadas);
  }

  /** Cada resultado diz de onde veio; o que a pessoa não pode abrir fica de fora. */
  private comConversa(usuarioId: string, mensagens: readonly Mensagem[]): ResultadoDaBusca[] {
    // Keeps one answer per id, for this call alone: many results from one channel ask about it
    // once. It tests has() and not the value, because false and null are answers too.
    const lembrar = <T>(buscar: (id: string) => T) => {
      const sabidos = new Map<string, T>();
      return (id: string): T => {
        const sabido = sabidos.has(id) ? (sabidos.get(id) as T) : buscar(id);
        sabidos.set(id, sabido);
        return sabido;
      };
    };
    const podeAbrir = lembrar((canalId) => this.salas.canais.podeAcessar(canalId, usuarioId));
    const nomeDoCanal = lembrar((canalId) => this.salas.canais.buscar(canalId)?.nome ?? null);
    const conversa = lembrar((salaId) => {
      const sala = this.salas.buscar(salaId);
      if (sala?.tipo !== 'dm') return { conversa: sala?.nome ?? '', conversa_tipo: 'sala' as const };
      const outro = this.db
        .prepare<{ usuario: string }>(
          `SELECT u.usuario FROM membros m JOIN usuarios u ON u.id = m.usuario_id
           WHERE m.sala_id = ? AND m.usuario_id != ?`,
        )
        .get(salaId, usuarioId);
      return { conversa: `@${outro?.usuario ?? 'conversa'}`, conversa_tipo: 'dm' as const };
    });
    return mensagens
      .filter(({ canal_id: canalId }) => podeAbrir(canalId))
      .map((mensagem) => ({
        ...mensagem,
        ...conversa(mensagem.sala_id),
        canal_nome: nomeDoCanal(mensagem.canal_id),
      }));
  }
}
