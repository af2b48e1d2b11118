/*
 * Takes web push from delivery to click behind a proxy: a payload is handed to the browser over
 * the DevTools protocol, the service worker shows a notification, and a click on it is dispatched
 * inside the worker. The server starts before the proxy, which needs its port. ligarEntrega has to
 * wrap showNotification before the first delivery, because its counter is what tells the test that
 * a notification is up.
 */
import { type BrowserContext, expect, type Page, type Worker } from '@playwright/test';
import { abrirPessoa, criarSala, test } from './pessoas.ts';
import { subirProxy, temNginx } from './proxy.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
let proxy: Awaited<ReturnType<typeof subirProxy>>;
test.beforeAll(async () => {
  // When the condition holds, the skip ends the hook before either variable is set, hence the
  // optional calls in the teardown.
  test.skip(!temNginx(), 'precisa do nginx');
  servidor = await subirServidor();
  proxy = await subirProxy(servidor.porta);
});
test.afterAll(async () => {
  await proxy?.parar();
  await servidor?.parar();
});

async function trabalhadorDe(contexto: BrowserContext): Promise<Worker> {
  // Waiting for the event alone would hang if the worker had already started.
  return contexto.serviceWorkers()[0] ?? contexto.waitForEvent('serviceworker');
}

/** Entrega ao navegador o que o serviço de push dele entregaria, e espera a notificação aparecer. */
async function ligarEntrega(page: Page, trabalhador: Worker): Promise<(dados: string) => Promise<void>> {
  const cdp = await page.context().newCDPSession(page);
  // The listener goes on before ServiceWorker.enable so that the report set off by enabling is not
  // missed. Empty lists are passed over, and once the promise is settled further calls to achado
  // change nothing.
  const registrationId = new Promise<string>((achado) =>
    cdp.on('ServiceWorker.workerRegistrationUpdated', ({ registrations: [registro] }) => {
      if (registro) achado(registro.registrationId);
    }),
  );
  await cdp.send('ServiceWorker.enable');
  const onde = { origin: new URL(proxy.url).origin, registrationId: await registrationId };
  // Perguntar pelas notificações enquanto uma ainda aparece faz o Chromium esquecê-la.
  await trabalhador.evaluate(`
    const mostrar = registration.showNotification.bind(registration);
    self.mostradas = 0;
    registration.showNotification = (...dados) => mostrar(...dados).then(() => { mostradas++; });`);
  let entregues = 0;
  return async (data) => {
    await cdp.send('ServiceWorker.deliverPushMessage', { ...onde, data });
    entregues++;
    // The counter moves when showNotification resolves, so deliveries must be awaited in turn:
    // after the second one this waits for 2.
    await expect.poll(() => trabalhador.evaluate('mostradas')).toBe(entregues);
  };
}

/** As notificações à vista, da mais antiga à mais nova. */
const aVista = (trabalhador: Worker) =>
  trabalhador.evaluate<string[]>(`registration.getNotifications().then((todas) =>
    todas.sort((uma, outra) => uma.timestamp - outra.timestamp).map(({ title, body, tag }) => [title, body, tag].join(' | ')))`);

/** Um clique, como o sistema o conta ao navegador. */
const clicarNa = (trabalhador: Worker, tag: string) =>
  trabalhador.evaluate(
    `registration.getNotifications({ tag: '${tag}' }).then(([notification]) =>
       dispatchEvent(new NotificationEvent('notificationclick', { notification })))`,
  );

test('atrás de um proxy, um aviso aparece e o clique leva à conversa sem recarregar a página aberta', async ({
  browser,
}) => {
  const page = await abrirPessoa(browser, proxy.url, 'Ana');
  const contexto = page.context();
  await contexto.grantPermissions(['notifications'], { origin: new URL(proxy.url).origin });
  await criarSala(page, 'Estudos');
  const sala = new URL(page.url()).search;
  await page.getByRole('button', { name: 'Início' }).click();
  const trabalhador = await trabalhadorDe(contexto);
  expect(trabalhador.url()).toBe(`${proxy.url}/sw.js`);
  const entregar = await ligarEntrega(page, trabalhador);

  const daSala = { titulo: 'Bia em Estudos', url: `/app${sala}`, tag: 'sala-1' };
  await entregar(JSON.stringify({ ...daSala, corpo: 'oi' }));
  expect(await aVista(trabalhador)).toEqual(['Bia em Estudos | oi | sala-1']);
  await entregar(JSON.stringify({ ...daSala, corpo: 'cadê você?' }));
  expect(await aVista(trabalhador)).toEqual(['Bia em Estudos | cadê você? | sala-1']);
  // A payload that is not JSON becomes the body under a default title. Its tag differs from
  // sala-1, so it adds an entry where the second room message replaced one.
  await entregar('sem forma');
  expect(await aVista(trabalhador)).toEqual(['Bia em Estudos | cadê você? | sala-1', 'Quorbel | sem forma | quorbel']);

  // A full page load would wipe this mark, so finding it after the click shows that the page moved
  // to the room in place.
  await page.evaluate('window.emChamada = true');
  await clicarNa(trabalhador, 'sala-1');
  await expect(page.getByRole('heading', { name: 'geral' })).toBeVisible();
  expect(await page.evaluate('window.emChamada')).toBe(true);
  expect(await aVista(trabalhador)).toHaveLength(1);

  // Esta não sabe ir sozinha: o endereço é carregado nela, com o prefixo.
  await page.goto(`${proxy.url}/termos`);
  // Without corpo, the notification falls back to a fixed body.
  await entregar(JSON.stringify(daSala));
  expect(await aVista(trabalhador)).toContain('Bia em Estudos | Mensagem nova. | sala-1');
  await clicarNa(trabalhador, 'sala-1');
  await expect(page).toHaveURL(`${proxy.url}/app${sala}`);
  await contexto.close();
});
