import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ServicosDeFora, subirServicosDeFora } from '../../testes/de-fora.ts';
import { type Cliente, subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

const RESUMOS = 'api.steampowered.com/ISteamUser/GetPlayerSummaries/v2/';
const MINUTO = 60_000;

let fora: ServicosDeFora;
let tr: TempoRealDeTeste;
/**
 * Maps a Steam id to the game being played. It is read on each request and shared by both tests,
 * so an entry set in the first is still there in the second.
 */
const naSteam = new Map<string, string>();
beforeAll(async () => {
  fora = await subirServicosDeFora({
    [RESUMOS]: () => ({
      response: { players: [...naSteam].map(([steamid, gameextrainfo]) => ({ steamid, gameextrainfo })) },
    }),
  });
  tr = await subirTempoReal({ STEAM_API_KEY: 'x' }, { buscar: fora.buscar });
});
afterAll(async () => {
  await tr.fechar();
  await fora.fechar();
});

const jogos = async (quem: Cliente) => (await quem.ouviuDe('sala:atividade')).map(({ jogo }) => jogo);

test('o jogo do aplicativo vale mais que o da Steam; o que os outros viram fica no histórico', async () => {
  const { id: salaId } = tr.criarSala('ana', 'bia');
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  for (const cliente of [ana, bia]) await cliente.pedir('sala:entrar', { salaId });
  tr.contas.perfil.definirSteam('ana', 's-ana');
  const conferir = tr.tempoReal.conferirSteam;
  // Discards what entering the room produced, so the next read starts from nothing.
  await bia.ouviu();

  naSteam.set('s-ana', 'Damas');
  await conferir();
  // A second check with the same game must not announce it again: bia hears Damas once.
  await conferir();
  expect(await jogos(bia)).toEqual(['Damas']);
  tr.avancar(2 * MINUTO);
  ana.socket.emit('sala:atividade', { jogo: 'Xadrez' });
  await ana.ouviu();
  // Steam now agrees with the app, so when the app goes blank the visible game is still Xadrez and
  // no second event goes out.
  naSteam.set('s-ana', 'Xadrez');
  await conferir();
  // O aplicativo deixa de ver o jogo que a Steam ainda conta: para os outros, nada mudou.
  ana.socket.emit('sala:atividade', { jogo: ' ' });
  await ana.ouviu();
  expect(await jogos(bia)).toEqual(['Xadrez']);

  // Xadrez counts three minutes, up to ana turning invisible. The five after that add nothing, so
  // the history says 3 and not 8.
  tr.avancar(3 * MINUTO);
  tr.tempoReal.ganchos.aoTrocarStatus('ana', 'invisivel');
  tr.avancar(5 * MINUTO);
  await conferir();
  expect(await jogos(bia)).toEqual([null]);
  expect(tr.atividades.recentes('ana').map(({ jogo, minutos }) => [jogo, minutos])).toEqual([
    ['Xadrez', 3],
    ['Damas', 2],
  ]);
});

test('quem sai enquanto a Steam responde não fica jogando, e uma Steam calada não muda nada', async () => {
  const { id: salaId } = tr.criarSala('caio', 'duda');
  const [caio, duda] = [await tr.ligar('caio'), await tr.ligar('duda')];
  for (const cliente of [caio, duda]) await cliente.pedir('sala:entrar', { salaId });
  tr.contas.perfil.definirSteam('caio', 's-caio');
  naSteam.set('s-caio', 'Damas');
  await tr.tempoReal.conferirSteam();
  await duda.ouviu();
  const resumos = fora.servicos[RESUMOS];
  if (!resumos) throw new Error('sem resumos');
  fora.servicos[RESUMOS] = () => 500;
  await expect(tr.tempoReal.conferirSteam()).rejects.toThrow('Steam respondeu 500');
  // The failed check rejects but leaves the earlier state alone: duda hears no end of the game.
  expect(await jogos(duda)).toEqual([]);

  let responder = () => {};
  fora.servicos[RESUMOS] = (pergunta) => (res) => {
    responder = () => res.end(JSON.stringify(resumos(pergunta)));
  };
  // Empties the list of requests seen, so the wait for length 1 below means that this check's own
  // question has arrived.
  fora.caminhos();
  const conferindo = tr.tempoReal.conferirSteam();
  await expect.poll(() => fora.pedidos.length).toBe(1);
  caio.socket.close();
  // The server must have noticed the departure before Steam's answer is released, or the late
  // answer would not be put to the test.
  await expect.poll(() => tr.tempoReal.ganchos.conectado('caio')).toBe(false);
  responder();
  await conferindo;
  // One null from leaving, and no Damas after it from the late answer.
  expect(await jogos(duda)).toEqual([null]);
  // Entering again returns the room's current activities, which shows that nothing of caio was
  // left behind in the server's state.
  const resposta = await duda.pedir('sala:entrar', { salaId });
  expect(resposta.ok && resposta.atividades).toEqual({});
});
