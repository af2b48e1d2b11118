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
    if (nome === 'sala:atividade') return [dados.jogo];
    return nome === 'sala:ouvindo' ? [dados.musica?.titulo ?? null] : [];
  });

test('cada pessoa é vista pelo que escolheu, pela conexão e pela voz', async () => {
  const sala = tr.criarSala('ana', 'bia', 'caio');
  const ana = await tr.ligar('ana');
  const situacao = async () => {
    const resposta = await ana.pedir('sala:entrar', { salaId: sala.id });
    return resposta.ok && [resposta.presencas, resposta.online];
  };
  expect(await situacao()).toEqual([{ ana: 'online', bia: 'offline', caio: 'offline' }, ['ana']]);
  expect(await ana.ouviuDe('sala:presenca')).not.toEqual([]);

  const bia = await tr.ligar('bia');
  const caio = await tr.ligar('caio');
  tr.tempoReal.ganchos.aoTrocarStatus?.('caio', INVISIVEL.status);
  await bia.pedir('voz:entrar', { canalId: sala.voz });
  bia.socket.emit('voz:estado', { afk: true });
  await bia.ouviu();
  expect(await situacao()).toEqual([{ ana: 'online', bia: 'ausente', caio: 'offline' }, ['ana', 'bia']]);
  expect((await caio.ouviuDe('perfil:status')).at(-1)).toEqual(INVISIVEL);
  expect([tr.tempoReal.contarOnline(), tr.tempoReal.ganchos.conectado('caio')]).toEqual([2, true]);

  tr.tempoReal.ganchos.aoTrocarStatus?.('bia', 'ocupado');
  expect(tr.tempoReal.ganchos.statusVisivel('bia')).toBe('ocupado');
  // Fechar uma de duas abas não tira ninguém.
  (await tr.ligar('bia')).socket.close();
  await expect.poll(() => tr.io.sockets.sockets.size).toBe(3);
  expect(tr.tempoReal.ganchos.statusVisivel('bia')).toBe('ocupado');
});

test('muita gente entrando junta vira poucas listas, e a última é a certa', async () => {
  const pessoas = Array.from({ length: 12 }, (_, n) => `p${n}`);
  const sala = tr.criarSala(...pessoas);
  const primeira = await tr.ligar('p0');
  await primeira.pedir('sala:entrar', { salaId: sala.id });
  await Promise.all(pessoas.slice(1).map((id) => tr.ligar(id)));
  await new Promise((pronto) => setTimeout(pronto, 250));
  const listas = await primeira.ouviuDe('sala:presenca');
  expect(listas.length).toBeLessThan(8);
  expect(listas.at(-1)?.online).toHaveLength(12);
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
  expect(await dizer('sala:atividade', { jogo: 'Xadrez' })).toEqual([]);
  expect(await dizer('sala:ouvindo', { musica: { artista: 'A', titulo: 'Valsa' } })).toEqual(['Valsa']);
  expect(await dizer('sala:ouvindo', { musica: { artista: 'A', titulo: 'Valsa' } })).toEqual([]);

  tr.tempoReal.ganchos.aoTrocarStatus?.('bia', 'invisivel');
  expect(await atividades(ana)).toEqual([null, null]);
  expect(await dizer('sala:atividade', { jogo: 'Damas' })).toEqual([]);
  expect(await ana.pedir('sala:entrar', { salaId: sala.id })).toMatchObject({ atividades: {}, ouvindo: {} });
  tr.tempoReal.ganchos.aoTrocarStatus?.('bia', 'online');
  expect(await atividades(ana)).toEqual(['Damas', 'Valsa']);
  expect(await ana.pedir('sala:entrar', { salaId: sala.id })).toMatchObject({ atividades: { bia: 'Damas' } });

  await ana.ouviu();
  bia.socket.close();
  await expect.poll(() => tr.tempoReal.ganchos.conectado('bia')).toBe(false);
  expect(await atividades(ana)).toEqual([null, null]);
});

test('um perfil novo vale na hora nas conexões abertas, e chega a quem convive com a pessoa', async () => {
  const sala = tr.criarSala('ana', 'bia');
  const [ana, bia, fora] = [await tr.ligar('ana'), await tr.ligar('bia'), await tr.ligar('fora')];
  for (const quem of [ana, bia]) await quem.pedir('sala:entrar', { salaId: sala.id });
  await Promise.all([ana.ouviu(), fora.ouviu()]);
  tr.contas.trocarNome('bia', 'Beatriz');
  tr.contas.definirBio('bia', 'oi');
  tr.tempoReal.ganchos.aoMudarPerfil?.('bia');
  const [aviso] = await ana.ouviuDe('usuario:atualizado');
  expect(aviso?.usuario).toMatchObject({ id: 'bia', usuario: 'Beatriz', bio: 'oi' });
  expect(JSON.stringify(aviso)).not.toContain('@x.test');
  expect(await fora.nomes()).toEqual([]);
  bia.socket.emit('chat:digitando', { salaId: sala.id, canalId: sala.texto });
  await bia.ouviu();
  expect((await ana.ouviuDe('chat:digitando'))[0]?.usuario.usuario).toBe('Beatriz');
});
