/*
 * Checks the Steam client by answering its requests from handlers kept in `fora.servicos`, keyed
 * by host and path, instead of by the real API. Each test that needs other answers swaps a
 * handler, calls a method of `steam` and compares the shaped result. `fora.caminhos()` hands over
 * the paths asked since its last call and empties the record, which is how a kept answer is told
 * from a new request. Client and services are rebuilt before each test, because both hold state.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type ServicosDeFora, subirServicosDeFora } from '../../../testes/de-fora.ts';
import { Steam } from './index.ts';
import { interpretar } from './indicado.ts';

const ANA = '76561198000000001';
const API = 'api.steampowered.com';
const RESUMOS = `${API}/ISteamUser/GetPlayerSummaries/v2/`;
const JOGOS = `${API}/IPlayerService/GetOwnedGames/v1/`;
const RECENTES = `${API}/IPlayerService/GetRecentlyPlayedGames/v1/`;
const INSIGNIAS = `${API}/IPlayerService/GetBadges/v1/`;
const NIVEL = `${API}/IPlayerService/GetSteamLevel/v1/`;
const CONQUISTAS = `${API}/ISteamUserStats/GetPlayerAchievements/v1/`;
const ESQUEMA = `${API}/ISteamUserStats/GetSchemaForGame/v2/`;

let fora: ServicosDeFora;
let steam: Steam;
beforeEach(async () => {
  // Steam sends visibility 3 for a public profile; with 1, used further down, the client reports
  // `publico: false`.
  const publico = (steamid: string) => ({ steamid, personaname: 'ana', communityvisibilitystate: 3 });
  fora = await subirServicosDeFora({
    [RESUMOS]: (pergunta) => ({ response: { players: pergunta.get('steamids')?.split(',').map(publico) } }),
  });
  // The key is a recognisable word so that a test can search error texts for it. The timeout ends
  // requests whose handler never answers.
  steam = new Steam({ chave: 'SEGREDO', buscar: fora.buscar, timeoutMs: 1500 });
});
afterEach(() => fora.fechar());

test('o perfil se reconhece pelo link, pelo número ou pelo nome', async () => {
  // Percent escapes are decoded, so `ana%5Flima` gives `ana_lima`, while the broken escape
  // `%E0%A4%A` gives null instead of throwing. Names of 1 and of 33 characters are both refused.
  const casos = [
    [` https://steamcommunity.com/profiles/${ANA}/?l=pt `, { steamId: ANA }],
    ['STEAMCOMMUNITY.com/id/ana%5Flima/home', { nome: 'ana_lima' }],
    [ANA, { steamId: ANA }],
    ['ana-lima', { nome: 'ana-lima' }],
    ['https://steamcommunity.com/profiles/ana', null],
    ['https://steamcommunity.com/id/%E0%A4%A', null],
    ['a', null],
    ['a'.repeat(33), null],
    ['ana lima', null],
    ['', null],
  ] as const;
  for (const [colado, lido] of casos) expect(interpretar(colado), colado).toEqual(lido);

  // The handler reads `success` at each request and sends a steamid either way, so the field alone
  // decides. The second call for the same name succeeds, which shows that a "not found" is not
  // kept.
  let success = 42;
  fora.servicos[`${API}/ISteamUser/ResolveVanityURL/v1/`] = () => ({ response: { success, steamid: ANA } });
  expect(await steam.resolver('ana')).toMatchObject({ erro: 'Não achei esse perfil na Steam. Confira o link.' });
  success = 1;
  expect(await steam.resolver('ana')).toEqual({ ok: true, steamId: ANA, nome: 'ana' });
});

test('de um perfil vem o que é público, e uma parte que falha não leva as outras', async () => {
  // Playtimes run from 0 to 99 and add up to 4950. `game_count` says 101 for 100 games, so the
  // total must come from that field and not from the list's length.
  const jogos = Array.from({ length: 100 }, (_, n) => ({ appid: n + 1, name: `J${n + 1}`, playtime_forever: n }));
  fora.servicos[JOGOS] = () => ({ response: { game_count: 101, games: jogos } });
  // Badges come out newest first: times 30, 20, 10. Appid 5 takes its name from the owned games,
  // even though J5, with 4 minutes, falls outside the 40 listed. Appid 999 is not owned, so it
  // gets a name made from its number.
  fora.servicos[INSIGNIAS] = () => ({
    response: {
      player_level: 12,
      player_xp: 900,
      badges: [
        { badgeid: 1, level: 3, completion_time: 10 },
        { badgeid: 2, appid: 5, border_color: 1, completion_time: 30 },
        { badgeid: 3, appid: 999, completion_time: 20 },
      ],
    },
  });
  const perfil = await steam.perfil(ANA);
  expect(perfil?.jogos).toMatchObject({ total: 101, minutosTotal: 4950 });
  expect(perfil?.jogos?.lista).toHaveLength(40);
  expect(perfil?.jogos?.lista[0]).toMatchObject({ nome: 'J100', minutos: 99, ultimaVez: null });
  expect(perfil?.recentes).toEqual([]);
  expect(perfil?.insignias?.lista.map(({ nome, laminada, imagem }) => [nome, laminada, imagem !== null])).toEqual([
    ['J5', true, true],
    ['Jogo 999', false, true],
    ['Insígnia da comunidade Steam', false, false],
  ]);
  // Empties the record, so the next check sees just the second `perfil`, which must ask nothing.
  fora.caminhos();
  await steam.perfil(ANA);
  expect(fora.caminhos()).toEqual([]);

  // Jogos privados; a lista de insígnias também, mas não o nível.
  steam.esquecer(ANA);
  fora.servicos[JOGOS] = () => ({ response: {} });
  fora.servicos[INSIGNIAS] = () => 500;
  // A handler that returns a function takes over the response; this one never answers, so the
  // request runs into the timeout and `recentes` falls back to an empty list.
  fora.servicos[RECENTES] = () => () => {};
  // With the badges failing, the level has to come from this separate call.
  fora.servicos[NIVEL] = () => ({ response: { player_level: 7 } });
  expect(await steam.perfil(ANA)).toMatchObject({ jogos: null, insignias: null, recentes: [], nivel: 7 });

  steam.esquecer(ANA);
  fora.caminhos();
  // A private profile ends after the summary: the single path recorded below proves that nothing
  // else was asked.
  fora.servicos[RESUMOS] = () => ({ response: { players: [{ personaname: 'ana', communityvisibilitystate: 1 }] } });
  expect(await steam.perfil(ANA)).toMatchObject({ publico: false, nivel: null, jogos: null });
  expect(fora.caminhos()).toEqual([RESUMOS]);
});

test('as conquistas vêm com o que o jogo diz delas, e as secretas só depois de feitas', async () => {
  let feita = 0;
  fora.servicos[ESQUEMA] = () => ({
    game: {
      availableGameStats: {
        achievements: [
          {
            name: 'a',
            displayName: 'Primeira',
            description: 'Comece.',
            icon: 'https://x.test/a',
            icongray: 'https://x.test/cinza',
          },
          { name: 'b', displayName: 'Segredo', description: 'O fim.', hidden: 1, icon: 'https://x.test/b' },
        ],
      },
    },
  });
  // Achievement `c` is missing from the schema, so it shows its raw name and no icon. `b` is
  // hidden and not done yet: its description and icon are withheld, and its unlock time of 5 is
  // ignored.
  fora.servicos[CONQUISTAS] = () => ({
    playerstats: {
      success: true,
      gameName: 'Xadrez',
      achievements: [
        { apiname: 'a', achieved: 0 },
        { apiname: 'b', achieved: feita, unlocktime: 5 },
        { apiname: 'c', achieved: 1, unlocktime: 9 },
      ],
    },
  });
  const vistas = async () => {
    const resposta = await steam.conquistas(ANA, 5);
    return resposta.ok && resposta.lista.map(({ nome, descricao, icone, em }) => [nome, descricao, icone, em]);
  };
  expect(await vistas()).toEqual([
    ['c', '', null, 9000],
    ['Primeira', 'Comece.', 'https://x.test/cinza', null],
    ['Segredo', 'Conquista secreta.', null, null],
  ]);
  feita = 1;
  steam.esquecer(ANA);
  fora.caminhos();
  // Calls twice on purpose. Just one request for the achievements follows, so the second answer
  // was kept, and `esquecer` dropped the person's data but not the game's schema.
  expect((await vistas()) && (await vistas())).toContainEqual(['Segredo', 'O fim.', 'https://x.test/b', 5000]);
  expect(fora.caminhos()).toEqual([CONQUISTAS]);

  fora.servicos[CONQUISTAS] = () => ({ playerstats: { success: false, error: 'Requested app has no stats' } });
  expect(await steam.conquistas(ANA, 6)).toMatchObject({ erro: 'Esse jogo não tem conquistas.' });
});

test('o jogo de agora se pergunta por cem de cada vez; sem chave, não se pergunta', async () => {
  // 250 ids make three requests, of 100, 100 and 50. Each reply names the first id it was asked
  // about, hence 0, 100 and 200; the player without an id is skipped, and the 60-letter game name
  // is cut to 48.
  const ids = Array.from({ length: 250 }, (_, n) => String(n));
  fora.servicos[RESUMOS] = (pergunta) => ({
    response: { players: [{ steamid: pergunta.get('steamids')?.split(',')[0], gameextrainfo: 'x'.repeat(60) }, {}] },
  });
  const jogando = await steam.jogandoAgora(ids);
  expect([...jogando]).toEqual(['0', '100', '200'].map((id) => [id, 'x'.repeat(48)]));
  expect(fora.caminhos()).toHaveLength(3);
  await new Steam({ buscar: fora.buscar }).jogandoAgora(ids);
  expect(fora.caminhos()).toEqual([]);
});

test('nenhuma falha da Steam conta a chave, nem fica guardada', async () => {
  // Three ways to fail: an error status, silence until the timeout, and a connection dropped
  // halfway.
  const falhas = [() => 503, () => () => {}, () => (res: { destroy: () => void }) => res.destroy()];
  for (const falha of falhas) {
    fora.servicos[RESUMOS] = falha;
    // Turns the rejection into a value. Had `perfil` resolved instead, the `Error` check below
    // would fail.
    const erro = await steam.perfil(ANA).catch((motivo) => motivo);
    expect(erro).toBeInstanceOf(Error);
    expect(JSON.stringify([erro.message, erro.stack, erro.cause ?? null])).not.toContain('SEGREDO');
  }
  // The same person is asked again after the failures and now gets null, not an old error: an
  // unknown profile is an answer, not a failure.
  fora.servicos[RESUMOS] = () => ({ response: { players: [] } });
  expect(await steam.perfil(ANA)).toBeNull();
});
