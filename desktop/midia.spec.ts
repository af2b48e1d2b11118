/*
 * Runs one end-to-end story: Ana, in a browser window of her own, posts photos to a room, and the
 * page opened through `mesa` must show them. That page enters first as Bia, then as Caio, each
 * time by an invite carrying the same `codigo`. Between photos the server restarts and the account
 * changes, so every `seVe` checks image loading under a new condition.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { entrarNaMesa, NAVEGADOR_DA_MESA, porMesa } from '../testes/mesa.ts';
import { abrirPessoa, criarSala, escrever } from '../testes/pessoas.ts';
import { subirServidor } from '../testes/servidor.ts';

test.use({ launchOptions: NAVEGADOR_DA_MESA });

const FOTO = readFileSync('public/favicon.png');

async function mandarFoto(page: Page, legenda: string): Promise<void> {
  // Listening starts before the clicks, since a chooser that opened earlier than the wait would be
  // missed.
  const escolha = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: /^Mais: enviar/ }).click();
  await page.getByRole('menuitem', { name: 'Enviar arquivo' }).click();
  await (await escolha).setFiles({ name: `${legenda}.png`, mimeType: 'image/png', buffer: FOTO });
  await expect(page.locator('.anexo-pendente')).toContainText('pronto');
  await escrever(page, legenda);
}

test('as fotos de uma sala se veem e se baixam, também depois de o servidor voltar e com outra conta', async ({
  browser,
  page,
}) => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-midia-'));
  const ambiente = { DB_PATH: join(pasta, 'q.db'), CADASTRO_BURST: '100' };
  let servidor = await subirServidor(ambiente);
  const mesa = await porMesa(servidor.url);
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  // Keeps what follows the last slash: a link ending in `/abc` gives `abc`.
  const codigo = (await criarSala(ana, 'Fotos')).split('/').at(-1) ?? '';
  const casca = await mesa.abrir(page);
  const fotoDe = (legenda: string) => page.locator('.msg', { hasText: legenda }).locator('.anexo-imagem');
  async function seVe(legenda: string): Promise<void> {
    await expect(fotoDe(legenda)).toHaveAttribute('src', new RegExp(`^${servidor.url}/api/anexos/`));
    // A broken image still has its `src`, but its `naturalWidth` stays 0; polling gives the bytes
    // time to arrive.
    await expect.poll(() => fotoDe(legenda).evaluate((foto: HTMLImageElement) => foto.naturalWidth)).toBeGreaterThan(0);
  }
  async function entrar(nome: string): Promise<void> {
    await entrarNaMesa(page, nome);
    await casca.avisar('link.aoReceber', { tipo: 'convite', codigo });
    await expect(page.getByText('Bem-vindo à sala!')).toBeVisible();
  }

  await entrar('Bia');
  await mandarFoto(ana, 'praia');
  await seVe('praia');
  const baixada = page.waitForEvent('download');
  await fotoDe('praia').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Salvar imagem' }).click();
  expect(readFileSync(await (await baixada).path())).toEqual(FOTO);

  await servidor.parar();
  // Same database and same port: the room survives, and the address given to `porMesa` still
  // answers.
  servidor = await subirServidor({ ...ambiente, PORT: String(servidor.porta) });
  await ana.reload();
  await mandarFoto(ana, 'serra');
  await seVe('serra');

  // A sessão da Bia acaba no servidor: o que vem agora só vem para o Caio.
  await page.getByRole('button', { name: 'Sair da conta' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Sair' }).click();
  await entrar('Caio');
  await mandarFoto(ana, 'cidade');
  await seVe('cidade');

  // The server stops before its database folder is deleted.
  await servidor.parar();
  mesa.apagar();
  rmSync(pasta, { recursive: true });
});
