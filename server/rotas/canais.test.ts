/*
 * Exercises the room, channel, category, role, bot and search routes through a running API,
 * looking both at the HTTP answers and at the events that reach a member's live connection. One
 * API and three people, the owner, a member and an outsider, are shared by the tests, while each
 * test opens its own room through abrirSala. The usual path is to make a request as one person,
 * then read what the member's screen heard and compare names and order. Reading empties what was
 * heard, so each comparison must come right after its own request.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { criarSala } from '../../testes/tempo-real.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
let dona: ReturnType<typeof api.pessoa>;
let membro: ReturnType<typeof api.pessoa>;
let deFora: ReturnType<typeof api.pessoa>;
beforeAll(async () => {
  api = await subirApi();
  // These names also serve as account ids further on: criarSala receives 'dona' and 'membro', and
  // the member routes carry 'membro' in the path.
  [dona, membro, deFora] = [api.pessoa('dona'), api.pessoa('membro'), api.pessoa('de fora')];
});
afterAll(() => api.fechar());

/** Uma sala nova, com o membro olhando para ela. */
async function abrirSala() {
  const sala = criarSala(api.db, 'dona', 'membro');
  const tela = await membro.ligar();
  await tela.pedir('sala:entrar', { salaId: sala.id });
  // Reads away whatever entering the room sends, so that the lists compared in a test begin with
  // its own changes.
  await tela.ouviu();
  return { ...sala, rota: `/salas/${sala.id}`, tela };
}

test('quem está num canal de voz sai dele antes de a lista sem o canal chegar', async () => {
  const { voz, texto, tela } = await abrirSala();
  expect(await tela.pedir('voz:entrar', { canalId: voz })).toMatchObject({ ok: true });
  await tela.ouviu();
  expect((await dona.pedir('DELETE', `/canais/${voz}`)).corpo).toEqual({ ok: true });
  const ouvidos = await tela.ouviu();
  // Only the two names whose order matters are kept; other events may arrive around them without
  // failing the test.
  const ordem = ouvidos.map(([nome]) => nome).filter((nome) => nome === 'voz:fim' || nome === 'sala:canais');
  expect(ordem).toEqual(['voz:fim', 'sala:canais']);
  expect(ouvidos.find(([nome]) => nome === 'sala:canais')?.[1]).toMatchObject({
    excluido: voz,
    canais: [{ id: texto }],
  });
  // The voice channel is already gone, so this is the room's last text channel, and even the owner
  // is refused.
  const ultimo = await dona.pedir('DELETE', `/canais/${texto}`);
  expect([ultimo.status, ultimo.corpo.erro]).toEqual([403, 'A sala precisa de pelo menos um canal de texto.']);
});

test('cada mudança na estrutura chega às telas; uma recusa não anuncia nada', async () => {
  const { rota, texto, voz, tela } = await abrirSala();
  const criar = async (caminho: string, dados: object, quem = dona) => {
    const { status, corpo } = await quem.pedir('POST', caminho, dados);
    // The created record comes under a key that changes with the route, such as categoria or
    // canal, so the first value of the body is taken whatever its name. A refusal without a record
    // gives an empty id, and the status check reports it.
    const [registro] = Object.values(corpo) as { id: string }[];
    return { status, id: registro?.id ?? '' };
  };
  const categoria = await criar(`${rota}/categorias`, { nome: 'Jogos' });
  const topico = await criar(`/canais/${texto}/topicos`, { nome: 'Regras novas' }, membro);
  const cargo = await criar(`${rota}/cargos`, { nome: 'Mesa' });
  expect([categoria.status, topico.status, cargo.status]).toEqual([201, 201, 201]);
  const deCanais = ['sala:canais'];
  const deMembro = ['sala:membros-mudaram'];
  const deCargos = ['sala:cargos', 'sala:membros', 'sala:canais'];
  // Three creations, five events in all: one channel list for the category, one for the topic, and
  // three for the role, which changes heights and rights as well as the list.
  expect(await tela.nomes()).toEqual([...deCanais, ...deCanais, ...deCargos]);

  // Each row holds method, path, body and the events expected when the owner asks. The order
  // counts: the rows share one category and one role, so the two deletions must stay at the end.
  const casos: [string, string, object, string[]][] = [
    ['POST', `/categorias/${categoria.id}/mover`, { direcao: 'cima' }, deCanais],
    ['PATCH', `/categorias/${categoria.id}`, { nome: 'Mesas' }, deCanais],
    ['PATCH', `/canais/${texto}`, { categoriaId: categoria.id }, deCanais],
    ['POST', `${rota}/canais/ordem`, { ordem: [voz, texto] }, deCanais],
    ['POST', `/cargos/${cargo.id}/mover`, { direcao: 'cima' }, deCargos],
    ['PATCH', `/cargos/${cargo.id}`, { cor: '#ff0000' }, deCargos],
    [
      'POST',
      `${rota}/membros/membro/cargos`,
      { cargoId: cargo.id, sim: true },
      ['sala:cargos', ...deMembro, 'sala:canais'],
    ],
    ['POST', `${rota}/membros/membro/papel`, { papel: 'membro' }, [...deMembro, 'sala:canais']],
    ['PATCH', rota, { nome: 'Outra' }, ['sala:atualizada']],
    ['DELETE', `/categorias/${categoria.id}`, {}, deCanais],
    ['DELETE', `/cargos/${cargo.id}`, {}, deCargos],
  ];
  const pedirEOuvir = async (quem: typeof dona, metodo: string, caminho: string, dados: object) => {
    const { status } = await quem.pedir(metodo, caminho, dados);
    return [status, await tela.nomes()];
  };
  // The two refusals come before the owner's request on purpose. In a DELETE row the owner removes
  // the record, and the member would then get 404 instead of the expected 403.
  for (const [metodo, caminho, dados, avisos] of casos) {
    const dizer = `${metodo} ${caminho}`;
    expect(await pedirEOuvir(deFora, metodo, caminho, dados), dizer).toEqual([404, []]);
    expect(await pedirEOuvir(membro, metodo, caminho, dados), dizer).toEqual([403, []]);
    expect(await pedirEOuvir(dona, metodo, caminho, dados), dizer).toEqual([200, avisos]);
  }
  // O próprio apelido é de cada um, e um canal sem nada a mudar não pede permissão.
  expect(await pedirEOuvir(membro, 'POST', `${rota}/membros/membro/apelido`, { apelido: 'Mê' })).toEqual([
    200,
    deMembro,
  ]);
  // With an empty body no step runs, so nothing asks for a permission, yet the route still reaches
  // its notice and sends the list once.
  expect(await pedirEOuvir(membro, 'PATCH', `/canais/${texto}`, {})).toEqual([200, deCanais]);
});

test('o Bot de Música entra uma vez, já presente, e sai', async () => {
  const { rota, tela } = await abrirSala();
  const bots = async () =>
    ((await membro.pedir('GET', rota)).corpo.membros as { bot: boolean; online: boolean }[]).filter(({ bot }) => bot);
  // The second request must answer exactly like the first, and the list below must still hold a
  // single bot.
  for (const _ of [1, 2]) {
    expect((await dona.pedir('POST', `${rota}/bot-musica`)).corpo).toEqual({ ok: true, ativo: true });
  }
  // toMatchObject also compares the length of an array, so this proves there is one bot and not
  // two.
  expect(await bots()).toMatchObject([{ online: true }]);
  expect((await tela.ouviuDe('sala:membros-mudaram')).at(-1)?.membros).toMatchObject([{ bot: true, online: true }]);
  expect((await membro.pedir('DELETE', `${rota}/bot-musica`)).status).toBe(403);
  expect((await dona.pedir('DELETE', `${rota}/bot-musica`)).corpo).toEqual({ ok: true, ativo: false });
  expect(await bots()).toEqual([]);
});

test('a busca acha o que a pessoa pode ler, e cansa depois de vinte seguidas', async () => {
  const { id, texto } = await abrirSala();
  api.salas.mensagens.enviarMensagem(id, 'dona', 'o café está pronto', null, texto);
  // The accent has to be encoded to travel in the address: 'café' goes as caf%C3%A9.
  const buscar = (quem: typeof dona) => quem.pedir('GET', `/busca?q=${encodeURIComponent('café')}&sala=${id}`);
  expect((await buscar(membro)).corpo.resultados).toMatchObject([{ canal_nome: 'geral', conversa_tipo: 'sala' }]);
  expect((await buscar(deFora)).corpo.erro).toBe('Sala não encontrada.');
  // Juntas: uma a uma, numa máquina ocupada, cada segundo devolve uma.
  const respostas = await Promise.all(Array.from({ length: 40 }, () => buscar(dona)));
  // Sets compare which statuses appeared, not how many times. Some of the forty must pass and some
  // must be refused, but the exact cut may move with the time the requests take.
  expect(new Set(respostas.map(({ status }) => status))).toEqual(new Set([200, 429]));
});
