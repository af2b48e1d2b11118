import { chromium, type Page } from '@playwright/test';
import { subirSalas } from './sala-cheia.ts';

const servidor = await subirSalas([500, 50]);
const [cheia = '', pequena = ''] = servidor.salas;
const navegador = await chromium.launch({ executablePath: process.env.QUORBEL_CHROMIUM ?? '/usr/bin/chromium' });

async function telefone(page: Page) {
  const cdp = await page.context().newCDPSession(page);
  await cdp.send('Network.enable');
  await cdp.send('Network.emulateNetworkConditions', {
    offline: false,
    latency: 150,
    downloadThroughput: 1.6e6 / 8,
    uploadThroughput: 0.75e6 / 8,
  });
  await cdp.send('Emulation.setCPUThrottlingRate', { rate: 4 });
}

async function abrir(sala: string, detalhes = false) {
  const contexto = await servidor.entrar(navegador);
  const page = await contexto.newPage();
  await telefone(page);
  if (detalhes) {
    page.on('request', (r) => console.log('  >', Date.now() % 100000, r.url().slice(-60)));
    page.on('requestfinished', async (r) => {
      const s = await r.sizes().catch(() => null);
      console.log('  <', Date.now() % 100000, s?.responseBodySize, r.url().slice(-60));
    });
  }
  await page.goto(`${servidor.url}/app?sala=${sala}`, { waitUntil: 'commit' });
  const ms = await page.waitForFunction(
    () =>
      document.querySelectorAll('.msg').length >= 50 &&
      !(document.querySelector('#entrada') as HTMLTextAreaElement).disabled &&
      performance.now(),
    null,
    { polling: 'raf', timeout: 60000 },
  );
  const v = await ms.jsonValue();
  const membros = await (
    await page.waitForFunction(() => document.querySelectorAll('.membro').length >= 50 && performance.now(), null, {
      polling: 'raf',
    })
  ).jsonValue();
  await contexto.close();
  return [v, membros];
}
if (process.env.DETALHE) {
  await abrir(cheia, true);
}
for (let n = 0; n < 4; n++) {
  console.log('500', await abrir(cheia), '50', await abrir(pequena));
}
await navegador.close();
await servidor.parar();
