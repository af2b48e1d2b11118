import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, type Page } from '@playwright/test';
import type { DesktopStream } from '../desktop/ponte.ts';
import { construirMesa } from '../ferramentas/mesa.mjs';
import { SENHA, semNovidades } from './pessoas.ts';
import { type CascaDeMentira, type OpcoesDaPonte, porPonte } from './ponte.ts';
import { pedirMidiaPelaCasca } from './rede.ts';

/** O que a casca dá às páginas do disco: os arquivos ao lado delas, e as respostas do servidor. */
export const NAVEGADOR_DA_MESA = {
  executablePath: process.env.QUORBEL_CHROMIUM || '/usr/bin/chromium',
  args: [
    '--allow-file-access-from-files',
    '--disable-web-security',
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--allow-loopback-in-peer-connection',
  ],
};

export interface Mesa {
  /** Abre a janela numa página nova, com uma casca de mentira. Nenhum erro dela passa calado. */
  abrir: (page: Page, opcoes?: OpcoesDaPonte<'desktopStream'>) => Promise<CascaDeMentira<DesktopStream>>;
  /** O endereço de uma das páginas. */
  endereco: (pagina: string) => string;
  apagar: () => void;
}

/** As páginas do aplicativo, construídas para falar com este servidor. */
export async function porMesa(site: string): Promise<Mesa> {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-mesa-'));
  await construirMesa({ pasta, site });
  const endereco = (pagina: string) => pathToFileURL(join(pasta, pagina)).href;
  return {
    async abrir(page, opcoes) {
      page.on('pageerror', (erro) => {
        throw erro;
      });
      page.on('console', (linha) => {
        if (linha.text().includes('Content Security Policy')) throw new Error(linha.text());
      });
      await semNovidades(page.context());
      const casca = await porPonte(page, opcoes);
      await pedirMidiaPelaCasca(page, {
        site,
        paginas: [join(pasta, 'app.html')],
        token: () => casca.pedidos('usarToken').at(-1)?.[0] ?? null,
      });
      await page.goto(endereco('app.html'));
      return casca;
    },
    endereco,
    apagar: () => rmSync(pasta, { recursive: true, force: true }),
  };
}

/** Cria a conta pela janela, que ainda não tem nenhuma, e chega ao Início. */
export async function entrarNaMesa(page: Page, nome: string): Promise<void> {
  await page.getByRole('link', { name: 'Não tenho conta ainda' }).click();
  await page.getByLabel('Nome de usuário').fill(nome);
  await page.getByLabel('Nome completo').fill(`${nome} Lima`);
  await page.getByLabel('Data de nascimento').fill('1995-03-10');
  await page.getByLabel('E-mail').fill(`${nome.toLowerCase()}-${Date.now()}@x.test`);
  await page.getByLabel('Senha').fill(SENHA);
  await page.getByRole('checkbox').check();
  await page.getByRole('button', { name: 'Criar conta' }).click();
  await expect(page.locator('#eu-nome')).toHaveText(nome);
}
