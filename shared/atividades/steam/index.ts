/*
 * Reads profiles, games, badges and achievements from the Steam Web API and shapes them for the
 * rest of the program. Requests go through chamar, which returns a plain object or throws, and the
 * raw records are converted by the functions in registros. Profiles, game schemas and achievements
 * are cached with separate lifetimes, while resolver and jogandoAgora ask again on each call.
 * Expected refusals, such as an unknown profile, come back as a falha; exceptions are left for
 * Steam not answering properly.
 */
import type { Registro } from '../../protocolo/campos.ts';
import type { ConquistasSteam, PerfilSteam } from '../../protocolo/registros.ts';
import { falha, type Resultado } from '../../protocolo/resultado.ts';
import { cortar } from '../../regras/texto.ts';
import { Cache } from '../cache.ts';
import { type Buscar, numeroOuNada, objeto, objetos, textoOuNada } from '../de-fora.ts';
import { JOGO_MAX } from '../historico.ts';
import { interpretar } from './indicado.ts';
import { conquista, insignia, jogo, perfilBase } from './registros.ts';

const API = 'https://api.steampowered.com';
const CACHE_PERFIL_MS = 15 * 60 * 1000;
const CACHE_CONQUISTAS_MS = 15 * 60 * 1000;
const CACHE_ESQUEMA_MS = 24 * 60 * 60 * 1000;
const MAX_CACHE = 2000;
const MAX_JOGOS = 40;
const MAX_INSIGNIAS = 24;
/**
 * resumos splits longer lists by this size: 250 accounts make three requests, of 100, 100 and 50.
 */
const IDS_POR_PEDIDO = 100;

const NAO_ACHEI = 'Não achei esse perfil na Steam. Confira o link.';

interface Opcoes {
  chave?: string;
  buscar?: Buscar;
  now?: () => number;
  timeoutMs?: number;
}

/** O que a Steam conta de quem ligou a conta dela. Uma exceção quer dizer que a Steam não respondeu. */
export class Steam {
  private readonly chave: string;
  private readonly buscar: Buscar;
  private readonly timeoutMs: number;
  private readonly cache: Cache<unknown>;

  constructor({ chave = '', buscar = fetch, now = Date.now, timeoutMs = 8000 }: Opcoes = {}) {
    this.chave = chave;
    this.buscar = buscar;
    this.timeoutMs = timeoutMs;
    this.cache = new Cache(MAX_CACHE, now);
  }

  get configurado(): boolean {
    return this.chave !== '';
  }

  /** A chave vai no endereço: nenhum erro daqui pode levá-lo, nem na causa. */
  private async chamar(caminho: string, pergunta: Record<string, string>): Promise<Registro> {
    const busca = new URLSearchParams({ key: this.chave, format: 'json', ...pergunta });
    let status: number;
    let corpo: string;
    try {
      const resposta = await this.buscar(`${API}${caminho}?${busca}`, { signal: AbortSignal.timeout(this.timeoutMs) });
      status = resposta.status;
      corpo = await resposta.text();
    } catch {
      throw new Error('Steam não respondeu');
    }
    try {
      // The body is parsed before the status is considered, so a JSON error reply still reaches
      // the caller; conquistas needs this to read the reason for a refusal. Without valid JSON, a
      // 503 throws and a 200 counts as an empty object.
      return objeto(JSON.parse(corpo));
    } catch {
      if (status < 200 || status > 299) throw new Error(`Steam respondeu ${status}`);
      return {};
    }
  }

  /**
   * Stores the finished value, not the promise: a rejection is never kept and the next call tries
   * again, but callers arriving together each make their own request.
   */
  private async doCache<T>(chave: string, validadeMs: number, gerar: () => Promise<T>): Promise<T> {
    const guardado = this.cache.ler(chave);
    // Tests the cache entry, not its value, so a stored null also counts as a hit. A profile that
    // wasn't found stays that way for 15 minutes.
    if (guardado) return guardado.valor as T;
    const valor = await gerar();
    this.cache.guardar(chave, valor, validadeMs);
    return valor;
  }

  /** Depois de ligar ou desligar uma conta, o que se sabia dela já não vale. */
  esquecer(steamId: string): void {
    this.cache.esquecer(steamId);
  }

  /**
   * Accounts absent from the reply are absent here too, so callers must match by steamid and not
   * by position.
   */
  private async resumos(ids: readonly string[]): Promise<Registro[]> {
    const todos: Registro[] = [];
    for (let inicio = 0; inicio < ids.length; inicio += IDS_POR_PEDIDO) {
      const steamids = ids.slice(inicio, inicio + IDS_POR_PEDIDO).join(',');
      const { response } = await this.chamar('/ISteamUser/GetPlayerSummaries/v2/', { steamids });
      todos.push(...(objetos(objeto(response).players) ?? []));
    }
    return todos;
  }

  /** De quem é o perfil que a pessoa colou. */
  async resolver(entrada: string): Promise<Resultado<{ steamId: string; nome: string | null }>> {
    const indicado = interpretar(entrada);
    if (!indicado) return falha('Cole o link do seu perfil da Steam (ou o seu SteamID).');
    // A number is taken directly; a chosen name needs one more request to become a number.
    let steamId = 'steamId' in indicado ? indicado.steamId : null;
    if ('nome' in indicado) {
      const { response } = await this.chamar('/ISteamUser/ResolveVanityURL/v1/', { vanityurl: indicado.nome });
      const achado = objeto(response);
      if (achado.success === 1) steamId = textoOuNada(achado.steamid);
    }
    // Even a well-formed number is looked up, because its shape doesn't prove that the account
    // exists. Without a number no request is made.
    const [pessoa] = steamId ? await this.resumos([steamId]) : [];
    if (!steamId || !pessoa) return falha(NAO_ACHEI);
    return { ok: true, steamId, nome: textoOuNada(pessoa.personaname) };
  }

  perfil(steamId: string): Promise<PerfilSteam | null> {
    return this.doCache(`perfil:${steamId}`, CACHE_PERFIL_MS, async () => {
      const [resumo] = await this.resumos([steamId]);
      if (!resumo) return null;
      const perfil = perfilBase(steamId, resumo);
      // A private profile stops at the basic data and costs one request. For a public one, the
      // extra parts replace the null and empty fields that perfilBase left.
      return perfil.publico ? { ...perfil, ...(await this.partesPublicas(steamId)) } : perfil;
    });
  }

  /** Cada parte pode ser privada, ou falhar, sem levar as outras. */
  private async partesPublicas(steamId: string) {
    const parte = async (caminho: string, pergunta: Record<string, string> = {}) => {
      // A failed part becomes an empty object, so Promise.all below doesn't reject and the lists
      // read from it come out as missing.
      const resposta = await this.chamar(caminho, { steamid: steamId, ...pergunta }).catch(() => null);
      return objeto(resposta?.response);
    };
    const [possui, jogou, medalhas] = await Promise.all([
      parte('/IPlayerService/GetOwnedGames/v1/', { include_appinfo: '1', include_played_free_games: '1' }),
      parte('/IPlayerService/GetRecentlyPlayedGames/v1/', { count: '6' }),
      parte('/IPlayerService/GetBadges/v1/'),
    ]);

    // Stays null when no list came, which differs from an empty library. Most played games come
    // first, so the later cut keeps those.
    const jogos = objetos(possui.games)
      ?.map(jogo)
      .sort((um, outro) => outro.minutos - um.minutos);
    const recentes = (objetos(jogou.games) ?? []).map(jogo);
    // Badges carry only a game number, so their names come from here. The full library is used,
    // before it is cut to 40.
    const nomes = new Map([...(jogos ?? []), ...recentes].map(({ appid, nome }) => [appid, nome]));
    const insignias = objetos(medalhas.badges);
    // The badge reply already brings the level. The separate request is made only when that reply
    // has no badge list, and the level is null if it fails as well.
    const nivel = insignias
      ? (numeroOuNada(medalhas.player_level) ?? 0)
      : numeroOuNada((await parte('/IPlayerService/GetSteamLevel/v1/')).player_level);
    // Totals cover everything while the lists are cut: 30 badges give a total of 30 and a list of
    // the 24 newest. Undated badges count as time zero and go last.
    return {
      nivel,
      recentes,
      jogos: jogos
        ? {
            total: numeroOuNada(possui.game_count) ?? jogos.length,
            minutosTotal: jogos.reduce((soma, { minutos }) => soma + minutos, 0),
            lista: jogos.slice(0, MAX_JOGOS),
          }
        : null,
      insignias: insignias
        ? {
            total: insignias.length,
            xp: numeroOuNada(medalhas.player_xp) ?? 0,
            xpProximoNivel: numeroOuNada(medalhas.player_xp_needed_to_level_up) ?? 0,
            lista: insignias
              .map((cru) => insignia(cru, nomes))
              .sort((uma, outra) => (outra.em ?? 0) - (uma.em ?? 0))
              .slice(0, MAX_INSIGNIAS),
          }
        : null,
    };
  }

  /** As conquistas como o jogo as define, pelo nome de cada uma na API. */
  private esquema(appid: number): Promise<Map<unknown, Registro>> {
    // Keyed by game alone, since the definitions don't depend on the account; one download serves
    // all players for a day.
    return this.doCache(`esquema:${appid}`, CACHE_ESQUEMA_MS, async () => {
      const pergunta = { appid: String(appid), l: 'brazilian' };
      const { game } = await this.chamar('/ISteamUserStats/GetSchemaForGame/v2/', pergunta);
      const definidas = objetos(objeto(objeto(game).availableGameStats).achievements) ?? [];
      // Indexed by internal name, the same value that conquistas finds in apiname.
      return new Map(definidas.map((definida) => [definida.name, definida]));
    });
  }

  conquistas(steamId: string, appid: number): Promise<Resultado<ConquistasSteam>> {
    // A falha is an ordinary value here, so refusals are cached like successes; only exceptions
    // are retried at once.
    return this.doCache(`conquistas:${steamId}:${appid}`, CACHE_CONQUISTAS_MS, async () => {
      const { playerstats } = await this.chamar('/ISteamUserStats/GetPlayerAchievements/v1/', {
        steamid: steamId,
        appid: String(appid),
        l: 'brazilian',
      });
      const { success, error, gameName, achievements } = objeto(playerstats);
      // Also true when playerstats is missing altogether, which then reads as a private profile.
      if (!success) {
        return /no stats/i.test(textoOuNada(error) ?? '')
          ? falha('Esse jogo não tem conquistas.')
          : falha('As conquistas desse perfil não são públicas na Steam.');
      }
      // The definitions only add detail. If they can't be fetched, the list is still built from
      // the player's own data.
      const esquema = await this.esquema(appid).catch(() => new Map<unknown, Registro>());
      // Completed ones first, newest to oldest, then the rest, whose dates are null and count as
      // zero.
      const lista = (objetos(achievements) ?? [])
        .map((cru) => conquista(cru, esquema.get(cru.apiname)))
        .sort((uma, outra) => Number(outra.feita) - Number(uma.feita) || (outra.em ?? 0) - (uma.em ?? 0));
      const feitas = lista.filter(({ feita }) => feita).length;
      return { ok: true, jogo: textoOuNada(gameName) ?? '', total: lista.length, feitas, lista };
    });
  }

  /** O jogo de agora de cada uma destas contas; quem não joga não aparece. */
  async jogandoAgora(ids: readonly string[]): Promise<Map<string, string>> {
    const jogando = new Map<string, string>();
    // Without a key or accounts there is nothing to ask, and the empty map means that nobody is
    // playing.
    if (!this.configurado || ids.length === 0) return jogando;
    for (const { steamid, gameextrainfo } of await this.resumos(ids)) {
      const [quem, nome] = [textoOuNada(steamid), textoOuNada(gameextrainfo)];
      // Cut to the same length that Atividades uses when it stores a game.
      if (quem && nome) jogando.set(quem, cortar(nome, JOGO_MAX));
    }
    return jogando;
  }
}
