/*
 * Exercises the storage limits per person against a running API, with 1 MB for files and 3 MB for
 * photos. The tests share one server, so each uses people of its own and usage does not carry
 * over. They cover partial uploads, forwarded files that share disk space, and the allowance for
 * light photos once the space is full.
 */
import { readdirSync, statSync } from 'node:fs';
import disco from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { png } from '../../testes/fotos.ts';

const MIB = 1024 ** 2;
const CHEIA = 'Você chegou ao limite de 1 MB de arquivos. Os arquivos somem sozinhos 30 dias depois do envio.';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi({ ARQUIVOS_POR_PESSOA_MB: '1', FOTOS_POR_PESSOA_MB: '3' });
});
afterAll(() => api.fechar());

type Pessoa = ReturnType<typeof api.pessoa>;
const criarSala = async (dona: Pessoa) =>
  ((await dona.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string }).id;
/**
 * Returns the error text, else the id of an unfinished upload, else the attachment id, else the
 * status. One comparison can therefore tell a refusal from a success.
 */
const mandar = async (quem: Pessoa, caminho: string, bytes: number, cabecalhos: Record<string, string> = {}) => {
  const { status, corpo } = await quem.pedir('POST', caminho, Buffer.alloc(bytes, 'a'), cabecalhos);
  return corpo.erro ?? corpo.envio ?? (corpo.anexo as { id: string } | undefined)?.id ?? status;
};

/**
 * Changing the default export alone would not reach code that imported `link` by name;
 * `syncBuiltinESMExports` carries the change to those bindings too.
 */
function comLink(link: typeof disco.link): void {
  disco.link = link;
  syncBuiltinESMExports();
}

test('os arquivos de uma pessoa têm um limite só, em todas as salas e enquanto ainda chegam', async () => {
  const ana = api.pessoa('ana');
  const [uma, outra] = [await criarSala(ana), await criarSala(ana)];
  const partes = { uma: `/salas/${uma}/anexos/partes`, outra: `/salas/${outra}/anexos/partes` };
  const primeiro = await mandar(ana, partes.uma, 0.6 * MIB);
  // The first 0.6 MB is still an unfinished upload, yet it already counts: 0.6 + 0.6 = 1.2, over
  // the limit of 1, even in another room.
  expect(await mandar(ana, partes.outra, 0.6 * MIB)).toBe(CHEIA);
  expect(await mandar(ana, `/salas/${outra}/anexos`, 0.6 * MIB)).toBe(CHEIA);
  // An empty last part closes the upload. The position is rounded down because 0.6 MiB is 629145.6
  // bytes and the buffer holds 629145.
  const fim = { 'x-envio': String(primeiro), 'x-posicao': String(Math.floor(0.6 * MIB)), 'x-final': '1' };
  expect(await mandar(ana, partes.uma, 0, fim)).toMatch(/^[\w-]{22}$/);
  expect(await mandar(ana, `/salas/${outra}/anexos`, 0.6 * MIB)).toBe(CHEIA);
  // 0.6 + 0.3 = 0.9 fits, so the refusals above did not use up any space.
  expect(await mandar(ana, `/salas/${outra}/anexos`, 0.3 * MIB)).toMatch(/^[\w-]{22}$/);
});

test('encaminhado, um arquivo ocupa o disco uma vez, e conta para quem o encaminha', async () => {
  const [bia, caio] = [api.pessoa('bia'), api.pessoa('caio')];
  const [daBia, doCaio] = [await criarSala(bia), await criarSala(caio)];
  const origem = api.anexos.buscar(await mandar(bia, `/salas/${daBia}/anexos`, 0.4 * MIB));
  const encaminhar = async () => {
    const copia = await api.anexos.copiarPara(origem, doCaio, 'caio');
    return copia.ok ? copia.anexo : copia.erro;
  };
  // Each copy counts 0.4 MB for caio although the disk holds the content once: two make 0.8, and a
  // third would make 1.2.
  const [um, dois] = [await encaminhar(), await encaminhar()];
  expect([um, dois]).toMatchObject([{ usuario_id: 'caio' }, { usuario_id: 'caio' }]);
  expect(await encaminhar()).toBe(CHEIA);
  const noDisco = (salaId: string) =>
    readdirSync(join(api.pasta, 'anexos', salaId)).map((nome) => statSync(join(api.pasta, 'anexos', salaId, nome)));
  const [original] = noDisco(daBia);
  // Equal inode numbers show that the copies are hard links to bia's file, not new content.
  expect(noDisco(doCaio).map(({ ino }) => ino)).toEqual([original?.ino, original?.ino]);

  // Onde o disco não dá dois nomes a um arquivo, ele é copiado.
  const { link } = disco;
  // Registered before the swap, so the real `link` returns even if an assertion below fails.
  onTestFinished(() => comLink(link));
  comLink(() => Promise.reject(new Error('EPERM')));
  const eva = api.pessoa('eva');
  const daEva = await criarSala(eva);
  expect(await api.anexos.copiarPara(origem, daEva, 'eva')).toMatchObject({ ok: true });
  expect(noDisco(daEva)).toMatchObject([{ size: origem?.tamanho, nlink: 1 }]);

  // Cada um sai na sua hora, e o último ainda tem o conteúdo.
  await api.anexos.apagarDaSala(daBia);
  // Removing bia's room removes only her name for the file; the content stays while caio's links
  // remain.
  expect(noDisco(doCaio).map(({ size }) => size)).toEqual([origem?.tamanho, origem?.tamanho]);
});

test('quem encheu o lugar das suas fotos ainda publica uma leve', async () => {
  const dora = api.pessoa('dora');
  const publicar = async (foto: number, original?: number) => {
    const { post } = (await dora.pedir('POST', '/comunidade/posts', { comFoto: true })).corpo as {
      post: { id: number };
    };
    const enviar = async (qual: string, bytes: number) => {
      const corpo = Buffer.concat([png(10, 10), Buffer.alloc(bytes)]);
      return (await dora.pedir('POST', `/comunidade/posts/${post.id}/${qual}`, corpo, { 'content-type': 'image/png' }))
        .corpo;
    };
    // The photo goes first and the original second, in order. Without an original, the second
    // result is undefined.
    const postas = [await enviar('foto', foto), original && (await enviar('original', original))];
    return postas.map((resposta) => resposta && (resposta.erro ?? 'posta'));
  };
  const cheio = 'Suas fotos chegaram ao limite de 3 MB. Escolha uma de até 2 MB, ou apague publicações antigas.';
  // In MB: 0.5 + 2.2 = 2.7 fits under 3. Then 0.1 makes 2.8, and an original of 0.5 would make
  // 3.3, so it is refused. A photo of 2.1 is both over the total and over the 2 allowed to a light
  // one, while 1.9 passes even with the space full.
  expect(await publicar(0.5 * MIB, 2.2 * MIB)).toEqual(['posta', 'posta']);
  expect(await publicar(0.1 * MIB, 0.5 * MIB)).toEqual(['posta', cheio]);
  expect(await publicar(2.1 * MIB)).toEqual([cheio, undefined]);
  expect(await publicar(1.9 * MIB)).toEqual(['posta', undefined]);
});
