/*
 * Drives the real page in a browser, with the desktop shell played by a test table, and reads the
 * overlay states the page sends to that shell. One test follows a voice call while the page shows
 * another screen and draws no frames, and bounds the size of each state. The other follows the
 * stored choices through defaults, edits, shortcut recording and a reload. Both share one API and
 * one table, raised once before them and closed after them.
 */
import { expect, type Page } from '@playwright/test';
import { subirApi } from '../../testes/api.ts';
import { type Mesa, NAVEGADOR_DA_MESA, porMesa } from '../../testes/mesa.ts';
import { pedirComo, test } from '../../testes/pessoas.ts';
import { abrirTurma, entrarNaVoz } from '../../testes/voz.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
let mesa: Mesa;
test.beforeAll(async () => {
  // The API comes first because the table is built around its address.
  api = await subirApi();
  mesa = await porMesa(api.url);
});
test.afterAll(async () => {
  await api.fechar();
  mesa.apagar();
});
test.use({ launchOptions: NAVEGADOR_DA_MESA });

/** Uma foto com detalhes por toda parte, do tamanho em que se envia. */
const foto = async (page: Page): Promise<Buffer> =>
  Buffer.from(
    await page.evaluate(() => {
      const tela = Object.assign(document.createElement('canvas'), { width: 512, height: 512 });
      const pincel = tela.getContext('2d') as CanvasRenderingContext2D;
      // The picture is 16 by 16 squares of 32 pixels, which fills the 512 canvas: square 17 lands
      // at x 32, y 32. Random colours make each person's photo different.
      for (let n = 0; n < 256; n++) {
        pincel.fillStyle = `hsl(${Math.random() * 360} 80% ${20 + Math.random() * 60}%)`;
        pincel.fillRect((n % 16) * 32, Math.floor(n / 16) * 32, 32, 32);
      }
      // A data URL is a header, a comma and the base64 text; only the text after the comma can go
      // through Buffer.
      return tela.toDataURL('image/png').split(',')[1] ?? '';
    }),
    'base64',
  );

test('atrás do jogo, e com outra tela aberta, conta quem fala na chamada; cada sílaba custa pouco', {
  tag: '@tempo-real',
}, async ({ browser, page }) => {
  const [ana] = await abrirTurma(browser, api.url, ['Ana']);
  const sala = new URL(ana.url()).searchParams.get('sala') ?? '';
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(ana, 'POST', `/salas/${sala}/convites`, {});
  const bia = api.pessoa('Bia');
  const outros = Array.from({ length: 10 }, (_, n) => api.pessoa(`p${n}`));
  const png = { 'content-type': 'image/png' };
  // Bia and the ten extras join the room through Ana's invite and already have a photo before the
  // call starts.
  for (const quem of [bia, ...outros]) {
    await quem.pedir('POST', `/convites/${convite.codigo}/aceitar`);
    await quem.pedir('POST', '/perfil/avatar', await foto(page), png);
  }

  // Runs before the page's own scripts, so the page opens already signed in as Bia.
  await page.addInitScript((token) => localStorage.setItem('quorbel.token', token), bia.token);
  const casca = await mesa.abrir(page);
  const estados = () => casca.pedidos('sobreposicao.estado').map(([estado]) => estado);
  // Each request carries a whole state, so the last one is what the overlay would show now.
  const agora = () => estados().at(-1);
  // Lists only the flags that are on, in a fixed order: a muted and deafened person gives ['mudo',
  // 'surdo']. Someone absent from the state gives an empty list, so polling can begin before they
  // arrive.
  const vista = (nome: string) => {
    const { falando, mudo, surdo } = agora()?.pessoas.find((pessoa) => pessoa.nome === nome) ?? {};
    return Object.entries({ falando, mudo, surdo }).flatMap(([o, sim]) => (sim ? [o] : []));
  };
  await page.getByRole('navigation', { name: 'Salas' }).getByRole('button', { name: 'Turma' }).click();
  await entrarNaVoz(page);
  await page.getByRole('button', { name: 'Início' }).click();
  // Uma janela que ninguém vê não desenha quadro nenhum.
  await page.evaluate(() => {
    // The callback is dropped, so a state that waited for an animation frame would not go out and
    // the polls below would time out.
    window.requestAnimationFrame = () => 0;
  });

  await entrarNaVoz(ana);
  await expect.poll(() => vista('Ana')).toEqual(['falando']);
  expect(agora()).toMatchObject({
    emVoz: true,
    canal: 'Geral',
    aparencia: { nomes: 'sempre' },
    config: { ligada: true },
  });
  await ana.locator('#btn-mudo').click();
  await expect.poll(() => vista('Ana')).toEqual(['mudo']);
  // Plays a global shortcut arriving from the shell. Deafening also mutes, which is why two flags
  // are expected from one action.
  await casca.avisar('atalhos.aoAcionar', { acao: 'surdo' });
  await expect.poll(() => vista('Bia')).toEqual(['mudo', 'surdo']);

  // Nobody else is in voice in this room, so the first channel listed is the one Ana and Bia
  // entered.
  const [canalId = ''] = Object.keys(api.voz.daSala(sala));
  for (const quem of outros)
    expect(await (await quem.ligar()).pedir('voz:entrar', { canalId })).toMatchObject({ ok: true });
  // Ana had no photo until now, so this also shows that a photo changed in the middle of the call
  // reaches the overlay.
  await ana.request.post(`${api.url}/api/perfil/avatar`, {
    headers: { 'X-Quorbel': '1', ...png },
    data: await foto(page),
  });
  // Twelve is Ana, Bia and the ten extras. Each photo has to travel inside the state as a data
  // URL, not as an address.
  await expect.poll(() => agora()?.pessoas.filter(({ avatar }) => avatar?.startsWith('data:image/')).length).toBe(12);
  await ana.locator('#btn-mudo').click();
  await expect.poll(() => vista('Ana')).toEqual(['falando']);
  // Measures every state sent so far, not just the last, so a single heavy one is enough to fail
  // the limit of 50,000 characters.
  const pesos = estados().map((estado) => JSON.stringify(estado).length);
  expect(Math.max(...pesos)).toBeLessThan(50_000);

  await casca.avisar('atalhos.aoAcionar', { acao: 'sair-voz' });
  await expect.poll(agora).toMatchObject({ emVoz: false, canal: '', pessoas: [] });
});

test('as escolhas valem na hora e ficam neste computador; o que não se entende é o padrão', async ({ page }) => {
  const { token } = api.pessoa('Duda');
  const casca = await mesa.abrir(page);
  await page.evaluate((token) => {
    localStorage.setItem('quorbel.token', token);
    // Mixes values that can be understood with ones that can't: the text "false" is not a boolean
    // and 'nunca' is no option of quando, so both fall to the default, while nomes and atalho are
    // kept.
    localStorage.setItem('quorbel.sobreposicao', '{"ligada":"false","quando":"nunca","nomes":"nunca","atalho":"F9"}');
  }, token);
  // The page was already open when storage was written; loading it again is what makes it read
  // these values.
  await page.goto(mesa.endereco('app.html'));
  const agora = () => {
    const { config, aparencia } = casca.pedidos('sobreposicao.estado').at(-1)?.[0] ?? {};
    return { ...config, ...aparencia };
  };
  const escolhas = {
    ligada: true,
    quando: 'jogo',
    atalho: 'F9',
    notificacoes: true,
    avatar: 'grande',
    nomes: 'nunca',
    pessoas: 'sempre',
  };
  await expect.poll(agora).toEqual(escolhas);

  await page.getByRole('button', { name: 'Configurações do app' }).click();
  const escolher = (grupo: string, qual: string) =>
    page.getByRole('group', { name: grupo }).getByRole('button', { name: qual, exact: true }).click();
  await escolher('Quando mostrar', 'Sempre que eu estiver em voz');
  await escolher('Tamanho do avatar', 'Pequeno');
  await escolher('Mostrar nomes', 'Só de quem está falando');
  await escolher('Mostrar pessoas', 'Só quem está falando');
  await page.getByRole('switch', { name: 'Mostrar notificações de mensagem na sobreposição' }).click();
  const novas = { quando: 'sempre', avatar: 'pequeno', nomes: 'falando', pessoas: 'falando', notificacoes: false };
  // Spreading the new values over the old also proves that ligada and atalho did not move.
  await expect.poll(agora).toEqual({ ...escolhas, ...novas });

  // Só uma combinação se grava de cada vez.
  const doMicrofone = page.getByRole('button', { name: /^Ligar\/desligar o microfone:/ });
  const tecla = page.getByRole('button', { name: /^Atalho para destravar:/ });
  await doMicrofone.click();
  // Starting the second recording ends the first, whose button goes back to showing no shortcut.
  await tecla.click();
  await expect(doMicrofone).toHaveText('sem atalho');
  // Neither a modifier alone nor a plain letter completes a combination, so the recording goes on
  // waiting.
  await page.keyboard.press('Shift');
  await page.keyboard.press('a');
  await expect(tecla).toHaveText('Pressione as teclas…');
  await page.keyboard.press('Control+Shift+F1');
  await expect(tecla).toHaveText('Ctrl + Shift + F1');
  await tecla.click();
  // Escape gives up the recording and keeps the combination there was.
  await page.keyboard.press('Escape');
  await expect(tecla).toHaveText('Ctrl + Shift + F1');
  await tecla.click();
  await page.keyboard.press('Control+F2');
  await expect(tecla).toHaveText('Ctrl + F2');
  expect(agora().atalho).toBe('Ctrl+F2');
  await page.getByTitle('Voltar para Ctrl + Shift + F1').click();
  await expect(tecla).toHaveText('Ctrl + Shift + F1');

  // Desligada, o resto fica como estava, e nem o teclado chega lá.
  await tecla.click();
  await page.getByRole('switch', { name: 'Ativar a sobreposição no jogo' }).click();
  await page.keyboard.press('Tab');
  await expect(page.getByRole('button', { name: 'Pronto' })).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toBeHidden();
  // A fresh page has only the storage to read from, so this checks what was written and not what
  // was in memory.
  await page.reload();
  await expect.poll(agora).toEqual({ ...escolhas, ...novas, ligada: false, atalho: 'Ctrl+Shift+F1' });
});
