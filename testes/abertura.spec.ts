import { expect } from '@playwright/test';
import { abrirPessoa, conversa, criarSala, escrever, pedirComo, test } from './pessoas.ts';
import { type ServidorDeTeste, subirServidor } from './servidor.ts';

let servidor: ServidorDeTeste;
test.beforeAll(async () => {
  servidor = await subirServidor({ CADASTRO_BURST: '100', CHAT_BURST: '500' });
});
test.afterAll(() => servidor.parar());

test('a página pede tudo junto e uma vez só, e o que se diz antes de ela se ligar não se perde', async ({
  browser,
}) => {
  const ana = await abrirPessoa(browser, servidor.url, 'Ana');
  const link = await criarSala(ana, 'Cedo');
  const [bia, salaId] = [
    await abrirPessoa(browser, servidor.url, 'Bia', '/termos'),
    new URL(ana.url()).searchParams.get('sala'),
  ];
  await pedirComo(bia, 'POST', `/convites/${link.split('/').at(-1)}/aceitar`);
  await escrever(ana, 'antes');
  await expect.poll(() => conversa(ana)).toEqual(['antes']);

  const pedidos: string[] = [];
  bia.on('request', (pedido) => {
    const { pathname } = new URL(pedido.url());
    // O evento veio com a conta, e só se lê de novo quando a conexão demora mais do que ela.
    if (pathname.startsWith('/api/') && pathname !== '/api/eventos/atual') pedidos.push(pathname);
  });
  const daConexao = ['/api/amigos', '/api/comunidade/resumo', '/api/dms'];
  const deUmaVez = ['/api/auth/eu', '/api/salas', `/api/salas/${salaId}`];
  const abrir = () => bia.goto(`${servidor.url}/app?sala=${salaId}`);
  await abrir();
  await expect(bia.getByText('online', { exact: true })).toBeVisible();
  await expect.poll(() => conversa(bia)).toEqual(['antes']);
  await bia.waitForTimeout(300);
  expect(pedidos.sort()).toEqual([...daConexao, ...deUmaVez, '/api/loja/itens'].sort());

  // Agora a conexão demora, e a conversa continua sem ela.
  let ligar = () => {};
  let cair = () => {};
  await bia.routeWebSocket(/socket\.io/, async (pagina) => {
    await new Promise<void>((pronto) => {
      ligar = pronto;
    });
    pagina.connectToServer();
    cair = () => pagina.close();
  });
  await abrir();
  await expect.poll(() => conversa(bia)).toEqual(['antes']);
  await escrever(ana, 'no meio');
  await pedirComo(ana, 'POST', `/salas/${salaId}/canais`, { nome: 'novidades', tipo: 'texto' });
  // O que ela escreve cedo demais vai assim que der.
  await escrever(bia, 'cheguei');
  await expect.poll(() => conversa(ana)).toEqual(['antes', 'no meio']);
  ligar();
  await expect.poll(() => conversa(bia)).toEqual(['antes', 'no meio', 'cheguei']);
  await expect(bia.getByRole('button', { name: 'novidades', exact: true })).toBeVisible();

  // Depois de uma queda ela lê tudo de novo, mesmo que nada pareça ter mudado.
  pedidos.length = 0;
  cair();
  await bia.waitForTimeout(300);
  await expect(async () => {
    ligar();
    const relidos = [...daConexao, ...deUmaVez.slice(1), `/api/salas/${salaId}/mensagens`, '/api/loja/itens'];
    expect(new Set(pedidos)).toEqual(new Set(relidos));
  }).toPass();
});
