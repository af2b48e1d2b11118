import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from '@playwright/test';
import { COOKIE } from '../../server/sessao.ts';
import { abrir } from '../../shared/db/index.ts';
import { NAVEGADOR_DA_MESA, porMesa } from '../../testes/mesa.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { criarPessoa, criarSala } from '../../testes/tempo-real.ts';
import { SEM_MARCA } from './dupla.ts';
import { medir } from './quadro.ts';

const SALAS = 12;
const VEZES = 8;
const SESSAO = 'quorbel.token';

const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
const DB_PATH = join(pasta, 'q.db');
const db = abrir(DB_PATH);
const token = criarPessoa(db, 'ana');
for (let n = 0; n < SALAS; n++) criarSala(db, 'ana');
db.close();

const servidor = await subirServidor({ DB_PATH });
const mesa = await porMesa(servidor.url);
const navegador = await chromium.launch(NAVEGADOR_DA_MESA);

/** Do pedido da página até as salas e as pessoas do Início estarem na tela. */
async function ateOInicio(page: Page, endereco: string): Promise<number> {
  await page.goto(endereco, { waitUntil: 'commit' });
  const pronta = await page.waitForFunction((salas) => {
    const naTrilha = document.querySelectorAll('[data-sala-id]').length === salas;
    return naTrilha && document.querySelector('.amigos-corpo .vazio') !== null && performance.now();
  }, SALAS);
  const ms = Number(await pronta.jsonValue());
  // O que a página ainda traz depois não pesa na seguinte.
  await page.waitForTimeout(500);
  return ms;
}

try {
  const noSite = await navegador.newPage();
  await noSite.context().addCookies([{ name: COOKIE, value: token, url: servidor.url }]);
  const naMesa = await navegador.newPage();
  await naMesa.addInitScript(SEM_MARCA);
  await naMesa.addInitScript(([chave, valor]) => localStorage.setItem(chave, valor), [SESSAO, token] as const);
  await mesa.abrir(naMesa);
  await medir({
    nome: 'abrir a janela até o Início, contra a página do navegador já visitada',
    // Iguais, uma ganha da outra por acaso; acima disto já não é acaso.
    teto: 1.1,
    unidade: '×',
    async rodada() {
      const [janela, site]: [number[], number[]] = [[], []];
      for (let vezes = 0; vezes < VEZES; vezes++) {
        site.push(await ateOInicio(noSite, `${servidor.url}/app`));
        janela.push(await ateOInicio(naMesa, mesa.endereco('app.html')));
      }
      // Uma página que teve o processador só para si diz mais do que a média das que o dividiram.
      return Math.min(...janela) / Math.min(...site);
    },
  });
} finally {
  await navegador.close();
  await servidor.parar();
  mesa.apagar();
  rmSync(pasta, { recursive: true });
}
