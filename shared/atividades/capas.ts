/*
 * Finds pictures for the games and songs people are playing. A game goes first to the table of
 * known names, which either gives a Steam number at once or says where else to ask; any other name
 * is searched for in the Steam shop. Songs go to Deezer and match on the artist. Every lookup that
 * needs the network runs through one cache of promises, where an error turns into null, so callers
 * handle only a picture or nothing.
 */
import type { CapaDeJogo } from '../protocolo/registros.ts';
import { cortar } from '../regras/texto.ts';
import { Cache } from './cache.ts';
import { type Buscar, enderecoOuNada, numeroOuNada, objeto, objetos, textoOuNada } from './de-fora.ts';
import { arteDaSteam, capaDaSteam } from './imagens-da-steam.ts';
import { famoso, itemDaBusca, nomeLimpo, normalizar } from './nomes.ts';

const CACHE_MS = 24 * 60 * 60 * 1000;
/**
 * Null is kept for this shorter time, whether the service failed or simply had no match, so a
 * picture can turn up after half an hour instead of a day.
 */
const CACHE_FALHA_MS = 30 * 60 * 1000;
const MAX_CACHE = 3000;
const TERMO_MAX = 64;
const BUSCA_DE_MUSICA_MAX = 120;

const LOJA = 'https://store.steampowered.com/api/storesearch/';
const APP_STORE = 'https://itunes.apple.com/lookup';
const WIKIPEDIA = 'https://en.wikipedia.org/api/rest_v1/page/summary/';
const DEEZER = 'https://api.deezer.com/search';

/**
 * Gives null rather than an object with an empty url, which lets naAppStore fall through to the
 * next size with ??.
 */
const soImagem = (valor: unknown): CapaDeJogo | null => {
  const url = enderecoOuNada(valor);
  return url ? { url, capa: null, alt: null, nome: null } : null;
};

/**
 * Builds the addresses from the number alone, without asking whether the images exist.
 */
export const infoDaSteam = (appid: number, nome: string | null = null, alt: string | null = null): CapaDeJogo => ({
  url: arteDaSteam(appid),
  capa: capaDaSteam(appid),
  alt,
  nome,
});

/** "CounterStrike2" e "counter-strike_2" se procuram como "Counter Strike 2". */
const separar = (nome: string): string =>
  nome
    .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
    .replace(/(\p{L})(\d)/gu, '$1 $2')
    .replace(/[_-]+/g, ' ')
    .trim();

/** A capa do disco entre os resultados: só de quem canta, nunca pelo título sozinho. */
export function capaDaBusca(artista: string, itens: readonly unknown[]): string | null {
  // "Anitta, Maluma" becomes "anitta maluma" and accepts a result by "Anitta". The space added
  // before comparing keeps "Ana" from matching "Anabela".
  const pedido = normalizar(artista);
  for (const { artist, album } of objetos(itens) ?? []) {
    const capa = enderecoOuNada(objeto(album).cover_medium);
    const nome = normalizar(textoOuNada(objeto(artist).name) ?? '');
    // A name written wholly outside a-z and 0-9 normalizes to an empty string. Without this check
    // two such artists would count as equal.
    if (!capa || !nome || !pedido) continue;
    // Quem pergunta às vezes junta vários artistas, e quem responde também.
    if (nome === pedido || pedido.startsWith(`${nome} `) || nome.startsWith(`${pedido} `)) return capa;
  }
  return null;
}

interface Opcoes {
  buscar?: Buscar;
  now?: () => number;
  timeoutMs?: number;
}

/** As imagens do que as pessoas jogam e ouvem. Quem pergunta nunca vê uma falha: só não há imagem. */
export class Capas {
  private readonly buscar: Buscar;
  private readonly now: () => number;
  private readonly timeoutMs: number;
  private readonly cache: Cache<Promise<CapaDeJogo | string | null>>;

  constructor({ buscar = fetch, now = Date.now, timeoutMs = 6000 }: Opcoes = {}) {
    this.buscar = buscar;
    this.now = now;
    this.timeoutMs = timeoutMs;
    this.cache = new Cache(MAX_CACHE, now);
  }

  private async json(url: string, pergunta: Record<string, string> = {}): Promise<unknown> {
    const busca = new URLSearchParams(pergunta);
    // The time limit also covers reading the body, not just the wait for the headers.
    const resposta = await this.buscar(busca.size > 0 ? `${url}?${busca}` : url, {
      signal: AbortSignal.timeout(this.timeoutMs),
    });
    if (!resposta.ok) {
      // Sem isto o corpo que ninguém lê seguraria a conexão.
      await resposta.body?.cancel();
      throw new Error(`respondeu ${resposta.status}`);
    }
    return resposta.json();
  }

  /** Quem pergunta enquanto outro espera recebe a mesma resposta. */
  private doCache<T extends CapaDeJogo | string>(chave: string, procurar: () => Promise<T | null>): Promise<T | null> {
    const guardada = this.cache.ler(chave);
    if (guardada) return guardada.valor as Promise<T | null>;
    // The catch comes before storing, so the cached promise can't reject and the then below needs
    // no error handling of its own.
    const procura = procurar().catch(() => null);
    // Stored while still pending, which is how simultaneous callers share one request. It gets the
    // long lifetime first, and a null result shortens it, counting from when the search ended.
    const nova = this.cache.guardar(chave, procura, CACHE_MS);
    procura.then((achada) => {
      if (!achada) nova.expira = this.now() + CACHE_FALHA_MS;
    });
    return procura;
  }

  async jogoInfo(nome: string): Promise<CapaDeJogo | null> {
    // Spellings that differ only in case, accents or punctuation share one cache entry.
    const chave = normalizar(nome);
    if (!chave) return null;
    const conhecido = famoso(nome);
    // Answered without cache or network. An entry without nome passes undefined, which the default
    // parameter turns into null.
    if (conhecido?.steam) return infoDaSteam(conhecido.steam, conhecido.nome);
    // The prefix keeps games apart from songs in the shared cache, and the cast in doCache relies
    // on that.
    return this.doCache(`jogo:${chave}`, async () => {
      if (conhecido?.appStore) return this.naAppStore(conhecido.appStore);
      if (conhecido?.wikipedia) {
        const pagina = objeto(await this.json(WIKIPEDIA + conhecido.wikipedia));
        return soImagem(objeto(pagina.thumbnail).source);
      }
      return this.naLoja(nome);
    });
  }

  private async naAppStore(id: number): Promise<CapaDeJogo | null> {
    const { results } = objeto(await this.json(APP_STORE, { id: String(id), country: 'br' }));
    const { artworkUrl512, artworkUrl100 } = objeto(objetos(results)?.[0]);
    return soImagem(artworkUrl512) ?? soImagem(artworkUrl100);
  }

  private async naLoja(nome: string): Promise<CapaDeJogo | null> {
    const termo = cortar(nome, TERMO_MAX);
    // The name goes as given first, then with its words split. The Set drops the second request
    // when splitting changes nothing.
    for (const term of new Set([termo, separar(termo)])) {
      const { items } = objeto(await this.json(LOJA, { term, l: 'english', cc: 'US' }));
      const item = itemDaBusca(nome, objetos(items) ?? []);
      const appid = numeroOuNada(item?.id);
      if (!item || !appid) continue;
      const oficial = nomeLimpo(String(item.name));
      // The official name is returned only when it differs from the one asked: "hades" against
      // "Hades™" gives "Hades", while "Hades" gives null.
      return infoDaSteam(appid, oficial === nome.trim() ? null : oficial, enderecoOuNada(item.tiny_image));
    }
    return null;
  }

  /** Um logotipo se mostra inteiro, e não recortado. */
  logo(nome: string): boolean {
    return famoso(nome)?.wikipedia !== undefined;
  }

  async musica(artista: string, titulo: string): Promise<string | null> {
    const chave = normalizar(titulo);
    if (!chave) return null;
    // Normalized text holds only a-z, 0-9 and spaces, so the bar can't be part of either half. The
    // key uses the full title, so a live version has its own entry.
    return this.doCache(`musica:${normalizar(artista)}|${chave}`, async () => {
      // "Canção - Ao Vivo": o disco se acha pelo que vem antes do traço.
      const semVersao = titulo.replace(/\s+-\s[\s\S]*$/, '');
      const q = cortar(`${artista} ${semVersao}`, BUSCA_DE_MUSICA_MAX);
      const { data } = objeto(await this.json(DEEZER, { q, limit: '5' }));
      return capaDaBusca(artista, objetos(data) ?? []);
    });
  }
}
