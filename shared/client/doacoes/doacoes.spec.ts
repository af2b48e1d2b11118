/*
 * Exercises the donation screens in a real browser page, with each server request replaced by a
 * promise that the test settles when it wants. abrir loads the modules and gathers their exports
 * in window.doacoes, and each test then builds a component inside the page. Resolvers and counters
 * are hung on window, so that later steps can release an answer or read a count by evaluating a
 * string. This makes late answers, failures and long waits repeatable.
 */
import { expect, type Page, test } from '@playwright/test';
import { abrirBancada, pararRelogio } from '../../../testes/bancada.ts';
import { DOACOES_POR_VEZ } from '../../regras/doadores.ts';

declare global {
  interface Window {
    /**
     * These are types alone; the object itself is assembled by the script that abrir injects, so
     * both module lists must agree.
     */
    doacoes: typeof import('./doar.ts') &
      typeof import('./jornada.ts') &
      typeof import('./painel.ts') &
      typeof import('./pix.ts') &
      typeof import('./placar.ts');
  }
}

async function abrir(page: Page): Promise<void> {
  // The generated script imports each module as a namespace and spreads them into one object, so
  // two modules exporting the same name would leave just the later one.
  await abrirBancada(
    page,
    ['doar', 'jornada', 'painel', 'pix', 'placar']
      .map((nome) => `import * as ${nome} from './shared/client/doacoes/${nome}.ts';`)
      .concat('window.doacoes = { ...doar, ...jornada, ...painel, ...pix, ...placar };')
      .join('\n'),
  );
  // The script may finish loading after abrirBancada returns, and the tests use window.doacoes
  // straight away.
  await page.waitForFunction(() => 'doacoes' in window);
}

test('a escada diz onde a pessoa está, e cada valor o que rende a ela', async ({ page }) => {
  await abrir(page);
  // This function runs in the page and can't see variables of the test, so the fixtures are built
  // inside it and plain data comes back.
  const ditos = await page.evaluate(() => {
    const { jornada, oQueRende, formatarChave } = window.doacoes;
    // The next step starts at 1500 cents. With the expected widths, 1000 cents gives 0% and 1400
    // gives 80%, so the bar measures the stretch from 1000 to 1500 and not from zero.
    const nivel3 = { nivel: 3, centavos: 1500, emoji: '🔥', nome: 'Chama Viva', faltam: 500 };
    const fora = { centavos: 0, posicao: null, paraPassar: null };
    // Reads three things from an element that never enters the document: how many steps are
    // reached, the width of the bar, and the paragraphs. Non-breaking spaces become ordinary ones
    // to match the expected text.
    const ler = (elemento: HTMLElement) => [
      elemento.querySelectorAll('.conquistado').length,
      elemento.querySelector('i')?.style.width,
      [...elemento.querySelectorAll('p')].map(({ textContent }) => textContent?.replaceAll('\u00a0', ' ')),
    ];
    const rende = (resumo: Parameters<typeof oQueRende>[0], ...valores: number[]) =>
      valores.map((valor) =>
        oQueRende(resumo, valor)
          .map((parte) => (typeof parte === 'string' ? parte : parte.textContent))
          .join('')
          .replaceAll('\u00a0', ' '),
      );
    // Duda is 800 cents ahead, so in rende a donation of 700 promises nothing and one of exactly
    // 800 already passes. Ranking is reached there because noAlto has no next level.
    const duda = { centavos: 2500, posicao: 5, paraPassar: { usuario: 'Duda', faltam: 800 } };
    const noAlto = { centavos: 2500, nivel: 5, proximo: null, mes: duda };
    return {
      vitrine: ler(jornada(null)),
      comeco: ler(jornada({ centavos: 1000, nivel: 2, proximo: nivel3, mes: fora })),
      quase: ler(
        jornada({ centavos: 1400, nivel: 2, proximo: nivel3, mes: { ...duda, posicao: 1, paraPassar: null } }),
      ),
      noAlto: ler(jornada(noAlto)),
      rende: [
        rende({ centavos: 0, nivel: 0, proximo: nivel3, mes: fora }, Number.NaN, 499, 500),
        rende({ centavos: 100, nivel: 1, proximo: nivel3, mes: fora }, 500),
        rende(noAlto, 700, 800),
        rende({ ...noAlto, mes: fora }, 800),
      ],
      chaves: ['12345678909', '12345678000195', '+5511988887777', 'eu12345678909@x.test'].map(formatarChave),
    };
  });
  // Among the keys, the e-mail contains eleven digits and still comes back unchanged: digits
  // inside a longer key must not be taken for a CPF.
  expect(ditos).toEqual({
    vitrine: [5, undefined, []],
    comeco: [2, '0%', ['Você já doou R$ 10,00 — nível ⚡ Turbinador.', 'Doe R$ 5,00 para virar 🔥 Chama Viva']],
    quase: [2, '80%', [expect.any(String), expect.any(String), '🥇 Você está em #1 no Top do mês — é o número 1! 🏆']],
    noAlto: [
      5,
      undefined,
      [
        'Você já doou R$ 25,00 — nível 🌟 Lenda Quorbel.',
        '🌟 Nível máximo! Agora a disputa é o Top doadores do mês.',
        '🏅 Você está em #5 no Top do mês — doe R$ 8,00 para passar Duda!',
      ],
    ],
    rende: [
      ['', '', '✨ Com esta doação você vira 💜 Apoiador!'],
      ['Depois desta, faltam R$ 9,00 para 🔥 Chama Viva.'],
      ['', '🏆 Com esta doação você passa Duda no Top do mês!'],
      [''],
    ],
    chaves: ['CPF ***.456.789-**', 'CNPJ 12.345.678/0001-95', '+5511988887777', 'eu12345678909@x.test'],
  });
});

test('o placar só mostra a resposta da aba aberta, por mais que a outra demore', async ({ page }) => {
  await abrir(page);
  await page.evaluate(() => {
    const linha = { cor: null, avatar: null, anonimo: false, nivel: 0, centavos: 500, doacoes: 1 };
    // Each request replaces the function of its period, so the test decides which of the two
    // answers arrives first.
    const responder = { mes: () => {}, geral: () => {} };
    const placar = window.doacoes.placar(
      (periodo) =>
        new Promise((pronto) => {
          // Twelve rows are sent and ten are expected on screen, which also checks the cut.
          const ranking = Array.from({ length: 12 }, (_, n) => ({
            ...linha,
            posicao: n + 1,
            usuario: `${periodo} ${n}`,
          }));
          responder[periodo] = () => pronto({ ranking });
        }),
    );
    document.body.append(placar);
    Object.assign(window, { responder });
  });
  const itens = page.locator('.doacao-placar-item');
  await page.getByRole('button', { name: 'De todos os tempos' }).click();
  await page.evaluate('responder.geral()');
  await expect(itens).toHaveCount(10);
  // The answer for the month, asked for first, arrives last and must not overwrite the list of the
  // tab now open.
  await page.evaluate('responder.mes()');
  await expect(itens.first()).toHaveText('🥇geral 0R$ 5,00');
});

test('o painel traz todas as que esperam, e o resto delas não cai noutra aba', async ({ page }) => {
  await abrir(page);
  await page.evaluate((porVez) => {
    const doacao = { centavos: 500, txid: 'QB', usuario: 'Bia', criado_em: 0, resolvido_em: null, estado: 'pendente' };
    const primeiras = Array.from({ length: porVez }, (_, n) => ({ ...doacao, id: `d${n}` }));
    const restos: (() => void)[] = [];
    // Answers by what the path contains. Confirmed and cancelled lists come at once, as does the
    // first page of pending ones; a request with 'depois' stays held in restos until the test
    // releases it.
    const pedir = async (_: string, caminho: string) => {
      if (caminho.includes('confirmada')) return { doacoes: [] };
      if (caminho.includes('cancelada')) {
        return {
          doacoes: [null, 'chefe', 'mercadopago'].map((por) => ({
            ...doacao,
            ...{ id: `por ${por}`, estado: 'cancelada', expira_em: 1, resolvido_em: 2, resolvido_por: por },
          })),
        };
      }
      if (!caminho.includes('depois')) return { doacoes: primeiras };
      await new Promise<void>((pronto) => restos.push(pronto));
      const ultima = { ...doacao, id: 'ultima', expira_em: Date.now() + 60_000 };
      // The last donation is returned just when the cursor is the id of the final row of the first
      // page; with any other cursor the count below would fall one short.
      return { doacoes: caminho.endsWith(`depois=d${porVez - 1}`) ? [ultima] : [] };
    };
    window.doacoes.abrirPainelDeDoacoes({ pedir } as never);
    Object.assign(window, { restos });
  }, DOACOES_POR_VEZ);
  const linhas = page.locator('.painel-linha');
  // The first page must be visible while the rest is still on its way.
  await expect(linhas).toHaveCount(DOACOES_POR_VEZ);
  await page.evaluate('restos.pop()()');
  await expect(linhas).toHaveCount(DOACOES_POR_VEZ + 1);
  // Um Pix que ainda se pode pagar diz que é automático, e não se cancela.
  await expect(linhas.first().getByRole('button')).toHaveText(['Confirmar', 'Cancelar']);
  await expect(linhas.last()).toContainText(/Pix automático, vale até \d\d\/\d\d, \d\d:\d\d/);
  await expect(linhas.last().getByRole('button')).toHaveText(['Confirmar']);

  // Clicking the open tab loads it again, which leaves a second continuation held. It is released
  // after the change of tab, and its row must not appear among the confirmed ones.
  await page.getByRole('button', { name: 'Esperando' }).click();
  await page.waitForFunction('restos.length === 1');
  await page.getByRole('button', { name: 'Confirmadas' }).click();
  await expect(page.getByText('Nada aqui.')).toBeVisible();
  await page.evaluate('restos.pop()()');
  await expect(linhas).toHaveCount(0);

  // Só o serviço de pagamento sabe que ninguém pagou.
  await page.getByRole('button', { name: 'Canceladas' }).click();
  await expect(linhas).toHaveCount(3);
  // Three rows but two buttons: one cancelled donation can't be confirmed by hand. The rows differ
  // only in their id and in resolvido_por.
  await expect(linhas.getByRole('button')).toHaveText(['Confirmar', 'Confirmar']);
});

/** Um Pix que se confirma sozinho, num tempo parado, e quantas vezes se perguntou por ele. */
async function esperarPix(page: Page): Promise<() => Promise<unknown>> {
  // The clock is stopped before the page opens, so that the timers of the Pix are created under
  // it.
  await pararRelogio(page);
  await abrir(page);
  await page.evaluate(() => {
    // falhar and responder act on the latest request, since each call to pedir replaces them;
    // before the first request they do nothing.
    const estado = { pedidos: 0, falhar: () => {}, responder: () => {} };
    const doacao = { id: 'd', centavos: 500, txid: 'QB', estado: 'pendente' as const };
    const pedir = () => {
      estado.pedidos++;
      return new Promise((pronto, falhar) => {
        estado.falhar = () => falhar(new Error('sem rede'));
        estado.responder = () => pronto({ doacao });
      });
    };
    const pix = window.doacoes.criarPix(
      pedir as never,
      { doacao, pix: { copiaECola: 'x', qr: null, automatico: true } },
      { aoAcabar: () => {} },
    );
    document.body.append(pix.elemento);
    Object.assign(window, { estado });
  });
  return () => page.evaluate('estado.pedidos');
}

test('a espera pelo pagamento pergunta uma vez de cada, e acaba com o diálogo', async ({ page }) => {
  const pedidos = await esperarPix(page);
  await page.clock.runFor(4900);
  expect(await pedidos()).toBe(0);
  await page.clock.runFor(60_000);
  // The request is still unanswered, so a whole minute passes without a second one being sent.
  expect(await pedidos()).toBe(1);
  // Uma falha não é o fim, e a seguinte conta a partir dela.
  await page.evaluate('estado.falhar()');
  await page.clock.runFor(4900);
  expect(await pedidos()).toBe(1);
  // The two steps add up to 5100 ms after the failure, which places the next question between 4.9
  // and 5.1 seconds from it.
  await page.clock.runFor(200);
  expect(await pedidos()).toBe(2);
  // Failing and removing the element in one evaluation leaves no timer a chance to run in between;
  // with the element gone, the failure must not lead to another question.
  await page.evaluate(`estado.falhar(); document.querySelector('.doacao-pix').remove()`);
  await page.clock.runFor(60_000);
  expect(await pedidos()).toBe(2);
});

test('um telefone que dormiu até depois do prazo ainda fica sabendo do pagamento', async ({ page }) => {
  const pedidos = await esperarPix(page);
  // fastForward jumps forty minutes and fires due timers at most once, like a device waking up, so
  // a single question is expected.
  await page.clock.fastForward('40:00');
  expect(await pedidos()).toBe(1);
  // Ao acordar, a rede ainda não voltou.
  await page.evaluate('estado.falhar()');
  await page.clock.runFor(5100);
  expect(await pedidos()).toBe(2);
  // The answer still says 'pendente', yet no third question follows: after the deadline one answer
  // that arrives ends the wait, whereas a failure does not.
  await page.evaluate('estado.responder()');
  await page.clock.runFor(60_000);
  expect(await pedidos()).toBe(2);
});
