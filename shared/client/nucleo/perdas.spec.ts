/*
 * Runs the leave-the-page question in a real browser: a plain reload triggers the native one,
 * "Atualizar" opens the page's own dialog, and a page with nothing to lose reloads without either.
 * The native question has to be dismissed first, since the later steps need the same page still
 * open.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

test('sair da página pergunta pelo que se perde, uma vez só, e "Atualizar" diz o que é', async ({ page }) => {
  await abrirBancada(
    page,
    `import { criarNucleo } from './shared/client/nucleo/nucleo.ts';
     import { ligarSituacao } from './shared/client/nucleo/situacao.ts';
     import { ligacaoDeTeste } from './testes/ligacao.ts';
     const { ligacao, chegar } = ligacaoDeTeste();
     const nucleo = criarNucleo({ servidor: '', token: () => null }, ligacao);
     ligarSituacao(nucleo);
     window.perde = [];
     for (const lugar of [0, 1]) nucleo.perdas.vigiar((ato) => window.perde[lugar] && ato + window.perde[lugar]);
     for (const versao of ['1', '2']) chegar('servidor:versao', { versao, gitSha: '' });`,
  );
  const perguntas: string[] = [];
  page.on('dialog', (dialogo) => {
    perguntas.push(dialogo.type());
    dialogo.dismiss();
  });
  const atualizar = page.getByRole('button', { name: 'Atualizar' });
  await atualizar.first().hover();
  // Browsers hold back the beforeunload question until the person has interacted with the page, so
  // this click is needed.
  await page.mouse.click(5, 500);
  // The timer lets evaluate return before the reload begins.
  await page.evaluate("window.perde = [' cala.', ' apaga.']; void setTimeout(() => location.reload())");
  await expect.poll(() => perguntas).toEqual(['beforeunload']);

  await atualizar.click();
  const dialogo = page.getByRole('dialog', { name: 'Atualizar agora?' });
  // Both watchers get 'atualizar', and their phrases are joined by one space.
  await expect(dialogo).toContainText('atualizar cala. atualizar apaga.');
  await Promise.all([page.waitForEvent('load'), dialogo.getByRole('button', { name: 'Atualizar' }).click()]);
  // Já se respondeu; e sem nada a perder ninguém pergunta.
  await Promise.all([page.waitForEvent('load'), atualizar.click()]);
  expect(perguntas).toEqual(['beforeunload']);
});
