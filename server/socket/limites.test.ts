/*
 * Floods a freshly started server through real socket clients and checks how much gets through,
 * what the sender is told and what the other side receives. The tests share `tr`, which each one
 * fills and `afterEach` closes, so no spent allowance passes from one test to the next. They cover
 * three kinds of limit: by account, whatever the connection; by sender and receiver; and by the
 * shape of a signal's content. Counts are read on the receiving client after the sender's traffic
 * has been waited for, and they follow from the bucket sizes in `limites.ts`.
 */
import { afterEach, expect, test } from 'vitest';
import { type Cliente, subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

let tr: TempoRealDeTeste;
afterEach(() => tr.fechar());

/**
 * With no refill, the expected counts depend on the bucket sizes and not on how fast the test
 * runs. The per-receiver byte bucket is not covered by these settings and still regains 16 KiB a
 * second.
 */
const NADA_VOLTA = { CHAT_PER_SEC: '0', EVENTOS_PER_SEC: '0', SIGNAL_PER_SEC: '0' };

test('voltar com outra conexão não devolve as mensagens já gastas', async () => {
  tr = await subirTempoReal({ ...NADA_VOLTA, CHAT_BURST: '3' });
  const sala = tr.criarSala('ana', 'bia');
  const escrever = async (id: string) => {
    const conexao = await tr.ligar(id);
    await conexao.pedir('sala:entrar', { salaId: sala.id });
    const { ok } = await conexao.pedir('chat:enviar', { salaId: sala.id, texto: 'oi' });
    return { ok, conexao };
  };
  const primeira = await escrever('ana');
  // The next connection must open after the server has forgotten this one, otherwise the test
  // would not show that the allowance outlives the connection.
  primeira.conexao.socket.close();
  await expect.poll(() => tr.tempoReal.ganchos.conectado('ana')).toBe(false);
  // Ana spent one of her three messages before closing, so two more pass and the next is refused.
  // Bia writes last and succeeds, because buckets are keyed by account. The awaits run in order,
  // which the expected list relies on.
  const seguintes = [await escrever('ana'), await escrever('ana'), await escrever('ana'), await escrever('bia')];
  expect([primeira, ...seguintes].map(({ ok }) => ok)).toEqual([true, true, true, false, true]);
});

test('uma enxurrada de avisos para no limite da pessoa, e os sinais da chamada têm o deles', async () => {
  tr = await subirTempoReal({ ...NADA_VOLTA, EVENTOS_BURST: '20' });
  const sala = tr.criarSala('ana', 'bia');
  const [ana, outra, bia] = [await tr.ligar('ana'), await tr.ligar('ana'), await tr.ligar('bia')];
  for (const quem of [ana, bia]) {
    await quem.pedir('sala:entrar', { salaId: sala.id });
    await quem.pedir('voz:entrar', { canalId: sala.voz });
  }
  await bia.ouviu();
  // Ana's two entries leave 18 of her 20 events. Each round asks for two, so 9 activities and 9
  // voice states pass, while the 100 signals draw on another bucket. The game name and `mudo`
  // change every round, so no accepted event is dropped as a repeat.
  for (let vez = 0; vez < 100; vez++) {
    ana.socket.emit('sala:atividade', { jogo: `jogo ${vez}` });
    ana.socket.emit('voz:estado', { mudo: vez % 2 === 0 });
    ana.socket.emit('voz:sinal', { para: bia.id, dados: vez + 1 });
  }
  await ana.ouviu();
  // This connection has sent nothing yet, but it belongs to ana and finds her events already
  // spent.
  expect(await outra.pedir('sala:entrar', { salaId: sala.id })).toEqual({ ok: false, erro: 'Calma aí.' });
  const nomes = await bia.nomes();
  const quantos = (nome: string) => nomes.filter((ouvido) => ouvido === nome).length;
  expect([quantos('sala:atividade'), quantos('voz:estado'), quantos('voz:sinal')]).toEqual([9, 9, 100]);

  // Quem continua depois de ouvir mil vezes que não fica sem a conexão.
  const caiu = new Promise((pronto) => outra.socket.once('disconnect', pronto));
  // The refusal bucket holds 1000 and regains 20 a second, so 1100 refused events in a row empty
  // it. The listener is set before the flood so the disconnect cannot be missed.
  for (let vez = 0; vez < 1100; vez++) outra.socket.emit('sala:sair', { salaId: sala.id });
  await caiu;
  expect(bia.socket.connected).toBe(true);
});

test('os sinais de quem entra numa chamada cheia chegam todos, e os de quem só quer encher a linha de alguém, não', async () => {
  const nomes = Array.from({ length: 12 }, (_, n) => `pessoa ${n}`);
  tr = await subirTempoReal(NADA_VOLTA);
  const sala = tr.criarSala(...nomes);
  const gente = await Promise.all(nomes.map((nome) => tr.ligar(nome)));
  for (const quem of gente) await quem.pedir('voz:entrar', { canalId: sala.voz });
  const [chega, abusa, alvo, ...outras] = gente as [Cliente, Cliente, Cliente, ...Cliente[]];
  const mandar = (de: Cliente, para: Cliente, letras: number, letra = 'x') =>
    de.socket.emit('voz:sinal', { para: para.id, dados: letra.repeat(letras) });
  const chegaram = async (a: Cliente) => (await a.ouviuDe('voz:sinal')).length;

  // A voz, a câmera dos dois lados e uma tela, com os caminhos de cada ligação.
  const ligacoes = [1500, 6200, 6200, 6200].flatMap((oferta) => [oferta, ...Array(8).fill(250)]);
  // Each receiver gets 36 signals, about 28 KB with their quotes, well under the 256 KiB kept for
  // each sender and receiver. Eleven receivers do not add up, since each pair has its own bucket.
  for (const outra of [abusa, alvo, ...outras]) for (const bytes of ligacoes) mandar(chega, outra, bytes);
  await chega.ouviu();
  for (const outra of [abusa, alvo, ...outras]) expect(await chegaram(outra)).toBe(ligacoes.length);

  // A signal of 60,000 letters takes 60,002 bytes with its quotes, so four fit in 262,144 and the
  // fifth does not. The control characters reach the same size from 10,000 letters, because the
  // count is made on the JSON text.
  for (let vez = 0; vez < 100; vez++) {
    mandar(abusa, alvo, 60_000);
    // Cada uma destas letras ocupa seis bytes na linha.
    mandar(abusa, outras[1] as Cliente, 10_000, '\u0001');
  }
  // What abusa spent on others takes nothing from the pair with this receiver, so both signals
  // arrive. The target likewise still hears chega: four from abusa and one from chega make the
  // five expected below.
  for (const de of [abusa, chega]) mandar(de, outras[0] as Cliente, 6200);
  mandar(chega, alvo, 6200);
  await Promise.all([abusa.ouviu(), chega.ouviu()]);
  expect([await chegaram(alvo), await chegaram(outras[0] as Cliente)]).toEqual([5, 2]);
  expect(await chegaram(outras[1] as Cliente)).toBe(4);
});

test('um pedaço binário repetido num sinal não derruba quem o receberia', async () => {
  tr = await subirTempoReal();
  const sala = tr.criarSala('ana', 'bia');
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  for (const quem of [ana, bia]) await quem.pedir('voz:entrar', { canalId: sala.voz });
  // Eleven placeholders point at the same attachment, so one byte on the wire becomes eleven
  // binary pieces once decoded.
  const dados = Array(11).fill({ _placeholder: true, num: 0 });
  const { engine } = ana.socket.io;
  // Written straight to the engine because the normal client would number an attachment for each
  // piece. In the Socket.IO protocol, `5` is a binary event and `1-` announces one attachment,
  // which must follow as the next message.
  engine.write(`51-${JSON.stringify(['voz:sinal', { para: bia.id, dados }])}`);
  engine.write(Buffer.alloc(1) as never);
  await ana.ouviu();
  expect(await bia.ouviuDe('voz:sinal')).toEqual([]);
});

test.each(['voz:sinal', 'signal'] as const)(
  'um sinal que só ocuparia o servidor, ou a página de quem o recebe, não passa: %s',
  async (sinal) => {
    tr = await subirTempoReal();
    const sala = tr.criarSala('ana', 'bia');
    const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
    for (const quem of [ana, bia]) {
      await quem.pedir('sala:entrar', { salaId: sala.id });
      await quem.pedir('voz:entrar', { canalId: sala.voz });
    }
    const tela = await ana.pedir('stream:iniciar', { salaId: sala.id });
    await bia.pedir('stream:assistir', { id: tela.ok ? tela.transmissao.id : '' });
    // Every `m=` line counts as at least 4096 bytes, however short it is. An offer with 40 of them
    // therefore costs 163,840.
    const oferta = (lugares: number) => ({ tipo: 'oferta', sdp: `v=0${'\r\nm=audio 9'.repeat(lugares)}` });
    const milCampos = Object.fromEntries(Array.from({ length: 1000 }, (_, n) => [`campo ${n}`, n]));
    // The check goes down five levels from the root, and the empty object inside `e` is the one
    // that lands on level zero and gets the whole signal refused.
    const fundo = { a: { b: { c: { d: { e: {} } } } } };
    // 200 places cost 819,200, more than a full bucket, so that offer can never pass. The first 40
    // leave 98,304, too little for the second 40, but a refusal spends nothing and the three
    // places, 12,288, still fit.
    for (const dados of [milCampos, fundo, oferta(200), oferta(40), oferta(40), oferta(3)]) {
      ana.socket.emit(sinal, { para: bia.id, dados });
    }
    await ana.ouviu();
    expect((await bia.ouviuDe(sinal)).map(({ dados }) => dados)).toEqual([oferta(40), oferta(3)]);
  },
);

test('quem pede sem parar para assistir não ocupa a página de quem transmite, e os outros continuam a chegar', async () => {
  tr = await subirTempoReal();
  const sala = tr.criarSala('ana', 'bia', 'caio');
  const [ana, bia, caio] = [await tr.ligar('ana'), await tr.ligar('bia'), await tr.ligar('caio')];
  for (const quem of [ana, bia, caio]) await quem.pedir('voz:entrar', { canalId: sala.voz });
  const tela = await ana.pedir('stream:iniciar', { salaId: sala.id });
  const id = tela.ok ? tela.transmissao.id : '';
  for (let vez = 0; vez < 100; vez++) bia.socket.emit('stream:assistir', { id });
  expect(await bia.pedir('stream:assistir', { id })).toEqual({ ok: false, erro: 'Calma aí.' });
  expect(await caio.pedir('stream:assistir', { id })).toMatchObject({ ok: true });
  // The `assistir` bucket holds 20 for each pair and regains two a second. The margin up to 25
  // covers caio's request and what returns while the test runs.
  expect((await ana.ouviuDe('stream:espectador-entrou')).length).toBeLessThan(25);
});

test('dizer de novo o estado do microfone não chega a ninguém', async () => {
  tr = await subirTempoReal();
  const sala = tr.criarSala('ana', 'bia');
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  await bia.pedir('sala:entrar', { salaId: sala.id });
  await ana.pedir('voz:entrar', { canalId: sala.voz });
  await bia.ouviu();
  // Two of these five change anything: the first `mudo` and the final `surdo`. Fields left out
  // keep their value, which is why the second notice still shows her muted.
  for (const estado of [
    { mudo: true },
    { mudo: true },
    { mudo: true, surdo: false, afk: false },
    {},
    { surdo: true },
  ]) {
    ana.socket.emit('voz:estado', estado);
  }
  await ana.ouviu();
  const ouvidos = await bia.ouviuDe('voz:estado');
  expect(ouvidos.map(({ participantes: [dela] }) => [dela?.mudo, dela?.surdo])).toEqual([
    [true, false],
    [true, true],
  ]);
});
