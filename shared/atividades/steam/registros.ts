/*
 * Converts raw Steam records into the program's own types, without requests or state. Each field
 * is checked as it is read, so a missing or malformed value becomes null or a default instead of
 * an error. Steam's times in seconds become milliseconds, with null for zero.
 */
import type { Registro } from '../../protocolo/campos.ts';
import type { ConquistaSteam, InsigniaSteam, JogoSteam, PerfilSteam } from '../../protocolo/registros.ts';
import { enderecoOuNada, numeroOuNada, textoOuNada } from '../de-fora.ts';
import { arteDaSteam, iconeDaSteam } from '../imagens-da-steam.ts';

const COMUNIDADE = 'https://steamcommunity.com';

/** A Steam conta em segundos, e usa zero para nunca. */
const momento = (segundos: unknown): number | null => (numeroOuNada(segundos) ?? 0) * 1000 || null;

/**
 * Stands in for a missing name, both for games and for badges of games that the profile doesn't
 * list.
 */
const semNome = (appid: number) => `Jogo ${appid}`;

export function jogo(cru: Registro): JogoSteam {
  const appid = numeroOuNada(cru.appid) ?? 0;
  const icone = textoOuNada(cru.img_icon_url);
  return {
    appid,
    nome: textoOuNada(cru.name) ?? semNome(appid),
    minutos: numeroOuNada(cru.playtime_forever) ?? 0,
    minutos2Semanas: numeroOuNada(cru.playtime_2weeks) ?? 0,
    ultimaVez: momento(cru.rtime_last_played),
    imagem: arteDaSteam(appid),
    icone: icone && iconeDaSteam(appid, icone),
    conquistas: Boolean(cru.has_community_visible_stats),
  };
}

export function insignia(cru: Registro, nomes: ReadonlyMap<number, string>): InsigniaSteam {
  // Uses || so that zero becomes null as well. Without a game number the badge is treated as a
  // community one, with no image.
  const appid = numeroOuNada(cru.appid) || null;
  return {
    id: numeroOuNada(cru.badgeid),
    appid,
    nome: appid ? (nomes.get(appid) ?? semNome(appid)) : 'Insígnia da comunidade Steam',
    imagem: appid ? arteDaSteam(appid) : null,
    nivel: numeroOuNada(cru.level) ?? 0,
    xp: numeroOuNada(cru.xp) ?? 0,
    laminada: numeroOuNada(cru.border_color) === 1,
    em: momento(cru.completion_time),
  };
}

/** O que aparece mesmo de um perfil privado. */
export function perfilBase(steamId: string, cru: Registro): PerfilSteam {
  const jogando = textoOuNada(cru.gameextrainfo);
  // Built from the number, so the screenshot and badge links work the same whether or not
  // profileurl uses a chosen name.
  const pagina = `${COMUNIDADE}/profiles/${steamId}/`;
  // Null here means not known: perfil fills in the level, badges and games only when publico is
  // true, which takes a visibility of exactly 3.
  return {
    steamId,
    nome: textoOuNada(cru.personaname) ?? steamId,
    avatar: enderecoOuNada(cru.avatarfull) ?? enderecoOuNada(cru.avatarmedium),
    url: enderecoOuNada(cru.profileurl) ?? pagina,
    pais: textoOuNada(cru.loccountrycode),
    criadoEm: momento(cru.timecreated),
    jogandoAgora: jogando ? { nome: jogando, appid: numeroOuNada(cru.gameid) || null } : null,
    publico: numeroOuNada(cru.communityvisibilitystate) === 3,
    nivel: null,
    insignias: null,
    jogos: null,
    recentes: [],
    capturasUrl: `${pagina}screenshots/`,
    insigniasUrl: `${pagina}badges/`,
  };
}

/** Uma conquista da pessoa, com o que o jogo diz dela. A secreta só se conta depois de feita. */
export function conquista(cru: Registro, doJogo: Registro = {}): ConquistaSteam {
  const id = textoOuNada(cru.apiname) ?? '';
  const feita = numeroOuNada(cru.achieved) === 1;
  // Needs the game's definition: with the default empty object nothing counts as secret.
  const secreta = numeroOuNada(doJogo.hidden) === 1 && !feita;
  // Text from the player's reply wins over the game's definition, and the internal id is the last
  // resort for the name. The icon is grey until completion, and the date is read only for
  // completed ones: an unlocktime of 1700000000 becomes 1700000000000.
  return {
    id,
    nome: textoOuNada(cru.name) ?? textoOuNada(doJogo.displayName) ?? id,
    descricao: secreta ? 'Conquista secreta.' : (textoOuNada(cru.description) ?? textoOuNada(doJogo.description) ?? ''),
    icone: enderecoOuNada(feita ? doJogo.icon : doJogo.icongray),
    feita,
    em: feita ? momento(cru.unlocktime) : null,
  };
}
