/*
 * Checks the weight and the speed of the application page against fixed ceilings. The first two
 * measures read the built files on disk and need no server, so they run before one is started. The
 * later ones share a browser page that has two rooms and 150 messages: one times the switch back
 * to a room, the other watches frame lengths while a second person floods that room. Their order
 * matters, since the flood adds messages to the room that the switch uses.
 */
import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Page } from '@playwright/test';
import { abrirPessoa, criarSala, pedirComo } from '../../testes/pessoas.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { abrirNavegador } from '../navegador.ts';
import { medir } from './quadro.ts';

const DIST = join(import.meta.dirname, '..', '..', 'dist');
const pecas = JSON.parse(readFileSync(join(DIST, 'pecas.json'), 'utf8')) as Record<string, { nome: string }>;
const KB = 1024;

/**
 * A path with no entry in pecas.json is used as it stands, under dist/web.
 */
const construida = (pedida: string) => join(DIST, 'web', pecas[pedida]?.nome ?? pedida);

/** Um arquivo da página e tudo o que ele traz, comprimidos como saem do servidor. */
function pesoDe(arquivo: string, vistos = new Set<string>()): number {
  // One set is passed through the whole recursion, so a module imported from several places weighs
  // once and an import cycle ends here.
  if (vistos.has(arquivo)) return 0;
  vistos.add(arquivo);
  const conteudo = readFileSync(arquivo, 'utf8');
  const trazidos = [...conteudo.matchAll(/(?:from|import)\s*"(\.[^"]+)"/g)].map(([, caminho = '']) => caminho);
  // Each file is compressed by itself and the sizes are added: 40 KB of its own plus two imports
  // of 10 KB gives 60 KB.
  return trazidos.reduce(
    (soma, caminho) => soma + pesoDe(resolve(dirname(arquivo), caminho), vistos),
    gzipSync(conteudo).length,
  );
}
await medir({
  nome: 'código da página do aplicativo, comprimido',
  teto: 130,
  unidade: ' KB',
  rodada: () => pesoDe(construida('js/app.js')) / KB,
});
await medir({
  nome: 'estilo da página do aplicativo, comprimido',
  teto: 30,
  unidade: ' KB',
  rodada: () => pesoDe(construida('css/app.css')) / KB,
});

const servidor = await subirServidor({ CHAT_BURST: '100000', EVENTOS_BURST: '100000' });
const navegador = await abrirNavegador();

/** Manda mensagens pela conexão da página, sem passar pela tela. */
async function mandar(page: Page, quantas: number): Promise<void> {
  // The texts are numbered from zero, so 150 messages end at "mensagem 149". The waits further
  // down look for these texts, and changing the wording or the count breaks them.
  for (let enviadas = 0; enviadas < quantas; enviadas++) {
    await page.getByLabel('Mensagem', { exact: true }).fill(`mensagem ${enviadas}`);
    await page.keyboard.press('Enter');
  }
}

try {
  const ana = await abrirPessoa(navegador, servidor.url, 'Ana');
  await criarSala(ana, 'Primeira');
  await mandar(ana, 150);
  const primeira = new URL(ana.url()).searchParams.get('sala') ?? '';
  await criarSala(ana, 'Segunda');
  const segunda = new URL(ana.url()).searchParams.get('sala') ?? '';

  /** Quanto a página trabalha do clique até as mensagens na tela; desenhar é com o navegador. */
  await medir({
    nome: 'abrir uma sala já vista, até as 50 mensagens na tela',
    teto: 50,
    unidade: ' ms',
    async rodada() {
      const ms = await ana.evaluate(async (sala) => {
        const bolha = document.querySelector<HTMLElement>(`[data-sala-id="${sala}"]`);
        const comeco = performance.now();
        // click() runs its listeners before it returns, and nothing is awaited up to the count.
        // The 50 messages must therefore be drawn synchronously; a room that fills in later throws
        // instead of giving a falsely short time.
        bolha?.click();
        const passou = performance.now() - comeco;
        const naTela = document.querySelectorAll('.msg').length;
        if (naTela < 50) throw new Error(`só ${naTela} mensagens`);
        return passou;
      }, primeira);
      // Going back to the second room, outside the timed part, makes the next round a real switch
      // again.
      await ana.waitForTimeout(200);
      await ana.locator(`[data-sala-id="${segunda}"]`).click();
      await ana.waitForTimeout(200);
      return ms;
    },
  });

  // Alguém lê o passado enquanto a sala ferve.
  await ana.locator(`[data-sala-id="${primeira}"]`).click();
  await ana.locator('.chat').evaluate((chat) => chat.scrollTo({ top: 0, behavior: 'instant' }));
  // Message 60 is older than the last fifty, 100 to 149, so seeing it proves that part of the
  // history is in the page before the flood.
  await ana.getByText('mensagem 60', { exact: true }).waitFor();
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(ana, 'POST', `/salas/${primeira}/convites`, {});
  const bia = await abrirPessoa(navegador, servidor.url, 'Bia');
  await pedirComo(bia, 'POST', `/convites/${convite.codigo}/aceitar`);
  await bia.goto(`${servidor.url}/app?sala=${primeira}`);
  await bia.getByText('mensagem 149').waitFor();
  await medir({
    nome: 'o quadro mais longo enquanto 200 mensagens chegam em um segundo',
    // Entre o terceiro quadro da tela e o quarto: em cima de um deles, a medida seria sorte.
    teto: 58,
    unidade: ' ms',
    async rodada() {
      await ana.locator('.chat').evaluate((chat) => chat.scrollTo({ top: 900, behavior: 'instant' }));
      await ana.waitForTimeout(300);
      // This promise is deliberately not awaited yet. It ends when 200 more messages have arrived,
      // and those are sent further down, so awaiting it here would never finish.
      const maiorQuadro = ana.evaluate(async () => {
        const chat = document.querySelector('.chat') as HTMLElement;
        const lida = [...chat.querySelectorAll('.msg')].find((m) => m.getBoundingClientRect().top > 200) as HTMLElement;
        const antes = lida.getBoundingClientRect().top;
        // This collection is live: its length grows as messages arrive, with no new query in each
        // frame.
        const mensagens = chat.getElementsByClassName('msg');
        const alvo = mensagens.length + 200;
        let maior = 0;
        let anterior = performance.now();
        while (mensagens.length < alvo) {
          const agora = await new Promise<number>(requestAnimationFrame);
          maior = Math.max(maior, agora - anterior);
          anterior = agora;
        }
        // The message being read must stay at exactly the same height, so a page that keeps its
        // frames short by letting the text jump still fails.
        if (lida.getBoundingClientRect().top !== antes) throw new Error('o lugar de quem lê mudou');
        return maior;
      });
      await bia.evaluate(() => {
        const entrada = document.querySelector('#entrada') as HTMLTextAreaElement;
        const formulario = document.querySelector('#formulario') as HTMLFormElement;
        for (let n = 0; n < 200; n++) {
          // The timers are 5 ms apart, so the last of the 200 fires at about 995 ms.
          setTimeout(() => {
            entrada.value = `rajada ${n}`;
            formulario.requestSubmit();
          }, n * 5);
        }
      });
      return maiorQuadro;
    },
  });
} finally {
  await navegador.close();
  await servidor.parar();
}
