/*
 * Drives criarEnviosEmPartes through receber, with a real temporary folder but a clock moved by
 * hand and a session that can be switched off. Each test builds its own bench, and continues an
 * upload by putting the returned envio and the byte position in the next headers. Results are read
 * from the reply or from what is left on disk.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Request } from 'express';
import { expect, onTestFinished, test } from 'vitest';
import { Pasta } from '../../shared/arquivos.ts';
import type { ArquivoLimpo } from '../../shared/formatos/index.ts';
import { recusar } from '../resposta.ts';
import { criarEnviosEmPartes } from './partes.ts';

function criarBancada() {
  const pasta = new Pasta(mkdtempSync(join(tmpdir(), 'quorbel-partes-')), '');
  pasta.limparTemporarios();
  onTestFinished(() => rmSync(pasta.raiz, { recursive: true }));
  const relogio = { agora: 0 };
  const sessao = { acabou: false };
  const envios = criarEnviosEmPartes({
    limites: { envio: () => null },
    semSessao: () => (sessao.acabou ? recusar(401, 'Faça login.') : null),
    log: () => {},
    agora: () => relogio.agora,
  });
  const destino = {
    chave: 'sala',
    temporario: () => pasta.temporario('ana'),
    // A small allowance, less what is already arriving for ana, lets a test fill it with a few
    // dozen characters.
    lugar: (temporario: string) => ({ livre: 100 - pasta.chegandoDe('ana', temporario), cheio: 'Não cabe.' }),
    cabe: () => true,
    concluir: ({ temporario }: ArquivoLimpo) => ({ chegou: readFileSync(temporario, 'utf8') }),
  };
  const mandar = async (cabecalhos: Record<string, string> = {}, parte = 'ab', dono = 'ana') => {
    const req = { get: (nome: string) => cabecalhos[nome] } as unknown as Request;
    return envios.receber(req, dono, Buffer.from(parte), destino);
  };
  return { relogio, sessao, pasta, mandar };
}

test('uma parte cuja resposta se perdeu vem de novo sem estragar o arquivo, a última também', async () => {
  const { mandar } = criarBancada();
  const { envio } = (await mandar({}, 'um ')) as { envio: string };
  const segunda = { 'x-envio': envio, 'x-posicao': '3' };
  const deNovo = { 'x-repetida': '1' };
  expect(await mandar(segunda, 'dois ')).toEqual({ envio, recebido: 8 });
  // Position 3 is where the last part began and 3 + 5 equals the 8 bytes held, so the part is
  // acknowledged without being appended again.
  expect(await mandar({ ...segunda, ...deNovo }, 'dois ')).toEqual({ envio, recebido: 8 });
  const ultima = { 'x-envio': envio, 'x-posicao': '8', 'x-final': '1' };
  // By the second pass the id has left envios; the answer comes from the promise kept in
  // terminados, and concluir does not run twice.
  for (const vez of [{}, deNovo])
    expect(await mandar({ ...ultima, ...vez }, 'três')).toEqual({ chegou: 'um dois três' });
  expect(await mandar({ ...ultima, ...deNovo }, 'três', 'bia')).toMatchObject({ status: 404 });

  const outro = (await mandar()) as { envio: string };
  // Without x-repetida, position 0 against 2 bytes held is out of order, and the upload is
  // discarded.
  expect(await mandar({ 'x-envio': outro.envio, 'x-posicao': '0' })).toMatchObject({ status: 409 });
});

test('quem desiste de quatro envios logo pode mandar outro', async () => {
  const { relogio, mandar } = criarBancada();
  const [primeiro] = [await mandar(), await mandar(), await mandar(), await mandar()] as { envio: string }[];
  expect(await mandar()).toMatchObject({ status: 429 });
  relogio.agora += 20_000;
  const continua = { 'x-envio': primeiro?.envio ?? '', 'x-posicao': '2' };
  // This renews the first upload at 20,000 while the other three stay at 0, so at 30,000 one of
  // those three gives up its slot.
  expect(await mandar(continua)).toMatchObject({ recebido: 4 });
  relogio.agora += 10_000;
  expect(await mandar()).toMatchObject({ recebido: 2 });
  // O que ainda chega não perde o lugar para ele.
  expect(await mandar({ ...continua, 'x-posicao': '4' })).toMatchObject({ recebido: 6 });
});

test('o que a pessoa largou no meio só ocupa o lugar dela enquanto podia voltar', async () => {
  const { relogio, mandar } = criarBancada();
  const { envio } = (await mandar({}, 'a'.repeat(80))) as { envio: string };
  relogio.agora += 29_999;
  // The 80 bytes held leave 20, too few for 30, and the old upload is one millisecond short of
  // giving way.
  expect(await mandar({}, 'a'.repeat(30))).toMatchObject({ status: 413, corpo: { erro: 'Não cabe.' } });
  relogio.agora += 1;
  expect(await mandar({}, 'a'.repeat(30))).toMatchObject({ recebido: 30 });
  expect(await mandar({ 'x-envio': envio, 'x-posicao': '80' })).toMatchObject({ status: 404 });
});

test('um arquivo limpo depois de a sessão acabar não fica com ninguém', async () => {
  const { sessao, pasta, mandar } = criarBancada();
  // receber runs synchronously until it waits on limparArquivo, so the session ends after the part
  // is written but before semSessao is asked.
  const fim = mandar({ 'x-final': '1' });
  sessao.acabou = true;
  expect(await fim).toMatchObject({ status: 401 });
  // largar does not wait for the deletion, so the folder may empty only after the reply.
  await expect.poll(() => readdirSync(join(pasta.raiz, '.tmp'))).toEqual([]);
});
