/*
 * Exercises the community through its public parts, against a database and a clock that the tests
 * move by hand. Tests that need people call `criar`, act as several of them by id, and compare
 * what each one sees before and after a block, a suspension, a report or a deletion. Refusals are
 * compared by their exact text, because several different causes must give the same answer. Direct
 * SQL sets up states such as suspensions or a crowded room, and the last two tests look at query
 * plans and query counts instead of results.
 */
import { expect, test } from 'vitest';
import { aceita, criarCenario, dizer } from '../../testes/cenario.ts';
import { Amigos } from '../amigos/index.ts';
import { Contas } from '../contas/index.ts';
import * as fundador from '../fundador.ts';
import { sorteio } from './descoberta.ts';
import { Comunidade, LIMITES } from './index.ts';

const HORA = 3_600_000;
const SUSPENSA = 'Sua conta está suspensa da Comunidade por violar os Termos de Uso.';
const SEM_PUBLICACAO = 'Publicação não encontrada.';

/** Pessoas que se chamam pelo próprio id; "mod" modera. */
function criar(...pessoas: string[]) {
  // One clock is handed to the scenario, the accounts, the friendships and the community, so
  // `avancar` moves time for all of them together.
  let relogio = 1_000_000_000_000;
  const now = () => relogio;
  const { db, consultas, salas, entrar, sala } = criarCenario(now);
  const inserir = db.prepare(
    `INSERT INTO usuarios (id, email, usuario, codigo, senha_hash, cor, criado_em) VALUES (?, ?, ?, ?, '!', '#000', 0)`,
  );
  // The codes follow the order of the list: "mod" gets 10000, the first person 10001, the second
  // 10002. The moderation queue shows a reporter with that code.
  for (const [n, id] of ['mod', ...pessoas].entries()) inserir.run(id, `${id}@y.test`, id, String(10_000 + n));
  // `ehModerador` asks this module without passing a database, so it has to be pointed at the one
  // of the current test.
  fundador.configurar({ db, email: 'mod@y.test' });
  const contas = new Contas(db, { now });
  const comunidade = new Comunidade(db, { contas, salas, now });
  // A refusal throws here, so a broken setup stops the test at once instead of handing on a
  // missing id. With `comFoto` the publication stays waiting for its photo.
  const publicar = (quem: string, texto = 'oi', comFoto = false): number => {
    const publicada = comunidade.publicacoes.publicar(quem, texto, { comFoto });
    if (!publicada.ok) throw new Error(publicada.erro);
    return publicada.post.id;
  };
  const comentar = (post: number, quem: string, texto = 'legal', respostaA?: number): number => {
    const comentado = comunidade.conversa.comentar(post, quem, texto, { respostaA });
    if (!comentado.ok) throw new Error(comentado.erro);
    return comentado.comentario.id;
  };
  // Reads the first page only, at most 12 publications; an absence proves something only while the
  // test has no more than that.
  const noMural = (quem: string) => new Set(comunidade.descoberta.mural(quem).posts.map(({ id }) => id));
  const avancar = (ms: number) => {
    relogio += ms;
  };
  const amigos = new Amigos(db, { now });
  return { db, consultas, salas, entrar, sala, contas, comunidade, amigos, publicar, comentar, noMural, avancar };
}

test('a sorte de uma publicação é sempre a mesma para a mesma semente', () => {
  // Exact values, not ranges: a change in the arithmetic fails here even if the results still look
  // random. Neighbouring ids must land far apart, as 7 and 8 do with 0.44 and 0.99.
  const casos = [
    [0, 0, 0],
    [1, 1, 0.11688531329855323],
    [12345, 7, 0.44498556456528604],
    [12345, 8, 0.9916931914631277],
  ] as const;
  for (const [semente, id, valor] of casos) expect(sorteio(semente, id)).toBe(valor);
});

test('o mural continua de onde parou, sem repetir nem esquecer, e a conversa puxa para cima', () => {
  const { db, comunidade, publicar, avancar } = criar('ana', 'bia', 'caio');
  // With 25 hours between publications and two authors taking turns, nobody comes near the daily
  // limit. The ids are collected in creation order, which the sorted comparison below depends on.
  const feitos = Array.from({ length: 30 }, (_, n) => {
    avancar(25 * HORA);
    return publicar(n % 2 ? 'ana' : 'bia', `p${n}`);
  });
  const ler = (semente: number, pular: number) => comunidade.descoberta.mural('caio', { semente, pular });
  // The same seed on the three calls keeps one order, so skipping 0, 12 and 24 cuts 30
  // publications into 12, 12 and 6.
  const paginas = [0, 12, 24].map((pular) => ler(7, pular));
  const lidos = paginas.flatMap(({ posts }) => posts.map(({ id }) => id));
  // Comparing the full sorted list catches both a publication that repeats across pages and one
  // that none of them shows.
  expect(lidos.toSorted((a, b) => a - b)).toEqual(feitos);
  expect(paginas.map(({ posts, temMais }) => [posts.length, temMais])).toEqual([
    [12, true],
    [12, true],
    [6, false],
  ]);
  expect(ler(7, 30)).toEqual({ posts: [], temMais: false });
  // Sem semente vale 0, e com 2^32 a mais é a mesma.
  const primeiros = (semente?: number) => comunidade.descoberta.mural('caio', { semente }).posts.map(({ id }) => id);
  expect(primeiros()).toEqual(primeiros(Number.NaN));
  expect(primeiros(7)).toEqual(primeiros(7 + 2 ** 32));
  expect(primeiros(8)).not.toEqual(primeiros(7));

  // Um ano depois, só a sorte e a conversa contam.
  avancar(365 * 24 * HORA);
  // The publication in the very last place receives 40 likes and has to climb into the first two
  // pages, that is, the first 24 places.
  const ultimo = ler(7, 24).posts.at(-1)?.id ?? 0;
  const curtir = db.prepare('INSERT INTO post_curtidas VALUES (?, ?, 0)');
  // The likes come from 40 different accounts, x1 to x40, since one person's like counts once.
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 40)
    INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em) SELECT 'x' || i, i, i, '!', '#000', 0 FROM n`);
  for (let n = 1; n <= 40; n++) curtir.run(ultimo, `x${n}`);
  expect(
    ler(7, 0)
      .posts.concat(ler(7, 12).posts)
      .map(({ id }) => id),
  ).toContain(ultimo);
});

test('cada pessoa vê só o que pode: suspensos, bloqueados, escondidos, denunciados e o que espera a foto', () => {
  const { db, comunidade, amigos, publicar, comentar, noMural } = criar('ana', 'bia', 'caio', 'dora');
  // `ana` has a publication of her own and a comment on `bia`'s, which `caio` answered. Whatever
  // hides `ana` must therefore remove her publication, her comment and also the answer by `caio`.
  const post = publicar('ana');
  const naBia = publicar('bia');
  const comentario = comentar(naBia, 'ana', 'eu aqui');
  const resposta = comentar(naBia, 'caio', 'oi, ana', comentario);
  // Looks for `ana` by each route through which she could show up. `publicacoes` comes from the
  // profile summary and stays 1 in the cases below, even where the list of publications is empty.
  const vistos = (quem: string) => {
    const pagina = comunidade.publicacoes.doAutor('ana', quem);
    return {
      mural: noMural(quem).has(post),
      sozinho: comunidade.publicacoes.post(post, quem) !== null,
      daAutora: pagina.posts.length === 1,
      publicacoes: pagina.resumo.publicacoes,
      comentarios: comunidade.conversa.comentarios(naBia, quem)?.map(({ id }) => id),
      previa: comunidade.publicacoes.post(naBia, quem)?.previa.map(({ id }) => id),
    };
  };
  const tudo = {
    mural: true,
    sozinho: true,
    daAutora: true,
    publicacoes: 1,
    comentarios: [comentario, resposta],
    previa: [comentario, resposta],
  };
  // Uma resposta some com o comentário que abriu a conversa.
  const semAna = { mural: false, sozinho: false, daAutora: false, comentarios: [], previa: [] };
  expect(vistos('caio')).toEqual(tudo);

  // A block is tried in both directions, and the outcome for `caio` has to be the same whoever
  // made it.
  for (const [quem, outra] of [
    ['caio', 'ana'],
    ['ana', 'caio'],
  ] as const) {
    amigos.bloquear(quem, outra);
    expect(vistos('caio')).toEqual({ ...tudo, ...semAna });
    // Seen by `ana`, her own comment remains and the answer by `caio` goes.
    expect(comunidade.conversa.comentarios(naBia, 'ana')?.map(({ id }) => id)).toEqual([comentario]);
    amigos.desbloquear(quem, outra);
  }

  // Suspensa, a autora também não vê o que é dela; tudo volta depois.
  db.exec("UPDATE usuarios SET banido = 'comunidade' WHERE id = 'ana'");
  // The moderator gets no exception: `sumidas` is part of `longe` and does not depend on who is
  // reading.
  for (const quem of ['ana', 'caio', 'mod']) expect(vistos(quem)).toEqual({ ...tudo, ...semAna });
  db.exec("UPDATE usuarios SET banido = NULL WHERE id = 'ana'");

  // Esconder não é bloquear: os comentários ficam.
  expect(aceita(comunidade.pessoas.naoMeInteressa('caio', 'ana'))).toBe(true);
  // Hidden authors enter `escondidas` but not `longe`, and the filter for comments looks at
  // `longe`.
  expect(vistos('caio')).toEqual({ ...tudo, mural: false, sozinho: false, daAutora: false });
  expect(comunidade.pessoas.ocultos('caio')).toMatchObject([{ id: 'ana' }]);
  // `toMatchObject` accepts extra properties, so the absence of the bio needs its own check.
  expect(comunidade.pessoas.ocultos('caio')[0]).not.toHaveProperty('bio');
  comunidade.pessoas.naoMeInteressa('caio', 'ana', false);
  expect(vistos('caio')).toEqual(tudo);
  // Oneself, an unknown id and an empty id all get the same refusal.
  for (const alvo of ['caio', 'ninguém', '']) {
    expect(aceita(comunidade.pessoas.naoMeInteressa('caio', alvo))).toBe('Pessoa não encontrada.');
  }

  // Quem denuncia não a vê mais, decida-se o que for.
  comunidade.moderacao.denunciar(post, 'caio', { motivo: 'golpe' });
  comunidade.moderacao.moderar(post, 'mod', 'manter');
  expect(vistos('caio')).toEqual({ ...tudo, mural: false, sozinho: false, daAutora: false });
  // `denunciadas` is worked out for each reader, so a report by `caio` changes nothing for `dora`.
  expect(vistos('dora')).toEqual(tudo);

  // Uma conta excluída some na hora, antes de sair do banco.
  new Contas(db).registro.excluir('ana');
  expect(vistos('dora')).toEqual({ ...tudo, ...semAna });
});

test('publicar tem limite por dia, e uma publicação com foto espera por ela uma hora', () => {
  const { db, comunidade, publicar, noMural, avancar } = criar('ana', 'bia');
  // Blank text is refused only when no photo is announced; the next publication has no text either
  // and passes.
  expect(dizer(comunidade.publicacoes.publicar('ana', '  '), 'post')).toBe(
    'Escreva alguma coisa ou escolha uma foto para publicar.',
  );
  const post = publicar('ana', '', true);
  // While the photo is awaited the author can open the publication by id, but nobody else can, and
  // it is in neither the mural nor her own profile list.
  expect([comunidade.publicacoes.post(post, 'ana')?.texto, comunidade.publicacoes.post(post, 'bia')]).toEqual([
    '',
    null,
  ]);
  expect([noMural('ana').has(post), comunidade.publicacoes.doAutor('ana', 'ana').posts]).toEqual([false, []]);

  // Cada foto chega uma vez, na ordem, e só de quem publicou.
  const anexar = {
    foto: (quem: string) => dizer(comunidade.publicacoes.anexarFoto(post, quem, 'post/a.webp'), 'post'),
    original: (quem: string) => dizer(comunidade.publicacoes.anexarOriginal(post, quem, 'post/b.jpg'), 'post'),
  };
  // Two different causes, one answer: `bia` is not the author, and the original cannot come before
  // the photo.
  expect([anexar.foto('bia'), anexar.original('ana')]).toEqual([SEM_PUBLICACAO, SEM_PUBLICACAO]);
  expect(comunidade.publicacoes.esperandoFoto(post, 'ana')).toBe(true);
  expect(anexar.foto('ana')).toMatchObject({ imagem: 'post/a.webp', original: null });
  // Attaching the photo moves the wait from the photo to the original, and from then on a second
  // photo is refused.
  expect([
    comunidade.publicacoes.esperandoFoto(post, 'ana'),
    comunidade.publicacoes.esperandoOriginal(post, 'ana'),
  ]).toEqual([false, true]);
  expect([anexar.foto('ana'), anexar.original('bia')]).toEqual([SEM_PUBLICACAO, SEM_PUBLICACAO]);
  expect(anexar.original('ana')).toMatchObject({ original: 'post/b.jpg' });
  expect([anexar.original('ana'), noMural('bia').has(post)]).toEqual([SEM_PUBLICACAO, true]);

  const esquecida = publicar('ana', 'com foto', true);
  // The limit is strict: at exactly 3 600 000 ms the publication still stands, and one millisecond
  // later it is removed.
  avancar(LIMITES.esperaDaFotoMs);
  expect(comunidade.publicacoes.limparPendentes()).toBe(0);
  avancar(1);
  expect([comunidade.publicacoes.limparPendentes(), comunidade.publicacoes.post(esquecida, 'ana')]).toEqual([1, null]);

  // Suspensa enquanto a foto chegava.
  const tarde = publicar('ana', '', true);
  db.exec("UPDATE usuarios SET banido = 'comunidade' WHERE id = 'ana'");
  expect(dizer(comunidade.publicacoes.anexarFoto(tarde, 'ana', 'post/c.webp'), 'post')).toBe(SEM_PUBLICACAO);
  expect(dizer(comunidade.publicacoes.publicar('ana', 'oi'), 'post')).toBe(SUSPENSA);

  // All 20 are published at the same instant, so they leave the count together.
  for (let n = 0; n < LIMITES.postsPorDia; n++) publicar('bia');
  const cheio = 'Você já publicou bastante hoje. Volte amanhã.';
  expect(dizer(comunidade.publicacoes.publicar('bia', 'mais uma'), 'post')).toBe(cheio);
  // The day is a sliding window of 24 hours, not a calendar date: one millisecond short is still
  // refused, and the full 24 hours let the next one through.
  avancar(24 * HORA - 1);
  expect(dizer(comunidade.publicacoes.publicar('bia', 'mais uma'), 'post')).toBe(cheio);
  avancar(1);
  expect(publicar('bia', 'x'.repeat(1001))).toBeGreaterThan(0);
  expect(comunidade.publicacoes.doAutor('bia', 'ana')).toMatchObject({ temMais: true, resumo: { publicacoes: 21 } });
  const [nova] = comunidade.publicacoes.doAutor('bia', 'ana').posts;
  // A text that is too long is cut on publishing instead of being refused.
  expect(nova?.texto.length).toBe(LIMITES.post);
  // The second page starts below the last id of the first. There are 20 + 1 = 21 publications, so
  // 21 - 12 = 9 remain.
  const segunda = comunidade.publicacoes.doAutor('bia', 'ana', {
    antesDe: comunidade.publicacoes.doAutor('bia', 'ana').posts.at(-1)?.id,
  });
  expect([segunda.posts.length, segunda.temMais]).toEqual([9, false]);
});

test('curtir e reagir avisam uma vez só, e voltar atrás leva o aviso', () => {
  const { db, comunidade, amigos, publicar, comentar } = criar('ana', 'bia', 'caio');
  const post = publicar('ana');
  const avisos = () => comunidade.atividade.avisos('ana').map(({ tipo, de, emoji }) => [tipo, de.id, emoji]);
  const curtir = (quem: string, sim = true) => dizer(comunidade.conversa.curtir(post, quem, sim), 'aviso');
  const reagir = (quem: string, emoji: string) => dizer(comunidade.conversa.reagir(post, quem, emoji), 'aviso');

  // Liking what is one's own is accepted but makes no notice, because recipient and author are the
  // same.
  expect(curtir('ana')).toBeNull();
  expect(curtir('bia')).toMatchObject({ tipo: 'curtida', lido: false, de: { id: 'bia' }, post: { id: post } });
  // A segunda não devolve o aviso de outra pessoa.
  expect([curtir('caio') !== null, curtir('bia'), avisos().length]).toEqual([true, null, 2]);
  expect([curtir('bia', false), avisos()]).toEqual([null, [['curtida', 'caio', null]]]);
  // The author's own like counts even without a notice, so `ana` and `caio` make 2 after `bia`
  // takes hers back.
  expect(comunidade.publicacoes.post(post, 'bia')).toMatchObject({ curti: false, curtidas: 2 });
  expect(dizer(comunidade.conversa.curtir(999, 'bia', true), 'post')).toBe(SEM_PUBLICACAO);
  curtir('caio', false);

  expect(reagir('bia', 'oi')).toBe('Reação inválida.');
  expect(reagir('bia', '🎉')).toMatchObject({ tipo: 'reacao', emoji: '🎉', noComentario: false, comentario: null });
  // The second emoji adds a reaction but no second notice. Sending 🎉 again takes that reaction
  // off, yet the notice stays, still showing 🎉, because `bia` has 👍 left.
  expect([reagir('bia', '👍'), reagir('bia', '🎉'), avisos()]).toEqual([null, null, [['reacao', 'bia', '🎉']]]);
  reagir('caio', '👍');
  expect(comunidade.publicacoes.post(post, 'ana')?.reacoes).toEqual([
    {
      emoji: '👍',
      usuarios: [
        { id: 'bia', usuario: 'bia' },
        { id: 'caio', usuario: 'caio' },
      ],
    },
  ]);
  // This removes the last reaction by `bia` on the publication, and only now does her notice go.
  reagir('bia', '👍');
  expect(avisos()).toEqual([['reacao', 'caio', '👍']]);

  // No post e num comentário dele são dois lugares.
  const comentario = comentar(post, 'ana', 'c'.repeat(300));
  const noComentario = comunidade.conversa.reagirAoComentario(comentario, 'caio', '👍');
  expect(noComentario).toMatchObject({ autorId: 'ana', aviso: { noComentario: true, comentario: 'c'.repeat(140) } });
  expect(avisos().length).toBe(2);
  // Taking back the reaction on the publication must leave the notice about the comment alone.
  reagir('caio', '👍');
  expect(comunidade.atividade.avisos('ana')).toMatchObject([{ noComentario: true }]);

  const emojis = [...'🍎🍊🍋🍌🍉🍇🍓🍒🍑🍍🥝🍅🥑🍆🥔🥕🌽🥒🥬🥦'];
  // The limit is on different emojis per item, and no reactions are left on the publication at
  // this point. Spreading the string splits it by code point, so each emoji counts once. With 20
  // in place a new one is refused, while one already there can still gain people.
  expect(emojis.length).toBe(LIMITES.reacoesPorItem);
  for (const emoji of emojis) reagir('bia', emoji);
  expect(reagir('caio', '🔥')).toBe('Já tem reações demais aqui.');
  expect(reagir('caio', '🍎')).toMatchObject({ emoji: '🍎' });

  // De quem se escondeu ou bloqueou não vem aviso novo.
  db.exec('DELETE FROM comunidade_avisos');
  comunidade.pessoas.naoMeInteressa('ana', 'bia');
  // The like itself goes through, and null only means that no notice was made. After the block
  // below, `caio` cannot see the publication at all, so his like is refused.
  expect([curtir('bia'), avisos()]).toEqual([null, []]);
  amigos.bloquear('caio', 'ana');
  expect([curtir('caio'), avisos()]).toEqual([SEM_PUBLICACAO, []]);
});

test('um comentário que não se vê não existe: nem para reagir, nem para responder, nem num aviso', () => {
  const { comunidade, amigos, publicar, comentar } = criar('ana', 'bia', 'caio', 'dora');
  const { conversa, atividade } = comunidade;
  const post = publicar('dora');
  const daAna = comentar(post, 'ana');
  const deCaio = comentar(post, 'caio', 'resposta', daAna);
  const daBia = comentar(post, 'bia', 'eu também', daAna);
  // Tries both a reaction and an answer on each of the three comments, giving one pair of results
  // per comment.
  const feito = (quem: string) =>
    [daAna, deCaio, daBia].map((id) => [
      aceita(conversa.reagirAoComentario(id, quem, '👍')),
      aceita(conversa.comentar(post, quem, 'oi', { respostaA: id })),
    ]);
  const nada = ['Comentário não encontrado.', 'Esse comentário não existe mais.'];
  amigos.bloquear('ana', 'bia');
  // Even her own answer is out of reach for `bia`: it hangs from a comment by `ana`, and the
  // filter looks at the author of the parent too.
  expect(feito('bia')).toEqual([nada, nada, nada]);
  expect(feito('caio')).toEqual(Array(3).fill([true, true]));
  // `caio` has just reacted to and answered the comment by `bia`, but she can no longer see that
  // comment, so she hears of neither.
  expect(atividade.avisos('bia')).toEqual([]);
  const contados = (quem: string) => [
    comunidade.publicacoes.post(post, quem)?.comentarios,
    conversa.comentarios(post, quem)?.length,
  ];
  // There are 3 comments from the setup plus the 3 answers by `caio`, all in the conversation
  // opened by `ana`. That leaves 6 for him and 0 for `bia`, in the counter as well as in the list.
  expect([contados('bia'), contados('caio')]).toEqual([
    [0, 0],
    [6, 6],
  ]);

  // A dona da publicação também não sabe do que se responde a quem ela bloqueou.
  amigos.bloquear('dora', 'ana');
  // Brings the count to zero, so the next numbers come from the two comments that follow. The
  // first is under `ana`, now blocked; the second stands by itself.
  atividade.marcarAvisosLidos('dora');
  comentar(post, 'caio', 'de novo', daAna);
  expect(atividade.avisosNaoLidos('dora')).toBe(0);
  comentar(post, 'caio', 'à parte');
  expect(atividade.avisosNaoLidos('dora')).toBe(1);
});

test('os comentários têm um nível de respostas, e cada pessoa envolvida recebe um aviso', () => {
  const { db, comunidade, publicar, comentar } = criar('ana', 'bia', 'caio');
  const post = publicar('ana');
  const deBia = comentar(post, 'bia');
  // Two people are concerned: the owner of the publication is told of a comment, and the person
  // answered is told of an answer. The spaces around the text are removed.
  const resposta = comunidade.conversa.comentar(post, 'caio', ' concordo ', { respostaA: deBia });
  expect(resposta).toMatchObject({
    comentario: { texto: 'concordo', pai_id: deBia, autor: { id: 'caio' }, reacoes: [], possoApagar: true },
    post: { comentarios: 2, previa: [{ id: deBia }, { usuario: 'caio' }] },
    donoId: 'ana',
    aviso: { tipo: 'comentario', comentario: 'concordo' },
    resposta: { usuarioId: 'bia', aviso: { tipo: 'resposta' } },
  });
  const deCaio = resposta.ok ? resposta.comentario.id : 0;
  // Uma resposta a uma resposta fica na mesma conversa; quem publicou e foi respondido recebe um aviso só.
  const daAna = comunidade.conversa.comentar(post, 'ana', 'eu também', { respostaA: deCaio });
  // The parent is the comment that opened the conversation, while the notice goes to `caio`, who
  // was actually answered. `aviso` is null because the owner wrote this one herself.
  expect(daAna).toMatchObject({ comentario: { pai_id: deBia }, aviso: null, resposta: { usuarioId: 'caio' } });
  const paraAna = daAna.ok ? daAna.comentario.id : 0;
  // `ana` is both owner and person answered, so the single notice comes in `aviso`, with the type
  // of an answer, and `resposta` stays null.
  expect(comunidade.conversa.comentar(post, 'bia', 'oba', { respostaA: paraAna })).toMatchObject({
    aviso: { tipo: 'resposta' },
    resposta: null,
  });
  // Newest first: the answer by `bia`, the comment by `caio`, then the first comment by `bia`.
  expect(comunidade.atividade.avisos('ana').map(({ tipo }) => tipo)).toEqual(['resposta', 'comentario', 'comentario']);
  expect(comunidade.atividade.avisosNaoLidos('ana')).toBe(3);
  comunidade.atividade.marcarAvisosLidos('ana');
  expect([comunidade.atividade.avisosNaoLidos('ana'), comunidade.atividade.avisos('ana')[0]?.lido]).toEqual([0, true]);

  // A second publication is needed for the third refusal below: `deBia` still exists, but in the
  // other one, and an answer cannot cross from one publication to another.
  const outro = publicar('ana');
  const recusas: [string, unknown, number | undefined, string][] = [
    ['bia', ' ', undefined, 'Escreva alguma coisa para comentar.'],
    ['bia', 'oi', 999, 'Esse comentário não existe mais.'],
    ['bia', 'oi', deBia, 'Esse comentário não existe mais.'],
  ];
  for (const [quem, texto, respostaA, erro] of recusas) {
    expect(dizer(comunidade.conversa.comentar(outro, quem, texto, { respostaA }), 'post')).toBe(erro);
  }
  db.exec("UPDATE usuarios SET banido = 'comunidade' WHERE id = 'bia'");
  expect(dizer(comunidade.conversa.comentar(outro, 'bia', 'oi'), 'post')).toBe(SUSPENSA);
  // Os avisos de quem foi suspenso saem da lista, e contam até serem lidos.
  expect(comunidade.atividade.avisos('ana').map(({ de }) => de.id)).toEqual(['caio']);
  db.exec("UPDATE usuarios SET banido = NULL WHERE id = 'bia'");

  // Quem abriu a conversa a leva inteira.
  expect(dizer(comunidade.conversa.apagarComentario(deBia, 'caio'), 'post')).toBe(
    'Você não pode apagar esse comentário.',
  );
  // `ana` may delete a comment by someone else because the publication is hers; having answered it
  // gave `caio` no such right. The answers go with it, and so do the notices about them.
  expect(dizer(comunidade.conversa.apagarComentario(deBia, 'ana'), 'post')).toMatchObject({
    comentarios: 0,
    previa: [],
  });
  expect([comunidade.atividade.avisos('ana'), comunidade.atividade.avisos('bia')]).toEqual([[], []]);
  expect(dizer(comunidade.conversa.apagarComentario(deBia, 'ana'), 'post')).toBe('Comentário não encontrado.');

  // The deletion above left no comments, so exactly 200 fit and the next one is refused.
  for (let n = 0; n < LIMITES.comentariosPorPost; n++) comentar(post, 'bia');
  expect(dizer(comunidade.conversa.comentar(post, 'caio', 'oi'), 'post')).toBe(
    'Essa publicação já tem comentários demais.',
  );
});

test('três pessoas tiram uma publicação do ar, e quem modera decide o que acontece com ela e com quem a fez', () => {
  const { db, contas, comunidade, publicar, noMural } = criar('ana', 'bia', 'caio', 'dora', 'eva', 'fabio', 'gil');
  // Returns `ocultada`, which is true just for the report that takes the publication off the air,
  // or the text of the refusal.
  const denunciar = (post: number, quem: string, motivo = 'golpe') =>
    dizer(comunidade.moderacao.denunciar(post, quem, { motivo, detalhe: ' veja ' }), 'ocultada');
  const post = publicar('ana', 't'.repeat(400));
  expect(denunciar(post, 'bia', 'feio')).toBe('Escolha o motivo da denúncia.');
  expect(denunciar(post, 'ana')).toBe('Essa publicação é sua — você pode apagá-la.');
  expect([denunciar(999, 'bia'), denunciar(publicar('ana', '', true), 'bia')]).toEqual([
    SEM_PUBLICACAO,
    SEM_PUBLICACAO,
  ]);
  // A mesma pessoa conta uma vez.
  expect(['bia', 'bia', 'caio', 'caio', 'dora', 'eva'].map((quem) => denunciar(post, quem))).toEqual([
    false,
    false,
    false,
    false,
    true,
    false,
  ]);
  // Off the air, it leaves the mural of its author as well; she still finds it in her profile,
  // marked as under analysis.
  expect([noMural('fabio').has(post), noMural('ana').has(post)]).toEqual([false, false]);
  expect(comunidade.publicacoes.doAutor('ana', 'ana').posts).toMatchObject([{ id: post, emAnalise: true }]);
  expect(comunidade.publicacoes.doAutor('ana', 'fabio')).toMatchObject({ posts: [], resumo: { publicacoes: 1 } });

  const grave = publicar('fabio');
  denunciar(grave, 'gil', 'menores');
  expect([comunidade.moderacao.filaDeModeracao('ana'), comunidade.moderacao.banidos('ana')]).toEqual([null, null]);
  // A grave reason goes ahead of the number of reports: one report on `grave` comes before four on
  // `post`, even though `grave` is still on the air.
  expect(comunidade.moderacao.filaDeModeracao('mod')).toMatchObject([
    { post: { id: grave, foraDoAr: false }, grave: true, reincidencias: 0 },
    {
      post: { id: post, foraDoAr: true, autor: { id: 'ana' } },
      grave: false,
      denuncias: [
        { motivo: 'golpe', motivoNome: 'Golpe, fraude ou spam', detalhe: 'veja', por: 'bia#10002' },
        {},
        {},
        {},
      ],
    },
  ]);

  const moderar = (qual: number, acao: string, quem = 'mod') =>
    comunidade.moderacao.moderar(qual, quem, acao, ' chega ');
  // Someone who does not moderate gets the answer for a missing publication, not one about
  // permissions.
  expect(dizer(moderar(post, 'manter', 'bia'), 'banimento')).toBe(SEM_PUBLICACAO);
  expect(dizer(moderar(post, 'esconder'), 'banimento')).toBe('Ação inválida.');
  expect(moderar(post, 'manter')).toEqual({ ok: true, imagens: [], autorId: 'ana', banimento: null });
  // Back on the air for `fabio`, but not for `bia`, who reported it. The 1 still pending is
  // `grave`.
  expect([noMural('fabio').has(post), noMural('bia').has(post), comunidade.moderacao.denunciasPendentes()]).toEqual([
    true,
    false,
    1,
  ]);
  // Os mesmos não a tiram de novo.
  expect(['bia', 'caio', 'dora', 'fabio'].map((quem) => denunciar(post, quem))).toEqual([false, false, false, false]);

  // A publicação sai, a denúncia fica, com o começo do texto.
  db.prepare("UPDATE posts SET imagem = 'post/a.webp', original = 'post/b.png' WHERE id = ?").run(post);
  // Both file names are handed back, the photo and the original.
  expect(moderar(post, 'suspender')).toMatchObject({ imagens: ['post/a.webp', 'post/b.png'], banimento: 'comunidade' });
  // The report outlives the publication: its link becomes null, and of the 400 characters of text
  // it keeps the first 300.
  expect(
    db
      .prepare("SELECT post_id, resolucao, length(trecho) AS n FROM post_denuncias WHERE denunciante_id = 'fabio'")
      .get(),
  ).toEqual({ post_id: null, resolucao: 'suspender', n: 300 });
  expect(comunidade.moderacao.banidos('mod')).toMatchObject([
    { id: 'ana', banido: 'comunidade', banido_motivo: 'chega' },
  ]);
  expect(aceita(comunidade.moderacao.desbanir('ana', 'bia'))).toBe('Pessoa não encontrada.');
  expect(aceita(comunidade.moderacao.desbanir('ana', 'mod'))).toBe(true);
  expect(aceita(comunidade.moderacao.desbanir('ana', 'mod'))).toBe('Pessoa não encontrada.');
  const outra = publicar('ana');
  denunciar(outra, 'bia');
  // Lifting the suspension does not clear the record: the publication removed with it still counts
  // once against `ana`.
  expect(comunidade.moderacao.filaDeModeracao('mod')?.find(({ post: { id } }) => id === outra)?.reincidencias).toBe(1);

  // Quem denunciou e excluiu a conta não deixa a publicação fora do ar sem ninguém que decida.
  const calada = publicar('gil');
  for (const quem of ['bia', 'caio', 'dora']) denunciar(calada, quem);
  db.exec("DELETE FROM usuarios WHERE id IN ('bia', 'caio', 'dora')");
  const naFila = () => comunidade.moderacao.filaDeModeracao('mod')?.find(({ post: { id } }) => id === calada);
  // Taken before the decision because `grave` is still waiting too; only the difference of 1
  // belongs to `calada`.
  const esperam = comunidade.moderacao.denunciasPendentes();
  expect(naFila()).toMatchObject({ post: { foraDoAr: true }, denuncias: [] });
  moderar(calada, 'manter');
  expect([naFila(), noMural('fabio').has(calada), esperam - comunidade.moderacao.denunciasPendentes()]).toEqual([
    undefined,
    true,
    1,
  ]);

  // Banir fecha as sessões e cala o telefone; suspender, não.
  for (const quem of ['ana', 'fabio']) {
    contas.sessoes.criarSessao(quem);
    db.prepare(
      "INSERT INTO push_inscricoes (endpoint, usuario_id, p256dh, auth, criado_em) VALUES (?, ?, 'x', 'x', 0)",
    ).run(quem, quem);
  }
  const aberta = (quem: string) => [
    contas.sessoes.sessoesDe(quem).length,
    db.prepare('SELECT 1 FROM push_inscricoes WHERE usuario_id = ?').all(quem).length,
  ];
  moderar(outra, 'suspender');
  moderar(grave, 'banir');
  expect([aberta('ana'), aberta('fabio'), contas.banimento('fabio')]).toEqual([[1, 1], [0, 0], 'conta']);

  const doMod = publicar('mod');
  expect(dizer(moderar(doMod, 'banir'), 'banimento')).toBe('Não dá para suspender a conta de moderação.');
  // The refused ban left the publication in place, so it can still be removed, without any
  // penalty.
  expect(moderar(doMod, 'remover')).toMatchObject({ ok: true, banimento: null });
});

test('uma decisão que não se completa não muda nada', () => {
  const { db, comunidade, publicar } = criar('ana', 'bia');
  const post = publicar('ana');
  comunidade.moderacao.denunciar(post, 'bia', { motivo: 'golpe' });
  // The trigger makes the update of the account fail in the middle of the decision. Whatever had
  // been done to the publication and its report has to be rolled back with it: the report is still
  // pending and the publication can still be read.
  db.exec("CREATE TRIGGER falha BEFORE UPDATE OF banido ON usuarios BEGIN SELECT raise(ABORT, 'cheio'); END");
  expect(dizer(comunidade.moderacao.moderar(post, 'mod', 'banir'), 'banimento')).toBe(
    'Não consegui aplicar a decisão.',
  );
  expect([comunidade.moderacao.denunciasPendentes(), comunidade.publicacoes.post(post, 'ana')?.id]).toEqual([1, post]);
});

test('só o dono abre a sala, e quem entra por ela respeita os limites de sempre', () => {
  const { db, comunidade, entrar, sala, salas } = criar('ana', 'bia');
  entrar('s', 'ana', 'admin');
  const abrir = (quem: string, opcoes: { publica?: boolean; descricao?: string }, id = 's') =>
    dizer(comunidade.vitrine.definirVitrine(id, quem, opcoes), 'sala');
  // `ana` is an admin of the room, and that is not enough.
  expect(abrir('ana', { publica: true })).toBe('Só o dono decide se a sala aparece nas Salas abertas.');
  sala('conversa', 'dm');
  // A private conversation and a room that does not exist get the same answer.
  expect([abrir('dona', {}, 'conversa'), abrir('dona', {}, 'x')]).toEqual(Array(2).fill('Sala não encontrada.'));
  const fechada = 'Essa sala não está mais aberta ao público.';
  expect(dizer(comunidade.vitrine.entrar('s', 'bia'), 'jaEra')).toBe(fechada);
  expect(abrir('dona', { publica: true, descricao: ' 100% AÇÃO_livre ' })).toMatchObject({
    publica: 1,
    descricao: '100% AÇÃO_livre',
  });

  const achar = (q?: string) => comunidade.vitrine.salasAbertas('bia', { q }).map(({ id }) => id);
  // `%` and `_` are searched as plain characters, and both are in the description; as a wildcard,
  // `l_vre` would have found "livre". Case and accents do not matter, so "acao" finds "AÇÃO".
  const procuras = ['', '%', '_', '0% a', 'ação', 'acao', 'livre', 'l_vre', 'nada'];
  expect(procuras.map((q) => achar(q).length)).toEqual([1, 1, 1, 1, 1, 1, 1, 0, 0]);
  expect(comunidade.vitrine.salasAbertas('bia')).toMatchObject([{ membros: 2, souMembro: false }]);

  expect(dizer(comunidade.vitrine.entrar('s', 'bia'), 'jaEra')).toBe(false);
  expect([dizer(comunidade.vitrine.entrar('s', 'bia'), 'jaEra'), salas.papelDe('s', 'bia')]).toEqual([true, 'membro']);
  // A porta aberta não é para quem foi posto fora.
  salas.membros.remover('s', 'dona', 'ana');
  expect(dizer(comunidade.vitrine.entrar('s', 'ana'), 'jaEra')).toBe('Você só volta a esta sala com um convite novo.');

  // Suspenso, o dono ainda a tira e a descreve; ela some da lista e volta depois.
  db.exec("UPDATE usuarios SET banido = 'comunidade' WHERE id = 'dona'");
  expect([achar(), abrir('dona', { publica: true })]).toEqual([[], SUSPENSA]);
  // Closing the room is allowed during the suspension, and a blank description is stored as null.
  expect(abrir('dona', { publica: false, descricao: '  ' })).toMatchObject({ publica: 0, descricao: null });
  db.exec("UPDATE usuarios SET banido = NULL WHERE id = 'dona'");
  // The list is still empty because the owner closed the room meanwhile, yet `bia` keeps her place
  // in it.
  expect([achar(), salas.ehMembro('s', 'bia')]).toEqual([[], true]);

  abrir('dona', { publica: true });
  // With 500 accounts besides the ones already there, the room can be filled to its limit and
  // still leave someone outside.
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 500)
    INSERT INTO usuarios (id, email, usuario, senha_hash, cor, criado_em) SELECT 'x' || i, i, i, '!', '#000', 0 FROM n`);
  const lotar = db.prepare(
    'INSERT INTO membros (sala_id, usuario_id, entrou_em) SELECT ?, id, 0 FROM usuarios LIMIT ?',
  );
  db.exec("DELETE FROM membros WHERE sala_id = 's'");
  lotar.run('s', 500);
  // The LIMIT above has no order, so who got in is not fixed; the person left out has to be looked
  // up.
  const ultima = db
    .prepare<{ id: string }>(
      "SELECT id FROM usuarios WHERE id NOT IN (SELECT usuario_id FROM membros WHERE sala_id = 's')",
    )
    .get();
  expect(dizer(comunidade.vitrine.entrar('s', ultima?.id ?? ''), 'jaEra')).toBe('Essa sala está cheia.');
  // Emptied so that the next refusal cannot come from the room being full. It also takes out
  // `bia`, whose 50 other rooms are then the only obstacle.
  db.exec("DELETE FROM membros WHERE sala_id = 's'");
  for (let n = 0; n < 50; n++) {
    sala(`s${n}`);
    entrar(`s${n}`, 'bia');
  }
  expect(dizer(comunidade.vitrine.entrar('s', 'bia'), 'jaEra')).toBe('Você já participa de salas demais.');
});

test('apagar uma publicação, um comentário ou um feedback não lê o que é dos outros', () => {
  const { db } = criar();
  for (const tabela of ['posts', 'post_comentarios', 'feedbacks']) {
    // SQLite only describes the plan here and deletes nothing. A step starting with SCAN walks
    // through a table or index, so its cost would grow with what everyone else wrote; SEARCH goes
    // to the rows by key.
    const passos = db.prepare<{ detail: string }>(`EXPLAIN QUERY PLAN DELETE FROM ${tabela} WHERE id = 1`).all();
    expect(passos.filter(({ detail }) => detail.startsWith('SCAN'))).toEqual([]);
  }
});

test('uma página do mural e uma lista de comentários custam as mesmas consultas, por mais cheias que estejam', () => {
  const { consultas, comunidade, publicar, comentar, avancar } = criar('ana', 'bia', 'caio');
  const medir = (fazer: () => unknown) => {
    const antes = consultas();
    fazer();
    return consultas() - antes;
  };
  // Reactions on the publication and on a comment exist before the first measure, so that it
  // already includes the work of reading them.
  const post = publicar('ana');
  comunidade.conversa.reagir(post, 'bia', '👍');
  comunidade.conversa.reagirAoComentario(comentar(post, 'bia'), 'ana', '👍');
  comunidade.descoberta.mural('bia');
  // Adds a comment before measuring, so the list also differs between the two calls; only the
  // number of queries must stay equal.
  const custo = () => {
    comentar(post, 'ana');
    return [medir(() => comunidade.descoberta.mural('bia')), medir(() => comunidade.conversa.comentarios(post, 'bia'))];
  };
  const vazio = custo();
  for (let n = 0; n < 40; n++) {
    // At 2 hours a round, `ana` and `caio` publish every 4 hours each, about 6 a day, well under
    // the limit of 20.
    avancar(2 * HORA);
    const outro = publicar(n % 2 ? 'ana' : 'caio');
    for (const alvo of [post, outro]) {
      comunidade.conversa.reagirAoComentario(comentar(alvo, 'caio'), 'bia', '🎉');
      comunidade.conversa.reagir(alvo, 'bia', '🎉');
    }
  }
  // Proves that the data really grew: a full page of 12, and 1 + 1 + 40 = 42 comments on the first
  // publication.
  expect([
    comunidade.descoberta.mural('bia').posts.length,
    comunidade.conversa.comentarios(post, 'bia')?.length,
  ]).toEqual([12, 42]);
  expect(custo()).toEqual(vazio);
});
