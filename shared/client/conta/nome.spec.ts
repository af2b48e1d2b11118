/*
 * Drives the rename dialog in a browser with both name routes faked and the clock stopped, so the
 * pause before each check passes only when the test says so. conferidos collects the names that
 * were checked and pedidos the bodies that were saved; comparing them shows what left the page and
 * what was held back.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../testes/bancada.ts';

test('o nome novo se confere quando a pessoa para de escrever, e só vale a última resposta', async ({ page }) => {
  const conferidos: string[] = [];
  let soltar = () => {};
  const presa = new Promise<void>((pronto) => {
    soltar = pronto;
  });
  await page.route('**/api/perfil/nome/disponivel?**', async (rota) => {
    const nome = new URL(rota.request().url()).searchParams.get('nome') ?? '';
    conferidos.push(nome);
    // The answer for 'Ana L' waits for soltar(), so it can arrive after the one for 'Bia'.
    if (nome === 'Ana L') await presa;
    const livre = nome !== 'Bia';
    await rota.fulfill({ json: { ok: true, disponivel: livre, atual: nome === 'ana', erro: null, usuario: nome } });
  });
  const pedidos: unknown[] = [];
  await page.route('**/api/perfil/nome', (rota) => {
    pedidos.push(rota.request().postDataJSON());
    // The first save is refused and later ones pass, which lets one run cover both the error and
    // the retry.
    if (pedidos.length === 1) return rota.fulfill({ status: 400, json: { erro: 'Esse nome já está em uso.' } });
    return rota.fulfill({ json: { usuario: { id: 'a', usuario: 'Ana Lima' } } });
  });
  await abrirBancada(
    page,
    `import { criarNucleo } from './shared/client/nucleo/nucleo.ts';
     import { abrirTrocaDeNome } from './shared/client/conta/nome.ts';
     import { ligacaoDeTeste } from './testes/ligacao.ts';
     const nucleo = criarNucleo({ servidor: '', token: () => null }, ligacaoDeTeste().ligacao);
     nucleo.pagina.mudar({ eu: { id: 'a', usuario: 'Ana', codigo: '12345' } });
     window.abrir = () => abrirTrocaDeNome(nucleo);`,
  );
  await pararRelogio(page);
  await page.evaluate('window.abrir()');
  const campo = page.getByLabel('Novo nome de usuário');
  const estado = page.getByRole('status');
  // Has to match PAUSA_MS in nome.ts: with less time the check would not start.
  const parar = () => page.clock.runFor(350);

  // Trimmed, this equals the current name, so the message comes without a request and conferidos
  // stays empty.
  await campo.fill('Ana ');
  await expect(estado).toHaveText('Esse é o seu nome atual.');
  await campo.fill('Ana L');
  await expect(estado).toHaveText('Conferindo…');
  await parar();
  // 'Bi' lasts 300 ms, under the 350 of the pause, so typing 'Bia' cancels its check.
  await campo.fill('Bi');
  await page.clock.runFor(300);
  await campo.fill('Bia');
  await parar();
  await expect(estado).toHaveText('Esse nome já está em uso.');
  // The late "available" for 'Ana L' arrives while the field says 'Bia'. If it counted, the Enter
  // below would save, and pedidos would not be empty.
  soltar();
  await campo.press('Enter');
  await campo.fill(' Ana   Lima ');
  await parar();
  await expect(estado).toHaveText('✓ Nome disponível');
  expect(conferidos).toEqual(['Ana L', 'Bia', 'Ana Lima']);
  expect(pedidos).toEqual([]);

  await campo.press('Enter');
  await expect(estado).toHaveText('Esse nome já está em uso.');
  // After the refusal Enter sends nothing, while the button does: two saves in pedidos, not three.
  await campo.press('Enter');
  await page.getByRole('button', { name: 'Salvar' }).click();
  await expect(page.getByText('Pronto! Agora você é Ana Lima.')).toBeVisible();
  expect(pedidos).toEqual([{ usuario: 'Ana Lima' }, { usuario: 'Ana Lima' }]);
});
