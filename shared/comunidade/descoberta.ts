import type { PaginaDePublicacoes } from '../protocolo/rotas.ts';
import { type ComunidadeBase, EM_NOME_DE, LIMITES } from './base.ts';
import { PostsNoAr } from './no-ar.ts';
import { Parte } from './parte.ts';
import type { Publicacoes } from './publicacoes.ts';

const HORA_MS = 3_600_000;

/** As publicações que a pessoa pode ver e, na mesma posição, os pontos de cada uma. */
interface Sorteio {
  ids: Float64Array;
  pontos: Float64Array;
}

/** A sorte de uma publicação numa visita, de 0 a 1: a mesma semente dá sempre a mesma. */
export function sorteio(semente: number, postId: number): number {
  // Com `*` os bits de baixo se perderiam.
  let h = Math.imul(semente, 0x9e3779b1) ^ Math.imul(postId, 0x85ebca6b);
  h = Math.imul(h ^ (h >>> 15), 0x2c1b3c6d);
  h = Math.imul(h ^ (h >>> 12), 0x297a2d39);
  h ^= h >>> 15;
  return (h >>> 0) / 2 ** 32;
}

/** Quanto vale ser nova: metade depois de 18 horas, e um pouco para sempre. */
const frescor = (idadeMs: number): number => 0.9 / (1 + Math.max(0, idadeMs) / HORA_MS / 18);

/** Um inteiro de 32 bits; o que não é número vale 0. */
const inteiro = (valor: number | undefined): number => (valor ?? 0) | 0;

/** O mural: tudo o que a pessoa pode ver, numa ordem de descoberta. */
export class Descoberta extends Parte {
  private readonly noAr = new PostsNoAr(this.db);
  private readonly publicacoes: Publicacoes;

  constructor(comunidade: ComunidadeBase, publicacoes: Publicacoes) {
    super(comunidade);
    this.publicacoes = publicacoes;
  }

  mural(usuarioId: string, { semente, pular }: { semente?: number; pular?: number } = {}): PaginaDePublicacoes {
    const sorteados = this.sortear(usuarioId, inteiro(semente));
    const inicio = Math.max(0, inteiro(pular));
    const ids = melhores(sorteados, inicio);
    const posts = this.publicacoes.posts(ids, usuarioId);
    posts.sort((um, outro) => ids.indexOf(um.id) - ids.indexOf(outro.id));
    return { posts, temMais: inicio + LIMITES.pagina < sorteados.ids.length };
  }

  private sortear(usuarioId: string, semente: number): Sorteio {
    const fora = this.db
      .prepare<{ autores: string; posts: string }>(
        `${EM_NOME_DE}
         SELECT (SELECT json_group_array(id) FROM escondidas) AS autores,
           (SELECT json_group_array(id) FROM denunciadas) AS posts`,
      )
      .get(usuarioId);
    const autores = new Set<string>(JSON.parse(fora?.autores ?? '[]'));
    const denunciadas = new Set<number>(JSON.parse(fora?.posts ?? '[]'));
    const agora = this.now();
    const noAr = this.noAr.todos();
    const ids = new Float64Array(noAr.size);
    const pontos = new Float64Array(noAr.size);
    let quantos = 0;
    for (const { id, autorId, criadoEm, conversa } of noAr.values()) {
      if (autores.has(autorId) || denunciadas.has(id)) continue;
      ids[quantos] = id;
      pontos[quantos] = sorteio(semente, id) + frescor(agora - criadoEm) + conversa;
      quantos++;
    }
    return { ids: ids.subarray(0, quantos), pontos: pontos.subarray(0, quantos) };
  }
}

/** Uma página, do mais pontuado ao menos; entre iguais, o maior id. Só o que cabe nela é posto em ordem. */
function melhores({ ids, pontos }: Sorteio, inicio: number): number[] {
  const crescentes = pontos.slice().sort();
  const noLugar = (lugar: number) => crescentes.at(-1 - lugar) ?? Number.NEGATIVE_INFINITY;
  const [teto, chao] = [noLugar(inicio), noLugar(inicio + LIMITES.pagina - 1)];
  const daPagina: { id: number; valor: number }[] = [];
  let acima = 0;
  for (let n = 0; n < ids.length; n++) {
    const valor = pontos[n] ?? 0;
    if (valor > teto) acima++;
    else if (valor >= chao) daPagina.push({ id: ids[n] ?? 0, valor });
  }
  return daPagina
    .sort((um, outro) => outro.valor - um.valor || outro.id - um.id)
    .slice(inicio - acima, inicio - acima + LIMITES.pagina)
    .map(({ id }) => id);
}
