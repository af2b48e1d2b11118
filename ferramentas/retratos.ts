/**
 * Tira os retratos do aplicativo que a página inicial mostra, em `public/img/capa/`: uma sala de verdade, com gente de
 * mentira. Só se roda de novo (`node ferramentas/construir.mjs && npx tsx ferramentas/retratos.ts`) quando a tela muda.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from '@playwright/test';
import { subirApi } from '../testes/api.ts';
import { semNovidades } from '../testes/pessoas.ts';
import { criarSala } from '../testes/tempo-real.ts';
import { abrirNavegador } from './navegador.ts';

const PASTA = join(import.meta.dirname, '..', 'public', 'img', 'capa');
/**
 * On the 0 to 1 scale that `toDataURL` takes.
 */
const QUALIDADE = 0.82;

/**
 * What is left out falls back where it is used: `xp` to 0, `fundo` to null, and without `joga` no
 * activity is announced.
 */
interface Pessoa {
  cor: string;
  xp?: number;
  fundo?: string;
  joga?: string;
}
/**
 * The keys serve as names and also as user ids in the SQL and in the API paths. Enzo must stay
 * first, because the friend requests skip him with `slice(1)`.
 */
const PESSOAS: Record<string, Pessoa> = {
  Enzo: { cor: '#6f4ff0', xp: 8300, fundo: 'prata' },
  Ana: { cor: '#cf3d72', xp: 13_000, fundo: 'ouro', joga: 'Xadrez' },
  Bia: { cor: '#2f6fe0', xp: 5200 },
  Caio: { cor: '#23805a', xp: 900 },
  Duda: { cor: '#a8621c', xp: 2100, fundo: 'bronze' },
  Júlia: { cor: '#c04427', xp: 9000, fundo: 'dragao', joga: 'Corrida de kart' },
  Marina: { cor: '#8350d0', xp: 22_000, fundo: 'platina' },
  Gui: { cor: '#666d7b', xp: 400 },
  Helena: { cor: '#2d7f9d' },
};
/**
 * Author and text, oldest first. The script waits for "é só chegar" and crops from the message
 * with "Hoje!", so each of those must go on matching exactly one message.
 */
const CONVERSA: [string, string][] = [
  ['Marina', 'Quem vai na sexta? Dá pra fechar dois times 🎮'],
  ['Caio', 'Eu! Só saio do trabalho às sete'],
  ['Duda', 'Levo a pizza se alguém levar o refri 🍕'],
  ['Júlia', 'Fechado. E a revisão de cálculo, ainda hoje?'],
  ['Ana', 'Hoje! Fiquei parada na parte de integração por partes'],
  ['Ana', 'Alguém tem um exemplo mais simples?'],
  ['Bia', 'Vou abrir a lista e fazer um do zero, entra aí'],
  ['Duda', 'Chegando! Pode ser com câmera desligada? 😅'],
  ['Caio', 'Tô na Biblioteca, é só chegar 📚'],
];

const api = await subirApi({ CHAT_BURST: '1000', EVENTOS_BURST: '1000' });
const navegador = await abrirNavegador();

/** Guarda uma imagem com estas larguras, no formato leve que só o navegador sabe escrever aqui. */
async function guardar(nome: string, png: Buffer, larguras: Record<string, number>): Promise<void> {
  // A blank page works as the image encoder. The function given to `evaluate` runs in the browser
  // and cannot see variables from here, so the PNG travels as base64 and the rest goes in the
  // argument.
  const folha = await navegador.newPage();
  for (const [fim, largura] of Object.entries(larguras)) {
    const dados = await folha.evaluate(
      async ({ base64, lado, qualidade }) => {
        const imagem = await createImageBitmap(await (await fetch(`data:image/png;base64,${base64}`)).blob());
        const tela = document.createElement('canvas');
        tela.width = lado;
        // Keeps the proportions: a 5760 by 3600 capture reduced to 1200 wide becomes 750 tall.
        tela.height = Math.round((lado * imagem.height) / imagem.width);
        const pincel = tela.getContext('2d');
        if (!pincel) throw new Error('sem onde desenhar');
        pincel.imageSmoothingQuality = 'high';
        pincel.drawImage(imagem, 0, 0, tela.width, tela.height);
        // Drops the data URL prefix, up to the comma, and leaves only the base64 that gets decoded
        // outside.
        return tela.toDataURL('image/webp', qualidade).split(',')[1] ?? '';
      },
      { base64: png.toString('base64'), lado: largura, qualidade: QUALIDADE },
    );
    writeFileSync(join(PASTA, `${nome}${fim}.webp`), Buffer.from(dados, 'base64'));
  }
  await folha.close();
}

/** Um pedaço da tela, três por dois, a partir do canto de um elemento. */
async function recortar(page: Page, nome: string, canto: Locator, largura: number, folga = 0): Promise<void> {
  // Null when the element is not visible; stopping here names the picture that failed.
  const caixa = await canto.boundingBox();
  if (!caixa) throw new Error(`nada na tela para ${nome}`);
  // `folga` moves the corner up and to the left without enlarging the area. A width of 456 gives
  // 304 of height, which at scale 4 is 1824 by 1216 pixels, later reduced to 1080 by 720.
  const clip = { x: caixa.x - folga, y: caixa.y - folga, width: largura, height: (largura * 2) / 3 };
  await guardar(nome, await page.screenshot({ clip }), { '': 1080 });
}

try {
  mkdirSync(PASTA, { recursive: true });
  const { db } = api;
  const nomes = Object.keys(PESSOAS);
  const gente = Object.fromEntries(nomes.map((nome) => [nome, api.pessoa(nome)]));
  for (const [nome, { cor, xp = 0, fundo = null }] of Object.entries(PESSOAS)) {
    // The code comes from the name length and the XP, so Enzo gets 10000 + 4 × 997 + 8300 = 22288.
    // Two people equal in both would share a code.
    db.prepare('UPDATE usuarios SET cor = ?, xp = ?, fundo = ?, codigo = ? WHERE id = ?').run(
      ...[cor, xp, fundo, String(10_000 + nome.length * 997 + xp), nome],
    );
    db.prepare(
      "INSERT OR IGNORE INTO presentes (usuario_id, fundo, criado_em, visto_em) VALUES (?, 'dragao', 0, 1)",
    ).run(nome);
  }
  // Marina goes in as the first person, so she is filtered out of the others to avoid passing her
  // twice.
  const sala = criarSala(db, 'Marina', ...nomes.filter((nome) => nome !== 'Marina'));
  db.prepare("UPDATE salas SET nome = 'Estudos', cor = '#9b59b6' WHERE id = ?").run(sala.id);
  db.prepare("UPDATE canais SET nome = 'Biblioteca' WHERE id = ?").run(sala.voz);
  const marina = gente.Marina;
  for (const canal of [
    { nome: 'cálculo', tipo: 'texto' },
    { nome: 'links-úteis', tipo: 'texto' },
    { nome: 'Pausa do café', tipo: 'voz' },
  ]) {
    await marina?.pedir('POST', `/salas/${sala.id}/canais`, canal);
  }
  for (const [nome, cor] of [
    ['Jogatina de sexta', '#5865f2'],
    ['Família', '#3ba55c'],
    ['Projeto X', '#faa61a'],
  ] as const) {
    // Enzo is in these extra rooms because his is the session that the pictures show.
    const outra = criarSala(db, 'Enzo', 'Bia');
    db.prepare('UPDATE salas SET nome = ?, cor = ? WHERE id = ?').run(nome, cor, outra.id);
  }
  // Enzo asks and each of the others accepts, in that order, as there must be a request before it
  // can be accepted.
  for (const nome of nomes.slice(1)) {
    await gente.Enzo?.pedir('POST', '/amigos/pedidos', { usuarioId: nome });
    await gente[nome]?.pedir('POST', '/amigos/Enzo/aceitar');
  }
  // Enzo connects later through the page itself, and Helena gets no connection at all.
  for (const nome of nomes.filter((um) => um !== 'Enzo' && um !== 'Helena')) {
    const conexao = await gente[nome]?.ligar();
    const { joga } = PESSOAS[nome] ?? {};
    if (joga) conexao?.socket.emit('sala:atividade', { jogo: joga });
    if (['Ana', 'Bia', 'Caio', 'Duda'].includes(nome)) {
      await conexao?.pedir('voz:entrar', { canalId: sala.voz, mudo: nome === 'Caio' });
    }
    // Comes after the block above, so Bia is already in the voice channel when her stream starts.
    if (nome === 'Bia') await conexao?.pedir('stream:iniciar', { salaId: sala.id, tipo: 'tela' });
  }
  // Uma conversa com uns minutos entre as falas.
  for (const [vez, [de, texto]] of CONVERSA.entries()) {
    // Two minutes between messages: with nine of them, the first is 18 minutes old and the last 2.
    const quando = Date.now() - (CONVERSA.length - vez) * 120_000;
    db.prepare('INSERT INTO mensagens (sala_id, canal_id, usuario_id, texto, criado_em) VALUES (?, ?, ?, ?, ?)').run(
      ...[sala.id, sala.texto, de, texto, quando],
    );
  }

  // Scale 4 turns the 1440 by 900 window into 5760 by 3600 pixels, so even the 2400 version and
  // the small crops are reductions, not enlargements.
  const contexto = await navegador.newContext({
    viewport: { width: 1440, height: 900 },
    deviceScaleFactor: 4,
    locale: 'pt-BR',
    timezoneId: 'America/Sao_Paulo',
    reducedMotion: 'reduce',
    permissions: ['notifications'],
  });
  // Enzo's session token goes straight into the cookie, so the page opens without passing through
  // the login form.
  await contexto.addCookies([{ name: 'quorbel_sessao', value: gente.Enzo?.token ?? '', url: api.url }]);
  await semNovidades(contexto);
  const page = await contexto.newPage();
  await page.goto(`${api.url}/app?sala=${sala.id}`);
  // The last message of the conversation: once it shows, the page has loaded and drawn the chat.
  await page.getByText('é só chegar').waitFor();
  await page.waitForTimeout(2000);
  await guardar('sala', await page.screenshot(), { '-1200': 1200, '-2400': 2400 });
  await recortar(page, 'conversa', page.locator('.msg').filter({ hasText: 'Hoje!' }), 456, 4);

  // Stored before the reload so that the page finds this value when it starts again.
  await page.evaluate(() => localStorage.setItem('quorbel.coluna.lateral', '330'));
  await page.reload();
  await page.waitForTimeout(2000);
  await recortar(page, 'voz', page.getByRole('heading', { name: 'Canais de voz' }), 322, 6);

  await page.setViewportSize({ width: 960, height: 800 });
  await page.getByRole('button', { name: 'Início' }).click();
  await page.waitForTimeout(1000);
  // Several people match, and Playwright refuses to measure a locator with more than one element,
  // hence `first()`.
  await recortar(page, 'amigos', page.locator('.inicio .pessoa').first(), 546, 6);

  // Back to the large window, since the friends picture had narrowed it.
  await page.setViewportSize({ width: 1440, height: 900 });
  await page.locator('#eu-nivel').click();
  await page.waitForTimeout(1000);
  await recortar(page, 'nivel', page.getByRole('dialog'), 640);
} finally {
  // Runs on failure too, so neither the browser nor the test server is left open.
  await navegador.close();
  await api.fechar();
}
