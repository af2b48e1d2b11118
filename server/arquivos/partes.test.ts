import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Request } from 'express';
import { expect, onTestFinished, test } from 'vitest';
import { criarEnviosEmPartes } from './partes.ts';

test('quem desiste de quatro envios logo pode mandar outro', () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-partes-'));
  onTestFinished(() => rmSync(pasta, { recursive: true }));
  let agora = 0;
  const envios = criarEnviosEmPartes({ limites: { envio: () => null }, log: () => {}, agora: () => agora });
  let arquivos = 0;
  const destino = {
    chave: 'sala',
    temporario: () => join(pasta, String(arquivos++)),
    cabe: () => true,
    concluir: () => ({}),
  };
  const mandar = (cabecalhos: Record<string, string> = {}) => {
    const req = { get: (nome: string) => cabecalhos[nome] } as unknown as Request;
    return envios.receber(req, 'ana', Buffer.from('ab'), destino);
  };

  const [primeiro] = [mandar(), mandar(), mandar(), mandar()] as { envio: string }[];
  expect(mandar()).toMatchObject({ status: 429 });
  agora += 20_000;
  const continua = { 'x-envio': primeiro?.envio ?? '', 'x-posicao': '2' };
  expect(mandar(continua)).toMatchObject({ recebido: 4 });
  agora += 10_000;
  expect(mandar()).toMatchObject({ recebido: 2 });
  // O que ainda chega não perde o lugar para ele.
  expect(mandar({ ...continua, 'x-posicao': '4' })).toMatchObject({ recebido: 6 });
  expect(readdirSync(pasta)).toContain('0');
});
