/*
 * Exercises Sons against a real temporary folder and a scenario database, both new for each test.
 * The files are a few signature bytes followed by padding, enough for type detection without real
 * audio. Most cases go through the local guardar, which sends a valid MP3 unless a field is
 * replaced; the last test uses the entry sounds, which live on disk without a room.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { criarCenario, dizer } from '../testes/cenario.ts';
import { Sons } from './sons.ts';

let raiz: string;
let sons: Sons;
beforeEach(() => {
  raiz = mkdtempSync(join(tmpdir(), 'sons-'));
  sons = new Sons(criarCenario().db, { raiz });
});
afterEach(() => rmSync(raiz, { recursive: true }));

/**
 * latin1 writes each character up to \xff as one byte, so '\xff\xe3' stays two bytes; UTF-8 would
 * make four and break the signatures.
 */
const bytes = (comeco: string) => Buffer.from(comeco.padEnd(40, '\0'), 'latin1');
/** A primeira página de uma trilha, que diz o que ela é. */
const paginaOgg = (trilha: number, comeco: string) =>
  `OggS\0\x02${'\0'.repeat(8)}${String.fromCharCode(trilha)}${'\0'.repeat(11)}\x01${String.fromCharCode(comeco.length)}${comeco}`;
const MP3 = bytes('ID3');
/**
 * Not reset between tests: it just has to keep names different, since a repeated name in the room
 * is refused.
 */
let quantos = 0;
const guardar = (mais: object = {}) =>
  sons.guardar({
    salaId: 's',
    usuarioId: 'dona',
    nome: `som ${++quantos}`,
    emoji: '🥁',
    nomeArquivo: 'a.mp3',
    tipoBruto: 'audio/mpeg',
    conteudo: MP3,
    ...mais,
  });

test('o tipo é o declarado ou o do nome, e os bytes têm de ser dele', () => {
  const semTipo = { tipoBruto: '' };
  for (const [mais, tipo] of [
    // Gravado por um navegador.
    [{ tipoBruto: 'video/webm;codecs=opus', conteudo: bytes('\x1aE\xdf\xa3') }, 'audio/webm'],
    [{ ...semTipo, nomeArquivo: 'x.OPUS', conteudo: bytes('OggS') }, 'audio/ogg'],
    [{ tipoBruto: 'audio/x-wav', conteudo: bytes('RIFF....WAVE') }, 'audio/wav'],
    // MP3 sem etiqueta, de qualquer versão.
    [{ conteudo: bytes('\xff\xe3') }, 'audio/mpeg'],
    [{ conteudo: bytes('\xff\xd8') }, null],
    [{ conteudo: bytes('RIFF....AVI ') }, null],
    // Um vídeo escondido num som se desenharia em todos os que estão na voz.
    [{ tipoBruto: 'audio/webm', conteudo: bytes('\x1aE\xdf\xa3......A_OPUS..V_VP9') }, null],
    [{ tipoBruto: 'audio/ogg', conteudo: bytes(`${paginaOgg(1, 'OpusHead')}${paginaOgg(2, 'OVP80')}`) }, null],
    [{ tipoBruto: 'audio/ogg', conteudo: bytes(`${paginaOgg(1, 'OpusHead')}${paginaOgg(1, 'OVP80')}`) }, null],
    [{ conteudo: bytes(`ID3.......${paginaOgg(1, 'OVP80')}`) }, null],
    [
      { tipoBruto: 'audio/ogg', conteudo: bytes(`${paginaOgg(1, 'OpusHead')}${paginaOgg(2, '\x01vorbis')}`) },
      'audio/ogg',
    ],
    [{ ...semTipo, nomeArquivo: 'x.exe' }, null],
  ] as const) {
    // A refusal is reduced to null, so one table holds both the accepted types and the rejected
    // files; the message shows which row failed.
    const guardado = guardar(mais);
    expect(guardado.ok ? guardado.som.tipo : null, JSON.stringify(mais)).toBe(tipo);
  }
});

test('o emoji que não é emoji vira o de sempre, e nenhum envio se perde por ele', () => {
  // '7' is made of emoji pieces but has no drawing, and the text in 'oi 🥁' disqualifies it.
  // Thirteen drums take 26 UTF-16 units, over the limit of 24. The undefined row replaces the
  // helper's default, because spreading copies the key even without a value.
  const emojis = [
    [' 🥁 ', '🥁'],
    ['👩‍🚀🎉', '👩‍🚀🎉'],
    ['🇧🇷', '🇧🇷'],
    ['7', '🔊'],
    ['7️⃣', '🔊'],
    ['oi 🥁', '🔊'],
    ['🥁'.repeat(13), '🔊'],
    [undefined, '🔊'],
  ];
  expect(emojis.map(([emoji]) => dizer(guardar({ emoji }), 'som'))).toMatchObject(
    emojis.map(([, emoji]) => ({ emoji })),
  );
});

test('cada recusa tem o seu texto, e nada dela fica guardado', () => {
  expect(dizer(guardar({ nome: ' \n ' }), 'som')).toBe('Dê um nome ao som.');
  expect(dizer(guardar({ nome: 'Gol' }), 'som')).toMatchObject({ nome: 'Gol' });
  expect(dizer(guardar({ nome: 'gOL' }), 'som')).toBe('Já existe um som com esse nome nesta sala.');
  // Buffer.alloc repeats MP3 to fill the space, so the file starts with a valid signature and is
  // refused for its one byte too many, not for its format.
  expect(dizer(guardar({ conteudo: Buffer.alloc(1024 ** 2 + 1, MP3) }), 'som')).toContain('máximo 1 MB');
  // 'Gol' is already stored, so this adds the 29 that are left.
  while (sons.listar('s').length < 30) guardar();
  expect(dizer(guardar(), 'som')).toBe('A sala já tem 30 sons. Apague um para adicionar outro.');
  // The room is full by now, yet the empty file gets its own message: the content is checked
  // before the places are counted.
  expect(dizer(guardar({ conteudo: Buffer.alloc(0) }), 'som')).toBe('Arquivo vazio.');
  // Thirty files for thirty accepted sounds: none of the refusals above left anything on disk.
  expect(readdirSync(join(raiz, 's'))).toHaveLength(30);
});

test('um som de entrada novo leva o anterior, e nada fora da pasta se apaga', () => {
  const entrada = { nomeArquivo: 'a.mp3', tipoBruto: '', conteudo: MP3 };
  const primeiro = dizer(sons.guardarEntrada({ ...entrada, anterior: null }), 'arquivo');
  // Um que se recusa não custa o de antes.
  expect(sons.guardarEntrada({ ...entrada, conteudo: bytes('?'), anterior: primeiro }).ok).toBe(false);
  expect(sons.noDisco(primeiro)).not.toBeNull();
  // This time the new file is accepted, so the folder must end with it alone.
  const segundo = dizer(sons.guardarEntrada({ ...entrada, anterior: primeiro }), 'arquivo');
  expect(readdirSync(join(raiz, 'entrada')).map((nome) => `entrada/${nome}`)).toEqual([segundo]);
  // Resolved from the root, this path climbs one level and comes back to the root itself, so a
  // removal without a boundary would hit the whole folder. noDisco answers null for '../..'
  // although that folder exists.
  sons.removerEntrada(`../${raiz.split('/').at(-1)}`);
  expect([existsSync(raiz), sons.noDisco('../..'), sons.noDisco(primeiro)]).toEqual([true, null, null]);
});
