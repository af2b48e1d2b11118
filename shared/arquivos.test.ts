/*
 * Runs the storage classes against a real temporary folder and a scenario database, checking what
 * ends up on disk as well as what they return. An upload is written to a temporary path, goes
 * through `limparArquivo`, and the result is handed to `guardarArquivo`; avatars and stickers are
 * passed as buffers instead. Refusals come back as messages, read through `dizer`, while broken
 * state such as a missing room throws. The tests share `raiz`, which is created anew before a test
 * and deleted after it.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { criarCenario, dizer } from '../testes/cenario.ts';
import { jpeg, png } from '../testes/fotos.ts';
import { Anexos, COTA_CHEIA, LIMITES, limparNome, normalizarTipo, resolverTipo } from './anexos/index.ts';
import { Pasta } from './arquivos.ts';
import { Figurinhas } from './figurinhas.ts';
import { limparArquivo } from './formatos/index.ts';
import { Midia } from './midia.ts';

let raiz: string;
beforeEach(() => {
  raiz = mkdtempSync(join(tmpdir(), 'quorbel-arquivos-'));
});
afterEach(() => rmSync(raiz, { recursive: true }));

/**
 * Latin-1 keeps an escape such as `\xbc` as one byte, where UTF-8 would make it two and the
 * signature would not match. The zero padding lifts short signatures past the 12-byte minimum.
 */
const bytes = (comeco: string, tamanho = 32) => Buffer.concat([Buffer.from(comeco, 'latin1'), Buffer.alloc(tamanho)]);
const PNG = png(8, 8);
const JPEG = jpeg(8, 8);

/** Um arquivo que acabou de chegar. */
function chegar(pasta: { temporario(): string }, conteudo: Buffer) {
  const temporario = pasta.temporario();
  writeFileSync(temporario, conteudo);
  return limparArquivo(temporario);
}

test('nenhum caminho guardado sai da pasta, nem para uma vizinha de nome parecido', () => {
  // The neighbour's path starts with the same characters as `midia`, so it would pass a plain
  // prefix test; `caminho` compares against the root plus a separator.
  mkdirSync(join(raiz, 'midia-de-outro'));
  const pasta = new Pasta(join(raiz, 'midia'), 'fora');
  // The first two resolve to the root itself, which is refused too. The last climbs one level more
  // than it descends and lands beside `midia`.
  for (const relativo of ['', '.', '..', '../midia-de-outro', '/etc/passwd', 'a/../../x']) {
    expect(() => pasta.caminho(relativo), relativo).toThrow('fora');
  }
  // No await is needed: `caminho` throws before `rm` is called, and `removerPasta` swallows that
  // error.
  pasta.removerPasta('');
  pasta.removerPasta('../midia-de-outro');
  expect([existsSync(join(raiz, 'midia')), existsSync(join(raiz, 'midia-de-outro'))]).toEqual([true, true]);
});

test('uma versão nova que sobe não toca nos envios da antiga, e quem sai leva só os seus', () => {
  const tmp = join(raiz, '.tmp');
  // `utimesSync` takes seconds, not milliseconds. Temporaries count as stalled after 600 seconds,
  // so 590 stays and 610 goes.
  const agora = Date.now() / 1000;
  const deixar = (caminho: string, segundosAtras: number) => {
    writeFileSync(caminho, 'metade');
    utimesSync(caminho, agora, agora - segundosAtras);
  };
  const pasta = new Anexos(criarCenario().db, { raiz }).pasta;
  const meu = pasta.temporario();
  deixar(meu, 590);
  deixar(join(tmp, 'versão antiga'), 590);
  deixar(join(tmp, 'de uma queda'), 610);
  // Building a second instance over the same root triggers the sweep, which goes by age and not by
  // owner.
  new Anexos(criarCenario().db, { raiz });
  expect(readdirSync(tmp).sort()).toEqual([basename(meu), 'versão antiga']);
  // This one goes by the name prefix of the process, so the other version's file stays whatever
  // its age.
  pasta.largarTemporarios();
  expect(readdirSync(tmp)).toEqual(['versão antiga']);
});

test('o tipo de um anexo é o que os bytes provam, seja qual for o nome', () => {
  const filme = bytes('\0\0\0\x18ftypmp42');
  // Columns are declared type, name, first bytes and expected type. In the first row the bytes
  // disprove PNG, so the `.jpg` extension gets its turn; in the second both candidates say PNG and
  // the generic type is left. MP4 and MOV share a signature, so the name decides. The PDF sample
  // has 11 bytes, one below the minimum, while text is exempt from it. `constructor` finds nothing
  // because the lookups are Maps.
  const casos: [string | undefined, string, Buffer, string][] = [
    ['image/png', 'foto.jpg', JPEG, 'image/jpeg'],
    ['image/png', 'foto.png', JPEG, 'application/octet-stream'],
    [undefined, 'tudo.RAR', bytes('Rar!\x1a\x07'), 'application/vnd.rar'],
    ['application/x-zip-compressed; a=b', 'x', bytes('PK\x05\x06'), 'application/zip'],
    [undefined, 'a.mov', filme, 'video/quicktime'],
    [undefined, 'voz.webm', bytes('\x1a\x45\xdf\xa3'), 'video/webm'],
    ['audio/webm;codecs=opus', 'voz.webm', bytes('\x1a\x45\xdf\xa3'), 'audio/webm'],
    [undefined, 'voz.weba', bytes('\x1a\x45\xdf\xa3'), 'application/octet-stream'],
    [undefined, 'x.txt', Buffer.from('a'), 'text/plain'],
    [undefined, 'x.txt', Buffer.from('a\0b'), 'application/octet-stream'],
    ['application/pdf', 'x.pdf', Buffer.from('%PDF-1.7\nxx'), 'application/octet-stream'],
    ['constructor', 'x.constructor', PNG, 'application/octet-stream'],
  ];
  for (const [declarado, nome, cabeca, tipo] of casos) {
    expect(resolverTipo(normalizarTipo(declarado), nome, cabeca), nome).toBe(tipo);
  }
  // The emoji takes two UTF-16 units, so the cut has to drop it whole instead of leaving half a
  // pair. A name with nothing left after cleaning becomes `arquivo`.
  expect([limparNome('../a\\b\t.txt'), limparNome('\0 '), limparNome(`${'a'.repeat(119)}😀`)]).toEqual([
    '.._a_b.txt',
    'arquivo',
    'a'.repeat(119),
  ]);
});

test('um anexo cabe na cota, expira em 30 dias e some se ninguém o usa', async () => {
  const { db, salas, sala } = criarCenario();
  sala('t');
  let agora = 0;
  const anexos = new Anexos(db, { raiz, now: () => agora });
  const enviar = async (conteudo: Buffer, salaId = 's') => {
    const limpo = await chegar(anexos, conteudo);
    return anexos.guardarArquivo({ salaId, usuarioId: 'dona', nome: 'a.png', ...limpo });
  };
  const primeiro = await enviar(PNG);
  if (!primeiro.ok) throw new Error(primeiro.erro);
  expect(readFileSync(anexos.caminho(primeiro.anexo))).toEqual(PNG);
  // Attaching the file to a message is what keeps it out of the orphan sweep further down.
  expect(salas.mensagens.enviarMensagem('s', 'dona', '', primeiro.anexo.id).ok).toBe(true);
  expect(dizer(await enviar(Buffer.alloc(0)), 'anexo')).toBe('Arquivo vazio.');

  // Inflating the recorded size avoids writing huge files. The next PNG fills the room's quota
  // exactly and is accepted; a single byte more is refused.
  db.prepare('UPDATE anexos SET tamanho = ?').run(LIMITES.porSala - PNG.length);
  expect((await enviar(PNG)).ok).toBe(true);
  expect(dizer(await enviar(Buffer.from('x')), 'anexo')).toBe(COTA_CHEIA);
  await expect(enviar(PNG, 'não existe')).rejects.toThrow();
  // Checked after a success, two refusals and a rejection, so none of those paths may leave its
  // temporary behind.
  expect(readdirSync(join(raiz, '.tmp'))).toEqual([]);

  // One millisecond past an hour after the uploads. The second PNG has no message and is the one
  // removed.
  agora = 3_600_001;
  expect(anexos.limparOrfaos()).toBe(1);
  db.prepare('UPDATE anexos SET tamanho = ?').run(PNG.length);
  const copia = await anexos.copiarPara(anexos.buscar(primeiro.anexo.id), 't', 'dona');
  if (!copia.ok) throw new Error(copia.erro);
  expect(readFileSync(anexos.caminho(copia.anexo))).toEqual(PNG);
  // A sala de destino some no meio da cópia.
  const copiando = anexos.copiarPara(copia.anexo, 't', 'dona');
  // The copy was started but not awaited, so the room disappears while it is pending. The expected
  // outcome is an ordinary refusal, not a rejection.
  db.exec("DELETE FROM salas WHERE id = 't'");
  expect(dizer(await copiando, 'anexo')).toBe('O arquivo dessa mensagem não está mais no servidor.');

  agora = LIMITES.validadeMs + 1;
  // Elements are evaluated left to right: the second call finds nothing more to expire, and the
  // usage is read after the space was released.
  expect([anexos.expirarVencidos(), anexos.expirarVencidos(), anexos.usoDaSala('s')]).toEqual([1, 0, 0]);
  expect(existsSync(anexos.caminho(primeiro.anexo))).toBe(false);
  const expirado = await anexos.copiarPara(anexos.buscar(primeiro.anexo.id), 's', 'dona');
  expect(dizer(expirado, 'anexo')).toBe('O arquivo dessa mensagem já expirou.');
});

test('um arquivo que não pôde ir para o lugar dele não ocupa a cota nem deixa nada para trás', async () => {
  const { db, sala } = criarCenario();
  sala('t');
  const anexos = new Anexos(db, { raiz });
  const figurinhas = new Figurinhas(db, { raiz });
  const enviar = async (salaId: string) => {
    const limpo = await chegar(anexos, PNG);
    return anexos.guardarArquivo({ salaId, usuarioId: 'dona', nome: 'a.png', ...limpo });
  };
  const origem = await enviar('s');
  if (!origem.ok) throw new Error(origem.erro);
  // No lugar da pasta da sala há um arquivo.
  writeFileSync(join(raiz, 't'), '');
  // The plain file named `t` makes creating the room's folder fail, so the error comes after the
  // upload was already received.
  await expect(enviar('t')).rejects.toThrow();
  await expect(anexos.copiarPara(origem.anexo, 't', 'dona')).rejects.toThrow();
  const figurinha = { usuarioId: 'dona', nome: 'a', nomeArquivo: 'a.png', tipoBruto: 'image/png', conteudo: PNG };
  expect(() => figurinhas.guardar({ ...figurinha, salaId: 't' })).toThrow();
  // A failed move must also undo the bookkeeping: no quota used, no sticker listed, no temporary
  // left.
  expect([anexos.usoDaSala('t'), figurinhas.listar('t'), readdirSync(join(raiz, '.tmp'))]).toEqual([0, [], []]);

  // A sala acabou enquanto a imagem chegava.
  expect(() => figurinhas.guardar({ ...figurinha, salaId: 'excluída' })).toThrow();
  expect(existsSync(join(raiz, 'excluída'))).toBe(false);
});

test('num servidor com muitos arquivos a limpeza passa por todos, um pouco de cada vez', () => {
  const { db } = criarCenario();
  const quantos = 25_000;
  // The rows have no files on disk, and a creation time of 0 makes them old under the real clock.
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${quantos})
    INSERT INTO anexos (id, sala_id, usuario_id, nome, tipo, tamanho, arquivo, criado_em)
    SELECT 'a' || i, 's', 'dona', 'a', 'text/plain', 1, 's/a' || i || '.txt', 0 FROM n`);
  // Only the first and last rows inserted are left without a message, so finding both proves that
  // the sweep gets through the whole table.
  db.exec(`INSERT INTO mensagens (sala_id, usuario_id, texto, criado_em, anexo_id)
    SELECT 's', 'dona', '', 0, id FROM anexos WHERE id NOT IN ('a1', 'a${quantos}')`);
  const anexos = new Anexos(db, { raiz });
  const limpar = () => [anexos.limparOrfaos(), anexos.limparOrfaos(), anexos.limparOrfaos()];
  // Three calls make one full pass, with an orphan at either end and nothing in the middle
  // stretch.
  expect(limpar()).toEqual([1, 0, 1]);
  // E recomeça: uma mensagem apagada depois solta o arquivo dela.
  db.exec("DELETE FROM mensagens WHERE anexo_id = 'a2'");
  // `a2` sits near the start, so the first call finds it only if the pass has wrapped around.
  expect(limpar()).toEqual([1, 0, 0]);
});

test('milhares de arquivos vencidos no mesmo dia saem algumas centenas de cada vez', () => {
  const { db } = criarCenario();
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 450)
    INSERT INTO anexos (id, sala_id, usuario_id, nome, tipo, tamanho, arquivo, criado_em)
    SELECT 'a' || i, 's', 'dona', 'a', 'text/plain', 1, 's/a' || i || '.txt', 0 FROM n`);
  const anexos = new Anexos(db, { raiz });
  const vezes = (fazer: () => number) => Array.from({ length: 4 }, fazer);
  // A call handles at most 200 rows: 200 + 200 + 50 = 450, then nothing.
  expect(vezes(() => anexos.expirarVencidos())).toEqual([200, 200, 50, 0]);
  // The same 450 turn up again because expiring a file keeps its row; the orphan sweep is what
  // deals with the row.
  expect(vezes(() => anexos.limparOrfaos())).toEqual([200, 200, 50, 0]);
});

test('uma imagem de perfil é uma das quatro que se aceitam, e a nova leva a antiga embora', () => {
  const midia = new Midia({ raiz });
  // The size case is one byte over 2 MB. The 11-byte JPEG is below the signature minimum, while
  // the 20-byte PNG has a valid signature and fails because it is cut short.
  const casos: [unknown, string, string][] = [
    [Buffer.alloc(0), 'image/png', 'Imagem vazia.'],
    [Buffer.alloc(2 * 1024 ** 2 + 1), 'image/png', 'Imagem grande demais (máximo 2 MB).'],
    [PNG, 'image/svg+xml', 'Envie uma imagem PNG, JPEG, WebP ou GIF.'],
    [PNG, 'image/jpeg', 'O conteúdo do arquivo não corresponde a uma imagem.'],
    [JPEG.subarray(0, 11), 'image/jpeg', 'O conteúdo do arquivo não corresponde a uma imagem.'],
    [PNG.subarray(0, 20), 'image/png', 'O conteúdo do arquivo não corresponde a uma imagem.'],
  ];
  for (const [conteudo, tipo, erro] of casos) expect(dizer(midia.guardarAvatar(conteudo, tipo), 'tipo')).toBe(erro);
  const antigo = midia.guardarAvatar(PNG, 'IMAGE/PNG; x=y');
  if (!antigo.ok) throw new Error(antigo.erro);
  // Passing the previous path is what gets the old avatar deleted, hence the single file left in
  // `perfil`.
  expect(midia.guardarAvatar(JPEG, 'image/jpeg', antigo.caminho).ok).toBe(true);
  expect(readdirSync(join(raiz, 'perfil'))).toHaveLength(1);
  expect([midia.tipoDe('a/b.JPG'), midia.tipoDe('a/b.svg')]).toEqual(['image/jpeg', 'application/octet-stream']);
  // The temporary path was reserved but nothing was written there, which must give a message and
  // not an exception.
  expect(
    dizer(
      midia.guardarFotoDePost({ temporario: midia.temporario(), bytes: 0, pixels: 0, mexe: false }, 'image/png'),
      'tipo',
    ),
  ).toBe('Não consegui receber a imagem.');
});

test('uma figurinha tem nome próprio na sala e o formato que diz ter', () => {
  const { db, sala } = criarCenario();
  sala('t');
  const figurinhas = new Figurinhas(db, { raiz });
  const guardar = (nome: string, nomeArquivo = 'x.png', conteudo: Buffer = PNG, tipoBruto = '') =>
    dizer(figurinhas.guardar({ salaId: 's', usuarioId: 'dona', nome, nomeArquivo, tipoBruto, conteudo }), 'figurinha');
  expect(guardar('', 'gato.feliz.png')).toMatchObject({ nome: 'gato.feliz', animada: false });
  // These calls run while the array is built. The first shows that the name is checked before the
  // content, and the failed ones do not reserve the name `a`. A declared type contradicting the
  // bytes is refused even when the extension agrees, and names collide regardless of case.
  const casos: [unknown, string][] = [
    [guardar('', '.gif', Buffer.alloc(0)), 'Dê um nome à figurinha.'],
    [guardar('a', 'a.png', Buffer.alloc(0)), 'Arquivo vazio.'],
    [guardar('a', 'a.bmp'), 'Formato não aceito. Envie PNG, JPG, WebP ou GIF.'],
    [guardar('a', 'a.jpg', JPEG, 'image/png'), 'O conteúdo do arquivo não corresponde a uma imagem válida.'],
    [guardar('a', 'a.png', PNG.subarray(0, 20)), 'O conteúdo do arquivo não corresponde a uma imagem válida.'],
    [guardar('a', 'a.gif', bytes('GIF88a')), 'O conteúdo do arquivo não corresponde a uma imagem válida.'],
    [guardar('GATO.feliz'), 'Já existe uma figurinha com esse nome nesta sala.'],
  ];
  for (const [resposta, erro] of casos) expect(resposta).toBe(erro);
  const id = figurinhas.listar('s')[0]?.id ?? '';
  // Removing through another room returns false and leaves the sticker for the second call to
  // find.
  expect([figurinhas.remover('t', id), figurinhas.remover('s', id), figurinhas.listar('s')]).toEqual([false, true, []]);
});
