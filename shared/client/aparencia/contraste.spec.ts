/*
 * Checks in a real browser that state and text stay visible whatever the colours. The first test
 * lays out pairs of markup under the system's forced colours and demands that the two screenshots
 * of a pair differ. The second paints each theme in turn and measures the contrast between a text
 * and the background beneath it. Both mount their markup through `abrirBancada` and use soft
 * expectations, so one run reports each failing pair or selector.
 */
import { expect, test } from '@playwright/test';
import { abrirBancada } from '../../../testes/bancada.ts';

/** Cada par só difere no que a cor, o fundo ou a sombra diz. */
const PARES: Record<string, [string, string]> = {
  interruptor: ['<input type="checkbox" role="switch">', '<input type="checkbox" role="switch" checked>'],
  régua: ['<input type="range" value="10">', '<input type="range" value="90">'],
  'cor de um cargo': ['<i class="ponto" style="--cor:#e33"></i>', '<i class="ponto" style="--cor:#33e"></i>'],
  'cor a escolher': [
    '<button class="cor" style="--cor:#e33">A</button>',
    '<button class="cor" style="--cor:#33e">A</button>',
  ],
  'canal aberto': [
    '<button class="linha">geral</button>',
    '<button class="linha ativa" aria-current="true">geral</button>',
  ],
  aba: ['<button class="aba">Online</button>', '<button class="aba ativa">Online</button>'],
  escolha: [
    '<label class="escolha"><input type="radio" hidden>Padrão</label>',
    '<label class="escolha"><input type="radio" hidden checked>Padrão</label>',
  ],
  'quem fala': ['<div><i class="avatar">A</i></div>', '<div class="falando"><i class="avatar">A</i></div>'],
  foco: ['<button class="btn">Entrar</button>', '<button class="btn" autofocus>Entrar</button>'],
};

test('com as cores do sistema, o que está ligado, escolhido ou em foco não se parece com o resto', async ({ page }) => {
  await page.emulateMedia({ forcedColors: 'active', reducedMotion: 'reduce' });
  // The same box size for each sample means that a difference between two screenshots comes from
  // what is drawn, not from their dimensions.
  const lugar = (parte: string) => `<div class="lugar" style="padding:12px;width:260px;height:80px">${parte}</div>`;
  await abrirBancada(page, '', { corpo: Object.values(PARES).flat().map(lugar).join('') });
  // A key press makes the browser treat the focus that follows as coming from the keyboard, which
  // is what `:focus-visible` styles depend on.
  await page.keyboard.press('Shift');
  await page.locator('[autofocus]').focus();
  const lugares = page.locator('.lugar');
  for (const [par, nome] of Object.keys(PARES).entries()) {
    // `flat` laid the pairs side by side in key order, so pair 1 (`régua`) sits at places 2 and 3.
    const [um, outro] = [await lugares.nth(2 * par).screenshot(), await lugares.nth(2 * par + 1).screenshot()];
    expect.soft(um.equals(outro), nome).toBe(false);
  }
});

test('em todo tema se lê a opção escolhida, o perigo e o texto miúdo, também com o ponteiro em cima', async ({
  page,
}) => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  // `fundos` runs from the outermost ancestor to the element, so painting it in order on one pixel
  // blends translucent layers as the eye gets them; the text colour goes on last. Only ratios
  // under 4.5 come back, each with its theme's name.
  await abrirBancada(
    page,
    `import { pintarTema } from './shared/client/aparencia/tema.ts';
     import { ANIMADOS, contraste, TEMAS } from './shared/client/aparencia/temas.ts';
     const pincel = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
     // As cores postas uma sobre a outra, como se veem.
     const vista = (cores) => {
       for (const cor of cores) {
         pincel.fillStyle = cor;
         pincel.fillRect(0, 0, 1, 1);
       }
       const canais = [...pincel.getImageData(0, 0, 1, 1).data].slice(0, 3);
       return '#' + canais.map((canal) => canal.toString(16).padStart(2, '0')).join('');
     };
     window.ilegiveis = (seletor) => [...TEMAS, ...ANIMADOS].flatMap((tema) => {
       pintarTema({ ...tema, intensidade: 'forte' });
       const parte = document.querySelector(seletor);
       const fundos = [];
       for (let um = parte; um; um = um.parentElement) fundos.unshift(getComputedStyle(um).backgroundColor);
       const medido = contraste(vista(fundos), vista([...fundos, getComputedStyle(parte).color]));
       return medido < 4.5 ? [tema.nome + ' ' + medido.toFixed(1)] : [];
     });`,
    {
      corpo: `<div style="padding: 40px; background: var(--superficie-2)">
        <div class="segmentos"><button class="ativo">Este mês</button><button>Sempre</button></div>
        <button class="btn btn-perigo">Excluir</button>
        <div class="pessoa"><small>Online</small></div></div>`,
    },
  );
  for (const seletor of ['.segmentos > .ativo', '.btn-perigo', '.pessoa > small']) {
    // The pointer stays there while the themes are painted one after another, so the colours
    // measured are those under hover.
    await page.locator(seletor).hover();
    expect.soft(await page.evaluate(`ilegiveis('${seletor}')`), seletor).toEqual([]);
  }
});
