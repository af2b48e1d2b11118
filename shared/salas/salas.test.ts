/*
 * Exercises the room service through its public parts: text cleaning, creating and deleting rooms,
 * roles, leaving and removal, member lists, muting and invites. Before each test a new scenario is
 * built around a clock the test controls, so deadlines are reached by adding to agora and not by
 * waiting. Calls inside one test share that scenario and change it, so their order matters, also
 * inside an array of expected results. Refusals are compared by their exact words, which makes
 * those messages part of what is checked.
 */
import { beforeEach, expect, test } from 'vitest';
import { aceita, apagarExcluidos, criarCenario, dizer } from '../../testes/cenario.ts';
import { ID as BOT } from '../bot-musica.ts';
import { ALFABETO } from '../id.ts';
import { emojiValido, limpar, type Salas } from './index.ts';

const DIA_MS = 24 * 60 * 60 * 1000;

/**
 * The scenario receives a function that reads this variable, so changing it moves the service's
 * clock at once.
 */
let agora = 0;
let cenario: ReturnType<typeof criarCenario>;
let salas: Salas;
beforeEach(() => {
  agora = 100 * DIA_MS;
  cenario = criarCenario(() => agora);
  ({ salas } = cenario);
  // Room 's' already comes with 'dona' as its owner, so each test starts with three people in it.
  for (const pessoa of ['ana', 'bia']) cenario.entrar('s', pessoa);
});

test('o texto das pessoas fica limpo, dentro do limite, e nunca com meio emoji', () => {
  // The limit is 8 UTF-16 units and an emoji like the duck takes two. After seven digits it would
  // need a ninth unit, so it goes away whole; after six it fits exactly. Halves of an emoji that
  // arrive alone are dropped. An object whose toString isn't a function can't be converted to
  // text, and must give an empty string instead of throwing.
  const casos: [unknown, string][] = [
    ['  Sala \n', 'Sala'],
    ['um\n\tdois', 'um\n\tdois'],
    ['a\u0007b\u007f\u0000', 'ab'],
    ['\u0001 \u00a0\ufeff\u0002', ''],
    [' 123456789', '12345678'],
    ['1234567🦆', '1234567'],
    ['123456🦆', '123456🦆'],
    ['\udd86a\ud83e', 'a'],
    [12, '12'],
    [false, 'false'],
    [null, ''],
    [{ toString: 1 }, ''],
    [['a'], ''],
  ];
  for (const [texto, limpo] of casos) expect(limpar(texto, 8), JSON.stringify(texto)).toBe(limpo);
  // Uma linha vazia separa; muitas só empurram os outros para fora da tela, também com o que não se vê nelas.
  for (const vazias of [
    '\n'.repeat(1990),
    '\r\n\r\n \r\n\t\r\n',
    '\u2028\u2028\u2029\u2028',
    '\n\u200b\n\u3164\n\u2800\n',
  ]) {
    // Whatever the run of blank lines was made of, at most one character may remain between two
    // line breaks.
    expect(limpar(`a${vazias}b`, 8), JSON.stringify(vazias.slice(0, 9))).toMatch(/^a\n.?\nb$/u);
  }
});

test('uma reação é feita só de emoji, e tem ao menos um desenho', () => {
  // A flag, a keycap or an astronaut with a skin tone is a sequence of several code points seen as
  // one drawing. On the other side, Unicode gives plain digits, # and * the emoji property too,
  // and a variation selector alone draws nothing, so testing that property wouldn't be enough.
  // Sixteen flames pass and seventeen don't.
  const sim = ['👍', '🇧🇷', '1️⃣', '👩🏽‍🚀', '❤', '👍🔥', '🏴󠁧󠁢󠁳󠁣󠁴󠁿', '🔥'.repeat(16)];
  const nao = ['', 'a', '1', '#', '*12', '\ufe0f', '👍a', '👍 ', '🔥'.repeat(17), undefined, 1, { toString: 1 }];
  // Both lists keep only the wrong answers, so a failure shows which emoji was misjudged.
  expect([sim.filter((emoji) => !emojiValido(emoji)), nao.filter(emojiValido)]).toEqual([[], []]);
});

test('uma sala nasce com dono, um canal de texto e um de voz; só as salas contam no limite', () => {
  // dizer gives the named field when the call succeeds and the refusal text when it fails, so one
  // comparison serves both outcomes.
  const criar = (nome: unknown) => dizer(salas.criar('ana', { nome }), 'sala');
  // The control character and the space at the front go away before the cut. Sixty characters
  // remain, ten times "Turma ", and the space the cut leaves at the end stays.
  const sala = criar(`\u0002 ${'Turma '.repeat(20)}`);
  if (typeof sala === 'string') throw new Error(sala);
  expect(sala).toEqual({
    id: expect.stringMatching(/^[\w-]{24}$/),
    nome: 'Turma '.repeat(10),
    dono_id: 'ana',
    cor: expect.stringMatching(/^#/),
    criado_em: agora,
    icone: null,
    tipo: 'sala',
    publica: 0,
    descricao: null,
  });
  expect(salas.papelDe(sala.id, 'ana')).toBe('dono');
  expect(cenario.canais.listar(sala.id)).toMatchObject([
    { nome: 'geral', tipo: 'texto', posicao: 0, criado_por: null },
    { nome: 'Geral', tipo: 'voz', posicao: 0, criado_por: null },
  ]);
  // After cleaning only the letter "a" is left, one short of the minimum.
  expect(criar(' \u0007a ')).toBe('Dê um nome de pelo menos 2 caracteres à sala.');

  // Com "s" e "Turma" são duas; as conversas não contam.
  for (let n = 0; n < 30; n++) {
    cenario.sala(`dm${n}`, 'dm');
    cenario.entrar(`dm${n}`, 'ana');
  }
  // This loop creates 48 rooms, which with the two existing ones makes 50, the most one person can
  // be in. If the 30 conversations counted, it would stop much earlier.
  for (let n = 2; n < 50; n++) expect(criar(`sala ${n}`)).toMatchObject({ nome: `sala ${n}` });
  expect(criar('mais uma')).toBe('Você já participa de salas demais.');
  // The trigger makes the channel insert fail halfway through the creation. Bia must still be only
  // in 's': no room without channels may be left behind.
  cenario.db.exec("CREATE TRIGGER quebrar BEFORE INSERT ON canais BEGIN SELECT raise(ABORT, 'disco'); END");
  expect(dizer(salas.criar('bia', { nome: 'sem disco' }), 'sala')).toBe('Não consegui criar a sala.');
  expect(salas.idsDasSalasDoUsuario('bia')).toEqual(['s']);
});

test('cada papel só faz o que pode; numa conversa direta, nem quem a abriu', () => {
  cenario.entrar('s', 'admin', 'admin');
  cenario.sala('dm', 'dm');
  cenario.entrar('dm', 'ana');
  // aceita gives true or the refusal text. The four attempts run in order and the successful ones
  // really change the room, so later callers find it already renamed.
  const tentar = (sala: string, quem: string) => [
    aceita(salas.renomear(sala, quem, 'Nova')),
    aceita(salas.definirIcone(sala, quem, 'a/b.png')),
    dizer(salas.membros.definirBotMusica(sala, quem, true), 'ativo'),
    aceita(salas.membros.definirPapel(sala, quem, 'bia', 'membro')),
  ];
  const [renomear, icone, bot, papel] = [
    'Só o dono ou um admin pode renomear a sala.',
    'Só o dono ou um admin pode mudar a imagem da sala.',
    'Só o dono ou um admin da sala pode mexer no Bot de Música.',
    'Só o dono pode mudar papéis.',
  ];
  expect(tentar('s', 'dona')).toEqual([true, true, true, true]);
  expect(tentar('s', 'admin')).toEqual([true, true, true, papel]);
  expect(tentar('s', 'ana')).toEqual([renomear, icone, bot, papel]);
  // An outsider is told that the room doesn't exist only by the bot setting; the other three
  // answer as they do to a plain member.
  expect(tentar('s', 'fora')).toEqual([renomear, icone, 'Sala não encontrada.', papel]);
  const dm = [renomear, icone, 'O Bot de Música não entra em conversas diretas.', papel];
  expect(tentar('dm', 'dona')).toEqual(dm);

  expect(salas.buscar('s')).toMatchObject({ nome: 'Nova', icone: 'a/b.png' });
  // An empty path removes the picture: the column goes back to null.
  expect(dizer(salas.definirIcone('s', 'dona', ''), 'sala')).toMatchObject({ icone: null });
  expect(dizer(salas.renomear('s', 'dona', { toString: 1 }), 'sala')).toBe('Nome curto demais.');
  // O bot já estava na sala: entrar de novo não muda nada.
  expect(salas.idsDosMembros('s').filter((id) => id === BOT)).toEqual([BOT]);
  expect([dizer(salas.membros.definirBotMusica('s', 'dona', false), 'ativo'), salas.membros.temBotMusica('s')]).toEqual(
    [false, false],
  );

  const definir = (alvo: string, valor: unknown) => aceita(salas.membros.definirPapel('s', 'dona', alvo, valor));
  // Ownership can't be handed over through this call, and the owner can't step down through it
  // either.
  expect([definir('ana', 'dono'), definir('fora', 'admin'), definir('dona', 'membro')]).toEqual([
    'Papel inválido.',
    'Essa pessoa não está na sala.',
    'O dono não muda o próprio papel.',
  ]);
  expect([definir('ana', 'admin'), salas.administra('s', 'ana')]).toEqual([true, true]);
});

test('quem sai, quem remove e quem não pode ser removido', () => {
  for (const admin of ['admin', 'outra admin']) cenario.entrar('s', admin, 'admin');
  cenario.sala('dm', 'dm');
  salas.mensagens.enviarMensagem('s', 'ana', 'fica');
  for (const quem of ['ana', 'bia']) salas.convites.criarConvite('s', quem);
  // The value read is whether the person left by their own act: true for bia removing herself,
  // false for ana removed by an admin. The refused calls come first, while everyone is still in
  // the room; the last four then empty it down to the owner.
  const remover = (quem: string, alvo: string, sala = 's') =>
    dizer(salas.membros.remover(sala, quem, alvo), 'saiuSozinho');
  expect([
    remover('dona', 'dona', 'nenhuma'),
    remover('dona', 'dona', 'dm'),
    remover('dona', 'fora'),
    remover('dona', 'dona'),
    remover('admin', 'dona'),
    remover('ana', 'bia'),
    remover('fora', 'bia'),
    remover('admin', 'outra admin'),
    remover('admin', 'ana'),
    remover('bia', 'bia'),
    remover('dona', 'admin'),
    remover('outra admin', 'outra admin'),
  ]).toEqual([
    'Sala não encontrada.',
    'Não dá para sair de uma conversa direta.',
    'Essa pessoa não está na sala.',
    'O dono não pode sair: exclua a sala ou transfira a posse.',
    'Não dá para remover o dono.',
    'Você não tem permissão para remover essa pessoa.',
    'Você não tem permissão para remover essa pessoa.',
    'Só o dono pode remover um admin.',
    false,
    true,
    false,
    true,
  ]);
  expect(salas.idsDosMembros('s')).toEqual(['dona']);
  // Um convite de quem foi removido o traria de volta.
  expect(cenario.db.prepare('SELECT criado_por AS de FROM convites').all()).toEqual([{ de: 'bia' }]);
  // The message outlives its author's membership, and the name falls back to the account's because
  // there is no nickname row left to join.
  expect(salas.leituras.historico('s', 'dona')).toMatchObject([{ texto: 'fica', usuario: 'ana', cor_cargo: null }]);
});

test('só o dono exclui a sala, e tudo o que era dela vai junto', async () => {
  const { db } = cenario;
  cenario.sala('dm', 'dm');
  salas.convites.criarConvite('s', 'ana');
  // The poll, the vote and the reading mark written on sending put rows in the tables checked
  // below, which would otherwise be empty from the start.
  const enviada = salas.mensagens.enviarMensagem('s', 'ana', 'capivara', null, null, null, {
    enquete: { pergunta: 'capivara?', opcoes: ['sim', 'claro'] },
  });
  if (enviada.ok) salas.acoes.votar('s', 'ana', enviada.mensagem.id, 0);
  const excluir = (sala: string, quem: string) => aceita(salas.excluir(sala, quem));
  expect([excluir('nenhuma', 'dona'), excluir('dm', 'dona'), excluir('s', 'ana'), excluir('s', 'dona')]).toEqual([
    'Sala não encontrada.',
    'Uma conversa direta não pode ser excluída.',
    'Só o dono pode excluir a sala.',
    true,
  ]);
  // The leftovers are checked only after this cleanup has run, and exclusoes must be empty by then
  // as well.
  await apagarExcluidos(db);
  const restos = ['exclusoes', 'convites', 'mensagens', 'leituras', 'enquete_votos'].filter((tabela) =>
    db.prepare(`SELECT 1 FROM ${tabela}`).get(),
  );
  expect([restos, salas.idsDosMembros('s'), cenario.canais.listar('s')]).toEqual([[], [], []]);
  expect(db.prepare("SELECT rowid FROM mensagens_fts WHERE mensagens_fts MATCH 'capivara'").get()).toBeUndefined();
});

test('os membros vêm por papel e pelo nome da conta, com o que cada um mostra de si', () => {
  const { db } = cenario;
  cenario.entrar('s', 'Ágata', 'admin');
  // Ana shows the nickname "Zulmira" but her account is "CAIO", so coming before "duda" proves
  // that the account name sorts. Both get the same cover, level and steam_id; the differences
  // expected below come from the flags set afterwards.
  db.exec(`
    UPDATE usuarios SET usuario = 'Zé' WHERE id = 'dona';
    UPDATE usuarios SET usuario = 'CAIO' WHERE id = 'ana';
    UPDATE membros SET apelido = 'Zulmira' WHERE usuario_id = 'ana';
    UPDATE usuarios SET capa = 'c', doador_nivel = 3, steam_id = '7', xp = 9, voz_segundos = 5 WHERE id IN ('ana', 'bia');
    UPDATE usuarios SET doador_em = 1, parceiro_em = 1, steam_tag = 0, xp = 50 WHERE id = 'ana';
    UPDATE usuarios SET doador_tag = 0, usuario = 'duda' WHERE id = 'bia';
  `);
  const membros = salas.membros.listarMembros('s');
  expect(membros.map(({ usuario }) => usuario)).toEqual(['Zé', 'Ágata', 'Zulmira', 'duda']);
  expect(membros.slice(2)).toMatchObject([
    { nome_conta: 'CAIO', apelido: 'Zulmira', capa: 'c', doador: 3, steam: true, steamTag: false, parceiro: true },
    { nome_conta: 'duda', apelido: null, capa: null, doador: 0, steam: true, steamTag: true, parceiro: false },
  ]);
  // The ranking shows account names, so ana appears as CAIO here and not by her nickname.
  const ranking = salas.membros.ranking('s').map(({ usuario, xp, vozSegundos }) => `${usuario} ${xp} ${vozSegundos}`);
  expect(ranking).toEqual(['CAIO 50 5', 'duda 9 5', 'Zé 0 0', 'Ágata 0 0']);
});

test('silenciar vale para quem participa, quantas vezes for', () => {
  // Muting twice and unmuting what was never muted both succeed: the call sets a state instead of
  // toggling it.
  const silenciar = (quem: string, sim: boolean) => aceita(salas.silenciar('s', quem, sim));
  expect([silenciar('fora', true), silenciar('ana', true), silenciar('ana', true), silenciar('bia', false)]).toEqual([
    'Sala não encontrada.',
    true,
    true,
    true,
  ]);
  expect([...salas.silenciaramASala('s')]).toEqual(['ana']);
  expect(salas.listarDoUsuario('ana')).toMatchObject([{ id: 's', papel: 'membro', membros: 3, silenciada: 1 }]);
  cenario.sala('dm', 'dm');
  cenario.entrar('dm', 'caio');
  expect(salas.listarDoUsuario('caio')).toEqual([]);
  expect(salas.idsQueConvivemCom('dona').sort()).toEqual(['ana', 'bia', 'caio', 'dona']);
  expect(salas.idsQueConvivemCom('fora')).toEqual([]);
  // The second argument narrows the answer to those candidates, and "fora" shares no room with
  // dona.
  expect(salas.idsQueConvivemCom('dona', ['fora', 'bia'])).toEqual(['bia']);
  // Room 's' has three places taken and the conversation two, five with dona counted in both: more
  // than 4, but not more than 5. The distinct people above are only four.
  expect([4, 5].map((quantas) => salas.conviveComMaisDe(quantas, 'dona'))).toEqual([true, false]);
});

test('um convite leva à sala até o prazo, até o último uso e enquanto houver lugar', () => {
  const criar = (opcoes = {}, sala = 's', quem = 'ana') =>
    dizer(salas.convites.criarConvite(sala, quem, opcoes), 'convite');
  const codigoDe = (opcoes = {}) => {
    const convite = criar(opcoes);
    return typeof convite === 'string' ? convite : convite.codigo;
  };
  const aceitar = (codigo: unknown, quem: string) => dizer(salas.convites.aceitarConvite(codigo, quem), 'jaEra');
  // Joining and leaving creates an account that is outside the room. The person leaves alone,
  // since someone expelled would be refused by older invites.
  const conta = (id: string) => {
    cenario.entrar('s', id);
    salas.membros.remover('s', id, id);
  };
  for (const id of ['caio', 'duda', 'edu']) conta(id);
  cenario.sala('dm', 'dm');

  expect(criar()).toMatchObject({ criado_por: 'ana', expira_em: agora + 7 * DIA_MS, usos_max: null, sala_membros: 3 });
  expect([criar({}, 's', 'fora'), criar({}, 'dm', 'dona')]).toEqual([
    'Você não participa dessa sala.',
    'Conversa direta não tem convite.',
  ]);

  const [unico, eterno, zero, semana] = [{ usosMax: 1 }, { expiraEmMs: null }, { usosMax: 0 }, {}].map(codigoDe);
  expect(unico).toMatch(new RegExp(`^[${ALFABETO}]{8}$`));
  // The code is accepted with spaces around it and in lower case. Caio uses up the single use, so
  // duda is refused, but caio trying again gets true because a member is recognised before the
  // uses matter. An invite with zero uses is born used up.
  expect([
    aceitar(` ${unico?.toLowerCase()} `, 'caio'),
    aceitar(unico, 'duda'),
    aceitar(unico, 'caio'),
    aceitar(zero, 'duda'),
    aceitar('nenhum', 'duda'),
    aceitar({ toString: 1 }, 'duda'),
  ]).toEqual([false, 'Convite já foi usado.', true, 'Convite já foi usado.', 'Convite inválido.', 'Convite inválido.']);
  expect(salas.convites.buscarConvite(unico)).toMatchObject({ usos: 1, sala_membros: 4 });

  // One millisecond before the seven days duda still gets in; at exactly seven days the same
  // invite has expired.
  agora += 7 * DIA_MS - 1;
  expect(aceitar(semana, 'duda')).toBe(false);
  agora += 1;
  expect([aceitar(semana, 'edu'), salas.convites.conferirConvite(eterno).ok]).toEqual(['Convite expirado.', true]);

  // Five people are in by now, so p5 to p499 bring the room to 500. Edu finds it full, while ana,
  // already inside, is still answered.
  for (let n = salas.idsDosMembros('s').length; n < 500; n++) cenario.entrar('s', `p${n}`);
  expect([aceitar(eterno, 'edu'), aceitar(eterno, 'ana')]).toEqual(['Essa sala está cheia.', true]);

  const revogar = (codigo: unknown, quem: string) => aceita(salas.convites.revogarConvite(codigo, quem));
  expect([revogar(eterno, 'bia'), revogar(eterno, 'dona'), revogar(eterno, 'dona'), revogar(zero, 'ana')]).toEqual([
    'Você não pode revogar esse convite.',
    true,
    'Convite não encontrado.',
    true,
  ]);
  // The remaining invites come last created first, though they were made in the same millisecond.
  // Expired and used up ones stay listed until they are revoked or make room for others.
  expect(salas.convites.listarConvites('s', 'bia').map(({ codigo }) => codigo)).toEqual([
    semana,
    unico,
    expect.anything(),
  ]);
  expect(salas.convites.listarConvites('s', 'edu')).toEqual([]);
});

test('quem foi expulso só volta por um convite feito depois, e aí volta a ser como os outros', () => {
  const criar = () => {
    const criado = salas.convites.criarConvite('s', 'dona');
    return criado.ok ? criado.convite.codigo : criado.erro;
  };
  const aceitar = (codigo: string) => dizer(salas.convites.aceitarConvite(codigo, 'bia'), 'jaEra');
  const SO_NOVO = 'Você só volta a esta sala com um convite novo.';
  const antigo = criar();
  salas.membros.remover('s', 'dona', 'bia');
  expect(aceitar(antigo)).toBe(SO_NOVO);
  // Without this step the new invite would carry the same instant as the expulsion, and the old
  // one shows that such an invite doesn't count as new.
  agora += 1;
  const novo = criar();
  expect([aceitar(novo), aceitar(antigo)]).toEqual([false, true]);
  // Quem sai sozinho volta por onde quiser; expulso outra vez, o convite que o trouxe também já é antigo.
  salas.membros.remover('s', 'bia', 'bia');
  expect(aceitar(antigo)).toBe(false);
  salas.membros.remover('s', 'dona', 'bia');
  expect(aceitar(novo)).toBe(SO_NOVO);
});

test('os convites de uma pessoa têm um limite: os que já não valem dão lugar aos novos', () => {
  const criar = (opcoes = {}) => dizer(salas.convites.criarConvite('s', 'ana', opcoes), 'convite');
  // None of these can be used, so the list stops at 100 as older ones make way.
  for (let n = 0; n < 150; n++) criar({ usosMax: 0 });
  expect(salas.convites.listarConvites('s', 'dona')).toHaveLength(100);
  // The 98 here, the one after them and the one-day invite make 100 valid ones, which push out the
  // dead ones and fill the limit. Bia can still create hers, since the limit is per person.
  for (let n = 0; n < 98; n++) criar();
  agora += 1;
  const ultimo = criar();
  agora += 1;
  criar({ expiraEmMs: DIA_MS });
  const paraUm = () => criar({ usosMax: 1 });
  const cheio = 'Você já tem convites demais nesta sala. Revogue algum antes.';
  expect([paraUm(), criar({ expiraEmMs: null }), aceita(salas.convites.criarConvite('s', 'bia'))]).toEqual([
    cheio,
    cheio,
    true,
  ]);
  // Quem só convida não tem onde revogar: recebe de novo o último link comum, que volta a valer sete dias.
  for (let vezes = 0; vezes < 2; vezes++) {
    // Two quarter days leave the one-day invite valid, so the limit stays full both times. What
    // comes back is ultimo, with the same code and a new deadline, and not the one-day invite made
    // after it.
    agora += DIA_MS / 4;
    expect(criar()).toEqual({ ...(ultimo as object), expira_em: agora + 7 * DIA_MS });
  }
  const [, , algum] = salas.convites.listarConvites('s', 'ana');
  salas.convites.revogarConvite(algum?.codigo, 'ana');
  // Revoking one invite opens exactly one place: the first single-use invite takes it and the
  // second is refused.
  expect([typeof paraUm(), paraUm()]).toEqual(['object', cheio]);
});
