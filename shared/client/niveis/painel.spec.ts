/*
 * Drives the level panel in a real page, with a fake connection and a stubbed route for choosing a
 * background. It goes through the opening state, then the messages that raise the level, then the
 * choices. The steps depend on that order: Bronze can be clicked only after level 5 arrives, and
 * the route refuses just the first request.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

test('o painel do nível cresce com a voz, abre os fundos de cada nível e veste só o escolhido', async ({ page }) => {
  const pedidos: unknown[] = [];
  const eu = { id: 'a', usuario: 'Ana', cor: '#123456', avatar: null, xp: 1090, vozSegundos: 6540, fundo: null };
  await page.route('**/api/perfil/fundo', (rota) => {
    const pedido = rota.request().postDataJSON();
    pedidos.push(pedido);
    if (pedidos.length === 1) return rota.fulfill({ status: 400, json: { erro: 'Esse fundo não existe.' } });
    // The request is spread last, so its `fundo` wins; an empty body leaves the null that came
    // from `eu`, which means no background.
    return rota.fulfill({ json: { usuario: { ...eu, xp: 1500, especiais: ['dragao'], doou: false, ...pedido } } });
  });
  await abrirBancada(
    page,
    `import { criarNucleo } from './shared/client/nucleo/nucleo.ts';
     import { ligarNiveis } from './shared/client/niveis/index.ts';
     import { fundoPorId } from './shared/regras/fundos.ts';
     import { ligacaoDeTeste } from './testes/ligacao.ts';
     const { ligacao, chegar } = ligacaoDeTeste();
     const nucleo = criarNucleo({ servidor: '', token: () => null }, ligacao);
     const { abrirNivel } = ligarNiveis(nucleo);
     fundoPorId.get('dragao-azul').aVenda = false;
     nucleo.pagina.mudar({ eu: ${JSON.stringify({ ...eu, especiais: ['dragao'], doou: false })} });
     window.chegar = chegar;
     abrirNivel();`,
  );
  const fundo = (name: string) => page.getByRole('button', { name });
  // 1090 XP is 90 into a level of 500. The 410 left at 10 XP a minute take 41 minutes.
  await expect(page.getByText('90 / 500 XP · nível 5 em ~41 min de call')).toBeVisible();
  await expect(fundo('Sem fundo Em uso')).toHaveAttribute('aria-pressed', 'true');
  await expect(fundo('Bronze 🔒 Nível 5')).toBeDisabled();
  await expect(fundo('Doador oficial 💜 Doadores')).toBeDisabled();
  await expect(fundo('Dragão Vermelho Liberado')).toBeEnabled();
  await expect(fundo('Dragão Dourado 🪙 5.000')).toBeDisabled();
  // Fora de venda, só aparece a quem o tem.
  await expect(fundo('Dragão Azul')).toHaveCount(0);

  // The new level redraws the grid, and the focus placed here has to survive that.
  await fundo('Ferro').focus();
  await page.evaluate("window.chegar('perfil:xp', { xp: 1500, vozSegundos: 9000, nivel: 5 })");
  await page.evaluate("window.chegar('nivel:subiu', { nivel: 5, titulo: 'Bronze', fundos: ['Bronze'] })");
  await expect(page.getByText('🎉 Você subiu para o nível 5 (Bronze)! Fundo liberado: Bronze.')).toBeVisible();
  await expect(page.getByText('1.500 XP no total · 2 h 30 min em call')).toBeVisible();
  await expect(fundo('Ferro')).toBeFocused();

  await fundo('Bronze Liberado').click();
  await expect(page.getByText('Esse fundo não existe.')).toBeVisible();
  await fundo('Bronze Liberado').click();
  // Clicking the one already in use must send nothing, which the list of three requests at the end
  // confirms.
  await fundo('Bronze Em uso').click();
  await expect(page.locator('.fundo-previa.fundo-bronze')).toHaveCount(1);
  await expect(page.locator('.nivel-avatar')).toHaveClass(/fundo-bronze/);
  await fundo('Sem fundo Liberado').click();
  await expect(fundo('Sem fundo Em uso')).toBeFocused();
  // The refused attempt counts too, and taking the background off sends a body without the key.
  expect(pedidos).toEqual([{ fundo: 'bronze' }, { fundo: 'bronze' }, {}]);
});
