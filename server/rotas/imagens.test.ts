/*
 * Sends generated images through the upload routes and checks three promises: oversized pictures
 * are refused where everyone would see them, chat keeps them as plain files, and the place where a
 * photo was taken never comes back out. One server, one account and one room serve all the tests.
 * The account is made founder and donor at the start, because the shop art and the profile cover
 * would otherwise refuse it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { blocoPng, jpeg, LUGAR, png, segmento } from '../../testes/fotos.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
let ana: ReturnType<typeof api.pessoa>;
let salaId = '';
beforeAll(async () => {
  api = await subirApi({ FUNDADOR_EMAIL: 'ana@x.test' });
  ana = api.pessoa('ana');
  api.db.exec("UPDATE usuarios SET doador_em = 1 WHERE id = 'ana'");
  salaId = ((await ana.pedir('POST', '/salas', { nome: 'Sala' })).corpo.sala as { id: string }).id;
});
afterAll(() => api.fechar());

/**
 * Gives each upload its own sticker name, such as figurinha 1 and then figurinha 2.
 */
let enviadas = 0;
/**
 * Sends the headers of every route at once, so one helper covers stickers, attachments and uploads
 * in parts; x-final makes a single part a complete upload.
 */
const mandar = async (caminho: string, foto: Buffer, tipo = 'image/png') => {
  const cabecalhos = {
    'content-type': tipo,
    'x-nome': 'foto.png',
    'x-nome-figurinha': `figurinha ${++enviadas}`,
    'x-final': '1',
  };
  return (await ana.pedir('POST', caminho, foto, cabecalhos)).corpo;
};
/**
 * Creates a post that waits for its photo and returns its path. Each photo case needs a new one,
 * since a post takes its photo once.
 */
const publicar = async () =>
  `/comunidade/posts/${((await ana.pedir('POST', '/comunidade/posts', { comFoto: true })).corpo.post as { id: number }).id}`;

/**
 * 14,000 × 14,000 is 196 million pixels, far above the limit of 16 megapixels.
 */
const IMENSA = png(14_000, 14_000);
/**
 * An acTL chunk is what marks a PNG as animated, and animated images have lower limits.
 */
const animada = (largura: number, altura: number) => png(largura, altura, blocoPng('acTL', '\0\0\0\x02\0\0\0\0'));

test('por leve que seja o arquivo, uma imagem imensa não entra onde todos a veriam', async () => {
  const uma = 'Imagem animada grande demais (máximo 1 megapixel).';
  const quatro = 'Imagem animada grande demais (máximo 4 megapixels).';
  const casos: [string, string, string][] = [
    ['/perfil/avatar', 'usuario', uma],
    ['/perfil/capa', 'usuario', quatro],
    [`/salas/${salaId}/icone`, 'sala', uma],
    [`/salas/${salaId}/figurinhas`, 'figurinha', uma],
    ['/admin/loja/arte', 'arte', uma],
    ['/admin/loja/arte/partes', 'arte', uma],
    [`${await publicar()}/foto`, 'post', quatro],
    [`${await publicar()}/foto/partes`, 'post', quatro],
  ];
  for (const [caminho, aceita, animadaDemais] of casos) {
    expect(await mandar(caminho, IMENSA), caminho).toEqual({ erro: 'Imagem grande demais (máximo 16 megapixels).' });
    // 2049 × 2048 is 4,196,352 pixels, just over 4 × 1024 × 1024 = 4,194,304, so it fails both the
    // limit of 1 and the limit of 4.
    expect(await mandar(caminho, animada(2049, 2048)), caminho).toEqual({ erro: animadaDemais });
    // 1024 × 1024 is exactly one megapixel as counted here: the limit itself is still accepted.
    expect(await mandar(caminho, animada(1024, 1024)), caminho).toHaveProperty(aceita);
  }
});

test('a foto de um celular de 200 megapixels se baixa na conversa, e na publicação fica a leve', async () => {
  // O tamanho da imagem vem depois de mais anotações do que se lê de uma vez.
  const anotacoes = segmento(0xe2, 'MPF'.repeat(20_000)).repeat(12);
  // 16,320 × 12,240 is about 199.8 million pixels, while the ordinary photo below has about 49.9
  // million and fits the limit of 64 megapixels.
  const imensa = jpeg(16_320, 12_240, anotacoes);
  const comum = jpeg(8160, 6120, anotacoes);
  const noChat = async (foto: Buffer) => (await mandar(`/salas/${salaId}/anexos`, foto, 'image/jpeg')).anexo;
  const anexo = (await noChat(imensa)) as { id: string };
  expect(anexo).toMatchObject({ nome: 'foto.png', tipo: 'application/octet-stream', categoria: 'arquivo' });
  expect(await noChat(comum)).toMatchObject({ tipo: 'image/jpeg' });
  for (const [foto, tipo] of [
    [animada(2048, 2048), 'image/png'],
    [animada(2049, 2048), 'application/octet-stream'],
    // De que tamanho ela é, ninguém sabe.
    [png(9, 9).fill('x', 12, 16), 'application/octet-stream'],
  ] as const) {
    expect((await mandar(`/salas/${salaId}/anexos`, foto)).anexo).toMatchObject({ tipo });
  }
  // Encaminhada, ela não volta a ser uma imagem.
  const copia = await api.anexos.copiarPara(api.anexos.buscar(anexo.id), salaId, 'ana');
  expect(copia).toMatchObject({ anexo: { categoria: 'arquivo' } });

  const post = await publicar();
  expect(await mandar(`${post}/foto`, png(1440, 1080))).toHaveProperty('post');
  expect(await mandar(`${post}/original`, imensa, 'image/jpeg')).toEqual({
    erro: 'Imagem grande demais (máximo 64 megapixels).',
  });
  // The original was just refused, so this 200 comes from the light photo served in its place.
  expect((await ana.pedir('GET', `${post}/foto?original=1`)).status).toBe(200);
  // The refusal did not use up the post's one chance: a smaller original is still accepted.
  expect(await mandar(`${post}/original`, comum, 'image/jpeg')).toHaveProperty('post');
});

test('nenhuma foto conta onde foi tirada', async () => {
  const foto = jpeg(400, 300);
  const semLugar = async (caminho: string) => {
    const recebida = await fetch(`${api.url}/api${caminho}`, { headers: { authorization: `Bearer ${ana.token}` } });
    const bytes = Buffer.from(await recebida.arrayBuffer());
    // Equal length with LUGAR gone means the location was blanked out without cutting bytes, and
    // pontos shows that the rest of the annotations survived.
    expect([bytes.length, bytes.includes('pontos'), bytes.includes(LUGAR)], caminho).toEqual([
      foto.length,
      true,
      false,
    ]);
  };
  const guardar = (caminho: string) => mandar(caminho, foto, 'image/jpeg');
  for (const caminho of ['anexos', 'anexos/partes']) {
    const { anexo } = await guardar(`/salas/${salaId}/${caminho}`);
    await semLugar(`/anexos/${(anexo as { id: string }).id}`);
  }
  const post = await publicar();
  await guardar(`${post}/foto`);
  await guardar(`${post}/original/partes`);
  // Reads the light photo and the original separately, because each was uploaded by a different
  // way, whole and in parts.
  for (const qual of ['', '?original=1']) await semLugar(`${post}/foto${qual}`);
  await guardar('/perfil/avatar');
  await semLugar('/avatares/ana');
  const { figurinha } = await guardar(`/salas/${salaId}/figurinhas`);
  await semLugar(`/figurinhas/${(figurinha as { id: string }).id}`);
});
