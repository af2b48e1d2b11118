/*
 * Plays real recordings through the player and the bot's WebRTC connections into a browser page,
 * and checks which tones the page hears. The recordings are made once, before the tests. `comBot`
 * then joins the pieces for each test: packets go from the player to the connections, and signals
 * travel both ways between the connections and the page. A test body drives the player and asks
 * the listener what arrives, while `comBot` keeps the closing and the check for complaints.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { loadConfig } from '../../shared/config.ts';
import type { SinalDeVoz } from '../../shared/protocolo/sinais-de-voz.ts';
import { abrirOuvido, gravarTons, type Tons } from '../../testes/ouvido.ts';
import { temPrograma } from '../../testes/programas.ts';
import { abrirTurn } from '../../testes/turn.ts';
import { ConexoesDoBot } from './conexoes.ts';
import { iceDoBot } from './ice.ts';
import { Tocador } from './tocador.ts';
import { type ConfiguracaoIce, carregarWebrtc } from './webrtc.ts';

/**
 * The two recordings share no frequency, so hearing one can't pass for hearing the other.
 */
const UMA: Tons = [440, 1000];
const OUTRA: Tons = [660, 1500];

const ANA = 'ana';
let pasta = '';
/**
 * Filled in by `beforeAll`, so a test has to read the paths while it runs, not while it is being
 * declared.
 */
const arquivos = { uma: '', outra: '' };

test.skip(!temPrograma('ffmpeg'), 'precisa do ffmpeg');
test.beforeAll(async () => {
  pasta = mkdtempSync(join(tmpdir(), 'quorbel-som-'));
  Object.assign(arquivos, { uma: join(pasta, 'uma.ogg'), outra: join(pasta, 'outra.ogg') });
  await Promise.all([gravarTons(arquivos.uma, UMA, 60), gravarTons(arquivos.outra, OUTRA, 60)]);
});
test.afterAll(() => rmSync(pasta, { recursive: true, force: true }));

/** O tocador e as conexões de verdade, e uma página que os ouve. */
async function comBot(
  page: Page,
  {
    configIce = () => ({ iceServers: [] }),
    microfone = true,
  }: { configIce?: () => ConfiguracaoIce; microfone?: boolean },
  fazer: (bot: {
    conexoes: ConexoesDoBot;
    tocador: Tocador;
    ouvido: Awaited<ReturnType<typeof abrirOuvido>>;
    ditos: SinalDeVoz[];
  }) => Promise<void>,
): Promise<void> {
  const ditos: SinalDeVoz[] = [];
  const queixas: string[] = [];
  const log = (_: string, queixa: string) => queixas.push(queixa);
  const conexoes = new ConexoesDoBot({
    ligar: carregarWebrtc(),
    configIce,
    enviarSinal(_, sinal) {
      ditos.push(sinal);
      // `ouvido` is a constant assigned further down: a signal sent before `abrirOuvido` resolves
      // would throw here, so connecting has to wait for `fazer`.
      ouvido.receber(sinal).catch(() => {});
    },
    log,
  });
  const tocador = new Tocador({ log });
  tocador.on('rtp', (pacote) => conexoes.enviar(pacote));
  const ouvido = await abrirOuvido(page, {
    aoSinal: (sinal) => conexoes.sinal(ANA, sinal),
    tons: [...UMA, ...OUTRA],
    microfone,
    iceServers: configIce().iceServers,
  });
  try {
    await fazer({ conexoes, tocador, ouvido, ditos });
    // Reached only when the test body passed, so a failure there is never hidden behind this one.
    expect(queixas).toEqual([]);
  } finally {
    tocador.fechar();
    conexoes.fechar();
  }
}

test(
  'a música chega em estéreo, e pausas, pulos e trocas não perdem nada pelo caminho',
  {
    tag: '@tempo-real',
  },
  ({ page }) =>
    comBot(page, {}, async ({ conexoes, tocador, ouvido, ditos }) => {
      const ofertas = () => ditos.filter(({ tipo }) => tipo === 'oferta').length;
      await tocador.tocar({ arquivo: arquivos.uma });

      // Quem chega oferta primeiro, e a conexão que fica é a do bot.
      await ouvido.ofertar();
      await ouvido.ouve(UMA);
      expect(ofertas()).toBe(1);

      tocador.pausar();
      await ouvido.ouve(null);
      await tocador.retomar();
      await ouvido.ouve(UMA);
      await tocador.irPara(30);
      await tocador.definirVolume(0.5);
      // `irPara` sets the position to exactly 30, and only packets move it on: anything above 30
      // proves that sound flowed after the jump.
      await expect.poll(() => tocador.posicao()).toBeGreaterThan(30);
      await tocador.tocar({ arquivo: arquivos.outra });
      await ouvido.ouve(OUTRA);
      expect(await ouvido.perdidos()).toBe(0);

      // A resposta às duas primeiras chega quando a terceira já é a que vale.
      for (let vez = 0; vez < 3; vez++) conexoes.conectar(ANA);
      await tocador.tocar({ arquivo: arquivos.uma });
      await ouvido.ouve(UMA);
      // One offer from the first connection and one for each of the three `conectar` calls: 1 + 3
      // = 4.
      expect(ofertas()).toBe(4);
    }),
);

test('só pelo TURN, quem nem deu o microfone ouve', { tag: '@tempo-real' }, async ({ page }) => {
  test.skip(!temPrograma('turnserver'), 'precisa do coturn');
  const turn = await abrirTurn();
  const config = loadConfig({ TURN_URLS: turn.url, TURN_SECRET: turn.segredo });
  const configIce = () => iceDoBot({ ...config, ice: { ...config.ice, stunUrls: [] } });
  try {
    await comBot(page, { configIce, microfone: false }, async ({ conexoes, tocador, ouvido, ditos }) => {
      await tocador.tocar({ arquivo: arquivos.uma });
      conexoes.conectar(ANA);
      await ouvido.ouve(UMA);
      // Collects the candidate types in what the bot sent. A single one that isn't `relay` fails
      // the comparison, and so does having no candidate at all.
      expect(new Set(JSON.stringify(ditos).match(/typ \w+/g))).toEqual(new Set(['typ relay']));
    });
  } finally {
    turn.fechar();
  }
});
