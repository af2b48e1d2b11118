import { expect, test } from 'vitest';
import { Contas } from './contas/index.ts';
import { abrir } from './db/index.ts';
import { type AoVivo, Estatisticas } from './estatisticas.ts';
import * as fundador from './fundador.ts';

const DIA = 86_400_000;

test('o resumo junta contas, downloads e a história de quem esteve online', () => {
  const db = abrir(':memory:');
  let agora = 100 * DIA;
  const aoVivo: AoVivo = { online: 7, emVoz: 2, transmissoes: 1 };
  const estatisticas = new Estatisticas({ db, aoVivo: () => aoVivo, now: () => agora });
  const contas = new Contas(db, { now: () => agora });
  for (const [numero, quando] of [100 * DIA - 60_000, 100 * DIA, 71 * DIA, 71 * DIA - 1].entries()) {
    agora = quando;
    contas.criarUsuario({ email: `a${numero}@x.test`, usuario: 'Ana', senha: '12345678' });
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
  expect(estatisticas.resumo()).toMatchObject({ downloads: 1, atualizadoEm: agora });
});

test('a conta do fundador vale desde que nasce', () => {
  const db = abrir(':memory:');
  const contas = new Contas(db);
  fundador.configurar({ db, email: ' Chefe@X.test ' });
  expect([fundador.id(), fundador.eh(''), fundador.eh(undefined)]).toEqual([null, false, false]);
  const criada = contas.criarUsuario({ email: 'chefe@x.test', usuario: 'Chefe', senha: '12345678' });
  expect(criada.ok && fundador.eh(criada.usuario.id)).toBe(true);
  fundador.configurar({ db, email: '' });
  expect(criada.ok && fundador.eh(criada.usuario.id)).toBe(false);
});
