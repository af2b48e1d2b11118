/*
 * Checks in a real page that sounds asked for while audio is suspended don't pile up, and that
 * audio goes back to sleep after a sound. Notes are counted by wrapping `OscillatorNode.start`,
 * and the page reports through its title.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

/** Conta cada nota que toca. */
const NOTAS = `
  import { sons } from './shared/client/sons.ts';
  let notas = 0;
  let aoTocar = () => {};
  const comecar = OscillatorNode.prototype.start;
  OscillatorNode.prototype.start = function (quando) {
    notas++;
    aoTocar(this.context);
    comecar.call(this, quando);
  };`;

test('o primeiro clique não solta de uma vez os sons que o navegador calou', async ({ page }) => {
  // Tudo acontece na própria página: um pedido do teste já contaria como gesto da pessoa.
  await abrirBancada(
    page,
    `${NOTAS}
     const contar = () => { document.title += ';' + notas; };
     for (let vezes = 0; vezes < 3; vezes++) sons.mensagem();
     addEventListener('pointerdown', () => {
       sons.destravar();
       setTimeout(() => { contar(); sons.mensagem(); contar(); }, 300);
     });`,
  );
  // Longer than `ATRASO_MAX_MS` (1000), so the three early messages are already stale when the
  // click wakes the audio.
  await page.waitForTimeout(1100);
  await page.mouse.click(10, 10);
  // 0 after waking, then 2: a message has two notes.
  await expect(page).toHaveTitle(/;0;[1-9]/);
});

test('depois de um som o áudio descansa, e acorda para o próximo', async ({ page }) => {
  await abrirBancada(
    page,
    `${NOTAS}
     aoTocar = (audio) => { audio.onstatechange = () => { document.title = notas + ' ' + audio.state; }; };
     addEventListener('pointerdown', sons.desligou);`,
  );
  await page.mouse.click(10, 10);
  // `desligou` is a single note; suspension follows `SOM_MAX_MS` later.
  await expect(page).toHaveTitle('1 suspended');
  await page.mouse.click(10, 10);
  await expect(page).toHaveTitle('2 suspended');
});
