import type { Page } from '@playwright/test';
import { abrirPessoa, criarSala, pedirComo } from '../../testes/pessoas.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { abrirNavegador } from '../navegador.ts';
import { medir } from './quadro.ts';

/**
 * Uma página em que ninguém mexe descansa, por mais que haja nela: 400 mensagens de gente com bordas, e acima da tela
 * fotos que ainda não chegaram.
 */
const MENSAGENS = 400;
const OLHAR_MS = 2000;
const DESCANSAR_MS = 3000;

const servidor = await subirServidor();
const navegador = await abrirNavegador();
const processos = await navegador.newBrowserCDPSession();

/** O processador que o navegador inteiro já gastou, em segundos: quem desenha é outro processo. */
async function gasto(): Promise<number> {
  const { processInfo } = await processos.send('SystemInfo.getProcessInfo');
  return processInfo.reduce((soma, { cpuTime }) => soma + cpuTime, 0);
}

async function parada(page: Page): Promise<number> {
  await page.waitForTimeout(DESCANSAR_MS);
  const [antes, comeco] = [await gasto(), performance.now()];
  await page.waitForTimeout(OLHAR_MS);
  return ((await gasto()) - antes) / ((performance.now() - comeco) / 1000);
}

try {
  const ana = await abrirPessoa(navegador, servidor.url, 'Ana');
  await criarSala(ana, 'Vazia');
  // Recém-aberta, ela ainda pode estar acabando alguma coisa: vale quando mais descansou.
  let daVazia = Number.POSITIVE_INFINITY;
  for (let vez = 0; vez < 3; vez++) daVazia = Math.min(daVazia, await parada(ana));
  await criarSala(ana, 'Cheia');
  const cheia = new URL(ana.url()).searchParams.get('sala') ?? '';
  const { usuario } = await pedirComo<{ usuario: { id: string } }>(ana, 'GET', '/auth/eu');
  const { canalPadrao } = await pedirComo<{ canalPadrao: string }>(ana, 'GET', `/salas/${cheia}`);
  servidor.gravar("UPDATE usuarios SET fundo = 'doador' WHERE id = ?", usuario.id);
  for (let n = 0; n < MENSAGENS; n++) {
    const foto = n < MENSAGENS - 50 && n % 4 === 0 ? `foto-${n}` : null;
    if (foto) {
      servidor.gravar(
        `INSERT INTO anexos (id, sala_id, usuario_id, nome, tipo, tamanho, arquivo, criado_em)
         VALUES (?, ?, ?, 'foto.png', 'image/png', 1, 'nenhum', ?)`,
        ...[foto, cheia, usuario.id, Date.now()],
      );
    }
    // Cada uma começa um grupo, com a foto de quem a escreveu.
    servidor.gravar(
      'INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em, anexo_id) VALUES (?, ?, ?, ?, ?, ?)',
      ...[cheia, canalPadrao, usuario.id, `mensagem ${n}.`, Date.now() - (MENSAGENS - n) * 600_000, foto],
    );
  }
  await ana.route('**/api/anexos/foto-*', () => {});

  await ana.goto(`${servidor.url}/app?sala=${cheia}`);
  const mensagens = ana.locator('.msg');
  await mensagens.first().waitFor();
  while ((await mensagens.count()) < MENSAGENS) {
    await ana.locator('.chat').evaluate((chat) => chat.scrollTo({ top: 0, behavior: 'instant' }));
    await ana.waitForTimeout(100);
  }
  await ana.getByRole('button', { name: /^↓/ }).click();
  // Debaixo do ponteiro uma borda se mexe.
  await ana.mouse.move(0, 0);
  await medir({
    nome: 'processador de uma página em que ninguém mexe, a mais do que o de uma vazia',
    teto: 10,
    unidade: ' %',
    rodada: async () => 100 * ((await parada(ana)) - daVazia),
  });
} finally {
  await navegador.close();
  await servidor.parar();
}
