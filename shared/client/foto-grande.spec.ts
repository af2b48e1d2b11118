/*
 * Runs the photo viewer over an open dialog in a real browser page, closing it in both ways.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../testes/bancada.ts';

test('a foto de alguém fecha com um clique nela ou com o Esc, e o que está por baixo fica', async ({ page }) => {
  await abrirBancada(
    page,
    `import { abrirFoto } from './shared/client/foto-grande.ts';
     import { modal } from './shared/client/ui/index.ts';
     const botao = document.createElement('button');
     botao.append('ver');
     botao.onclick = () => abrirFoto({ url: '/favicon.png', nome: 'Ana' });
     modal({ titulo: 'Perfil', conteudo: botao });`,
  );
  const foto = page.getByRole('img', { name: 'Ana' });
  const ver = page.getByRole('button', { name: 'ver' });
  // Each way gets its own opening, so the second turn also shows that the photo can open again.
  for (const fechar of [() => foto.click(), () => page.keyboard.press('Escape')]) {
    await ver.click();
    await fechar();
    await expect(foto).toHaveCount(0);
    // Focus back on the button below means the Esc closed the photo and not the dialog.
    await expect(ver).toBeFocused();
  }
});
