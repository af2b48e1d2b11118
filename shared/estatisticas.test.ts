/*
 * Exercises Estatisticas on an in-memory database, with a clock and live numbers that each test
 * moves by hand. Accounts, samples and messages are placed at chosen instants, and the summary is
 * then compared with totals worked out from them.
 */
import { expect, test } from 'vitest';
import { Contas } from './contas/index.ts';
import { abrir } from './db/index.ts';
import { type AoVivo, Estatisticas } from './estatisticas.ts';
import { Salas } from './salas/index.ts';

const DIA = 86_400_000;

test('o resumo junta contas, downloads e a história de quem esteve online', async () => {
  const db = abrir(':memory:');
  let agora = 100 * DIA;
  const aoVivo: AoVivo = { online: 7, emVoz: 2, transmissoes: 1 };
  const estatisticas = new Estatisticas({ db, aoVivo: () => aoVivo, now: () => agora });
  const contas = new Contas(db, { now: () => agora });
  // With today as day 100, the 30-day chart starts at day 71. The instant 71 * DIA falls in its
  // first slot, one millisecond earlier falls outside, and the other two land on days 99 and 100.
  // All four still count in usuarios.
  for (const [numero, quando] of [100 * DIA - 60_000, 100 * DIA, 71 * DIA, 71 * DIA - 1].entries()) {
    agora = quando;
    await contas.registro.criarUsuario({ email: `a${numero}@x.test`, usuario: 'Ana', senha: '12345678' });
  }
  agora = 100 * DIA + 3_600_000;
  estatisticas.amostrar();
  aoVivo.online = 3;
  estatisticas.amostrar();

  const resumo = estatisticas.resumo();
  expect(resumo).toMatchObject({ usuarios: 4, online: 3, picoOnline: 7, picoOnlineEm: agora, pico24h: 7 });
  expect([resumo.contasPorDia[0], ...resumo.contasPorDia.slice(-2)]).toEqual([1, 1, 1]);
  expect(resumo.ultimas24h).toEqual([[agora, 7]]);

  agora += 10_000;
  expect(estatisticas.resumo()).toBe(resumo);
  expect(estatisticas.contarDownload('linux', 'Googlebot/2.1')).toBe(false);
  expect(estatisticas.contarDownload('linux', 'Mozilla/5.0')).toBe(true);
  // O download aparece na hora, sem que o resto se conte de novo.
  expect(estatisticas.resumo()).toEqual({ ...resumo, downloads: 1 });
  // This makes 15 seconds since the summary was built, which is no longer under the default
  // cacheMs, so it is computed again.
  agora += 5000;
  expect(estatisticas.resumo()).toMatchObject({ downloads: 1, atualizadoEm: agora });
});

test('a história guarda o maior valor de cada trecho, e só as mensagens de um dia contam', async () => {
  const db = abrir(':memory:');
  const MINUTO = 60_000;
  let agora = 60 * DIA;
  let online = 0;
  const estatisticas = new Estatisticas({ db, aoVivo: () => ({ online }), now: () => agora });
  const amostrar = (quando: number, quantos: number) => {
    agora = quando;
    online = quantos;
    estatisticas.amostrar();
  };
  amostrar(60 * DIA, 50);
  // Samples at minutes 1, 6, 11 and 16 fall in the windows starting at 0, 5, 10 and 15. The first
  // quarter hour keeps max(4, 9, 2) = 9 and the second keeps 5.
  for (const [minutos, quantos] of [4, 9, 2, 5].entries()) amostrar(100 * DIA + (minutos * 5 + 1) * MINUTO, quantos);

  const ana = await new Contas(db).registro.criarUsuario({ email: 'a@x.test', usuario: 'Ana', senha: '12345678' });
  if (!ana.ok) throw new Error(ana.erro);
  const turma = new Salas(db).criar(ana.usuario.id, { nome: 'Turma' });
  if (!turma.ok) throw new Error(turma.erro);
  const escrever = db.prepare('INSERT INTO mensagens (sala_id, usuario_id, texto, criado_em) VALUES (?, ?, ?, ?)');
  // Oldest first, so that ids follow time. The message exactly one day old still counts, which
  // gives 2.
  for (const idade of [DIA + 1, DIA, 0]) escrever.run(turma.sala.id, ana.usuario.id, 'oi', agora - idade);
  db.prepare('UPDATE usuarios SET voz_segundos = 7199 WHERE id = ?').run(ana.usuario.id);

  expect(estatisticas.resumo()).toMatchObject({
    mensagens24h: 2,
    horasDeCall: 1,
    picoOnline: 50,
    picoOnlineEm: 60 * DIA,
    pico24h: 9,
    ultimas24h: [
      [100 * DIA, 9],
      [100 * DIA + 15 * MINUTO, 5],
    ],
    semana: [[100 * DIA, 9]],
  });
  // O que tem mais de 35 dias saiu.
  expect(estatisticas.serie(0, DIA)).toEqual([[100 * DIA, 9]]);
});
