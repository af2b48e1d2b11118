/*
 * Runs a room's stickers end to end against a live API: upload, naming, broadcast, download and
 * removal. Three people take part: the owner, a plain member and an outsider. The steps build on
 * one another, because later checks use the sticker and the events left by earlier ones.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi();
});
afterAll(() => api.fechar());

/**
 * A GIF signature, a size of 8 by 8 in little-endian order, and 50 zero bytes: 60 bytes in all.
 */
const GIF = Buffer.concat([Buffer.from('GIF89a\x08\0\x08\0'), Buffer.alloc(50)]);

test('quem cuida da sala põe e tira figurinhas, e só os membros as veem', async () => {
  const [dona, membro, fora] = ['dona', 'membro', 'fora'].map((id) => api.pessoa(id)) as [
    ReturnType<typeof api.pessoa>,
    ReturnType<typeof api.pessoa>,
    ReturnType<typeof api.pessoa>,
  ];
  const { id: salaId } = (await dona.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string };
  // The membership is written straight into the database, with the plain role, so no invitation is
  // needed.
  api.db
    .prepare("INSERT INTO membros (sala_id, usuario_id, papel, entrou_em) VALUES (?, 'membro', 'membro', 0)")
    .run(salaId);
  // The member connects and enters the room before the first upload, otherwise the broadcasts
  // checked below could be missed.
  const tela = await membro.ligar();
  await tela.pedir('sala:entrar', { salaId });
  const caminho = `/salas/${salaId}/figurinhas`;
  const mandar = (quem: typeof dona, nome: string, corpo = GIF) =>
    quem.pedir('POST', caminho, corpo, {
      'content-type': 'image/gif',
      'x-nome-figurinha': nome,
      'x-nome': 'a%C3%A7.gif',
    });

  expect(await mandar(membro, 'oi')).toMatchObject({ status: 403 });
  const posta = await mandar(dona, encodeURIComponent('olá 👋'));
  const figurinha = posta.corpo.figurinha as { id: string };
  expect([posta.status, figurinha]).toEqual([
    201,
    { id: figurinha.id, nome: 'olá 👋', tipo: 'image/gif', animada: true },
  ]);
  // Um nome que não se decodifica é nenhum: vale o do arquivo.
  expect((await mandar(dona, '%')).corpo).toMatchObject({ figurinha: { nome: 'aç' } });
  expect(await mandar(dona, 'falsa', Buffer.from('não é imagem'))).toMatchObject({ status: 400 });
  // Two broadcasts, with one sticker and then two: the 403 and the 400 in between announced
  // nothing.
  expect(await tela.ouviuDe('sala:figurinhas')).toMatchObject([{ figurinhas: [{}] }, { figurinhas: [{}, {}] }]);
  expect((await membro.pedir('GET', caminho)).corpo).toMatchObject({ podeGerenciar: false, figurinhas: [{}, {}] });

  const arquivo = await membro.pedir('GET', `/figurinhas/${figurinha.id}`);
  expect([arquivo.status, arquivo.headers.get('content-type')]).toEqual([200, 'image/gif']);
  expect(arquivo.headers.get('content-security-policy')).toContain('sandbox');
  // An outsider gets 404, the same status as for a sticker that was deleted.
  expect(await fora.pedir('GET', `/figurinhas/${figurinha.id}`)).toMatchObject({ status: 404 });

  expect(await membro.pedir('DELETE', `${caminho}/${figurinha.id}`)).toMatchObject({ status: 403 });
  expect(await dona.pedir('DELETE', `${caminho}/${figurinha.id}`)).toMatchObject({ status: 200 });
  // Deleting twice is not silent: the second attempt finds nothing and answers 404.
  expect(await dona.pedir('DELETE', `${caminho}/${figurinha.id}`)).toMatchObject({ status: 404 });
  expect(await membro.pedir('GET', `/figurinhas/${figurinha.id}`)).toMatchObject({ status: 404 });
});
