/*
 * Exercises the community through its real HTTP routes and sockets: photos, notices, moderation,
 * sharing, open rooms, feedback and account removal. One API with one database and one media
 * folder serves all the tests, so accounts and posts left by one are still there for the next.
 * That is why most tests use their own user names and compare photo counts with an earlier count.
 * The first photo test expects an empty folder, so it depends on running before anything else
 * leaves a photo behind.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Publicacao } from '../../shared/protocolo/comunidade.ts';
import { subirApi } from '../../testes/api.ts';
import { png } from '../../testes/fotos.ts';

type Pessoa = ReturnType<Awaited<ReturnType<typeof subirApi>>['pessoa']>;

let api: Awaited<ReturnType<typeof subirApi>>;
let mod: Pessoa;
beforeAll(async () => {
  api = await subirApi({ FUNDADOR_EMAIL: 'mod@x.test', PUBLIC_URL: 'https://praca.test' });
  mod = api.pessoa('mod');
});
afterAll(() => api.fechar());

const PNG = png(8, 8);
const comoPng = { 'content-type': 'image/png' };
const fotos = () => readdirSync(join(api.pasta, 'midia', 'post'));
const temporarios = () => readdirSync(join(api.pasta, 'midia', '.tmp'));

/**
 * Gives back the path of the new post rather than its id, so requests can append to it; tests that
 * need the number take the last piece. A refused post has no id to read and makes the test fail
 * here.
 */
async function publicar(quem: Pessoa, corpo: object): Promise<string> {
  const { corpo: resposta } = await quem.pedir('POST', '/comunidade/posts', corpo);
  return `/comunidade/posts/${(resposta.post as Publicacao).id}`;
}

test('uma foto põe a publicação no ar, e vai embora com ela', async () => {
  const [ana, bia] = [api.pessoa('ana'), api.pessoa('bia')];
  const post = await publicar(ana, { comFoto: true });
  const ver = async (quem: Pessoa) => (await quem.pedir('GET', post)).status;
  // A post that promised a photo is visible to its author only until the photo arrives.
  expect([await ver(ana), await ver(bia), (await ana.pedir('GET', `${post}/foto`)).corpo]).toEqual([
    200,
    404,
    { erro: 'Sem imagem.' },
  ]);
  const mandar = async (quem: Pessoa, qual: string, corpo = PNG, cabecalhos: Record<string, string> = comoPng) => {
    const resposta = await quem.pedir('POST', `${post}/${qual}`, corpo, cabecalhos);
    return [resposta.status, resposta.corpo.erro ?? resposta.corpo.post];
  };
  const naoEspera = [404, 'Publicação não encontrada.'];
  // Two different reasons, one answer: bia is not the author, and ana sends the original before
  // the post has its photo.
  expect([await mandar(bia, 'foto'), await mandar(ana, 'original')]).toEqual([naoEspera, naoEspera]);
  // Um corpo que outro leitor do servidor teria consumido.
  expect(await mandar(ana, 'foto', Buffer.from('{"a":1}'), { 'content-type': 'application/json' })).toEqual([
    400,
    'Envie uma imagem PNG, JPEG, WebP ou GIF.',
  ]);
  expect(await mandar(ana, 'foto', Buffer.from('<svg xmlns="x"></svg>'))).toEqual([
    400,
    'O conteúdo do arquivo não corresponde a uma imagem.',
  ]);
  expect(await mandar(ana, 'foto', Buffer.alloc(0))).toEqual([400, 'Imagem vazia.']);
  // None of the refused uploads may leave anything behind, neither a finished photo nor a
  // temporary file.
  expect([fotos(), temporarios()]).toEqual([[], []]);

  expect(await mandar(ana, 'foto')).toMatchObject([200, { original: null }]);
  // The first photo used up the wait, so sending another gets the same 404, and bia can now see
  // the post.
  expect([await mandar(ana, 'foto'), await ver(bia)]).toEqual([naoEspera, 200]);
  // A real PNG start followed by random bytes: large enough to need several pieces, while the
  // opening bytes still say image.
  const grande = Buffer.concat([PNG, randomBytes(3_000_000)]);
  const parte = async (posicao: number, ate: number, cabecalhos: Record<string, string>) =>
    (
      await ana.pedir('POST', `${post}/original/partes`, grande.subarray(posicao, ate), {
        ...comoPng,
        'x-posicao': String(posicao),
        ...cabecalhos,
      })
    ).corpo;
  const { envio } = await parte(0, 700_000, {});
  let recebido = 700_000;
  // Stops while there is still something left for the closing request. With 700,000 bytes already
  // sent, the loop sends up to 1.4, 2.1 and 2.8 million, and the last piece carries the remaining
  // 200,000 plus the length of the PNG. The upload id from the first reply ties the pieces
  // together.
  for (; recebido < grande.length - 700_000; recebido += 700_000) {
    await parte(recebido, recebido + 700_000, { 'x-envio': String(envio) });
  }
  const fim = await parte(recebido, grande.length, { 'x-envio': String(envio), 'x-final': '1' });
  const { imagem, original } = fim.post as Publicacao;
  // Exactly two files must exist, the light image and the original. Both sides are sorted because
  // the folder listing promises no order.
  expect(
    fotos()
      .map((nome) => `post/${nome}`)
      .toSorted(),
  ).toEqual([imagem, original].toSorted());

  const baixar = (pergunta: string) => bia.pedir('GET', `${post}/foto?${pergunta}`);
  // The original is asked for by name in v, which lets the browser keep it for a year; without the
  // parameter the small image comes back.
  const [inteira, leve] = [await baixar(`original=1&v=${original}`), await baixar('')];
  expect([inteira.headers.get('content-length'), inteira.headers.get('cache-control')]).toEqual([
    String(grande.length),
    'private, max-age=31536000, immutable',
  ]);
  expect(leve.headers.get('content-length')).toBe(String(PNG.length));
  // Hiding an author also closes the photo to whoever hid them, even for someone who had just
  // downloaded it.
  await bia.pedir('POST', '/comunidade/ocultos/ana');
  expect((await baixar('')).status).toBe(404);

  expect((await bia.pedir('DELETE', post)).corpo.erro).toBe('Só quem publicou pode apagar.');
  expect([(await ana.pedir('DELETE', post)).corpo, fotos()]).toEqual([{ ok: true }, []]);
});

test('o que só se diz uma imagem para nos primeiros bytes', async () => {
  const ana = api.pessoa('falsa');
  const post = await publicar(ana, { comFoto: true });
  // A raw request is used because its body can stay open, whereas a complete body would not show
  // when the refusal happens.
  const envio = request(`${api.url}/api${post}/foto`, {
    method: 'POST',
    headers: { authorization: `Bearer ${ana.token}`, 'x-quorbel': '1', ...comoPng },
  });
  const recusa = new Promise<string>((pronto, falhar) => {
    envio.on('error', falhar);
    envio.on('response', async (res) => {
      let corpo = '';
      for await (const parte of res) {
        corpo += parte;
        // The body ends only once part of the answer has arrived. If the server waited for the
        // whole upload, neither side would move and the test would time out.
        envio.end();
      }
      pronto(corpo);
    });
  });
  // O envio não acaba: a recusa não espera por ele.
  envio.write('isto não é uma imagem');
  expect(JSON.parse(await recusa)).toEqual({ erro: 'O conteúdo do arquivo não corresponde a uma imagem.' });
  const emPartes = await ana.pedir('POST', `${post}/foto/partes`, Buffer.from('isto também não é'), comoPng);
  expect([emPartes.status, emPartes.corpo.erro]).toEqual([400, 'O conteúdo do arquivo não corresponde a uma imagem.']);
  // Polls because the temporary file may disappear a little after the answer is received.
  await expect.poll(() => temporarios()).toEqual([]);
});

test('quem publicou, quem foi respondido e quem modera ficam sabendo na hora', async () => {
  const [dona, bia, caio] = ['donab', 'biab', 'caiob'].map((nome) => api.pessoa(nome)) as [Pessoa, Pessoa, Pessoa];
  const [naDona, naBia, noMod] = [await dona.ligar(), await bia.ligar(), await mod.ligar()];
  const post = await publicar(dona, { texto: 'Quem joga hoje?' });
  // Keeps only community events, and each reading starts where the previous one stopped, so the
  // lists below hold just what is new.
  const ouvir = async (onde: typeof naDona) =>
    (await onde.ouviu()).filter(([nome]) => nome.startsWith('comunidade:')) as [string, Record<string, unknown>][];

  await bia.pedir('POST', `${post}/curtir`);
  // The post is drawn for the person receiving it: dona sees one like, but curti stays false
  // because the like is not hers.
  expect(await ouvir(naDona)).toMatchObject([
    ['comunidade:post', { post: { curtidas: 1, curti: false, meu: true } }],
    ['comunidade:aviso', { naoLidos: 1, aviso: { tipo: 'curtida', de: { id: 'biab' } } }],
  ]);
  // O texto "false" é um sim.
  expect((await bia.pedir('POST', `${post}/curtir`, { sim: 'false' })).corpo.post).toMatchObject({ curti: true });
  await bia.pedir('POST', `${post}/curtir`, { sim: false });
  // Taking the like back also withdraws its notice: the unread count returns to 0 and aviso comes
  // as null.
  expect((await ouvir(naDona)).at(-1)).toEqual(['comunidade:aviso', { naoLidos: 0, aviso: null }]);

  const comentado = await bia.pedir('POST', `${post}/comentarios`, { texto: 'eu!' });
  const { id } = comentado.corpo.comentario as { id: number };
  await caio.pedir('POST', `${post}/comentarios`, { texto: 'eu também', respostaA: id });
  await caio.pedir('POST', `/comunidade/comentarios/${id}/reagir`, { emoji: '🎉' });
  expect(await ouvir(naBia)).toMatchObject([
    ['comunidade:aviso', { naoLidos: 1, aviso: { tipo: 'resposta' } }],
    ['comunidade:aviso', { naoLidos: 2, aviso: { tipo: 'reacao', noComentario: true } }],
  ]);
  // Two pairs, one for bia's comment and one for caio's. The reaction to bia's comment concerns
  // bia alone and adds nothing here.
  expect((await ouvir(naDona)).map(([nome]) => nome)).toEqual(
    Array(2).fill(['comunidade:post', 'comunidade:aviso']).flat(),
  );
  expect((await bia.pedir('GET', '/comunidade/resumo')).corpo).toEqual({
    suspenso: false,
    moderador: false,
    denuncias: 0,
    avisos: 2,
  });

  await caio.pedir('POST', `${post}/denunciar`, { motivo: 'golpe' });
  expect(await ouvir(noMod)).toEqual([['comunidade:denuncia', { pendentes: 1 }]]);
  expect((await mod.pedir('GET', '/comunidade/posts')).corpo).toMatchObject({ moderador: true, denuncias: 1 });
});

test('a moderação só existe para quem modera, e banir fecha tudo o que a pessoa tinha aberto', async () => {
  const [eva, gil] = [api.pessoa('eva'), api.pessoa('gil')];
  const post = await publicar(eva, { comFoto: true });
  await eva.pedir('POST', `${post}/foto`, PNG, comoPng);
  const numero = post.split('/').at(-1);
  const painel = '/comunidade/moderacao';
  const rotas: [string, string, object?][] = [
    ['GET', painel],
    ['GET', `${painel}/posts/${numero}/foto`],
    ['POST', `${painel}/posts/${numero}`, { acao: 'banir' }],
    ['POST', `${painel}/usuarios/eva/desbanir`],
    ['GET', '/admin/feedbacks'],
  ];
  // Someone who does not moderate gets a plain 404 from every one of these routes, so the answer
  // does not reveal that the panel exists.
  for (const rota of rotas) {
    const { status, corpo } = await gil.pedir(...rota);
    expect([status, corpo.erro], rota[1]).toEqual([404, 'Não encontrado.']);
  }
  // Hidden directly in the database, to show that a moderator can still open the photo of a hidden
  // post.
  api.db.exec(`UPDATE posts SET oculto = 1 WHERE id = ${numero}`);
  expect((await mod.pedir('GET', `${painel}/posts/${numero}/foto`)).headers.get('content-length')).toBe(
    String(PNG.length),
  );

  const naEva = await eva.ligar();
  const ouvidos: unknown[] = [];
  // Both listeners must be in place before the ban, since the event and the disconnection are
  // caused by it and would otherwise be missed.
  naEva.socket.on('conta:excluida', (dados) => ouvidos.push(dados));
  const fechada = new Promise((pronto) => naEva.socket.once('disconnect', pronto));
  const antes = fotos().length;
  const decisao = await mod.pedir('POST', `${painel}/posts/${numero}`, { acao: 'banir', motivo: 'golpe' });
  expect(decisao.corpo).toMatchObject({ ok: true });
  await fechada;
  // Banning reaches everything at once: the open socket is told and closed, the single photo
  // leaves the disk, and the token stops working with 401.
  expect([ouvidos, fotos().length, (await eva.pedir('GET', '/comunidade/posts')).status]).toEqual([
    [{ banida: true }],
    antes - 1,
    401,
  ]);
  expect((await mod.pedir('POST', `${painel}/usuarios/eva/desbanir`)).corpo).toEqual({ ok: true });
  // The first call already lifted the ban, so there is none left to lift.
  expect((await mod.pedir('POST', `${painel}/usuarios/eva/desbanir`)).status).toBe(404);
});

test('uma publicação chega a uma conversa como mensagem, com as regras dela', async () => {
  const [ana, bia, fora] = ['anac', 'biac', 'forac'].map((nome) => api.pessoa(nome)) as [Pessoa, Pessoa, Pessoa];
  const post = await publicar(bia, { texto: 'olha' });
  const { id: salaId } = (await ana.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string };
  const compartilhar = async (quem: Pessoa, dados: object) => {
    const { status, corpo } = await quem.pedir('POST', `${post}/compartilhar`, dados);
    return [status, corpo.erro];
  };
  expect(await compartilhar(fora, { salaId })).toEqual([404, 'Sala não encontrada.']);
  // A channel that does not exist is refused, while leaving the channel out, as in the next line,
  // is accepted.
  expect(await compartilhar(ana, { salaId, canalId: 'x' })).toEqual([400, 'Canal não encontrado.']);
  expect(await compartilhar(ana, { salaId })).toEqual([201, undefined]);
  expect(api.salas.leituras.historico(salaId, 'anac').at(-1)?.texto).toBe(
    `Olha essa publicação de biac na Comunidade: https://praca.test/app?post=${post.split('/').at(-1)}`,
  );

  await bia.pedir('POST', `/comunidade/salas/${salaId}/entrar`);
  api.db.exec(`UPDATE salas SET publica = 1 WHERE id = '${salaId}'`);
  await bia.pedir('POST', `/comunidade/salas/${salaId}/entrar`);
  const dm = (await ana.pedir('POST', '/dms', { usuarioId: 'biac' })).corpo.dm as { salaId: string };
  expect(await compartilhar(ana, { salaId: dm.salaId })).toEqual([201, undefined]);
  expect((await bia.pedir('GET', '/dms')).corpo.dms).toMatchObject([{ salaId: dm.salaId, naoLidas: 1 }]);
  await bia.pedir('POST', '/amigos/anac/bloquear');
  // After the block each side meets a different refusal. Bia can still see her own post, so she is
  // stopped by the blocked conversation; ana no longer sees bia's post and gets 404 before the
  // room is even considered, although she belongs to it.
  expect(await compartilhar(bia, { salaId: dm.salaId })).toEqual([400, 'Não é possível falar com essa pessoa.']);
  expect(await compartilhar(ana, { salaId })).toEqual([404, 'Publicação não encontrada.']);
});

test('uma sala aberta recebe quem quiser, e todos nela ficam sabendo', async () => {
  const [ana, bia] = [api.pessoa('anad'), api.pessoa('biad')];
  const { id } = (await ana.pedir('POST', '/salas', { nome: 'Aberta' })).corpo.sala as { id: string };
  const vitrine = async (dados: object) => (await ana.pedir('POST', `/salas/${id}/vitrine`, dados)).corpo.sala;
  // O que não é sim nem não, nem texto, deixa tudo como está.
  expect(await vitrine({ publica: 'true', descricao: { a: 1 } })).toMatchObject({ publica: 0, descricao: null });
  expect((await bia.pedir('POST', `/comunidade/salas/${id}/entrar`)).status).toBe(400);
  expect((await bia.pedir('POST', `/salas/${id}/vitrine`, { publica: true })).status).toBe(404);
  const naAna = await ana.ligar();
  await naAna.pedir('sala:entrar', { salaId: id });
  // Throws away what came with entering the room, so that the next reading holds only the effect
  // of the change.
  await naAna.ouviu();
  expect(await vitrine({ publica: true, descricao: 'Venha' })).toMatchObject({ publica: 1, descricao: 'Venha' });
  expect(await naAna.ouviuDe('sala:atualizada')).toMatchObject([{ salaId: id, sala: { publica: 1 } }]);

  const achadas = await bia.pedir('GET', '/comunidade/salas?q=venha');
  expect(achadas.corpo.salas).toMatchObject([{ id, membros: 1, souMembro: false, emVoz: 0 }]);
  const entrar = async () => (await bia.pedir('POST', `/comunidade/salas/${id}/entrar`)).corpo;
  expect(await entrar()).toMatchObject({ jaEra: false, sala: { id } });
  expect(await naAna.ouviuDe('sala:membros-mudaram')).toMatchObject([{ membros: [{ id: bia.id }], sairam: [] }]);
  // Entering twice is harmless: the second answer says jaEra, and the room hears nothing because
  // nobody new arrived.
  expect([await entrar(), await naAna.ouviuDe('sala:membros-mudaram')]).toMatchObject([{ jaEra: true }, []]);
});

test('um feedback chega a quem fundou o lugar, e a tag a quem ajudou', async () => {
  const ana = api.pessoa('anae');
  const [naAna, noMod] = [await ana.ligar(), await mod.ligar()];
  await ana.pedir('POST', '/feedbacks', { tipo: 'ideia', texto: 'Um modo de cinema para as telas' });
  expect(await noMod.ouviuDe('feedback:novos')).toEqual([{ novos: 1 }]);
  expect((await mod.pedir('GET', '/auth/eu')).corpo.usuario).toMatchObject({ feedbacksNovos: 1 });
  const { feedbacks } = (await mod.pedir('GET', '/admin/feedbacks')).corpo as { feedbacks: { id: number }[] };
  const gostar = async () => (await mod.pedir('POST', `/admin/feedbacks/${feedbacks[0]?.id}/gostei`)).corpo;
  // Liking the same feedback again succeeds but is no longer new. The check further down expects a
  // single feedback:parceiro event for the two calls, so the repeat must stay silent.
  expect([await gostar(), await gostar()]).toEqual([
    { ok: true, novo: true, novos: 0 },
    { ok: true, novo: false, novos: 0 },
  ]);
  expect(await naAna.ouviuDe('feedback:parceiro')).toMatchObject([{ usuario: { id: 'anae', parceiro: true } }]);
  expect((await mod.pedir('DELETE', '/admin/feedbacks/parceiros/anae')).corpo).toEqual({ ok: true });
  expect(await naAna.ouviuDe('feedback:parceiro')).toMatchObject([{ usuario: { parceiro: false } }]);
  expect((await mod.pedir('DELETE', '/admin/feedbacks/999')).status).toBe(404);
});

test('quem vai embora leva o que publicou, e nada disso fica, nem as fotos', async () => {
  const [ana, bia] = [api.pessoa('anaf'), api.pessoa('biaf')];
  const antes = fotos().length;
  const deBia = await publicar(bia, { texto: 'fico' });
  // Each round adds two files, a photo and an original, which makes the 6 expected below, plus one
  // comment on bia's post that has to vanish along with ana.
  for (let n = 0; n < 3; n++) {
    const post = await publicar(ana, { texto: `n${n}`, comFoto: true });
    await ana.pedir('POST', `${post}/foto`, PNG, comoPng);
    await ana.pedir('POST', `${post}/original`, PNG, comoPng);
    await bia.pedir('POST', `${post}/curtir`);
    await ana.pedir('POST', `${deBia}/comentarios`, { texto: `c${n}` });
  }
  const { comunidade } = JSON.parse(JSON.stringify((await ana.pedir('GET', '/conta/dados')).corpo));
  expect(comunidade).toMatchObject({
    publicacoes: [{ texto: 'n0', com_foto: 1 }, {}, {}],
    comentarios: [{ publicacao: Number(deBia.split('/').at(-1)), texto: 'c0' }, {}, {}],
  });
  // The export gives dates as readable ISO text.
  expect(comunidade.publicacoes[0].criado_em).toMatch(/^\d{4}-\d\d-\d\dT/);
  expect(fotos().length).toBe(antes + 6);

  await api.contas.registro.excluir('anaf');
  // Removal has two stages. Right after excluir the comments must already be gone from the
  // preview; the files, the comment count and the account row are checked only after continuar has
  // finished the work.
  expect((await bia.pedir('GET', deBia)).corpo.post).toMatchObject({ previa: [] });
  await api.exclusoes.continuar();
  expect(fotos().length).toBe(antes);
  expect((await bia.pedir('GET', deBia)).corpo.post).toMatchObject({ comentarios: 0 });
  expect(api.db.prepare("SELECT 1 FROM usuarios WHERE id = 'anaf'").all()).toEqual([]);
});
