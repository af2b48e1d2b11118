/*
 * Exercises the interface module in a real browser page through Playwright. `abrir` loads a bench
 * page with the module on `window.ui` and an empty `window.diario`; callbacks running inside the
 * page push words into that array, and the test reads them back to learn what happened and in what
 * order. Tests that depend on long waits call `pararRelogio` before `abrir` and then move time
 * with `page.clock`, while the others run on real time. Functions cannot cross from the page to
 * the test, so anything needed by a later step stays in the page behind a listener, or is set up
 * again.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../testes/bancada.ts';

declare global {
  // These are types only: `typeof import(...)` loads nothing at run time. The values come from the
  // script that `abrir` gives to the bench.
  interface Window {
    ui: typeof import('./index.ts');
    /** O que cada ação da página contou ao teste. */
    diario: string[];
  }
}

/**
 * `corpo` is the HTML the page starts with, so anchors and fields exist before a test wires them
 * up.
 */
async function abrir(page: Page, corpo = ''): Promise<void> {
  await abrirBancada(
    page,
    `import * as ui from './shared/client/ui/index.ts'; Object.assign(window, { ui, diario: [] });`,
    { folha: 'base.css', corpo },
  );
  // The script assigns `ui` and `diario` in a single synchronous call, so once `ui` is seen the
  // diary is there too.
  await page.waitForFunction(() => 'ui' in window);
}

/**
 * Gives a serialised copy of the array as it stands at that moment; call it again after further
 * actions, since an earlier result does not grow.
 */
const diario = (page: Page) => page.evaluate(() => window.diario);

test('cada aviso toma o lugar do anterior e dura o seu próprio tempo', async ({ page }) => {
  // This comes before the page opens so that the timers the page creates already belong to the
  // controlled clock.
  await pararRelogio(page);
  await abrir(page, '<div class="torradas"><p>versão nova</p></div>');
  await page.evaluate(() => {
    const aviso = window.ui.criarTorradas(document.querySelector<HTMLElement>('.torradas'));
    // The tags are expected back as literal text: a message is shown as written and not parsed as
    // HTML.
    aviso('<b>um</b>');
    setTimeout(() => aviso('dois', true), 3000);
    // With no place to show it, the function returns before creating an element or a timer, so
    // this call must leave the other notice alone.
    window.ui.criarTorradas(null)('ninguém vê');
  });
  const torradas = page.locator('.torrada');
  await expect(torradas).toHaveText(['<b>um</b>']);
  await page.clock.runFor(3000);
  await expect(torradas).toHaveText(['dois']);
  // The first notice's own timer would end at 4200 ms, only 1200 ms into this step. If replacing
  // it did not clear that timer, it would remove "dois" early. Four letters ask for 280 ms, so the
  // 4200 ms minimum applies: still there after 4100, gone after 4300.
  await page.clock.runFor(4100);
  await expect(page.getByRole('alert')).toHaveText('dois');
  await page.clock.runFor(200);
  await expect(torradas).toHaveCount(0);
  // Only the element the function itself created is removed; the paragraph that shares the
  // container has to survive.
  await expect(page.getByText('versão nova')).toBeVisible();

  // Um aviso comprido espera quem o lê.
  await page.evaluate(() => window.ui.criarTorradas(document.querySelector<HTMLElement>('.torradas'))('a'.repeat(98)));
  // 98 letters at 70 ms each make 6860 ms, above the 4200 minimum, so the notice is present at
  // 6000 and gone at 7000.
  await page.clock.runFor(6000);
  await expect(torradas).toHaveCount(1);
  await page.clock.runFor(1000);
  await expect(torradas).toHaveCount(0);
});

test('um botão cujo desenho se refaz enquanto se aperta não perde o clique', async ({ page }) => {
  // The path fills the whole drawing, so a pointer over the middle of the button is over the
  // picture and not over bare button.
  const desenho = '<svg viewBox="0 0 24 24"><path d="M0 0h24v24H0z"/></svg>';
  await abrir(page, ['btn-icone', 'icone-btn'].map((um) => `<button class="${um}">${desenho}</button>`).join(''));
  for (const botao of await page.locator('button').all()) {
    await botao.evaluate((um) => um.addEventListener('click', () => window.diario.push(um.className)));
    await botao.hover();
    await page.mouse.down();
    // Replacing the drawing between press and release is the point of the test. A browser sends
    // the click to an element that holds both the press and the release target; had the press
    // landed on the old `svg`, that target would now be out of the page and the button could miss
    // its click.
    await botao.evaluate((um, novo) => {
      um.innerHTML = novo;
    }, desenho);
    await page.mouse.up();
  }
  expect(await diario(page)).toEqual(['btn-icone', 'icone-btn']);
});

test('o Esc fecha um diálogo por vez, e cada um avisa uma vez só', async ({ page }) => {
  await abrir(page);
  await page.evaluate(() => {
    const { modal } = window.ui;
    const anotar = (nome: string) => () => void window.diario.push(nome);
    const fechar = modal({ titulo: 'Baixo', aoFechar: anotar('baixo') });
    modal({ titulo: 'Cima', aoFechar: anotar('cima'), acoes: [{ texto: 'Pronto', aoClicar: (sair) => sair() }] });
    // Keeps the lower dialog's closing function reachable from a later `evaluate`, where it is
    // called once more after Escape has already closed that dialog. The second call must not write
    // "baixo" again.
    document.addEventListener('fechar-de-novo', fechar);
  });
  await page.getByRole('button', { name: 'Pronto' }).click();
  expect(await diario(page)).toEqual(['cima']);
  await page.keyboard.press('Escape');
  await page.evaluate(() => document.dispatchEvent(new Event('fechar-de-novo')));
  await page.keyboard.press('Escape');
  expect(await diario(page)).toEqual(['cima', 'baixo']);
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('um diálogo fixo só sai pelas ações', async ({ page }) => {
  await abrir(page);
  await page.evaluate(() => window.ui.modal({ titulo: 'Fixo', fixo: true, x: true }));
  await page.keyboard.press('Escape');
  await page.mouse.click(5, 5);
  await expect(page.getByRole('dialog', { name: 'Fixo' })).toBeVisible();
  // `x: true` was asked for as well, yet no button may appear: `fixo` wins over it.
  await expect(page.getByRole('button')).toHaveCount(0);
});

test('um clique no fundo fecha; soltar ali o texto que se selecionava, não', async ({ page }) => {
  await abrir(page);
  await page.evaluate(() => {
    const { campo } = window.ui.campoTexto('Nome', 'Jogatina de sexta');
    const caixa = document.createElement('input');
    caixa.type = 'checkbox';
    // The checkbox goes in ahead of the text field, so the focus check below shows that the dialog
    // picks the field to write in and not simply the first control.
    campo.prepend(caixa);
    window.ui.modal({ titulo: 'Sala', conteudo: campo });
  });
  const nome = page.getByRole('textbox');
  await expect(nome).toBeFocused();
  await page.getByRole('checkbox').check();
  const lugar = await nome.boundingBox();
  await page.mouse.move((lugar?.x ?? 0) + 60, (lugar?.y ?? 0) + 10);
  await page.mouse.down();
  // The press began inside the field and the release happens over the backdrop. The resulting
  // click can be delivered to an ancestor of both, which looks like a click on the backdrop, so
  // the click's target alone is not enough to decide on closing.
  await page.mouse.move(5, 5);
  await page.mouse.up();
  await expect(page.locator('.modal-fundo')).toHaveCount(1);
  await page.mouse.click(5, 5);
  await expect(page.locator('.modal-fundo')).toHaveCount(0);
});

test('confirmar só responde sim pelo botão, e o teclado volta para onde estava', async ({ page }) => {
  await abrir(page, '<button id="excluir">Excluir</button>');
  const excluir = page.locator('#excluir');
  // O anterior ainda está sumindo quando o próximo abre.
  const botao = (name: string) => page.locator('.modal-fundo').getByRole('button', { name });
  // Each answer is a function so that it runs only once its dialog is open. Enter gives `true`
  // because the focus is on the "Sim" button; Escape, the backdrop and "Cancelar" all give
  // `false`.
  const respostas: [() => Promise<void>, boolean][] = [
    [() => page.keyboard.press('Enter'), true],
    [() => page.keyboard.press('Escape'), false],
    [() => page.mouse.click(5, 300), false],
    [() => botao('Cancelar').click(), false],
  ];
  for (const [responder, esperado] of respostas) {
    await excluir.focus();
    // Not awaited here: the promise settles only when the dialog is answered, and the answer comes
    // two lines further down.
    const resposta = page.evaluate(() => window.ui.confirmar({ titulo: 'Excluir?', botao: 'Sim', perigo: true }));
    await expect(botao('Sim')).toBeFocused();
    await responder();
    expect(await resposta).toBe(esperado);
    await expect(excluir).toBeFocused();
  }
});

test('sem campo para escrever, um Enter não abre o mesmo diálogo de novo', async ({ page }) => {
  await abrir(page, '<button id="abrir">Ajustes</button>');
  await page.evaluate(() => {
    document.getElementById('abrir')?.addEventListener('click', () => window.ui.modal({ titulo: 'Ajustes', x: true }));
  });
  await page.locator('#abrir').focus();
  await page.keyboard.press('Enter');
  // If the focus had stayed on "Ajustes", this second Enter would click it again and stack another
  // dialog. With no field to receive it, the focus still has to leave the opener.
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog')).toHaveCount(1);
  await page.keyboard.press('Tab');
  await expect(page.getByRole('button', { name: 'Fechar' })).toBeFocused();
});

test('o Tab fica no diálogo de cima e no que se abriu a partir dele', async ({ page }) => {
  await abrir(page, '<button>Fora</button>');
  // Walks eight Tabs and gathers the names of the buttons reached. The set drops repeats from
  // going round and the sort makes the order irrelevant; steps where no button has the focus are
  // skipped.
  const paradas = async () => {
    const nomes = new Set<string>();
    for (let passos = 0; passos < 8; passos++) {
      await page.keyboard.press('Tab');
      const foco = page.locator('button:focus');
      if (await foco.count()) nomes.add((await foco.getAttribute('title')) ?? (await foco.innerText()));
    }
    return [...nomes].sort();
  };
  await page.evaluate(() => {
    const botao = (texto: string) => Object.assign(document.createElement('button'), { textContent: texto });
    const ancora = botao('Emoji');
    window.ui.modal({ titulo: 'Baixo', conteudo: ancora, x: true });
    const caixa = document.createElement('div');
    caixa.append(botao('Sorriso'));
    // The box is appended to `document.body`, outside the dialog that holds its anchor. The Tab
    // must reach it all the same, which is why "Sorriso" is expected beside the dialog's own
    // buttons and "Fora" is not.
    window.ui.criarPopover().abrir(caixa, ancora);
  });
  expect(await paradas()).toEqual(['Emoji', 'Fechar', 'Sorriso']);
  await page.evaluate(() => void window.ui.confirmar({ titulo: 'Cima', botao: 'Sim' }));
  expect(await paradas()).toEqual(['Cancelar', 'Sim']);
  // A caixa, e depois os dois diálogos.
  for (let camadas = 3; camadas > 0; camadas--) await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect(await paradas()).toContain('Fora');
});

test('há uma caixa aberta por vez, e o clique de fora a fecha sem se perder', async ({ page }) => {
  const ancora = (nome: string, estilo: string) =>
    `<button id="${nome}" style="position:fixed;${estilo}">${nome}</button>`;
  await abrir(page, ancora('esquerda', 'left:20px;top:300px') + ancora('direita', 'right:20px;bottom:4px'));
  await page.evaluate(() => {
    const popover = window.ui.criarPopover();
    for (const ancora of document.querySelectorAll('button')) {
      ancora.addEventListener('click', () => {
        const caixa = document.createElement('div');
        caixa.className = 'voz-popover';
        caixa.textContent = `caixa da ${ancora.id}`;
        Object.assign(caixa.style, { width: '200px', height: '300px' });
        popover.abrir(caixa, ancora);
      });
    }
  });
  const caixa = page.locator('[data-popover]');
  await page.locator('#esquerda').click();
  // A click inside the box is ignored by its outside-click watch, so the same box must still be
  // there.
  await caixa.click();
  await expect(caixa).toHaveText('caixa da esquerda');
  // One click does two jobs: the capture listener on the document closes the left box, then the
  // event goes on to the button, whose handler opens the right one. Stopping the event in the
  // first step would lose the opening.
  await page.locator('#direita').click();
  await expect(caixa).toHaveText('caixa da direita');
  const [lugar, botao] = [await caixa.boundingBox(), await page.locator('#direita').boundingBox()];
  // The right side is preferred but has no room here, so the box goes to the left: 200 px of width
  // plus the 8 px gap put it 208 px before the button.
  expect(lugar?.x).toBeCloseTo((botao?.x ?? 0) - 208, 0);
  // The anchor sits near the bottom, so the box is pushed up until its lower edge keeps the 10 px
  // margin: 900 - 300 - 10 = 590.
  expect(lugar?.y).toBe(900 - 300 - 10);
  await page.mouse.click(600, 20);
  await expect(caixa).toHaveCount(0);
});

test('o menu cabe na janela, fecha em qualquer clique e só então age', async ({ page }) => {
  await abrir(page);
  const abrirMenu = () =>
    page.evaluate(() => {
      const menu = window.ui.criarMenuContexto();
      // Counts the menus in the page at the moment the action runs; the expected 0 means the menu
      // is removed before the item acts.
      const aoClicar = () =>
        void window.diario.push(`menus abertos: ${document.querySelectorAll('.menu-contexto').length}`);
      // This event is never dispatched and only supplies coordinates. Opened down and right from
      // 1438, 898 the menu would leave the window, so its far edges are expected at 1432 and 892
      // instead.
      const clique = new MouseEvent('contextmenu', { clientX: 1438, clientY: 898, button: 2 });
      menu.abrir([[{ texto: 'Responder', aoClicar }]], clique);
    });
  const menu = page.locator('.menu-contexto');
  await abrirMenu();
  const lugar = await menu.boundingBox();
  expect([(lugar?.x ?? 0) + (lugar?.width ?? 0), (lugar?.y ?? 0) + (lugar?.height ?? 0)]).toEqual([1432, 892]);
  await page.getByText('Responder').click();
  expect(await diario(page)).toEqual(['menus abertos: 0']);

  await abrirMenu();
  // A beirada do menu, fora de qualquer item.
  await menu.click({ position: { x: 2, y: 2 } });
  await expect(menu).toHaveCount(0);
});

test('um dedo que segura pede o menu uma vez só, e soltá-lo não clica', async ({ page }) => {
  await pararRelogio(page);
  await abrir(page, '<button>Sala</button>');
  await page.evaluate(() => {
    const sala = document.querySelector('button');
    if (!sala) return;
    window.ui.aoPedirMenu(sala, () => void window.diario.push('menu'));
    sala.addEventListener('click', () => window.diario.push('clique'));
    // Como a página de verdade: rolar fecha um menu.
    document.addEventListener('touchmove', () => window.diario.push('rolou'), true);
  });
  // A number moves the clock by that many milliseconds; a tuple dispatches the named event at a
  // horizontal position, 0 when left out.
  type Passo = [nome: string, x?: number] | number;
  // The cases run in sequence on the same button, so a leftover from one would show in the next.
  // After a 600 ms hold the menu appears without a `contextmenu` event, a 3 px drift is tolerated,
  // and neither the `touchmove` nor the click may be noted. When the browser also sends
  // `contextmenu`, there is still one menu. Moving 30 px cancels the hold, and the last tap proves
  // that click suppression does not linger.
  const gestos: { nome: string; passos: Passo[]; feito: string[] }[] = [
    { nome: 'um toque', passos: [['pointerdown'], 100, ['pointerup'], ['click']], feito: ['clique'] },
    {
      nome: 'segurar num iPhone',
      passos: [['pointerdown'], 600, ['pointermove', 3], ['touchmove'], ['pointerup'], ['click']],
      feito: ['menu'],
    },
    {
      nome: 'segurar num Android, que também avisa',
      passos: [['pointerdown'], 450, ['contextmenu'], 100, ['pointerup']],
      feito: ['menu'],
    },
    { nome: 'rolar a coluna', passos: [['pointerdown'], 100, ['pointermove', 30], 600, ['pointerup']], feito: [] },
    { nome: 'o toque seguinte', passos: [['pointerdown'], ['pointerup'], ['click']], feito: ['clique'] },
  ];
  for (const { nome, passos, feito } of gestos) {
    for (const passo of passos) {
      if (typeof passo === 'number') await page.clock.runFor(passo);
      else {
        await page.evaluate(([tipo, clientX = 0]) => {
          const dados = { bubbles: true, cancelable: true, pointerType: 'touch', detail: 1, clientX };
          document.querySelector('button')?.dispatchEvent(new PointerEvent(tipo, dados));
        }, passo);
      }
    }
    // `splice(0)` returns the diary and empties it in the same step, so each gesture is compared
    // on its own.
    expect(await page.evaluate(() => window.diario.splice(0)), nome).toEqual(feito);
  }
  await page.getByRole('button').click({ button: 'right' });
  expect(await diario(page)).toEqual(['menu']);
});

test('uma caixa fechada no mesmo instante não deixa vigia para trás', async ({ page }) => {
  await abrir(page);
  await page.evaluate(async () => {
    const ouvir = document.addEventListener;
    const vigias: [string, AbortSignal | undefined][] = [];
    // Records each listener added to the document together with its abort signal, then calls the
    // real method with the document as `this`. Listeners placed on `window` are not recorded.
    document.addEventListener = (...pedido: Parameters<typeof ouvir>) => {
      const [tipo, , opcoes] = pedido;
      vigias.push([tipo, typeof opcoes === 'object' ? opcoes.signal : undefined]);
      ouvir.apply(document, pedido);
    };
    const popover = window.ui.criarPopover();
    popover.abrir(document.createElement('div'), document.body);
    popover.fechar();
    // The box adds its click listener from a zero-delay timer, so that the click that opened it
    // does not close it. Closing at once must cancel that timer; the 20 ms give it time to fire if
    // it was not cancelled.
    await new Promise((pronto) => setTimeout(pronto, 20));
    // A listener with no signal counts as left behind too, as nothing here could show that it was
    // removed.
    for (const [tipo, sinal] of vigias) if (!sinal?.aborted) window.diario.push(tipo);
  });
  expect(await diario(page)).toEqual([]);
});

test('uma caixa espera o diálogo aberto a partir dela; o Esc fecha um por vez e devolve o foco', async ({ page }) => {
  await abrir(page, '<button>Figurinhas</button>');
  await page.evaluate(() => {
    const popover = window.ui.criarPopover();
    const ancora = document.querySelector('button');
    ancora?.addEventListener('click', () => {
      const apagar = Object.assign(document.createElement('button'), { textContent: 'Apagar' });
      apagar.addEventListener('click', () => window.ui.confirmar({ titulo: 'Apagar mesmo?', botao: 'Sim' }));
      // The button is itself the whole box, so clicking `caixa` below is what opens the
      // confirmation.
      popover.abrir(apagar, ancora);
    });
  });
  const caixa = page.locator('[data-popover]');
  const ancora = page.getByRole('button', { name: 'Figurinhas' });
  await ancora.click();
  await caixa.click();
  // This click falls outside the box but inside a layer placed after it in the document, which the
  // box does not treat as leaving.
  await page.getByRole('button', { name: 'Sim' }).click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await caixa.click();
  // The box's Escape handler does nothing while a later layer exists, so the first Escape closes
  // only the dialog. With that layer gone, the next one closes the box and returns the focus to
  // the anchor.
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(caixa).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(caixa).toHaveCount(0);
  await expect(ancora).toBeFocused();
});

test('o segundo clique de um duplo não desfaz o primeiro nem cai no que estava embaixo', async ({ page }) => {
  // The button covers the window, so a stray second click has something to hit wherever the first
  // one removed what was on top.
  await abrir(page, '<button style="position: fixed; inset: 0; width: 100%">Embaixo</button>');
  await page.evaluate(() => {
    window.ui.segurarCliqueDuplo();
    const abrirDialogo = () => {
      window.diario.push('embaixo');
      const { campo: conteudo } = window.ui.campoTexto('Nome');
      window.ui.modal({ titulo: 'Aberto', conteudo, acoes: [{ texto: 'Pronto', aoClicar: (fechar) => fechar() }] });
    };
    document.querySelector('button')?.addEventListener('click', abrirDialogo);
  });
  // The first click opens the dialog and the second lands on its backdrop, where an ordinary click
  // would close it.
  await page.mouse.dblclick(5, 5);
  await expect(page.getByLabel('Nome')).toBeFocused();
  // Here the first click closes the dialog and the second would reach the large button underneath,
  // adding another "embaixo" to the diary.
  await page.getByRole('button', { name: 'Pronto' }).dblclick();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect(await diario(page)).toEqual(['embaixo']);

  await page.evaluate(() => {
    const linhas = ['Ana', 'Bia'].map((nome) => {
      const botao = document.createElement('button');
      Object.assign(botao, { textContent: `Tirar ${nome}`, style: 'display: block' });
      botao.dataset.id = nome;
      botao.addEventListener('click', () => {
        window.diario.push(nome);
        botao.remove();
      });
      return botao;
    });
    document.body.replaceChildren(...linhas);
  });
  // Removing Ana's row moves Bia's up under the still pointer, so without the guard the second
  // click would remove Bia as well.
  await page.getByRole('button', { name: 'Tirar Ana' }).dblclick();
  await expect(page.getByRole('button')).toHaveText(['Tirar Bia']);
});

test('o Esc só leva ao Início quando nada mais o espera', async ({ page }) => {
  await abrir(page, '<input id="texto"><input id="marca" type="checkbox"><ul class="comandos-sugestao" hidden></ul>');
  await page.evaluate(() => {
    document.addEventListener('keydown', (evento) => window.diario.push(String(window.ui.escVaiAoInicio(evento))));
  });
  // Preparations are not undone between cases. "oi" is still in the text field when the checkbox
  // takes the focus, so the `true` there shows that only the focused field counts. Spaces alone
  // count as empty. The suggestion list comes last because nothing hides it again.
  const casos: [string, () => Promise<unknown>, string, boolean][] = [
    ['nada aberto', async () => {}, 'Escape', true],
    ['com Shift', async () => {}, 'Shift+Escape', true],
    ['com Ctrl', async () => {}, 'Control+Escape', false],
    ['campo vazio', () => page.locator('#texto').fill('  '), 'Escape', true],
    ['campo com texto', () => page.locator('#texto').fill('oi'), 'Escape', false],
    ['caixa de marcar', () => page.locator('#marca').focus(), 'Escape', true],
    [
      'sugestões à vista',
      () => page.evaluate(() => document.querySelector('ul')?.removeAttribute('hidden')),
      'Escape',
      false,
    ],
  ];
  for (const [nome, preparar, tecla, esperado] of casos) {
    await preparar();
    await page.keyboard.press(tecla);
    // A combination such as Control+Escape sends a keydown for the modifier first, so only the
    // last entry belongs to Escape.
    expect((await diario(page)).at(-1), nome).toBe(String(esperado));
  }
});

test('uma tecla segurada não responde ao que se abriu debaixo dela', async ({ page }) => {
  await abrir(page, '<button id="excluir">Excluir</button><button id="opcoes">Opções</button><textarea></textarea>');
  await page.evaluate(() => {
    const { confirmar, criarMenuContexto } = window.ui;
    const [excluir, opcoes] = document.querySelectorAll('button');
    const anotar = (feito: string) => () => void window.diario.push(feito);
    const menu = criarMenuContexto();
    excluir?.addEventListener('click', async () => {
      window.diario.push(String(await confirmar({ titulo: 'Excluir?', perigo: true })));
    });
    opcoes?.addEventListener('click', () => menu.abrir([[{ texto: 'Sair', aoClicar: anotar('saiu') }]], opcoes));
    document.querySelector('textarea')?.addEventListener('keydown', anotar('enviou'));
  });
  // Pressing a key that is already down makes Playwright mark the following events as repeats,
  // which imitates holding it. The key goes up only after the loop, so each call starts with a
  // fresh press.
  const segurar = async () => {
    for (let vezes = 0; vezes < 5; vezes++) {
      await page.keyboard.down('Enter');
      await page.waitForTimeout(30);
    }
    await page.keyboard.up('Enter');
  };
  const aberto = page.getByRole('dialog').or(page.getByRole('menu'));
  for (const [botao, feito] of [
    ['#excluir', 'true'],
    ['#opcoes', 'saiu'],
  ] as const) {
    await page.locator(botao).focus();
    await segurar();
    await expect(aberto).toHaveCount(1);
    // The first press opened the dialog or menu; the repeats that follow must be swallowed and not
    // activate the button now in focus.
    expect(await diario(page), botao).toEqual([]);
    // Solta, ela responde; e segurada de novo não abre outra vez o que acabou de fechar.
    await segurar();
    await expect(aberto).toHaveCount(0);
    expect(await page.evaluate(() => window.diario.splice(0))).toEqual([feito]);
  }

  // De volta à caixa de texto, ela mandaria o que estava escrito pela metade.
  await page.locator('textarea').focus();
  // `void` keeps the promise from being returned; otherwise `evaluate` would wait for an answer
  // that has not been given yet.
  await page.evaluate(() => void window.ui.confirmar({ titulo: 'Apagar?' }));
  await expect(page.getByRole('button', { name: 'Confirmar' })).toBeFocused();
  await segurar();
  await expect(page.locator('textarea')).toBeFocused();
  // The first Enter confirms and the focus goes back to the text area while the key is still down.
  // Its repeats must be stopped before the area's own `keydown` listener, or "enviou" would be
  // noted.
  expect(await diario(page)).toEqual([]);
});

test('o que se abre sozinho espera quem escreve, vê uma imagem ou assiste em tela cheia', async ({ page }) => {
  await pararRelogio(page);
  await abrir(page, '<textarea></textarea>');
  await page.evaluate(() => window.ui.vigiarEscrita());
  const anuncio = page.getByRole('dialog');
  const anunciar = (nome: string) =>
    page.evaluate(
      (titulo) => window.ui.anunciar(async () => (aoFechar) => window.ui.modal({ titulo, aoFechar })),
      nome,
    );
  const campo = page.locator('textarea');
  await campo.fill('no meio da fra');
  await anunciar('Presente');
  await page.clock.runFor(2500);
  // A mensagem foi, e a próxima já começa.
  await campo.fill('');
  // Emptying the field also fires `input` and restarts the 3000 ms pause. 5000 ms have passed
  // since the first text but only 2500 since this one, so nothing opens; 1000 more pass the limit
  // and leave time for the next 500 ms look.
  await page.clock.runFor(2500);
  await expect(anuncio).toHaveCount(0);
  await page.clock.runFor(1000);
  await expect(anuncio).toHaveText('Presente');
  await page.keyboard.press('Escape');
  await expect(campo).toBeFocused();

  // Returns two scripts as text, one that adds a bare layer of the given kind and one that takes
  // it away, matching the pair used for full screen.
  const camada = (tipo: string) => [
    `document.body.insertAdjacentHTML('beforeend', '<i data-camada="${tipo}"></i>')`,
    `document.querySelector('i').remove()`,
  ];
  const casos = {
    'tela inteira': ['document.body.requestFullscreen()', 'document.exitFullscreen()'],
    imagem: camada('imagem'),
    menu: camada('solta'),
  };
  for (const [nome, [cobrir = '', descobrir = '']] of Object.entries(casos)) {
    await page.evaluate(cobrir);
    await anunciar(nome);
    // A minute on the clock shows that the wait has no time limit: it goes on for as long as the
    // cover is there.
    await page.clock.runFor(60_000);
    await expect(anuncio).toHaveCount(0);
    await page.evaluate(descobrir);
    await page.clock.runFor(500);
    await expect(anuncio).toHaveText(nome);
    await page.keyboard.press('Escape');
    await page.clock.runFor(500);
  }

  // Um de cada vez, e o clique que já vinha para a página não fecha o que acabou de aparecer.
  await anunciar('Um');
  await anunciar('Outro');
  await page.clock.runFor(500);
  await expect(anuncio).toHaveText('Um');
  await page.mouse.click(5, 300);
  await expect(anuncio).toHaveText('Um');
  // This waits in real time, unlike the `page.clock` steps around it. The same click that was
  // ignored just after the dialog appeared must close it now.
  await page.waitForTimeout(600);
  await page.mouse.click(5, 300);
  await expect(page.locator('.modal-fundo')).toHaveCount(0);
  await page.clock.runFor(500);
  await expect(page.locator('.modal-fundo')).toHaveText('Outro');
});

test('a tela que entra se anima uma vez, sem somar com a de fora', async ({ page }) => {
  await abrir(page, '<section><article><p>oi</p></article></section>');
  const entrando = () => page.evaluate(() => [...document.querySelectorAll('.qb-entra')].map(({ tagName }) => tagName));
  await page.evaluate(() => {
    for (const nome of ['section', 'article']) window.ui.entrar(document.querySelector<HTMLElement>(nome));
  });
  // The outer element was started first, so the article inside it gets no animation of its own.
  expect(await entrando()).toEqual(['SECTION']);
  await expect.poll(entrando).toEqual([]);

  await page.emulateMedia({ reducedMotion: 'reduce' });
  const restou = await page.evaluate(() => {
    window.ui.entrar(document.querySelector('section'));
    window.ui.modal({ titulo: 'Some na hora' })();
    // Counted in the same synchronous run as the calls: with reduced motion neither the entering
    // class nor a closing backdrop may exist even for an instant.
    return document.querySelectorAll('.qb-entra, .modal-fundo-saindo').length;
  });
  expect(restou).toBe(0);
});

test('os controles de um vídeo somem com o ponteiro parado, menos quando alguém os usa', async ({ page }) => {
  await pararRelogio(page);
  await abrir(page, '<div id="video" style="height:200px"><button>Som</button></div>');
  await page.evaluate(() => window.ui.ligarControlesFlutuantes(document.getElementById('video')));
  const video = page.locator('#video');
  await page.mouse.move(300, 100);
  await page.clock.runFor(2000);
  await expect(video).not.toHaveClass(/tx-ocioso/);
  // The controls are still shown after 2000 ms of rest and hidden by 2600, so the limit lies
  // between the two.
  await page.clock.runFor(600);
  await expect(video).toHaveClass(/tx-ocioso/);
  // Um clique deixa o foco no botão, e isso não é usá-lo.
  await page.getByText('Som').click();
  await page.clock.runFor(2600);
  await expect(video).toHaveClass(/tx-ocioso/);
  await page.keyboard.press('Tab');
  // Leaves the button and comes back by keyboard. Focus gained this way counts as use and keeps
  // the controls visible for 5000 ms, where focus left by a click did not.
  await page.keyboard.press('Shift+Tab');
  await page.mouse.move(310, 100);
  await page.clock.runFor(5000);
  await expect(video).not.toHaveClass(/tx-ocioso/);
});

test('o Tab dá a volta dentro da caixa, sem se perder na página de trás', async ({ page }) => {
  await abrir(page, '<button>Ana</button><button>Atrás</button>');
  await page.evaluate(() => {
    const caixa = document.createElement('div');
    // Lets the box take the focus from script while staying out of the Tab stops. Of its contents,
    // the disabled button is dropped by the selector and the hidden one by the visibility check,
    // leaving "Mensagem" and the field.
    caixa.tabIndex = -1;
    caixa.innerHTML =
      '<button>Mensagem</button><button disabled>Pedido enviado</button><input><button hidden></button>';
    window.ui.criarPopover().abrir(caixa, document.body).focus();
  });
  const mensagem = page.getByRole('button', { name: 'Mensagem' });
  const campo = page.getByRole('textbox');
  // The focus starts on the box itself. No stop comes before it, so Shift+Tab goes to the last
  // one, the field. Tab from there finds nothing after it and returns to "Mensagem"; the next Tab
  // has a stop ahead and is left to the browser.
  for (const [tecla, alvo] of [
    ['Shift+Tab', campo],
    ['Tab', mensagem],
    ['Tab', campo],
    ['Tab', mensagem],
    ['Shift+Tab', campo],
  ] as const) {
    await page.keyboard.press(tecla);
    await expect(alvo).toBeFocused();
  }
});

test('de vários botões um vale: um está apertado, uma parte da tela é a atual, e opções de rádio se percorrem com as setas', async ({
  page,
}) => {
  await abrir(page, '<nav><button>Amigos</button><button>Pedidos</button></nav>');
  await page.evaluate(() => {
    const { marcarUm, segmentos } = window.ui;
    const { faixa, marcar } = segmentos(
      'Letra',
      [...'abcd'].map((letra) => [letra, letra] as const),
      (letra) => window.diario.push(letra),
    );
    const { faixa: tamanhos, marcar: marcarTamanho } = segmentos(
      'Tamanho',
      [
        [1, 'P'],
        [2, 'G'],
      ] as const,
      () => {},
    );
    marcarTamanho(2);
    // The role changes after the strip is built, so marking and the arrow keys have to go by the
    // role it has when they run. The size strip keeps its `group` role and shows its choice as a
    // pressed button.
    faixa.role = 'radiogroup';
    document.body.append(tamanhos, faixa);
    const terceira = faixa.querySelectorAll('button')[2];
    if (terceira) terceira.disabled = true;
    marcar('b');
    const nav = document.querySelector('nav');
    if (nav) marcarUm(nav, nav.querySelector('button'));
  });
  await expect(page.locator('[aria-current]')).toHaveText(['Amigos']);
  await expect(page.getByRole('group', { name: 'Tamanho' }).getByRole('button', { pressed: true })).toHaveText(['G']);
  const letras = page.getByRole('radiogroup', { name: 'Letra' });
  const letra = (name: string) => letras.getByRole('radio', { name });

  // Uma parada do Tab para todas: a que vale. As setas andam em roda, sem escolher nem parar na desligada.
  await page.getByRole('button', { name: 'G', exact: true }).focus();
  await page.keyboard.press('Tab');
  await expect(letra('b')).toBeFocused();
  // Starting from "b": right skips the disabled "c" and reaches "d", down wraps round to "a", and
  // left wraps back to "d".
  for (const [tecla, onde] of [
    ['ArrowRight', 'd'],
    ['ArrowDown', 'a'],
    ['ArrowLeft', 'd'],
  ] as const) {
    await page.keyboard.press(tecla);
    await expect(letra(onde)).toBeFocused();
  }
  await expect(letra('b')).toBeChecked();
  await page.keyboard.press('Space');
  await expect(letras.getByRole('radio', { checked: true })).toHaveText(['d']);
  // Only the choice made with Space is reported; neither `marcar('b')` nor moving with the arrows
  // calls the callback.
  expect(await diario(page)).toEqual(['d']);
});
