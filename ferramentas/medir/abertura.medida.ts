import type { Page } from '@playwright/test';
import { abrirNavegador } from '../navegador.ts';
import { medir } from './quadro.ts';
import { subirSalas } from './salas-iguais.ts';

const VEZES_MAIS_LENTO = 4;
const LINHA_LENTA = {
  offline: false,
  latency: 150,
  // 1,6 Mbit/s para baixo e 0,75 para cima, em bytes.
  downloadThroughput: 200_000,
  uploadThroughput: 94_000,
};

const servidor = await subirSalas([500, 50]);
const [cheia = '', pequena = ''] = servidor.salas;
const navegador = await abrirNavegador();

async function atrasar(page: Page, linha?: typeof LINHA_LENTA): Promise<void> {
  const depurador = await page.context().newCDPSession(page);
  await depurador.send('Emulation.setCPUThrottlingRate', { rate: VEZES_MAIS_LENTO });
  if (linha) await depurador.send('Network.emulateNetworkConditions', linha);
}

/** Quanto um telefone que nunca viu a página leva até se poder ler a conversa e escrever nela. */
async function chegarNoTelefone(sala: string): Promise<number> {
  const contexto = await servidor.entrar(navegador, { width: 390, height: 844 });
  const page = await contexto.newPage();
  await atrasar(page, LINHA_LENTA);
  await page.goto(`${servidor.url}/app?sala=${sala}`, { waitUntil: 'commit' });
  const pronta = await page.waitForFunction(() => {
    const escreve = document.querySelector<HTMLTextAreaElement>('#entrada')?.disabled === false;
    return escreve && document.querySelector('.msg') !== null && performance.now();
  });
  const ms = Number(await pronta.jsonValue());
  await contexto.close();
  return ms;
}

/** Quanto a página leva do clique até uma sala já vista estar na tela, com as pessoas ao lado. */
async function voltar(page: Page, sala: string): Promise<number> {
  const ms = await page.evaluate(async (id) => {
    const comeco = performance.now();
    document.querySelector<HTMLElement>(`[data-sala-id="${id}"]`)?.click();
    // As pessoas à vista se desenham durante um quadro, e aparecem no seguinte.
    for (let quadros = 0; quadros < 2; quadros++) {
      await new Promise((pintado) => requestAnimationFrame(() => setTimeout(pintado)));
    }
    if (!document.querySelector('.msg') || !document.querySelector('.membro .avatar')) throw new Error('nada na tela');
    return performance.now() - comeco;
  }, sala);
  await page.waitForTimeout(500);
  return ms;
}

try {
  await medir({
    nome: 'chegar a uma sala de 500 pessoas num telefone lento, contra uma de 50',
    teto: 1.5,
    unidade: '×',
    rodada: async () => (await chegarNoTelefone(cheia)) / (await chegarNoTelefone(pequena)),
  });

  const contexto = await servidor.entrar(navegador, { width: 1440, height: 900 });
  const page = await contexto.newPage();
  for (const sala of [pequena, cheia]) {
    await page.goto(`${servidor.url}/app?sala=${sala}`);
    await page.locator('.chat-descer').click();
    await page.waitForTimeout(500);
  }
  // A primeira vez ainda vem do servidor.
  await page.locator(`[data-sala-id="${pequena}"]`).click();
  await page.locator('.msg').first().waitFor();
  await page.waitForTimeout(500);
  await atrasar(page);
  await medir({
    nome: 'voltar a uma sala de 500 pessoas já vista, contra uma de 50',
    teto: 1.5,
    unidade: '×',
    rodada: async () => (await voltar(page, cheia)) / (await voltar(page, pequena)),
  });
} finally {
  await navegador.close();
  await servidor.parar();
}
