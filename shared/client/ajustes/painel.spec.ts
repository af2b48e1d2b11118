import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

const codigo = `
  import { criarNucleo } from './shared/client/nucleo/nucleo.ts';
  import { painelDoMembro } from './shared/client/ajustes/painel.ts';
  import { ligacaoDeTeste } from './testes/ligacao.ts';
  const nucleo = criarNucleo({ servidor: '', token: () => null }, ligacaoDeTeste().ligacao);
  const pessoa = (id, nivel, cargos = [], papel = 'membro') =>
    ({ id, usuario: id, nome_conta: id, apelido: null, cor: '#123456', avatar: null, cor_cargo: null, nivel, cargos, papel });
  const cargo = (id, posicao, permissoes = 0) => ({ id, nome: id, cor: null, posicao, permissoes });
  const membros = [pessoa('Dona', 9, [], 'dono'), pessoa('Eu', 2, ['Médio']), pessoa('Par', 2, ['Médio']), pessoa('Novo', 0), pessoa('Guarda', 1, ['Forte'])];
  window.abrir = (quem, permissoes, dm = null) => {
    const cargos = [cargo('Alto', 3), cargo('Médio', 2), cargo('Baixo', 1), cargo('Forte', 1, 64)];
    const eu = { permissoes, nivel: 2 };
    nucleo.pagina.mudar({ eu: { id: 'Eu' }, detalhe: { dm, papel: 'membro', eu, membros, cargos, canais: [], sala: { id: 's' } } });
    document.querySelector('[data-popover]')?.remove();
    const painel = painelDoMembro(nucleo, quem);
    if (!painel) return null;
    nucleo.popover.abrir(painel, document.body);
    return [...painel.querySelectorAll('button')].map(({ textContent, disabled, title }) =>
      [textContent, disabled ? 'parado' : title].filter(Boolean).join(': '));
  };`;

const abrir = (page: Page, quem: string, permissoes: number, dm: object | null = null) =>
  page.evaluate(`window.abrir('${quem}', ${permissoes}, ${JSON.stringify(dm)})`);

test('o painel de cada um só oferece o que vale, e o cartão sai da frente do diálogo', async ({ page }) => {
  const pedidos: unknown[] = [];
  await page.route('**/api/salas/s/**', (rota) => {
    pedidos.push(rota.request().postDataJSON());
    return rota.fulfill(pedidos.length === 2 ? { status: 403, json: { erro: 'Não pode.' } } : { json: { ok: true } });
  });
  await abrirBancada(page, codigo);
  const [CARGOS, EXPULSAR, APELIDOS] = [4, 8, 16];
  const tudo = CARGOS | EXPULSAR | APELIDOS;
  for (const [quem, permissoes, oferece] of [
    ['Novo', 0, null],
    ['Eu', 0, ['Médio: parado', '✏️ Meu apelido']],
    ['Eu', tudo, ['Médio: parado', 'Baixo: Clique para dar', '✏️ Meu apelido']],
    ['Par', tudo, ['Médio: parado']],
    ['Dona', tudo, null],
    ['Novo', tudo, ['Baixo: Clique para dar', '✏️ Apelido', '🚪 Expulsar da sala']],
  ] as const) {
    expect(await abrir(page, quem, permissoes), `${quem} com ${permissoes}`).toEqual(oferece);
  }
  expect(await abrir(page, 'Eu', tudo, {})).toBeNull();

  await abrir(page, 'Novo', tudo);
  const cargo = page.getByRole('button', { name: 'Baixo' });
  for (const tem of ['true', 'true', 'false']) {
    await cargo.click();
    await expect(cargo).toBeEnabled();
    await expect(cargo).toHaveAttribute('aria-pressed', tem);
  }
  expect(pedidos).toEqual([true, false, false].map((sim) => ({ cargoId: 'Baixo', sim })));
  // Tirado, um cargo que pode mais do que quem o tirou não volta pelas mãos dele.
  expect(await abrir(page, 'Guarda', CARGOS)).toEqual(['Baixo: Clique para dar', 'Forte: Clique para tirar']);
  await page.getByRole('button', { name: 'Forte' }).click();
  await expect(page.getByRole('button', { name: 'Forte' })).toHaveAttribute('aria-pressed', 'false');
  await expect(page.getByRole('button', { name: 'Forte' })).toBeDisabled();
  await abrir(page, 'Novo', tudo);
  await page.getByRole('button', { name: 'Expulsar da sala' }).click();
  await expect(page.locator('[data-popover]')).toHaveCount(0);
  await expect(page.getByRole('dialog')).toContainText('Expulsar Novo?');
});
