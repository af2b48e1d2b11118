/*
 * Runs acompanharODia in a browser page with a controlled clock and reads the text of a time
 * element on both sides of midnight.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../../testes/bancada.ts';

test('numa conversa aberta à meia-noite, o que era de hoje passa a ser de ontem', async ({ page }) => {
  const escrita = new Date('2026-12-23T23:58:00-03:00');
  await page.clock.install({ time: escrita });
  await abrirBancada(
    page,
    `import { acompanharODia, horaDaMensagem } from './shared/client/conversa/mensagens/hora.ts';
     import { el } from './shared/client/dom.ts';
     const escrita = new Date(${escrita.getTime()});
     document.body.append(el('time', { datetime: escrita.toISOString() }, horaDaMensagem(escrita.getTime())));
     acompanharODia(document.body, (fazer) => fazer());`,
  );
  const hora = page.locator('time');
  await expect(hora).toHaveText('23:58');
  // Four minutes after 23:58 is 00:02; the date is compared once a minute, so a check falls after
  // midnight.
  await page.clock.runFor(4 * 60_000);
  await expect(hora).toHaveText('ontem 23:58');
});
