/*
 * Browser tests of how things opened over the page share the stacking order, the keyboard and the
 * focus. Each test builds the same small page, whose script leaves openers and a log as globals;
 * the test opens things by name, acts with keys and clicks, then checks what is visible, where the
 * focus is and what the log recorded. Steps within a test build on one another, since the page and
 * its log last until its end.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/**
 * These exist only inside the page, put on window by the script below; the test process can use
 * their values only within functions passed to evaluate.
 */
declare const abrir: Record<'imagem' | 'dialogo' | 'cartao' | 'chamada' | 'aviso' | 'caminho', () => void>;
declare const diario: string[];

/** Uma página com um campo em que a pessoa escreve, e tudo o que pode abrir-se por cima dele. */
async function bancada(page: Page): Promise<void> {
  await abrirBancada(
    page,
    `import { abrirFoto } from './shared/client/foto-grande.ts';
     import { mostrarChamada } from './shared/client/ligacao-direta/recebida.ts';
     import { abrirCaminho, criarPopover, criarTorradas, modal } from './shared/client/ui/index.ts';
     const [pagina, torradas] = document.body.children;
     const contar = (oQue) => () => diario.push(oQue);
     const botao = (texto) => Object.assign(document.createElement('button'), { textContent: texto, onclick: contar(texto) });
     const campo = (dica) => Object.assign(document.createElement('input'), { placeholder: dica });
     const popover = criarPopover();
     const aviso = criarTorradas(torradas);
     window.diario = [];
     window.abrir = {
       imagem: () => void abrirFoto({ url: '/favicon.png', nome: 'Foto' }),
       dialogo: () => void modal({ titulo: 'Diálogo', conteudo: campo('nome'), acoes: [{ texto: 'Sim', aoClicar: contar('Sim') }] }),
       cartao() {
         const cartao = document.createElement('section');
         cartao.className = 'voz-popover';
         cartao.append(campo('mensagem'));
         popover.abrir(cartao, pagina.querySelector('textarea')).firstChild.focus();
       },
       chamada: () => void mostrarChamada({
         de: { id: 'a', usuario: 'Ana' }, avatar: () => document.createElement('i'),
         aoAceitar: contar('aceitou'), aoRecusar: contar('recusou'),
       }),
       aviso: () => aviso('Um aviso'),
       caminho: abrirCaminho,
     };`,
    { corpo: '<main><textarea></textarea></main><div class="torradas"></div>' },
  );
  // The openers are assigned at the end of the script, so their presence means that the rest has
  // run.
  await page.waitForFunction('window.abrir');
  await page.getByRole('textbox').focus();
}
const abre = (page: Page, ...oQue: (keyof typeof abrir)[]) =>
  page.evaluate((nomes) => {
    for (const nome of nomes) abrir[nome]();
  }, oQue);

const nomes = { imagem: 'Foto', dialogo: 'Diálogo' };

test('o que abre por último fica por cima, e é dele o teclado; cada Esc fecha o de cima', async ({ page }) => {
  await bancada(page);
  const camada = (qual: keyof typeof nomes) => page.getByRole('dialog', { name: nomes[qual] });
  for (const [embaixo, emCima] of [
    ['imagem', 'dialogo'],
    ['dialogo', 'imagem'],
  ] as const) {
    await abre(page, embaixo, emCima);
    // Asks what is drawn at the centre of the window, not what is merely in the page. The image is
    // known by its ariaLabel; a dialog without one falls back to 'Diálogo'.
    const noMeio = page.evaluate(
      () =>
        document.elementFromPoint(innerWidth / 2, innerHeight / 2)?.closest('[role=dialog]')?.ariaLabel ?? 'Diálogo',
    );
    expect(await noMeio).toBe(nomes[emCima]);
    await page.keyboard.press('f');
    expect(await page.evaluate('document.fullscreenElement')).toBeNull();
    await page.keyboard.press('Escape');
    await expect(camada(emCima)).toHaveCount(0);
    await expect(camada(embaixo)).toBeVisible();
    await page.keyboard.press('Escape');
    await expect(camada(embaixo)).toHaveCount(0);
    await expect(page.getByRole('textbox')).toBeFocused();
  }

  // Atrás de uma tela cheia ninguém veria a pergunta.
  await page.evaluate(() => document.querySelector('main')?.requestFullscreen());
  await abre(page, 'dialogo');
  await page.getByRole('button', { name: 'Sim' }).click();
  // The dialog took the page out of full screen, and the log holds just this click: the Esc
  // presses before it answered nothing.
  expect(await page.evaluate(() => [document.fullscreenElement, diario])).toEqual([null, ['Sim']]);
});

test('uma chamada se responde com qualquer coisa aberta, antes ou depois dela, e nada se perde com isso', async ({
  page,
}) => {
  await bancada(page);
  const chamada = page.getByRole('alertdialog', { name: 'Chamada recebida de Ana' });
  // What is in antes opens before the call and what is in depois after it; escreve is the
  // placeholder of the field that must have the keyboard once the call is gone, empty for the
  // page's textarea.
  const casos = {
    'uma mensagem pela metade': { antes: [], depois: [], escreve: '' },
    'o cartão de alguém': { antes: ['cartao'], depois: [], escreve: 'mensagem' },
    'um diálogo aberto antes': { antes: ['dialogo'], depois: [], escreve: 'nome' },
    'um diálogo que se abre atrás dela': { antes: [], depois: ['dialogo'], escreve: 'nome' },
    'uma imagem com um diálogo': { antes: ['imagem', 'dialogo'], depois: [], escreve: 'nome' },
  } as const;
  for (const [nome, { antes, depois, escreve }] of Object.entries(casos)) {
    await abre(page, ...antes, 'chamada', ...depois);
    // This x must reach no field: at the end the value has to be 'oi', not 'xoi'.
    await page.keyboard.type('x');
    await page.keyboard.press('Escape');
    // O gesto de voltar de um celular a fecha sem perguntar: ela volta, e o Enter de quem escrevia não responde.
    await page.evaluate(() => document.querySelector('dialog')?.close());
    await expect(chamada).toBeVisible();
    await page.keyboard.press('Enter');
    await chamada.getByRole('button', { name: 'Recusar' }).click();
    await expect(chamada, nome).toHaveCount(0);
    await page.keyboard.type('oi');
    const campo = escreve ? page.locator('[data-camada]').getByPlaceholder(escreve) : page.locator('textarea');
    await expect(campo, nome).toHaveValue('oi');
    // Whatever is still open closes one Esc at a time, and the focus must end in the textarea.
    while (await page.evaluate('document.querySelector("[data-camada]") !== null')) await page.keyboard.press('Escape');
    await expect(page.locator('textarea'), nome).toBeFocused();
    // The first case leaves 'oi' here, and each case needs to start with it empty.
    await page.locator('textarea').fill('');
  }
  // One refusal per case, five in all: neither the Enter nor the Esc was taken as an answer.
  expect(await page.evaluate(() => diario)).toEqual(Object.keys(casos).map(() => 'recusou'));

  // Um aviso se lê por cima até dela, e de uma tela cheia.
  const paradas = () =>
    page.evaluate(() => {
      // Jumps one-shot animations to their end so that the two pictures compare settled pages;
      // finish() throws on an endless one.
      for (const animacao of document.getAnimations())
        if (animacao.effect?.getComputedTiming().iterations === 1) animacao.finish();
    });
  const canto = async () => {
    await paradas();
    return (await page.screenshot({ clip: { x: 1340, y: 770, width: 60, height: 30 } })).toString('base64');
  };
  await page.evaluate(() => document.querySelector('main')?.requestFullscreen());
  await abre(page, 'chamada');
  const semAviso = await canto();
  await abre(page, 'aviso');
  expect(await canto()).not.toBe(semAviso);
  await chamada.getByRole('button', { name: 'Aceitar' }).click();
  expect(await page.evaluate(() => diario.at(-1))).toBe('aceitou');
});

test('quem vai a outro lugar não encontra na frente o que se fecha sem perda; o que espera resposta fica', async ({
  page,
}) => {
  await bancada(page);
  await abre(page, 'imagem', 'cartao', 'caminho');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(page.getByPlaceholder('mensagem')).toHaveCount(0);

  await abre(page, 'cartao');
  // With text in it the same card now stays, where the empty one above gave way.
  await page.getByPlaceholder('mensagem').fill('até já');
  await abre(page, 'imagem', 'dialogo', 'caminho');
  await expect(page.getByPlaceholder('mensagem')).toHaveValue('até já');
  // This locator must match a single element, so it also proves that the image is gone and only
  // the dialog remains.
  await expect(page.getByRole('dialog')).toHaveText(/Diálogo/);
});
