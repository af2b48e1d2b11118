/*
 * Checks that a page served from another port cannot use the realtime connection of a server its
 * visitor is signed in to. A small second server delivers the three attempts as a script, Ana's
 * browser opens it, and each attempt reports what it heard. Silence is reported as "sem resposta",
 * which does not pass for a refusal.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect } from '@playwright/test';
import { abrirPessoa, test } from './pessoas.ts';
import { subirServidor } from './servidor.ts';

/** Os jeitos de uma página abrir o tempo real de outra, com o cookie de quem a visita. Cada um diz o que ouviu. */
const TENTATIVAS = `
  const abertura = (raiz, transporte) => raiz + '/socket.io/?EIO=4&transport=' + transporte;
  const comPrazo = (fazer) => Promise.race([
    new Promise(fazer),
    new Promise((pronto) => setTimeout(pronto, 3000, 'sem resposta')),
  ]);
  window.porWebSocket = (raiz) => comPrazo((pronto) => {
    const linha = new WebSocket(abertura(raiz.replace('http', 'ws'), 'websocket'));
    linha.onerror = () => pronto('recusado');
    linha.onmessage = ({ data }) => (data[0] === '0' ? linha.send('40') : pronto(data));
  });
  window.porPedidos = async (raiz) => {
    const pedir = async (endereco, opcoes) => (await fetch(endereco, { credentials: 'include', ...opcoes })).text();
    try {
      const endereco = abertura(raiz, 'polling');
      const { sid } = JSON.parse((await pedir(endereco)).slice(1));
      await pedir(endereco + '&sid=' + sid, { method: 'POST', body: '40' });
      return await pedir(endereco + '&sid=' + sid);
    } catch {
      return 'recusado';
    }
  };
  window.porPrograma = async (raiz) => {
    const carregar = (endereco) => comPrazo((pronto) => {
      const programa = document.createElement('script');
      window.___eio = [pronto];
      programa.onerror = () => pronto('recusado');
      programa.src = endereco;
      document.head.append(programa);
    });
    const endereco = abertura(raiz, 'polling') + '&j=0';
    const aberta = await carregar(endereco);
    if (aberta[0] !== '0') return aberta;
    const comId = endereco + '&sid=' + JSON.parse(aberta.slice(1)).sid;
    const corpo = new URLSearchParams({ d: '40' });
    await fetch(comId, { method: 'POST', mode: 'no-cors', credentials: 'include', body: corpo });
    return carregar(comId);
  };`;

test('uma página de outra porta não fala em nome de quem a visita', async ({ browser }) => {
  const servidor = await subirServidor();
  // Whatever path is asked for, the answer is the same page, whose script puts the three functions
  // on window.
  const outro = createServer((_pedido, resposta) => {
    resposta.setHeader('content-type', 'text/html').end(`<!doctype html><script>${TENTATIVAS}</script>`);
  });
  // Port 0 lets the system choose a free one, which is known only once the server is listening.
  await new Promise<void>((pronto) => outro.listen(0, '127.0.0.1', pronto));
  // Ana signs in first and the same page then moves to the other port. Cookies do not tell ports
  // apart, while origins do.
  const page = await abrirPessoa(browser, servidor.url, 'Ana');
  await page.goto(`http://127.0.0.1:${(outro.address() as AddressInfo).port}`);
  const respostas = await page.evaluate<string[]>(
    `Promise.all([porWebSocket, porPedidos, porPrograma].map((tentar) => tentar('${servidor.url}')))`,
  );
  // The answers follow the order of the attempts. The WebSocket does open, and the refusal arrives
  // as a message after the page sends "40"; the other two end in "recusado" because the request,
  // its reading or the script load fails.
  expect(respostas).toEqual([expect.stringContaining('Origem não permitida.'), 'recusado', 'recusado']);
  outro.close();
  await servidor.parar();
});
