/*
 * Runs a real-time server, new for each test, and checks what connected people learn about one
 * another: status, game, music and profile. Clients act through socket events, while the server's
 * hooks (ganchos) bring in changes of status and profile. What a client heard is handed over once,
 * so each check sees just what came since the last read. Presence notices are grouped by second,
 * which is why some tests wait before they look.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Cliente, subirTempoReal, type TempoRealDeTeste } from '../../testes/tempo-real.ts';

let tr: TempoRealDeTeste;
beforeEach(async () => {
  tr = await subirTempoReal();
});
afterEach(() => tr.fechar());

const INVISIVEL = { status: 'invisivel' } as const;
/** O que a sala soube da atividade de alguém, na ordem, sem o resto. */
const atividades = async (quem: Cliente) =>
  (await quem.ouviu()).flatMap(([nome, dados]) => {
    // An ending comes out as null and silence as an empty list, so the tests can tell the two
    // apart.
    if (nome === 'sala:atividade') return [dados.jogo];
    return nome === 'sala:ouvindo' ? [dados.musica?.titulo ?? null] : [];
  });

test('cada pessoa é vista pelo que escolheu, pela conexão e pela voz', async () => {
  const sala = tr.criarSala('ana', 'bia', 'caio');
  const ana = await tr.ligar('ana');
  // Entering again works as a question: the reply is worked out at that moment and does not wait
  // for the grouped notices.
  const situacao = async () => {
    const resposta = await ana.pedir('sala:entrar', { salaId: sala.id });
    return resposta.ok && [resposta.presencas, resposta.online];
  };
  expect(await situacao()).toEqual([{ ana: 'online', bia: 'offline', caio: 'offline' }, ['ana']]);
  // In a room of three a single change is enough for the whole list, since 1 × 8 is more than 3.
  expect(await ana.ouviuDe('sala:presenca')).not.toEqual([]);

  const bia = await tr.ligar('bia');
  const caio = await tr.ligar('caio');
  tr.tempoReal.ganchos.aoTrocarStatus?.('caio', INVISIVEL.status);
  await bia.pedir('voz:entrar', { canalId: sala.voz });
  bia.socket.emit('voz:estado', { afk: true });
  await bia.ouviu();
  // Bia is away but still counts as online. Caio, connected and invisible, looks the same as
  // someone who left.
  expect(await situacao()).toEqual([{ ana: 'online', bia: 'ausente', caio: 'offline' }, ['ana', 'bia']]);
  // Caio's own devices hear the real choice, not the offline that others see.
  expect((await caio.ouviuDe('perfil:status')).at(-1)).toEqual(INVISIVEL);
  expect([tr.tempoReal.contarOnline(), tr.tempoReal.ganchos.conectado('caio')]).toEqual([2, true]);

  tr.tempoReal.ganchos.aoTrocarStatus?.('bia', 'ocupado');
  // A chosen status wins over being idle in voice: only someone whose choice is online turns into
  // ausente.
  expect(tr.tempoReal.ganchos.statusVisivel('bia')).toBe('ocupado');
  // Fechar uma de duas abas não tira ninguém.
  (await tr.ligar('bia')).socket.close();
  await expect.poll(() => tr.io.sockets.sockets.size).toBe(3);
  expect(tr.tempoReal.ganchos.statusVisivel('bia')).toBe('ocupado');
});

const DE_PRESENCA = new Set(['sala:presenca', 'amigos:presenca', 'sala:membros-mudaram']);
/** Uma página com a sala aberta: a lista que recebeu ao entrar, e o que ouviu desde então. */
async function abrirSala(quem: Cliente, salaId: string) {
  const entrada = await quem.pedir('sala:entrar', { salaId });
  // A refused entry stops the test here, with the server's reason, instead of failing later on an
  // empty list.
  if (!entrada.ok) throw new Error(entrada.erro);
  let { presencas } = entrada;
  // Discards what arrived during the entry, so avisos starts from the list just received.
  await quem.ouviu();
  return {
    async avisos() {
      const ouvidos = (await quem.ouviu()).filter(([nome]) => DE_PRESENCA.has(nome));
      for (const [nome, dados] of ouvidos) {
        if (nome === 'sala:membros-mudaram') {
          // Fills in people the page did not know yet; whoever it already knows keeps the status
          // from the presence notices.
          for (const { id, status } of dados.membros) presencas = { ...presencas, [id]: presencas[id] ?? status };
        } else if (nome === 'sala:presenca') presencas = dados.presencas;
        else if (nome === 'amigos:presenca' && dados.usuarioId in presencas) {
          // The same event also comes for friends who are not in this room, and those must not
          // enter its list.
          presencas = { ...presencas, [dados.usuarioId]: dados.status };
        }
      }
      return ouvidos.map(([nome]) => nome);
    },
    async online() {
      // This consumes the pending notices too: a later call to avisos will not return them.
      await this.avisos();
      return Object.keys(presencas).filter((id) => presencas[id] !== 'offline');
    },
  };
}
const multidao = Array.from({ length: 40 }, (_, n) => `p${n}`);
/**
 * A little over the one-second interval of the presence notices, so a grouped one has time to go
 * out.
 */
const umSegundo = () => new Promise((pronto) => setTimeout(pronto, 1100));

test('numa sala cheia só a mudança é contada, e abrir ou deixar a sala não é uma', async () => {
  const sala = tr.criarSala('ana', 'bia', ...multidao);
  const tela = await abrirSala(await tr.ligar('ana'), sala.id);
  await umSegundo();
  const bia = await tr.ligar('bia');
  // One change among 42 members is told on its own: 1 × 8 does not exceed 42.
  expect(await tela.avisos()).toEqual(['amigos:presenca']);
  expect(await tela.online()).toEqual(['ana', 'bia']);
  for (let vez = 0; vez < 3; vez++) {
    await abrirSala(bia, sala.id);
    bia.socket.emit('sala:sair', { salaId: sala.id });
  }
  await umSegundo();
  expect(await tela.avisos()).toEqual([]);

  // Uma sala que volta inteira depois de uma queda.
  await Promise.all(multidao.map((id) => tr.ligar(id)));
  await umSegundo();
  const avisos = await tela.avisos();
  // From six changes in one count the whole list goes instead: 6 × 8 is 48, over 42, while 5 × 8
  // is 40.
  expect(avisos).toContain('sala:presenca');
  expect(avisos.length).toBeLessThan(10);
  expect(await tela.online()).toHaveLength(42);
});

test('quem entra no meio de uma mudança, ou acaba de virar membro, também é visto e vê certo', async () => {
  const sala = tr.criarSala('ana', 'bia', 'caio', ...multidao);
  const [ana, caio] = [await tr.ligar('ana'), await tr.ligar('caio')];
  const telas = [await abrirSala(ana, sala.id)];
  // Uses up the current turn of the room's notices, so that Caio's changes below wait for the next
  // one.
  tr.tempoReal.ganchos.aoTrocarStatus('ana', 'ocupado');
  // O segundo que acabou de começar junta a ida e a volta de Caio; Bia recebe a lista entre as duas.
  tr.tempoReal.ganchos.aoTrocarStatus('caio', 'invisivel');
  telas.push(await abrirSala(await tr.ligar('bia'), sala.id));
  expect(await telas[1]?.online()).toEqual(['ana', 'bia']);
  tr.tempoReal.ganchos.aoTrocarStatus('caio', 'online');
  await umSegundo();
  // Bia's entry stored a list with Caio offline, and the next count compares against that one.
  // Compared with the list before it, Caio would seem never to have moved, and Bia would keep
  // seeing him offline.
  for (const tela of telas) expect(await tela.online()).toEqual(['ana', 'bia', 'caio']);

  const convite = tr.salas.convites.criarConvite(sala.id, 'ana', {});
  // Dora connects before she is a member, so her arrival is no presence change for this room; the
  // others must learn of her through the membership.
  const dora = await tr.ligar('dora');
  await fetch(`${tr.url}/api/convites/${convite.ok && convite.convite.codigo}/aceitar`, {
    method: 'POST',
    headers: { authorization: `Bearer ${tr.pessoa('dora')}`, 'x-quorbel': '1' },
  });
  telas.push(await abrirSala(dora, sala.id));
  await umSegundo();
  for (const tela of telas) expect(await tela.online()).toEqual(['ana', 'bia', 'caio', 'dora']);
  // Caio is connected and a member but never opened the room, and the list goes only to those who
  // have it open.
  expect(await caio.ouviuDe('sala:presenca')).toEqual([]);
});

test('o jogo e a música aparecem a quem está na sala, e somem com quem se esconde como com quem saiu', async () => {
  const sala = tr.criarSala('ana', 'bia');
  const [ana, bia] = [await tr.ligar('ana'), await tr.ligar('bia')];
  for (const quem of [ana, bia]) await quem.pedir('sala:entrar', { salaId: sala.id });
  await ana.ouviu();
  const dizer = async (evento: 'sala:atividade' | 'sala:ouvindo', dados: object) => {
    bia.socket.emit(evento, dados);
    await bia.ouviu();
    return atividades(ana);
  };

  expect(await dizer('sala:atividade', { jogo: '  Xadrez ' })).toEqual(['Xadrez']);
  // The name was stored without its outer spaces, so this is the same game and nobody is told
  // again.
  expect(await dizer('sala:atividade', { jogo: 'Xadrez' })).toEqual([]);
  expect(await dizer('sala:ouvindo', { musica: { artista: 'A', titulo: 'Valsa' } })).toEqual(['Valsa']);
  expect(await dizer('sala:ouvindo', { musica: { artista: 'A', titulo: 'Valsa' } })).toEqual([]);

  tr.tempoReal.ganchos.aoTrocarStatus?.('bia', 'invisivel');
  expect(await atividades(ana)).toEqual([null, null]);
  // What an invisible person plays is remembered without being told; Damas appears below, when Bia
  // comes back.
  expect(await dizer('sala:atividade', { jogo: 'Damas' })).toEqual([]);
  expect(await ana.pedir('sala:entrar', { salaId: sala.id })).toMatchObject({ atividades: {}, ouvindo: {} });
  tr.tempoReal.ganchos.aoTrocarStatus?.('bia', 'online');
  expect(await atividades(ana)).toEqual(['Damas', 'Valsa']);
  expect(await ana.pedir('sala:entrar', { salaId: sala.id })).toMatchObject({ atividades: { bia: 'Damas' } });

  // Quem viu começar vê acabar, mesmo que a pessoa já tenha outra sala na tela.
  await ana.ouviu();
  bia.socket.emit('sala:sair', { salaId: sala.id });
  expect(await dizer('sala:ouvindo', { musica: null })).toEqual([null]);
  expect(await dizer('sala:atividade', { jogo: '' })).toEqual([null]);
  // With the room off Bia's screen a new activity stays untold there, unlike the endings above.
  // Entering again reveals it.
  expect(await dizer('sala:atividade', { jogo: 'Damas' })).toEqual([]);
  expect(await dizer('sala:ouvindo', { musica: { artista: 'A', titulo: 'Valsa' } })).toEqual([]);
  await bia.pedir('sala:entrar', { salaId: sala.id });
  expect(await atividades(ana)).toEqual(['Damas', 'Valsa']);

  await ana.ouviu();
  bia.socket.close();
  await expect.poll(() => tr.tempoReal.ganchos.conectado('bia')).toBe(false);
  expect(await atividades(ana)).toEqual([null, null]);
});

test('um perfil novo vale na hora nas conexões abertas, e chega a quem convive com a pessoa', async () => {
  const sala = tr.criarSala('ana', 'bia');
  const [ana, bia, fora] = [await tr.ligar('ana'), await tr.ligar('bia'), await tr.ligar('fora')];
  for (const quem of [ana, bia]) await quem.pedir('sala:entrar', { salaId: sala.id });
  await bia.pedir('voz:entrar', { canalId: sala.voz });
  await Promise.all([ana.ouviu(), fora.ouviu()]);
  // These two calls change only the stored account; the hook after them carries the change to the
  // open connections.
  tr.contas.registro.trocarNome('bia', 'Beatriz');
  tr.contas.perfil.definirBio('bia', 'oi');
  tr.tempoReal.ganchos.aoMudarPerfil?.('bia');
  const [aviso] = await ana.ouviuDe('usuario:atualizado');
  expect(aviso?.usuario).toMatchObject({ id: 'bia', usuario: 'Beatriz', bio: 'oi' });
  expect(JSON.stringify(aviso)).not.toContain('@x.test');
  expect(await fora.nomes()).toEqual([]);
  // Typing and voice use the name held in memory, so both would still show the old one if the hook
  // had not updated the connection and the voice state.
  bia.socket.emit('chat:digitando', { salaId: sala.id, canalId: sala.texto });
  await bia.ouviu();
  expect((await ana.ouviuDe('chat:digitando'))[0]?.usuario.usuario).toBe('Beatriz');
  bia.socket.emit('voz:estado', { mudo: true });
  await bia.ouviu();
  expect((await ana.ouviuDe('voz:estado'))[0]?.participantes).toMatchObject([{ usuario: 'Beatriz' }]);
});
