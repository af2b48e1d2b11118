/*
 * Mostra as notificações que chegam com todas as páginas fechadas, e leva a pessoa à conversa quando ela clica. Não
 * guarda nada e não se mete nos pedidos da página. O navegador o conhece por este endereço: nada dele é construído.
 */

/** Uma página ocupada demora a responder; uma de outra versão pode não saber. */
const RESPOSTA_MAX_MS = 3000;
const raiz = self.registration.scope;

self.addEventListener('install', () => self.skipWaiting());
// Só uma página que é deste código pode ser levada a outro endereço.
self.addEventListener('activate', (evento) => evento.waitUntil(self.clients.claim()));

function lerAviso(dados) {
  try {
    return dados?.json() ?? {};
  } catch {
    return { corpo: dados.text() };
  }
}

self.addEventListener('push', (evento) => {
  const { titulo, corpo, url, tag } = lerAviso(evento.data);
  const notificacao = self.registration.showNotification(titulo || 'Quorbel', {
    body: corpo || 'Mensagem nova.',
    icon: 'favicon.png',
    badge: 'favicon.png',
    tag: tag || 'quorbel',
    renotify: true,
    data: { url },
  });
  evento.waitUntil(notificacao);
});

/** Um endereço que começa com barra é da raiz da aplicação, que o servidor não conhece atrás de um proxy. */
const destinoDe = (url) => new URL((url || 'app').replace(/^\/+/, ''), raiz).href;

/** Se a página aberta foi sozinha para lá. Carregar o endereço encerraria a chamada em que a pessoa está. */
function pedirQueAbra(janela, destino) {
  return new Promise((responder) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => responder(true);
    setTimeout(responder, RESPOSTA_MAX_MS, false);
    janela.postMessage({ abrir: destino }, [port2]);
  });
}

async function abrir(destino) {
  const todas = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  const nossas = todas.filter(({ url }) => url.startsWith(raiz));
  const doApp = nossas.find(({ url }) => new URL(url).pathname === new URL('app', raiz).pathname);
  const janela = doApp ?? nossas[0];
  if (!janela) return self.clients.openWindow(destino);
  await janela.focus().catch(() => {});
  if (doApp && (await pedirQueAbra(doApp, destino))) return;
  await janela.navigate(destino).catch(() => {});
}

self.addEventListener('notificationclick', (evento) => {
  evento.notification.close();
  evento.waitUntil(abrir(destinoDe(evento.notification.data?.url)));
});
