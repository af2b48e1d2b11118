/*
 * Tests messages from sending to deletion, along with polls, votes, pins, reactions and access to
 * attached files. A new scenario is built before each test, and the shared `agora` serves as its
 * clock, so time moves only when a test adds to it. Most steps go through small helpers that
 * reduce a result to either its useful value or the refusal text, which lets one comparison cover
 * success and failure alike. Several tests also write straight to the database to set up states or
 * to look at what was stored.
 */
import { beforeEach, expect, test } from 'vitest';
import { aceita, criarCenario, dizer } from '../../testes/cenario.ts';
import type { Mensagem } from '../protocolo/registros.ts';
import type { PedidoDeEnquete, Salas } from './index.ts';

const HORA_MS = 3_600_000;

/**
 * The scenario receives a function that reads this variable, so a new value takes effect on the
 * next call without rebuilding anything.
 */
let agora = 0;
let cenario: ReturnType<typeof criarCenario>;
let salas: Salas;
beforeEach(() => {
  agora = 1_000_000;
  cenario = criarCenario(() => agora);
  ({ salas } = cenario);
  for (const pessoa of ['ana', 'bia']) cenario.entrar('s', pessoa);
  cenario.sala('outra');
  // Each fixture serves a rule tested below: a voice channel, a second text channel, one with
  // restricted access, one with restricted writing, and files and stickers belonging to someone
  // else or to another room.
  cenario.db.exec(`
    INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em) VALUES
      ('voz', 's', 'Geral', 'voz', 0, 0), ('dois', 's', 'dois', 'texto', 1, 0);
    INSERT INTO canais (id, sala_id, nome, tipo, criado_em, acesso_restrito) VALUES ('fechado', 's', 'f', 'texto', 0, 1);
    INSERT INTO canais (id, sala_id, nome, tipo, criado_em, escrita_restrita) VALUES ('mural', 's', 'm', 'texto', 0, 1);
    INSERT INTO anexos (id, sala_id, usuario_id, nome, tipo, tamanho, arquivo, criado_em) VALUES
      ('da ana', 's', 'ana', 'foto.png', 'image/png', 7, 'x', 0),
      ('da bia', 's', 'bia', 'x', 'x', 1, 'x', 0), ('de fora', 'outra', 'ana', 'x', 'x', 1, 'x', 0);
    INSERT INTO figurinhas (id, sala_id, nome, tipo, tamanho, arquivo, criado_em) VALUES
      ('pato', 's', 'pato', 'image/webp', 1, 'x', 0), ('alheia', 'outra', 'x', 'image/png', 1, 'x', 0);
  `);
});

interface Envio {
  quem?: string;
  sala?: string;
  texto?: unknown;
  anexo?: string;
  canal?: string;
  resposta?: number;
  enquete?: PedidoDeEnquete;
  figurinha?: string;
}

/**
 * Does not throw on a refusal: it gives back the message sent or the refusal text. By default ana
 * writes in room 's', with no channel chosen.
 */
const tentar = ({ quem = 'ana', sala = 's', texto, anexo, canal, resposta, enquete, figurinha }: Envio) =>
  dizer(
    salas.mensagens.enviarMensagem(sala, quem, texto, anexo, canal, resposta, { enquete, figurinhaId: figurinha }),
    'mensagem',
  );

/**
 * For setup steps that must work: a refusal becomes an exception at once instead of a confusing
 * failure later. The default text comes before the spread, so a test can still send an empty one.
 */
function enviar(envio: Envio): Mensagem {
  const enviada = tentar({ texto: 'oi', ...envio });
  if (typeof enviada === 'string') throw new Error(enviada);
  return enviada;
}

const pergunta = { pergunta: 'Pizza?', opcoes: ['sim', 'não', 'talvez'] };

test('uma mensagem recusada diz por quê, e não escreve nada', () => {
  // The only message that should be stored while the refusals run. It lives in 'dois', so replying
  // to it from the default channel must fail as if it were gone.
  const noOutroCanal = enviar({ canal: 'dois' }).id;
  // Several cases break two rules at once, so the expected text also fixes the order of the
  // checks. An outsider naming a channel that does not exist, for example, must hear about
  // membership first.
  const casos: [Envio, string][] = [
    [{ quem: 'fora', canal: 'nenhum' }, 'Você não participa dessa sala.'],
    [{ canal: 'nenhum' }, 'Canal não encontrado.'],
    [{ canal: 'outra-geral' }, 'Canal de outra sala.'],
    [{ canal: 'voz' }, 'Esse canal não é de texto.'],
    [{ canal: 'fechado' }, 'Canal não encontrado.'],
    [{ canal: 'mural' }, 'Só alguns cargos podem enviar mensagens neste canal.'],
    [{ anexo: 'da ana', enquete: {} }, 'Enquete não leva anexo.'],
    [{ enquete: {}, figurinha: 'pato' }, 'Escreva a pergunta da enquete.'],
    [{ anexo: 'nenhum', figurinha: 'pato' }, 'Anexo não encontrado.'],
    [{ anexo: 'de fora' }, 'Anexo de outra sala.'],
    [{ anexo: 'da bia' }, 'Esse anexo não é seu.'],
    [{ anexo: 'da ana', figurinha: 'pato' }, 'Figurinha vai sozinha.'],
    [{ enquete: pergunta, figurinha: 'pato' }, 'Figurinha vai sozinha.'],
    [{ figurinha: 'alheia' }, 'Figurinha não encontrada.'],
    [{ texto: ' \n ', resposta: noOutroCanal }, 'Mensagem vazia.'],
    [{ texto: 'oi', resposta: noOutroCanal }, 'A mensagem que você respondeu não existe mais.'],
  ];
  for (const [envio, erro] of casos) expect(tentar(envio), JSON.stringify(envio)).toBe(erro);
  expect(cenario.db.prepare('SELECT count(*) AS n FROM mensagens').get()).toEqual({ n: 1 });
  // Sem canal, vale o primeiro da sala; um tópico copia a posição dele e não passa na frente.
  cenario.db.exec(`UPDATE canais SET posicao = 5 WHERE sala_id = 's' AND id != 'dois';
    INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em, topico_de) VALUES ('t', 's', 't', 'texto', 1, -1, 'dois')`);
  // The topic shares position 1 with 'dois' and has an earlier creation time, yet the message must
  // land in 'dois'. The 2500 characters are cut to 2000 rather than refused.
  expect(tentar({ texto: 'x'.repeat(2500) })).toMatchObject({ canal_id: 'dois', texto: 'x'.repeat(2000) });
});

test('toda mensagem sai com os mesmos campos, e mostra o autor como ele é hoje', () => {
  const { db } = cenario;
  // Longer than the 140 characters a reply quotes, so the expected excerpt below proves the cut.
  const original = enviar({ quem: 'bia', texto: 'y'.repeat(200), anexo: 'da bia' });
  const resposta = enviar({ texto: '', anexo: 'da ana', resposta: original.id });
  const figurinha = enviar({ texto: 'olha', figurinha: 'pato' });
  // All of this changes after the messages were sent, so the expected values can only come from
  // reading the author at query time. The highest cargo has no colour, which makes the colour of
  // 'meio' the right one.
  db.exec(`
    UPDATE usuarios SET doador_nivel = 2, steam_id = '7', parceiro_em = 1, avatar = 'a.png' WHERE id = 'ana';
    UPDATE membros SET apelido = id FROM (SELECT 'Aninha' AS id) WHERE usuario_id = 'ana' AND sala_id = 's';
    INSERT INTO cargos (id, sala_id, nome, cor, posicao, criado_em) VALUES
      ('alto', 's', 'x', NULL, 3, 0), ('meio', 's', 'x', '#222222', 2, 0), ('baixo', 's', 'x', '#111111', 1, 0);
    INSERT INTO membros_cargos VALUES ('s', 'ana', 'baixo'), ('s', 'ana', 'alto'), ('s', 'ana', 'meio');
    DELETE FROM figurinhas WHERE id = 'pato';
  `);
  // Strict equality also fails on an extra field or on one left undefined, so a new message field
  // has to be added here.
  expect(salas.mensagens.buscarMensagem(resposta.id)).toStrictEqual({
    id: resposta.id,
    sala_id: 's',
    canal_id: 's-geral',
    texto: '',
    criado_em: agora,
    editado_em: null,
    resposta_id: original.id,
    fixada_em: null,
    encaminhada: false,
    usuario_id: 'ana',
    usuario: 'Aninha',
    cor: '#000000',
    avatar: 'a.png',
    fundo: null,
    doador: 2,
    steamTag: 1,
    parceiro: true,
    cor_cargo: '#222222',
    anexo_id: 'da ana',
    anexo_nome: 'foto.png',
    anexo_tipo: 'image/png',
    anexo_tamanho: 7,
    anexo_expirado: null,
    figurinha: null,
    resposta: {
      id: original.id,
      usuario_id: 'bia',
      usuario: 'bia',
      cor: '#000000',
      avatar: null,
      texto: 'y'.repeat(140),
      anexo: true,
    },
    reacoes: [],
    enquete: null,
    fundador: false,
    bot: false,
  });
  // A lista de membros lê os cargos de outro jeito, e a cor tem de ser a mesma.
  expect(salas.membros.listarMembros('s').find(({ id }) => id === 'ana')).toMatchObject({
    cor_cargo: '#222222',
    cargos: ['alto', 'meio', 'baixo'],
  });
  // The sticker was deleted above: the message keeps its id, while the name and type become null.
  expect(salas.mensagens.buscarMensagem(figurinha.id)).toMatchObject({
    texto: 'olha',
    figurinha: { id: 'pato', nome: null, tipo: null },
  });

  // The quoted text is not a copy made when replying: an edit shows up in it. After deletion the
  // reply keeps `resposta_id` but has nothing to quote.
  salas.acoes.editarMensagem('s', 'bia', original.id, 'outra');
  expect(salas.mensagens.buscarMensagem(resposta.id)?.resposta).toMatchObject({ texto: 'outra' });
  salas.acoes.apagarMensagem('s', 'bia', original.id);
  expect(salas.mensagens.buscarMensagem(resposta.id)).toMatchObject({ resposta_id: original.id, resposta: null });
  expect(salas.mensagens.buscarMensagem(original.id)).toBeNull();
});

test('uma enquete aceita só perguntas com respostas diferentes, e prazos da lista', () => {
  const opcoes = (quantas: number) => Array.from({ length: quantas }, (_, numero) => `r${numero}`);
  // An object whose `toString` is not a function throws when converted to a string, so it must be
  // turned down before that. Blank or non-text answers do not count, which leaves just 'sim' in
  // the third case. 'Não' and 'NÃO' match because case is ignored, and the two long answers become
  // equal only after being cut.
  const recusas: [PedidoDeEnquete, string][] = [
    [{ ...pergunta, pergunta: { toString: 1 } }, 'Escreva a pergunta da enquete.'],
    [{ pergunta: 'a', opcoes: 'sim não' }, 'A enquete precisa de pelo menos 2 respostas.'],
    [{ pergunta: 'a', opcoes: ['sim', ' ', null, {}] }, 'A enquete precisa de pelo menos 2 respostas.'],
    [{ pergunta: 'a', opcoes: opcoes(11) }, 'No máximo 10 respostas.'],
    [{ pergunta: 'a', opcoes: ['Não', 'NÃO'] }, 'Há respostas repetidas.'],
    [{ pergunta: 'a', opcoes: ['x'.repeat(56), 'x'.repeat(57)] }, 'Há respostas repetidas.'],
  ];
  for (const [enquete, erro] of recusas) expect(tentar({ texto: 'oi', enquete }), JSON.stringify(enquete)).toBe(erro);

  const horas = (pedidas: unknown) => {
    const { enquete } = enviar({ enquete: { ...pergunta, horas: pedidas } });
    return ((enquete?.terminaEm ?? 0) - agora) / HORA_MS;
  };
  // 168 and the string '72' are accepted; the other values, including 2 and 0, fall back to 24
  // hours.
  expect([168, '72', 2, 0, -1, null, undefined, { toString: 1 }].map(horas)).toEqual([168, 72, 24, 24, 24, 24, 24, 24]);
  // The question, trimmed, replaces the message text. The blank eleventh answer is dropped before
  // the limit of ten is applied, and any truthy `multipla` counts as true.
  expect(
    enviar({ texto: 'ignorado', enquete: { pergunta: ' Qual? ', opcoes: [...opcoes(10), ' '], multipla: 'sim' } }),
  ).toMatchObject({
    texto: 'Qual?',
    enquete: { multipla: true, opcoes: opcoes(10).map((texto) => ({ texto, votos: [] })) },
  });
  // Makes the write of the read mark fail while a poll is being sent. The message count must stay
  // the same, which shows that sending is undone as a whole.
  cenario.db.exec(`CREATE TRIGGER quebrar BEFORE INSERT ON leituras BEGIN SELECT raise(ABORT, 'disco'); END`);
  const contar = () => cenario.db.prepare('SELECT count(*) AS n FROM mensagens').get();
  const antes = contar();
  expect(() => tentar({ canal: 'dois', enquete: pergunta })).toThrow('disco');
  expect(contar()).toEqual(antes);
});

test('um voto troca, soma ou sai, e só vale até a hora de fechar', () => {
  const votar = (id: number, opcao: unknown, quem = 'ana') => aceita(salas.acoes.votar('s', quem, id, opcao));
  // One string per answer, with the voters in the order they voted.
  const votos = (id: number) =>
    salas.mensagens.buscarMensagem(id)?.enquete?.opcoes.map((opcao) => opcao.votos.join(' '));
  const uma = enviar({ enquete: pergunta }).id;
  const varias = enviar({ enquete: { ...pergunta, multipla: 1 } }).id;
  // In both polls bia picks 1 and ana picks 0, then '1' as a string. With a single choice ana's
  // vote moves from 0 to 1; with multiple choice she keeps both.
  for (const id of [uma, varias]) {
    votar(id, 1, 'bia');
    votar(id, 0);
    votar(id, '1');
  }
  expect([votos(uma), votos(varias)]).toEqual([
    ['', 'bia ana', ''],
    ['ana', 'bia ana', ''],
  ]);
  // Voting again for the same answer withdraws the vote, leaving only bia.
  votar(uma, 1);
  expect(votos(uma)).toEqual(['', 'bia', '']);

  // `Number` would turn '', ' ', null, false and [] into 0 and [1] into 1, so a plain conversion
  // would count them as votes. 3 is one past the last of the three answers.
  const invalidas = [3, -1, 0.5, '1.5', '', ' ', null, undefined, false, [], [1], { toString: 1 }, Number.NaN];
  expect(invalidas.map((opcao) => votar(uma, opcao))).toEqual(invalidas.map(() => 'Opção inválida.'));
  expect(votar(enviar({}).id, 0)).toBe('Essa mensagem não é uma enquete.');
  // The poll was created at 1,000,000 and closes 24 hours later, at 87,400,000. A vote at
  // 87,399,999 still counts; one at the closing time itself does not.
  agora += 24 * HORA_MS - 1;
  expect(votar(uma, 0)).toBe(true);
  agora += 1;
  expect(votar(uma, 0)).toBe('Essa enquete já terminou.');

  // Respostas que não dá para ler são nenhuma.
  cenario.db.exec(`UPDATE enquetes SET opcoes = '[1, 2]', termina_em = ${agora + 1}`);
  // The closing time was moved 1 ms ahead of the clock, so the refusal comes from the unreadable
  // answers and not from the deadline.
  expect([votos(uma), votar(uma, 0)]).toEqual([[], 'Opção inválida.']);
});

test('só o autor edita; o autor e quem modera apagam', () => {
  cenario.sala('dm', 'dm');
  cenario.entrar('dm', 'ana');
  const { id } = enviar({ texto: 'oi' });
  const comAnexo = enviar({ texto: 'veja', anexo: 'da ana' }).id;
  const enquete = enviar({ enquete: pergunta }).id;
  const figurinha = enviar({ texto: '', figurinha: 'pato' }).id;
  const naDm = enviar({ sala: 'dm' }).id;
  const editar = (mensagem: number, texto: unknown, quem = 'ana', sala = 's') =>
    dizer(salas.acoes.editarMensagem(sala, quem, mensagem, texto), 'mudou');
  const vazia = 'A mensagem não pode ficar vazia. Para tirar, apague.';
  // Moves past the creation time, so that an edit time can be told apart from it.
  agora += 1;
  // The second case names a room that does not hold the message. Text may be emptied when there is
  // an attachment, but not when there is a sticker. The last edit trims back to 'oi', so it
  // succeeds and reports no change.
  expect([
    editar(id, 'x', 'fora'),
    editar(id, 'x', 'dona', 'outra'),
    editar(id, 'x', 'dona'),
    editar(enquete, 'x'),
    editar(id, ' '),
    editar(figurinha, ''),
    editar(comAnexo, ''),
    editar(id, ' oi\n'),
  ]).toEqual([
    'Você não participa dessa sala.',
    'Mensagem não encontrada.',
    'Só dá para editar as suas mensagens.',
    'Enquete não pode ser editada. Apague e crie outra.',
    vazia,
    vazia,
    true,
    false,
  ]);
  // An edit that changes nothing must not mark the message as edited.
  expect(salas.mensagens.buscarMensagem(id)?.editado_em).toBeNull();
  // O corte não pode deixar meio emoji: o texto guardado seria outro, e toda edição seria uma mudança.
  const comprido = `${'x'.repeat(1999)}🦆`;
  // The emoji takes two UTF-16 units, so the text has 2001 and a cut at 2000 would split it. The
  // whole emoji goes instead, leaving 1999, and repeating the edit finds nothing to change.
  expect([editar(id, comprido), editar(id, comprido)]).toEqual([true, false]);
  expect(salas.mensagens.buscarMensagem(id)).toMatchObject({ texto: 'x'.repeat(1999), editado_em: agora });

  const apagar = (mensagem: number, quem: string, sala = 's') =>
    dizer(salas.acoes.apagarMensagem(sala, quem, mensagem), 'mensagem');
  const naoDeu = 'Só dá para apagar as suas mensagens.';
  // In a direct conversation even 'dona' cannot delete ana's message, and asking through room 's'
  // does not find it.
  expect([apagar(id, 'bia'), apagar(naDm, 'dona', 'dm'), apagar(naDm, 'dona')]).toEqual([
    naoDeu,
    naoDeu,
    'Mensagem não encontrada.',
  ]);
  expect([apagar(id, 'dona'), apagar(enquete, 'ana')]).toEqual([
    { id, canal_id: 's-geral', sala_id: 's' },
    { id: enquete, canal_id: 's-geral', sala_id: 's' },
  ]);
  // Deleting the message must take its poll row along.
  expect(cenario.db.prepare('SELECT * FROM enquetes').all()).toEqual([]);
  // Um id nunca volta, nem o da última mensagem: as marcas de leitura contam com isso.
  apagar(naDm, 'ana', 'dm');
  // `naDm` held the highest id and has just been deleted; the next message still gets the number
  // after it.
  expect(enviar({}).id).toBe(naDm + 1);
});

test('cuidar das mensagens vem do papel ou de um cargo', () => {
  const { db } = cenario;
  cenario.entrar('s', 'admin', 'admin');
  db.exec(`INSERT INTO cargos (id, sala_id, nome, permissoes, criado_em) VALUES ('zela', 's', 'x', 64, 0);
    INSERT INTO membros_cargos VALUES ('s', 'ana', 'zela');
    INSERT INTO canais (id, sala_id, nome, tipo, posicao, criado_em, topico_de) VALUES ('t', 's', 't', 'texto', -1, -1, 'dois')`);
  // Each candidate must manage both actions on messages written by 'dona', so being the author
  // cannot explain a success.
  const podem = () => {
    const { id } = enviar({ quem: 'dona' });
    return ['admin', 'ana', 'bia', 'fora'].filter(
      (quem) =>
        salas.acoes.fixar('s', quem, id, true).ok &&
        salas.acoes.apagarMensagem('s', quem, enviar({ quem: 'dona' }).id).ok,
    );
  };
  expect(podem()).toEqual(['admin', 'ana']);
  expect(tentar({ quem: 'bia', canal: 'fechado', texto: 'oi' })).toBe('Canal não encontrado.');

  // Sem dizer o canal, a mensagem vai ao primeiro da sala, e um tópico nunca é o primeiro.
  const { canal_id: primeiro } = enviar({ texto: 'última' });
  // The topic has the lowest position, -1, but neither sending nor reading history without a
  // channel chooses it.
  expect([primeiro, salas.leituras.historico('s', 'bia', { limite: 1 })]).toMatchObject([
    's-geral',
    [{ texto: 'última' }],
  ]);
});

test('um arquivo abre para quem lê algum dos canais em que ele está', () => {
  const anexo = { id: 'da dona', sala_id: 's', usuario_id: 'dona' };
  cenario.db.exec(`INSERT INTO anexos (id, sala_id, usuario_id, nome, tipo, tamanho, arquivo, criado_em)
    VALUES ('da dona', 's', 'dona', 'x', 'x', 1, 'x', 0)`);
  const abrem = () => ['dona', 'bia', 'fora'].filter((quem) => salas.leituras.podeAbrirAnexo(anexo, quem));
  // No message carries the file yet, so any member of the room may open it.
  expect(abrem()).toEqual(['dona', 'bia']);
  enviar({ quem: 'dona', anexo: anexo.id, canal: 'fechado' });
  // Now it is only in the restricted channel: bia loses access, while 'dona' keeps it as the one
  // who uploaded it.
  expect(abrem()).toEqual(['dona']);
  enviar({ quem: 'dona', anexo: anexo.id });
  // One readable channel is enough, so the second message opens it to bia again.
  expect(abrem()).toEqual(['dona', 'bia']);
});

test('reações ficam na ordem dos cliques, até vinte emojis diferentes', () => {
  const { id } = enviar({});
  const reagir = (quem: string, emoji: unknown) => dizer(salas.acoes.reagir('s', quem, id, emoji), 'reacoes');
  // The expected lists below still say 'bia': reactions show the account name, not the nickname.
  cenario.db.exec("UPDATE membros SET apelido = 'Bi' WHERE usuario_id = 'bia'");
  // The last click repeats bia's first and takes her 🔥 away. What remains of 🔥 is ana's click,
  // made after her 👍, so 👍 moves to the front.
  for (const [quem, emoji] of [
    ['bia', '🔥'],
    ['ana', '👍'],
    ['ana', '🔥'],
    ['bia', '👍'],
    ['bia', '🔥'],
  ]) {
    reagir(quem ?? '', emoji);
  }
  const grupos = (reacoes: ReturnType<typeof reagir>) =>
    typeof reacoes === 'string'
      ? reacoes
      : reacoes.map(({ emoji, usuarios }) => `${emoji} ${usuarios.map(({ usuario }) => usuario).join(' ')}`);
  expect(grupos(reagir('dona', '👍'))).toEqual(['👍 ana bia dona', '🔥 ana']);
  expect(reagir('ana', 'a')).toBe('Reação inválida.');
  // Adds 18 emojis to the two already there, reaching the limit of twenty. A new one is then
  // refused, but joining an existing one still works.
  for (let n = 2; n < 20; n++) reagir('ana', String.fromCodePoint(0x1f400 + n));
  expect(reagir('ana', '🦆')).toBe('Essa mensagem já tem reações demais.');
  expect(grupos(reagir('dona', '🔥'))).toContain('🔥 ana dona');
  const todas = salas.mensagens.buscarMensagem(id)?.reacoes ?? [];
  // Each person clicks each of their reactions once more, which removes it, and a group with
  // nobody left must disappear.
  for (const { emoji, usuarios } of todas) for (const { id: quem } of usuarios) reagir(quem, emoji);
  expect(salas.mensagens.buscarMensagem(id)?.reacoes).toEqual([]);
});

test('quem cuida das mensagens fixa até cinquenta por canal; na conversa direta, os dois', () => {
  cenario.sala('dm', 'dm');
  cenario.entrar('dm', 'ana');
  const fixar = (mensagem: number, sim = true, quem = 'dona', sala = 's') =>
    aceita(salas.acoes.fixar(sala, quem, mensagem, sim));
  const fixadas = (quem: string, canal?: string) => salas.leituras.fixadas('s', quem, canal).map(({ id }) => id);
  const [primeira, segunda] = [enviar({}).id, enviar({}).id];
  // ana's refusal for a message that does not exist shows that permission is checked before the
  // message is looked up. In the direct conversation she may pin without being the owner.
  expect([fixar(-1, true, 'ana'), fixar(-1), fixar(enviar({ sala: 'dm' }).id, true, 'ana', 'dm')]).toEqual([
    'Só o dono da sala (ou quem tem permissão) fixa mensagens.',
    'Mensagem não encontrada.',
    true,
  ]);
  fixar(primeira);
  agora += 1;
  fixar(segunda);
  agora += 1;
  // Fixar de novo não traz a mensagem para o alto.
  fixar(primeira);
  expect(fixadas('ana', 's-geral')).toEqual([segunda, primeira]);
  // 48 more pins on top of the two above fill the channel to exactly 50.
  for (let n = 2; n < 50; n++) fixar(enviar({}).id);
  const cheio = 'Esse canal já tem 50 mensagens fixadas. Desafixe alguma antes.';
  // Once the channel is full, pinning again a message that is already pinned is refused too. The
  // limit is per channel, so 'fechado' still accepts one.
  expect([fixar(primeira), fixar(enviar({}).id), fixar(enviar({ quem: 'dona', canal: 'fechado' }).id)]).toEqual([
    cheio,
    cheio,
    true,
  ]);
  expect([fixar(segunda, false), fixadas('ana', 's-geral').length]).toEqual([true, 49]);
  expect([fixadas('dona', 'fechado').length, fixadas('ana', 'fechado')]).toEqual([1, []]);
  // An outsider, a channel from another room and a missing channel each give an empty list, not an
  // error.
  expect([fixadas('fora', 's-geral'), fixadas('ana', 'outra-geral'), fixadas('ana')]).toEqual([[], [], []]);
});
