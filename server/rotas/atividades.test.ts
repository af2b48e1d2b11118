/*
 * Checks who may see a person's games and Steam account, how linking behaves when Steam fails, and
 * how long cover images stay in the browser. Local handlers in `fora.servicos` answer in place of
 * the outside services, and the API reaches them through `fora.buscar`, so `fora` starts first and
 * closes last. The handlers are shared, so a test that replaces one still needed later puts it
 * back.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { type ServicosDeFora, subirServicosDeFora } from '../../testes/de-fora.ts';
import { criarSala } from '../../testes/tempo-real.ts';

const RESUMOS = 'api.steampowered.com/ISteamUser/GetPlayerSummaries/v2/';
const LOJA = 'store.steampowered.com/api/storesearch/';
const ANA = '76561198000000001';

let fora: ServicosDeFora;
let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  // Each key is a host and path without the scheme. A handler returns the response body, or a
  // number to answer with that status.
  fora = await subirServicosDeFora({
    [RESUMOS]: () => ({ response: { players: [{ steamid: ANA, personaname: 'ana na steam' }] } }),
  });
  api = await subirApi({ STEAM_API_KEY: 'SEGREDO' }, { buscar: fora.buscar });
});
afterAll(async () => {
  await api.fechar();
  await fora.fechar();
});

test('o que alguém joga, e a Steam dela, só aparecem a quem convive com ela', async () => {
  // Each one stands in a different relation to `ana`: `bia` shares a room, `caio` is a friend,
  // `duda` only has a conversation left over from a deleted room, and `eva` has nothing.
  const [ana, bia, caio, duda, eva] = ['ana', 'bia', 'caio', 'duda', 'eva'].map(api.pessoa);
  if (!ana || !bia || !caio || !duda || !eva) throw new Error('faltou alguém');
  criarSala(api.db, 'ana', 'bia');
  const amizade = 'INSERT INTO amizades (de_id, para_id, estado, criado_em) VALUES (?, ?, ?, 0)';
  api.db.prepare(amizade).run('caio', 'ana', 'amigos');
  // Já dividiram uma sala, e a conversa ficou.
  const sala = criarSala(api.db, 'ana', 'duda');
  // The conversation must be opened while the shared room still exists, and the room is deleted
  // only afterwards.
  api.amigos.abrirDm('duda', 'ana');
  api.db.prepare('DELETE FROM salas WHERE id = ?').run(sala.id);

  // Returns the pair of statuses for games and Steam, in that order, as read in the tables below.
  const ver = async (quem: typeof ana) =>
    Promise.all(['atividades', 'steam'].map(async (o) => (await quem.pedir('GET', `/usuarios/ana/${o}`)).status));
  expect((await bia.pedir('GET', '/usuarios/ana/steam')).corpo.erro).toBe('Essa pessoa não conectou a Steam.');
  const ligada = await ana.pedir('POST', '/perfil/steam', { perfil: `https://steamcommunity.com/profiles/${ANA}` });
  expect(ligada.corpo.usuario).toMatchObject({ steam: true, steamConta: { id: ANA, nome: 'ana na steam' } });
  // The rows follow ana, bia, caio, duda, eva. The fourth shows that the two rules differ: an open
  // conversation is enough to see the Steam account, but not the games played.
  expect(await Promise.all([ana, bia, caio, duda, eva].map(ver))).toEqual([
    [200, 200],
    [200, 200],
    [200, 200],
    [404, 200],
    [404, 404],
  ]);
  // The block outweighs the room that the two still share, so `bia` loses both.
  api.db.prepare(amizade).run('ana', 'bia', 'bloqueado');
  expect(await ver(bia)).toEqual([404, 404]);

  const conquistas = (appid: string) => eva.pedir('GET', `/usuarios/ana/steam/conquistas/${appid}`);
  // The game number is checked before the right to see it, so even `eva` is told that it is
  // invalid. With a valid number she gets the same 404 as above.
  for (const appid of ['0', '-5', '1.5', 'x']) expect((await conquistas(appid)).corpo.erro).toBe('Jogo inválido.');
  expect((await conquistas('5')).status).toBe(404);

  expect((await ana.pedir('POST', '/perfil/steam/tag', { tag: false })).corpo.usuario).toMatchObject({
    steamTag: false,
  });
  expect((await ana.pedir('DELETE', '/perfil/steam')).corpo.usuario).toMatchObject({ steam: false, steamConta: null });
  expect((await ana.pedir('POST', '/perfil/steam/tag', { tag: true })).corpo.erro).toBe(
    'Conecte a sua Steam primeiro.',
  );
});

test('sem a Steam, a conta fica como estava; pedir demais espera', async () => {
  const gui = api.pessoa('gui');
  const ligar = (perfil: string) => gui.pedir('POST', '/perfil/steam', { perfil });
  expect(await ligar('a b')).toMatchObject({
    status: 400,
    corpo: { erro: 'Cole o link do seu perfil da Steam (ou o seu SteamID).' },
  });
  const resumos = fora.servicos[RESUMOS];
  fora.servicos[RESUMOS] = () => 500;
  const recusa = { status: 502, corpo: { erro: 'A Steam não respondeu agora. Tente de novo em instantes.' } };
  expect(await ligar(ANA)).toMatchObject(recusa);
  // Uma sessão roubada que acaba enquanto a Steam responde.
  const roubada = api.pessoa('gui');
  // The session ends while the API waits for Steam, and the answer that follows is a good one.
  // Only a second look at the session after the wait can produce the 401 and keep the account
  // unlinked.
  fora.servicos[RESUMOS] = (pergunta) => {
    api.contas.sessoes.encerrarSessao(roubada.token);
    return resumos?.(pergunta) ?? 404;
  };
  expect((await roubada.pedir('POST', '/perfil/steam', { perfil: ANA })).status).toBe(401);
  if (resumos) fora.servicos[RESUMOS] = resumos;
  expect((await gui.pedir('GET', '/auth/eu')).corpo.usuario).toMatchObject({ steam: false });
  // These requests are all invalid, yet they still count towards the limit, so some of the 25 must
  // be told to wait.
  const respostas = await Promise.all(Array.from({ length: 25 }, () => ligar('a b')));
  expect(respostas.some(({ status }) => status === 429)).toBe(true);
});

test('as imagens do que se joga guardam-se no navegador, menos quando se pede demais', async () => {
  fora.servicos[LOJA] = () => ({ items: [{ type: 'app', id: 7, name: 'Xadrez' }] });
  const hugo = api.pessoa('hugo');
  // The address carries both a game and an artist; the game wins, and the music search is not
  // made.
  const capa = () => hugo.pedir('GET', '/atividades/capa?jogo=xadrez&artista=x');
  const primeira = await capa();
  expect(primeira.corpo).toMatchObject({ nome: 'Xadrez', logo: false });
  expect(primeira.headers.get('cache-control')).toBe('private, max-age=3600');
  expect((await hugo.pedir('GET', '/atividades/capa?artista=x')).corpo).toEqual({ url: null, logo: false });
  // 45 requests at once exceed the limit. Those beyond it still get 200 with empty fields, but
  // with `no-store`, so that the browser asks again instead of keeping an empty cover for an hour.
  const ultimas = await Promise.all(Array.from({ length: 45 }, capa));
  const cheia = ultimas.find(({ headers }) => headers.get('cache-control') === 'no-store');
  expect(cheia).toMatchObject({ status: 200, corpo: { url: null, capa: null, alt: null, nome: null, logo: false } });
});
