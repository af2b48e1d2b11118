/*
 * Drives the shop, gift and event routes over HTTP against one server shared by every test here,
 * as the founder (`chefe`) and as ordinary accounts. Some accounts also open a live connection, so
 * a test can compare the HTTP answer with what the pages heard. The media folder is shared too:
 * the item test expects `midia/loja` to hold just its own art, so a picture left there by an
 * earlier test would break it.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { lancarPontos } from '../../shared/loja/pontos.ts';
import { subirApi } from '../../testes/api.ts';

/**
 * Sent whole by `enviarArte`, and cut at byte 20 by the test that uploads in parts.
 */
const GIF = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64');
const item = { nome: 'Fênix', cor: '#ffaa00', preco: 3000 };

let api: Awaited<ReturnType<typeof subirApi>>;
let chefe: ReturnType<typeof api.pessoa>;
beforeAll(async () => {
  // The founder's address is what lets `chefe` through the admin routes, and `PUBLIC_URL` becomes
  // the start of the link in the notification checked below.
  api = await subirApi({ FUNDADOR_EMAIL: 'chefe@x.test', PUBLIC_URL: 'https://x.test' });
  chefe = api.pessoa('chefe');
});
afterAll(() => api.fechar());

/**
 * Gives back the stored path, starting with `loja/`, which is the form the `arte` field of an item
 * takes.
 */
const enviarArte = async () =>
  (await chefe.pedir('POST', '/admin/loja/arte', GIF, { 'content-type': 'image/gif' })).corpo.arte as string;

test('os painéis do fundador não existem para mais ninguém', async () => {
  const ana = api.pessoa('ana');
  for (const [metodo, caminho] of [
    ['GET', '/admin/loja'],
    ['POST', '/admin/loja/arte'],
    ['POST', '/admin/loja/arte/partes'],
    ['POST', '/admin/loja/itens'],
    ['DELETE', '/admin/loja/itens/x'],
    ['POST', '/admin/presentes'],
    ['GET', '/admin/eventos'],
    ['POST', '/admin/eventos'],
    ['DELETE', '/admin/eventos/x'],
  ] as const) {
    // The body is compared as well as the status, because a path that is not registered answers
    // 404 with other words. The second argument of `expect` names the path that failed.
    const { status, corpo } = await ana.pedir(metodo, caminho, metodo === 'POST' ? {} : undefined);
    expect([status, corpo], caminho).toEqual([404, { erro: 'Não encontrado.' }]);
  }
});

test('um item novo chega a todas as páginas com a arte, e a quem está fora por uma notificação', async () => {
  const [ana, bia] = [api.pessoa('ana'), api.pessoa('bia')];
  // Ana connects before the item is saved, so she hears the live events. Bia never connects, which
  // makes her the one left for a notification.
  const naAna = await ana.ligar();
  // Both count as subscribed, so only Ana's open connection can explain why she gets no push.
  // `enviar` is replaced too: nothing leaves the machine and its calls can be counted.
  vi.spyOn(api.push, 'inscritos').mockReturnValue([ana.id, bia.id]);
  const enviar = vi.spyOn(api.push, 'enviar').mockResolvedValue(1);

  const arte = await enviarArte();
  const salvar = (dados: object) => chefe.pedir('POST', '/admin/loja/itens', { ...item, ...dados });
  // One path has no file and the other climbs out of the media folder; both must end in the same
  // refusal, whether `chegou` finds nothing on disk or catches an error.
  for (const perdida of ['loja/nada.gif', '../../etc/hosts']) {
    expect((await salvar({ arte: perdida })).corpo.erro).toBe('A arte não chegou. Envie a imagem de novo.');
  }
  const salvo = await salvar({ arte });
  const id = String(salvo.corpo.id);
  // The order matters: the catalogue comes before the novelty, so a page already holds the item
  // when it is told its id.
  expect((await naAna.ouviu()).filter(([nome]) => nome.startsWith('loja:'))).toEqual([
    ['loja:itens', { itens: salvo.corpo.catalogo }],
    ['loja:novidade', { id }],
  ]);
  expect(enviar.mock.calls).toEqual([
    [
      bia.id,
      {
        titulo: '✨ Nova borda nas Recompensas!',
        corpo: 'Fênix acabou de chegar. Venha ver como fica na sua foto!',
        url: 'https://x.test/app?loja=1',
        tag: `loja-${id}`,
      },
    ],
  ]);
  expect((await ana.pedir('GET', '/auth/eu')).corpo.usuario).toMatchObject({ lojaNovidades: [id] });
  await ana.pedir('POST', '/loja/novidades/vistas');
  expect((await ana.pedir('GET', '/auth/eu')).corpo.usuario).toMatchObject({ lojaNovidades: [] });

  const pedirArte = (nome: string) => fetch(`${api.url}/api/loja/arte/${nome}`);
  const servida = await pedirArte(arte.replace('loja/', ''));
  // The browser may keep the picture for a year because replacing an item's art stores another
  // file instead of rewriting this one.
  expect([servida.headers.get('content-type'), servida.headers.get('cache-control')]).toEqual([
    'image/gif',
    'private, max-age=31536000, immutable',
  ]);
  // The first name decodes to `../perfil/x.png` and fails the route's pattern, as does the `svg`
  // ending. `nada.gif` fits the pattern but has no file. The answer is the same for the three.
  for (const errado of ['..%2Fperfil%2Fx.png', 'x.svg', 'nada.gif']) {
    expect(await (await pedirArte(errado)).json()).toEqual({ erro: 'Sem imagem.' });
  }

  // A linha do painel volta inteira, com a faísca nula e as contagens; a arte antiga sai do disco com a troca.
  const [linha] = (salvo.corpo.itens as { id: string }[]).filter((cada) => cada.id === id);
  const nova = await enviarArte();
  expect((await salvar({ ...linha, faisca: null, aVenda: false, arte: nova })).status).toBe(200);
  const guardadas = () => readdirSync(join(api.pasta, 'midia', 'loja')).map((nome) => `loja/${nome}`);
  expect(guardadas()).toEqual([nova]);
  expect((await chefe.pedir('DELETE', `/admin/loja/itens/${id}`)).corpo).toMatchObject({ ok: true, catalogo: [] });
  // Deleting the item empties the folder, and the count of one push shows that neither the edit
  // nor the removal notified again.
  expect([guardadas(), enviar.mock.calls.length]).toEqual([[], 1]);
});

test('uma arte grande vai em partes, até o limite', async () => {
  const enviar = (corpo: Buffer, cabecalhos: Record<string, string>) =>
    chefe.pedir('POST', '/admin/loja/arte/partes', corpo, { 'content-type': 'image/gif', ...cabecalhos });
  // The first part covers bytes 0 to 19, so the next one starts at position 20. It must carry the
  // `envio` returned here, and `x-final` closes the file.
  const primeira = await enviar(GIF.subarray(0, 20), { 'x-posicao': '0' });
  const seguinte = { 'x-envio': String(primeira.corpo.envio), 'x-posicao': '20', 'x-final': '1' };
  const { arte } = (await enviar(GIF.subarray(20), seguinte)).corpo;
  expect(existsSync(join(api.pasta, 'midia', String(arte)))).toBe(true);

  const parte = Buffer.alloc(768 * 1024);
  let envio = '';
  let resposta = await enviar(parte, { 'x-posicao': '0' });
  // `bytes` is the position of the next part: one was already sent, so it starts at 786,432 and
  // then goes to 1,572,864. No part is marked final, so the refusal has to come from the running
  // total.
  for (let bytes = parte.length; resposta.status === 200; bytes += parte.length) {
    envio = String(resposta.corpo.envio);
    resposta = await enviar(parte, { 'x-envio': envio, 'x-posicao': String(bytes) });
  }
  expect([resposta.status, resposta.corpo.erro]).toEqual([413, 'Arquivo grande demais (máximo 32 MB).']);
});

test('quem compra já sai usando, e um presente aparece na hora', async () => {
  const caio = api.pessoa('caio');
  const naCaio = await caio.ligar();
  const comprar = () => caio.pedir('POST', '/loja/comprar', { item: 'dragao-azul', usar: true });
  // With no points yet, the shortfall is the whole price, 5,000. The 6,000 credited next leave
  // 1,000 after one purchase.
  expect(await comprar()).toMatchObject({ status: 400, corpo: { erro: 'Faltam 5.000 pontos.', faltam: 5000 } });
  lancarPontos(api.db, caio.id, 6000, 'doacao', 'd', 1);
  // Two purchases at once must charge once. Either may win, hence the sorted statuses and the
  // ternaries below. The loser hears that the item is already owned, not that points are short,
  // although 1,000 would not pay for another.
  const [uma, outra] = await Promise.all([comprar(), comprar()]);
  expect([uma.status, outra.status].sort()).toEqual([200, 400]);
  const dono = { especiais: ['dragao-azul'], fundo: 'dragao-azul', pontos: 1000 };
  expect((uma.status === 200 ? uma : outra).corpo.usuario).toMatchObject(dono);
  expect((uma.status === 200 ? outra : uma).corpo).toEqual({ erro: 'Você já tem o Dragão Azul.' });
  expect((await caio.pedir('GET', '/loja/extrato')).corpo).toMatchObject({
    pontos: 1000,
    extrato: [{ pontos: -5000, ref: 'dragao-azul' }, { pontos: 6000 }],
  });

  const dar = (fundo: string, usuarioId = caio.id) => chefe.pedir('POST', '/admin/presentes', { usuarioId, fundo });
  expect((await dar('dragao')).corpo).toEqual({ ok: true });
  // The account sent with the event already lists the gift as new, so the page needs no second
  // request.
  expect(await naCaio.ouviuDe('presente:recebido')).toMatchObject([
    { presente: { fundo: 'dragao', de: 'chefe' }, usuario: { presentesNovos: [{ fundo: 'dragao', de: 'chefe' }] } },
  ]);
  expect([
    (await dar('dragao')).corpo.erro,
    (await dar('ouro')).corpo.erro,
    (await dar('dragao', 'x')).corpo.erro,
  ]).toEqual(['Essa pessoa já tem esse fundo.', 'Esse presente não existe.', 'Conta não encontrada.']);
  await caio.pedir('POST', '/presentes/vistos');
  expect((await caio.pedir('GET', '/auth/eu')).corpo.usuario).toMatchObject({ presentesNovos: [] });
});

test('um evento salvo muda em todas as páginas, e cada uma pergunta pelo seu', async () => {
  const ana = api.pessoa('ana');
  const naAna = await ana.ligar();
  // The event began a second ago and ends in a minute, so it is current during the test. `minutos`
  // goes as text and is accepted that way.
  const hoje = { nome: 'Hoje', inicio: Date.now() - 1000, fim: Date.now() + 60_000, minutos: '60', premio: 'dragao' };
  expect((await chefe.pedir('POST', '/admin/eventos', { ...hoje, inicio: null })).corpo.erro).toBe(
    'O fim precisa ser depois do começo.',
  );
  const { evento } = (await chefe.pedir('POST', '/admin/eventos', hoje)).corpo as { evento: { id: string } };
  // The event carries no data because progress differs per person; each page then asks
  // `/eventos/atual` for its own.
  expect(await naAna.ouviuDe('evento:mudou')).toEqual([{}]);
  const atual = { evento, progresso: { segundos: 0, concluido: false }, proximo: null, premiosNovos: [] };
  expect((await ana.pedir('GET', '/eventos/atual')).corpo).toEqual({
    ...atual,
    usuario: expect.objectContaining({ id: ana.id, evento: atual }),
  });
  // Desligar manda de volta a linha inteira da lista.
  const lista = (await chefe.pedir('GET', '/admin/eventos')).corpo.eventos as object[];
  const desligado = await chefe.pedir('POST', '/admin/eventos', { ...lista[0], ativo: false });
  expect(desligado.corpo.eventos).toMatchObject([{ ativo: false, participantes: 0 }]);
  expect((await chefe.pedir('DELETE', `/admin/eventos/${evento.id}`)).corpo).toEqual({ ok: true, eventos: [] });
  expect(await naAna.ouviuDe('evento:mudou')).toEqual([{}, {}]);
});
