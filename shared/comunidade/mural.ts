import type { PaginaDePublicacoes } from '../client/protocolo/rotas.ts';
import { marcas } from '../db/banco.ts';
import { EM_NOME_DE, LIMITES } from './base.ts';
import { ComunidadeComPublicacoes, VISIVEL } from './publicacoes.ts';

const HORA_MS = 3_600_000;

/** A sorte de uma publicação numa visita, de 0 a 1: a mesma semente dá sempre a mesma. */
export function sorteio(semente: number, postId: number): number {
  // Com `*` os bits de baixo se perderiam.
  let h = Math.imul(semente, 0x9e3779b1) ^ Math.imul(postId, 0x85ebca6b);
  h = Math.imul(h ^ (h >>> 15), 0x2c1b3c6d);
  h = Math.imul(h ^ (h >>> 12), 0x297a2d39);
  h ^= h >>> 15;
  return (h >>> 0) / 2 ** 32;
}

/** O que vale agora uma publicação: a sorte, o quanto é nova e a conversa que rendeu. */
function pontos(semente: number, postId: number, idadeMs: number, conversa: number): number {
  const frescor = 0.9 / (1 + Math.max(0, idadeMs) / HORA_MS / 18);
  return sorteio(semente, postId) + frescor + Math.min(0.6, 0.12 * Math.log2(1 + conversa));
}

/** Um inteiro de 32 bits; o que não é número vale 0. */
const inteiro = (valor: number | undefined): number => (valor ?? 0) | 0;

/** O mural: tudo o que a pessoa pode ver, numa ordem de descoberta. */
export class ComunidadeComMural extends ComunidadeComPublicacoes {
  mural(usuarioId: string, { semente, pular }: { semente?: number; pular?: number } = {}): PaginaDePublicacoes {
    const { ids, pontuacao } = this.sortear(usuarioId, inteiro(semente));
    const inicio = Math.max(0, inteiro(pular));
    const daPagina = melhores(ids, pontuacao, inicio);
    const posts = this.publicacoes(usuarioId, `p.id IN (${marcas(daPagina)})`, ...daPagina);
    const lugar = new Map(daPagina.map((id, posicao) => [id, posicao]));
    posts.sort((um, outro) => (lugar.get(um.id) ?? 0) - (lugar.get(outro.id) ?? 0));
    return { posts, temMais: inicio + LIMITES.pagina < ids.length };
  }

  /** Olha todas as publicações a cada página, então elas vêm numa linha só: o driver cobra por linha. */
  private sortear(usuarioId: string, semente: number): { ids: number[]; pontuacao: Float64Array } {
    const linha = this.db
      .prepare<{ ids: string; criadas: string; conversas: string }>(
        `${EM_NOME_DE}
         SELECT json_group_array(id) AS ids, json_group_array(criado_em) AS criadas,
           json_group_array(conversa) AS conversas
         FROM (
           SELECT p.id, p.criado_em, (SELECT count(*) FROM post_curtidas WHERE post_id = p.id)
             + 2 * (SELECT count(*) FROM post_comentarios WHERE post_id = p.id) AS conversa
           FROM posts p WHERE p.pendente = 0 AND p.oculto = 0 AND ${VISIVEL}
         )`,
      )
      .get(usuarioId);
    const ler = (lista: string | undefined): number[] => JSON.parse(lista ?? '[]');
    const [ids, criadas, conversas] = [ler(linha?.ids), ler(linha?.criadas), ler(linha?.conversas)];
    const agora = this.now();
    const pontuacao = Float64Array.from(ids, (id, n) =>
      pontos(semente, id, agora - (criadas[n] ?? 0), conversas[n] ?? 0),
    );
    return { ids, pontuacao };
  }
}

/** Os ids de uma página, do mais pontuado ao menos; entre iguais, o maior id. Só o que cabe nela é posto em ordem. */
function melhores(ids: readonly number[], pontuacao: Float64Array, inicio: number): number[] {
  const crescente = pontuacao.toSorted();
  const posicao = (lugar: number) => crescente[crescente.length - 1 - lugar] ?? Number.NEGATIVE_INFINITY;
  const [teto, chao] = [posicao(inicio), posicao(inicio + LIMITES.pagina - 1)];
  const candidatos: { id: number; valor: number }[] = [];
  let acima = 0;
  for (const [n, id] of ids.entries()) {
    const valor = pontuacao[n] ?? 0;
    if (valor > teto) acima++;
    else if (valor >= chao) candidatos.push({ id, valor });
  }
  return candidatos
    .sort((um, outro) => outro.valor - um.valor || outro.id - um.id)
    .slice(inicio - acima, inicio - acima + LIMITES.pagina)
    .map(({ id }) => id);
}
