/*
 * Drives the whole bot from the chat inwards, with the house that criarBot sets up. A search or
 * download stays open until the test settles it with achou, naoAchou or baixou, so most tests keep
 * the promise of a /play, settle the search and only then await it. escrever gives true for an
 * accepted command, null for text the bot ignores, or the refusal itself. Replies gather in dito
 * and cards in cartoes, so comparing whole lists also proves that nothing else was said. Time
 * moves only when the test advances vitest's timers.
 */
import { expect, test, vi } from 'vitest';
import * as bot from '../../shared/bot-musica.ts';
import { criarBot } from '../../testes/bot.ts';
import { lerComando } from './comandos.ts';

test('um comando é uma barra e um dos nomes dele, em qualquer caixa', () => {
  // Outer spaces go, while the line break inside the arguments stays. The last two names exist on
  // every plain object through its prototype, so a careless lookup by key would take them for
  // commands.
  const casos: [string, ReturnType<typeof lerComando>][] = [
    ['  /PLAY  canção\n600hz ', { nome: 'play', args: 'canção\n600hz' }],
    ['/Próxima', { nome: 'skip', args: '' }],
    ['/música', { nome: 'help', args: '' }],
    ['/ play x', null],
    ['/playx', null],
    ['oi /play x', null],
    ['/constructor', null],
    ['/__proto__', null],
  ];
  for (const [texto, lido] of casos) expect(lerComando(texto), texto).toEqual(lido);
});

test('uma música pedida se ouve, a próxima vem atrás, e o bot vai embora depois da última', async () => {
  const casa = criarBot();
  const { dito, cartoes, escrever } = casa;
  expect(await escrever('ana', '/play sol')).toBe('Entre num canal de voz primeiro — eu vou até você. 🎧');
  casa.naVoz('ana');
  casa.naVoz('bia');

  expect(await escrever('ana', '/play https://outro.test/x')).toMatch(/^Por enquanto só toco links do YouTube/);
  // Still just ana and bia: a refused link doesn't bring the bot into the channel.
  expect(casa.voz.doCanal('s-voz')).toHaveLength(2);

  const pedida = escrever('ana', '/play   sol\n e mar');
  // The bot joins and connects to both listeners while the search is still open, before anything
  // is known about the song.
  expect(casa.voz.canalDoSocket(bot.socketDaSala('s'))).toBe('s-voz');
  expect(casa.conectados).toEqual(['ana', 'bia']);
  // Quem chega ao canal no meio de uma busca comprida também vê que ela corre.
  await vi.advanceTimersByTimeAsync(75_000);
  // 31 cards in 75 s fit one at the start and one every 2.5 s after it. The line break and extra
  // spaces of the request are gone from the text.
  expect([cartoes.length, new Set(cartoes)]).toEqual([31, new Set(['🔎 Procurando "sol e mar"…'])]);
  await casa.achou('sol e mar', 187);
  expect(await pedida).toBe(true);
  // The card passes from searching to loading without vanishing in between.
  expect(cartoes.slice(31)).not.toContain(null);
  expect(cartoes.at(-1)).toBe('⏳ Carregando: sol e mar (3:07)');
  await casa.baixou('sol e mar');
  expect(cartoes.at(-1)).toBe(null);
  expect(casa.tocador).toMatchObject({ tocando: true, atual: { arquivo: '/sol e mar', volume: 0.5 } });

  const atras = escrever('bia', '/p chuva');
  // A duration of 0 means unknown, which is why "chuva" is announced below without a time in
  // brackets.
  await casa.achou('chuva', 0);
  await atras;
  // Enquanto uma toca, o som da próxima já vem.
  await casa.baixou('chuva');
  await casa.escrever('bia', '/skip');
  await casa.assentar();
  await vi.advanceTimersByTimeAsync(6000);
  await casa.acabou();
  // Three minutes with nothing to play are enough for the bot to say goodbye and leave.
  await vi.advanceTimersByTimeAsync(180_000);
  expect(dito).toEqual([
    '🎶 Tocando agora: sol e mar (3:07)\n📨 Pedido por ana\nhttps://youtu.be/sol e mar',
    '➕ Na fila (#1): chuva — pedido por bia',
    '⏭️ bia pulou: sol e mar',
    '🎶 Tocando agora: chuva\n📨 Pedido por bia\nhttps://youtu.be/chuva',
    '✅ A fila acabou. Peça mais com /play!',
    '👋 Fiquei sem música para tocar e saí do canal.',
  ]);
  // Each song gives its download up exactly once, whether it was skipped or ended by itself.
  expect(casa.cancelados).toEqual(['sol e mar', 'chuva']);
  expect(casa.voz.doCanal('s-voz').map(({ socketId }) => socketId)).toEqual(['ana', 'bia']);
});

test('cada comando só vale onde e para quem pode', async () => {
  const casa = criarBot();
  const { escrever, dito } = casa;
  casa.entrar('s', 'davi');
  // With the bot taken out of the room, /help passes as plain text and only /play explains how to
  // add it.
  casa.salas.membros.definirBotMusica('s', 'dona', false);
  expect(await escrever('ana', '/help')).toBe(null);
  expect(await escrever('ana', '/play x')).toMatch('adicioná-lo no menu do nome da sala.');
  casa.salas.membros.definirBotMusica('s', 'dona', true);

  expect(await escrever('ana', '/np')).toBe('Não estou tocando nada agora.');
  expect(await escrever('ana', '/q')).toBe('A fila está vazia.');
  expect(await escrever('ana', '/skip')).toBe('Não estou tocando nada agora. Use /play para começar.');
  // A command sent without a channel is still answered, and the null travels on to the hook that
  // posts.
  expect(await escrever('ana', '/help', null)).toBe(true);
  expect(dito.splice(0)).toEqual([expect.stringMatching(/^\[null\] 🎵 Comandos do Bot de Música\n/)]);

  casa.naVoz('ana');
  casa.naVoz('bia', 's-outra');
  // Two text channels that differ in escrita_restrita: the bot may write in "recados" but not in
  // "mural".
  casa.db
    .prepare(
      `INSERT INTO canais (id, sala_id, nome, tipo, criado_em, escrita_restrita)
       VALUES ('recados', 's', 'recados', 'texto', 0, 0), ('mural', 's', 'mural', 'texto', 0, 1)`,
    )
    .run();
  const semEscrever = 'Não posso escrever neste canal. Para eu responder aqui, me dê um cargo que possa.';
  expect(await escrever('ana', '/play sol', 'mural')).toBe(semEscrever);
  await casa.tocar('ana', 'sol');
  dito.splice(0);
  // These commands have nothing but a written answer to show, so all nine are refused where the
  // bot can't write.
  for (const comando of ['/help', '/np', '/queue', '/volume 80', '/loop', '/shuffle', '/rm 1', '/clear', '/seek 9']) {
    expect(await escrever('ana', comando, 'mural'), comando).toBe(semEscrever);
  }
  // O que se ouve não precisa de resposta, e o que o bot contar depois vai para onde se lê.
  expect(await escrever('ana', '/pause', 'mural')).toBe(true);
  expect(await escrever('ana', '/play', 'mural')).toBe(true);
  dito.splice(0);
  const fora = 'Entre no canal de voz onde estou tocando para controlar a música.';
  // Até de um comando recusado se sabe onde estão falando com o bot.
  expect(await escrever('bia', '/skip', 'recados')).toBe(fora);
  await casa.acabou();
  expect(dito).toEqual(['[recados] ✅ A fila acabou. Peça mais com /play!']);
  expect(await escrever('bia', '/play x')).toBe(
    'Já estou tocando em outro canal desta sala. Entre lá para pedir músicas.',
  );
});

test('os controles respondem ao que mudou, e recusam o que não entendem', async () => {
  const casa = criarBot();
  casa.naVoz('ana');
  await casa.tocar('ana', 'sol', 120);
  // Queues one more song behind the current one. The request can't be awaited before achou, since
  // it waits for the search.
  const maisUma = async (oQue: string) => {
    const pedida = casa.escrever('ana', `/play ${oQue}`);
    await casa.achou(oQue);
    await pedida;
  };
  for (const oQue of ['dois', 'três', 'quatro']) await maisUma(oQue);
  casa.dito.splice(0);

  // The rows run in order on one session, and each depends on the state left by those before it.
  // Removing "três" leaves two songs for /shuffle, and /clear then empties the queue for the rows
  // after it. "/loop toString" checks that a name inherited by objects is not taken for a mode.
  const casos: [string, string][] = [
    ['/volume', '🔊 Volume: 50%'],
    ['/volume 150', '🔊 ana mudou o volume para 150%'],
    ['/vol 80 %', '🔉 ana mudou o volume para 80%'],
    ['/volume 80', '🔉 ana mudou o volume para 80%'],
    ['/volume 151', 'Use um volume de 1 a 150.'],
    ['/volume 0', 'Use um volume de 1 a 150.'],
    ['/volume alto', 'Use um volume de 1 a 150.'],
    ['/loop', '🔂 Repetindo esta música.'],
    ['/loop', '🔁 Repetindo a fila inteira.'],
    ['/loop', '➡️ Repetição desligada.'],
    ['/loop MÚSICA', '🔂 Repetindo esta música.'],
    ['/loop toString', 'Use /loop musica, /loop fila ou /loop off.'],
    ['/loop off', '➡️ Repetição desligada.'],
    ['/seek 1:05', '⏩ ana foi para 1:05.'],
    ['/np', `🎶 Tocando agora: sol\n${'▬'.repeat(7)}🔘${'▬'.repeat(6)} 1:05 / 2:00\n📨 Pedido por ana`],
    ['/seek 2:00', 'Esse ponto passa do fim da música.'],
    ['/seek já', 'Use o tempo assim: /seek 1:23'],
    ['/rm 4', 'Diga o número da música na fila (1 a 3). Veja com /queue.'],
    ['/rm 2', '🗑️ ana tirou da fila: três'],
    ['/resume', 'A música não está pausada.'],
    ['/pause', '⏸️ ana pausou. Use /resume para continuar.'],
    ['/pause', 'Já está pausado. Use /resume para continuar.'],
    ['/play', '▶️ ana continuou a música.'],
    ['/play', 'Diga o que tocar: /play <nome da música ou link do YouTube>'],
    ['/shuffle', '🔀 ana embaralhou 2 músicas.'],
    ['/clear', '🧹 ana limpou a fila.'],
    ['/clear', 'A fila já está vazia.'],
    ['/rm 1', 'Diga o número da música na fila (1 a 1). Veja com /queue.'],
    ['/shuffle', 'Precisa de pelo menos 2 músicas na fila.'],
    ['/queue', '🎶 Agora: sol (2:00) — ana\n\nNada na fila depois desta.'],
    ['/stop', '⏹️ ana parou a música. Até a próxima! 👋'],
  ];
  for (const [comando, dito] of casos) {
    const resposta = await casa.escrever('ana', comando);
    // An accepted command is judged by what was posted, a refused one by the returned text. The
    // splice empties dito so that each row sees only its own answer.
    expect(resposta === true ? casa.dito.splice(0) : resposta, comando).toEqual(resposta === true ? [dito] : dito);
  }
  expect(casa.cancelados).toEqual(expect.arrayContaining(['dois', 'sol']));
  expect(casa.voz.canalDoSocket(bot.socketDaSala('s'))).toBe(null);
});

test('a fila inteira cabe numa mensagem, por mais compridos que sejam os títulos', async () => {
  const casa = criarBot();
  const quem = 'alguém de nome comprido';
  casa.entrar('s', quem);
  casa.naVoz(quem);
  // Each emoji takes two UTF-16 units, so the title is exactly 150 long and passes the first
  // attempt uncut. Eleven of them make 1650, and the times and names add 374 more, which already
  // passes 2000 and forces the titles to shrink.
  const titulo = '🎷'.repeat(75);
  const pedida = casa.escrever(quem, '/play lista');
  const [busca] = casa.buscas;
  const faixa = { titulo, autor: '', url: '', duracao: 600 };
  // Of the 50 songs one becomes the current one, leaving 49 queued: 49 × 600 s is the 8:10:00
  // expected below.
  busca?.cumprir({ faixas: Array.from({ length: 50 }, () => ({ ...faixa, download: null })), playlist: 'lista' });
  await pedida;
  await casa.escrever(quem, '/loop fila');
  await casa.escrever(quem, '/queue');
  const lista = casa.dito.at(-1) ?? '';
  expect(lista.length).toBeLessThanOrEqual(2000);
  // One line for the current song, a blank, the heading, ten songs, the "e mais 39", another blank
  // and the repeat mode.
  expect(lista.split('\n')).toHaveLength(16);
  // With the u flag a title must consist of whole emojis up to the ellipsis, so a cut through the
  // middle of one would fail here.
  expect(lista).toMatch(
    /^🎶 Agora: (🎷)+… \(10:00\) — alguém de nome comprido\n\n📃 Na fila \(49 · 8:10:00\):\n1\. (🎷)+… \(10:00\) — alguém de nome comprido\n/u,
  );
  expect(lista).toMatch(/\n…e mais 39\n\n🔁 Repetindo a fila$/);
});

test('cada pessoa tem o bot em duas salas, e numa terceira depois de o dispensar', async () => {
  const casa = criarBot();
  for (const pessoa of ['bia', 'caio']) casa.entrar('t', pessoa);
  for (const salaId of ['t', 'u']) casa.entrar(salaId, 'ana');
  // bia and caio stay behind in the first two rooms, so the bot still has a listener there when
  // ana moves on.
  casa.naVoz('bia');
  casa.naVoz('caio', 't-voz');
  const chamar = async (salaId: string) => {
    casa.naVoz('ana', `${salaId}-voz`);
    const pedida = casa.escrever('ana', `/play ${salaId}`, `${salaId}-geral`, salaId);
    // A refused request opens no search, and then there is nothing to settle.
    if (casa.buscas.length > 0) await casa.achou(salaId);
    return pedida;
  };
  for (const salaId of ['s', 't']) expect(await chamar(salaId)).toBe(true);
  expect(await chamar('u')).toBe('Já estou em duas salas a seu pedido. Use /stop numa delas, e eu venho para cá.');
  // Onde ele já está, ela continua a pedir.
  expect(await chamar('s')).toBe(true);
  // Sent to the first room, this frees one of ana's two places, and the third room can have the
  // bot.
  await casa.escrever('ana', '/stop');
  expect(await chamar('u')).toBe(true);
});

test('quem manda o bot embora no meio de uma busca é obedecido; quem só saiu do canal o chama de volta', async () => {
  const casa = criarBot();
  const { escrever, dito } = casa;
  for (const pessoa of ['ana', 'bia']) casa.naVoz(pessoa);
  // Two ways to send the bot off, by command and by disconnecting it from voice. Both have to end
  // the open search too.
  const jeitos: [string, () => unknown][] = [
    ['⏹️ bia parou a música. Até a próxima! 👋', () => escrever('bia', '/stop')],
    ['🔌 bia me desconectou da voz.', () => casa.musica.mover('s', null, 'bia')],
  ];
  for (const [despedida, mandarEmbora] of jeitos) {
    const pedida = escrever('ana', '/play sol');
    await mandarEmbora();
    expect(casa.cartoes.at(-1)).toBe(null);
    // A busca acaba com ele, e não prende quem a pediu.
    expect(await pedida).toBe('O Bot de Música não está na voz.');
    // One farewell, no download started, and only the two people left in the channel.
    expect([dito.splice(0), casa.arquivos, casa.voz.doCanal('s-voz').length]).toEqual([[despedida], [], 2]);
  }

  const sozinha = escrever('ana', '/play lua');
  for (const pessoa of ['ana', 'bia']) casa.saiDaVoz(pessoa);
  // After ten seconds alone the bot leaves, but here the search goes on. When it succeeds, the bot
  // joins ana in the channel where she is by then.
  await vi.advanceTimersByTimeAsync(10_000);
  casa.naVoz('ana', 's-outra');
  await casa.achou('lua');
  expect(await sozinha).toBe(true);
  expect(dito).toEqual(['👋 Todo mundo saiu do canal, então eu saí também.']);
  expect(casa.voz.canalDoSocket(bot.socketDaSala('s'))).toBe('s-outra');
});

test('uma busca que falha não leva o bot de quem ainda espera, e a última que falha o leva', async () => {
  const casa = criarBot();
  for (const pessoa of ['ana', 'bia']) casa.naVoz(pessoa);
  const daAna = casa.escrever('ana', '/play nada');
  const daBia = casa.escrever('bia', '/play coisa');
  // A person with a search still open can't start another, while bia's runs alongside.
  expect(await casa.escrever('ana', '/play outra')).toBe('Espere a busca anterior terminar.');
  await casa.naoAchou('nada', 'Não achei nada com esse nome.');
  expect(await daAna).toBe('Não achei nada com esse nome.');
  // Three in the channel means the bot stayed for bia, and the card went back to the search still
  // running.
  expect([casa.voz.doCanal('s-voz').length, casa.cartoes.at(-1)]).toEqual([3, '🔎 Procurando "coisa"…']);
  await casa.naoAchou('coisa', 'Esse vídeo é privado.');
  expect(await daBia).toBe('Esse vídeo é privado.');
  // With no search left the bot leaves and the card goes. dito is empty because failures are
  // returned to whoever asked, not posted.
  expect([casa.voz.doCanal('s-voz').length, casa.cartoes.at(-1), casa.dito]).toEqual([2, null, []]);
});

test('pausar e ir a um ponto valem também para a música que ainda carrega', async () => {
  const casa = criarBot();
  casa.naVoz('ana');
  const pedida = casa.escrever('ana', '/play sol');
  await casa.achou('sol');
  await pedida;
  // Both commands arrive before the sound does, so they have to be remembered and applied once the
  // file is ready.
  await casa.escrever('ana', '/seek 1:00');
  await casa.escrever('ana', '/pause');
  casa.dito.splice(0);
  await casa.baixou('sol');
  expect(casa.tocador).toMatchObject({ atual: { arquivo: '/sol' }, segundos: 60, tocando: false });
  // A song that becomes ready while paused isn't announced yet; the announcement comes with
  // /resume, ahead of its reply.
  expect(casa.dito).toEqual([]);
  await casa.escrever('ana', '/resume');
  expect(casa.tocador.tocando).toBe(true);
  expect(casa.dito).toEqual([expect.stringMatching('🎶 Tocando agora: sol'), '▶️ ana continuou a música.']);
});

test('nada que não toca se repete para sempre', async () => {
  const casa = criarBot();
  casa.naVoz('ana');
  const { dito } = casa;
  // A song of one second that ends after four is not played again, even with /loop musica on;
  // otherwise it would restart without end.
  await casa.tocar('ana', 'curta', 1);
  await casa.escrever('ana', '/loop musica');
  await vi.advanceTimersByTimeAsync(4000);
  await casa.acabou();
  expect(dito.at(-1)).toBe('✅ A fila acabou. Peça mais com /play!');

  await casa.tocar('ana', 'estragada');
  await casa.escrever('ana', '/loop fila');
  dito.splice(0);
  // A song that breaks in the player leaves the repeated queue instead of returning to it.
  casa.tocador.emit('erro', 'Não consegui tocar essa música.');
  await casa.assentar();
  expect(dito.splice(0)).toEqual([
    '⚠️ Não consegui tocar essa música. Pulando "estragada".',
    '✅ A fila acabou. Peça mais com /play!',
  ]);

  // Uma que toca inteira volta, sem se anunciar de novo, e com o mesmo arquivo.
  await casa.tocar('ana', 'boa');
  dito.splice(0);
  // No /loop is sent for this one: the repeat of the queue set above still holds. The empty lists
  // show that it came back with no new announcement and no new download.
  await vi.advanceTimersByTimeAsync(180_000);
  await casa.acabou();
  expect([dito, casa.tocador.tocando, casa.arquivos]).toEqual([[], true, []]);
});

test('três downloads que falham seguidos limpam a fila', async () => {
  const casa = criarBot();
  casa.naVoz('ana');
  const pedida = casa.escrever('ana', '/play lista');
  // Several durations make the search return a playlist, here of five songs named "lista 1" to
  // "lista 5".
  await casa.achou('lista', 60, 60, 60, 60, 60);
  await pedida;
  // Each failure moves on to the next song. The third in a row drops the two that remain instead
  // of trying them.
  for (const n of [1, 2, 3]) await casa.baixou(`lista ${n}`, 'Esse vídeo é privado.');
  expect(casa.dito).toEqual([
    '📃 ana pôs 5 músicas da playlist "lista" na fila.',
    ...[1, 2, 3].map((n) => `⚠️ Pulei "lista ${n}": Esse vídeo é privado.`),
    '⚠️ Várias músicas seguidas falharam. Limpei a fila — tente de novo daqui a pouco.',
  ]);
  await vi.advanceTimersByTimeAsync(180_000);
  // Five lines are the playlist notice, three skips and the warning. The bot has left by now, and
  // without adding a farewell.
  expect([casa.dito.length, casa.voz.doCanal('s-voz').length]).toEqual([5, 1]);
});

test('o bot não fica onde ninguém o ouve, nem onde já não pode estar', async () => {
  const casa = criarBot({ maxSessoes: 1 });
  const { dito, voz, musica } = casa;
  const ondeEsta = () => voz.canalDoSocket(bot.socketDaSala('s'));
  for (const pessoa of ['ana', 'bia']) casa.naVoz(pessoa);
  await casa.tocar('ana', 'sol');
  dito.splice(0);

  // Alguém o leva para onde as pessoas foram: a despedida que já vinha não vale mais.
  for (const pessoa of ['ana', 'bia']) casa.saiDaVoz(pessoa);
  casa.naVoz('ana', 's-outra');
  // The move comes while the goodbye for the emptied channel is pending. A minute later the bot is
  // still in the new channel and has said nothing.
  expect(musica.mover('s', 's-outra', 'ana')).toEqual({ ok: true });
  await vi.advanceTimersByTimeAsync(60_000);
  expect([ondeEsta(), dito]).toEqual(['s-outra', []]);

  // Num canal cheio ele não entra; sem canal, não segura por muito tempo um lugar entre as salas que tocam.
  for (let n = 0; n < 12; n++) voz.entrar(`${n}`, { canalId: 's-voz', usuario: bot.usuario(), bot: true });
  expect(musica.mover('s', 's-voz', 'ana')).toEqual({ ok: false, erro: 'Esse canal de voz está cheio (máximo 12).' });
  // The refused move left the bot in no channel, because the old one is left first. Its session
  // goes on all the same, and /np still answers.
  expect([ondeEsta(), await casa.escrever('ana', '/np')]).toEqual([null, true]);
  expect(await casa.escrever('ana', '/skip')).toMatch('Entre no canal de voz');
  casa.entrar('t', 'ana');
  casa.naVoz('ana', 't-voz');
  // With maxSessoes at 1, the session without a channel still takes the only place.
  expect(await casa.escrever('ana', '/play lua', 't-geral', 't')).toMatch('Estou tocando em salas demais agora.');
  // Three minutes plus one 15-second round of the watch, after which the place is free for the
  // other room.
  await vi.advanceTimersByTimeAsync(195_000);
  dito.splice(0);
  const emOutra = casa.escrever('ana', '/play lua', 't-geral', 't');
  await casa.achou('lua');
  expect(await emOutra).toBe(true);

  // Tirado da sala, ou com o canal excluído, ele sai sem uma palavra.
  casa.salas.membros.definirBotMusica('t', 'dona', false);
  // One round of the watch notices that the room no longer has the bot and ends the session
  // without a message.
  await vi.advanceTimersByTimeAsync(15_000);
  expect([voz.canalDoSocket(bot.socketDaSala('t')), dito, casa.tocador.atual]).toEqual([null, [], null]);
});

test('de saída, o bot não começa mais nada e não deixa nada para trás', async () => {
  const casa = criarBot({ maxSessoes: 1 });
  casa.naVoz('ana');
  await casa.tocar('ana', 'sol');
  casa.dito.splice(0);
  const pedida = casa.escrever('ana', '/play lua');
  // Closes everything while the search for "lua" is open. The person gets the general problem
  // message, not the "cancelado" with which the search ends.
  casa.musica.encerrarTudo();
  await casa.naoAchou('lua', 'cancelado');
  const problema = 'O Bot de Música teve um problema. Tente de novo.';
  expect(await pedida).toBe(problema);
  expect(await casa.escrever('ana', '/play mar')).toBe(problema);
  // A timer count of zero proves that neither the watch nor a card refresh survives.
  expect([casa.dito, casa.cancelados, casa.cartoes.at(-1), vi.getTimerCount()]).toEqual([[], ['sol'], null, 0]);
  expect(casa.voz.doCanal('s-voz').map(({ socketId }) => socketId)).toEqual(['ana']);
});

test('um aplicativo que não responde dá lugar ao servidor, e descansa; aos outros não volta a servir', async () => {
  const casa = criarBot();
  const { musica, pedidosAoApp, escrever } = casa;
  for (const pessoa of ['ana', 'bia']) casa.naVoz(pessoa);
  // The app belongs to bia, yet it is asked for ana's song as well.
  musica.remoto.registrar('app-da-bia', 'bia');
  const pedida = escrever('ana', '/play sol');
  // The defaults let an empty list fail in the expectation below instead of throwing while it is
  // taken apart.
  const [[socketId, , { pedido }] = ['', '', { pedido: '' }]] = pedidosAoApp;
  // After 45 s without an answer the request is cancelled at the app, and the server's own search
  // takes over.
  await vi.advanceTimersByTimeAsync(45_000);
  expect([socketId, pedidosAoApp.at(-1)]).toEqual(['app-da-bia', ['app-da-bia', 'musica:cancelar', { pedido }]]);
  await casa.naoAchou('sol', 'O YouTube bloqueou o servidor por um tempo. Tente de novo daqui a pouco.');
  expect(await pedida).toMatch(/^O YouTube bloqueou o servidor/);

  // Sem nenhum aplicativo a quem pedir, quem é bloqueado sabe como passar por isso.
  const outra = escrever('ana', '/play sol');
  await casa.naoAchou('sol', 'O YouTube bloqueou o servidor por um tempo. Tente de novo daqui a pouco.');
  expect(await outra).toMatch('Peça a música pelo app desktop do Quorbel');
  const daBia = escrever('bia', '/play lua');
  // Still the first request and its cancellation: while the app rests, not even its owner's song
  // is sent to it.
  expect(pedidosAoApp).toHaveLength(2);
  await casa.achou('lua');
  await daBia;
  await vi.advanceTimersByTimeAsync(300_000);
  // Five minutes later the app serves its owner again. The request is left open, since only the
  // message to the app matters here.
  escrever('bia', '/play mar');
  expect(pedidosAoApp.at(-1)?.slice(0, 2)).toEqual(['app-da-bia', 'musica:baixar']);
});

test('quando o aplicativo falha no meio do som, o servidor baixa a música uma vez só', async () => {
  const casa = criarBot();
  const { musica, pedidosAoApp } = casa;
  casa.naVoz('ana');
  await casa.tocar('ana', 'sol');
  // Registered after "sol" is already playing, so only the songs that follow go through the app.
  musica.remoto.registrar('app', 'ana');
  const achar = async (titulo: string) => {
    const pedida = casa.escrever('ana', `/play ${titulo}`);
    const pedido = pedidosAoApp.at(-1)?.[2].pedido ?? '';
    // The nested array stands where a number belongs. It must count as no duration rather than be
    // converted to 60.
    musica.remoto.aoDados('app', { pedido, dados: { id: 'abcdef', title: titulo, duration: [[60]] } });
    await pedida;
    return pedido;
  };
  const lua = await achar('lua');
  // Uma duração que não é um número não é nenhuma.
  expect(casa.dito.at(-1)).toBe('➕ Na fila (#1): lua — pedido por ana');
  const mar = await achar('mar');
  // A lua já se baixava à espera da vez; agora é a vez dela, e o aplicativo falha para os dois que a esperam.
  await casa.escrever('ana', '/skip');
  musica.remoto.aoFalhar('app', { pedido: lua, erro: 'sem espaço' });
  await casa.assentar();
  // Both the preload and the song's turn were waiting for "lua", and they share one download on
  // the server.
  expect(casa.arquivos.map(({ oQue }) => oQue)).toEqual(['lua']);
  await casa.baixou('lua');
  expect(casa.tocador.atual?.arquivo).toBe('/lua');

  // O que já saiu da fila ninguém baixa.
  musica.remoto.aoFalhar('app', { pedido: mar });
  await casa.escrever('ana', '/clear');
  await casa.assentar();
  expect(casa.arquivos).toEqual([]);
});
