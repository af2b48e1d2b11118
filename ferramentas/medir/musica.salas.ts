import { fork } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as esperar } from 'node:timers/promises';
import { ConexoesDoBot } from '../../server/musica/conexoes.ts';
import { Tocador } from '../../server/musica/tocador.ts';
import { carregarWebrtc } from '../../server/musica/webrtc.ts';
import type { SinalDeVoz } from '../../shared/protocolo/sinais-de-voz.ts';
import { gravarTons } from '../../testes/ouvido.ts';

export const SALAS = 10;
export const OUVINTES = 11;

/** O que o servidor e quem ouve se dizem; um número é quantos pacotes chegaram desde a última vez. */
export type DosOuvintes = { de: string; sinal: SinalDeVoz } | number;

const log = (...dito: unknown[]) => console.log(...dito);
const ligar = carregarWebrtc();

/** O som de uma sala como ele é: o tocador, o ffmpeg dele e as conexões. */
export function abrirSom(enviarSinal: (para: string, sinal: SinalDeVoz) => void) {
  const conexoes = new ConexoesDoBot({ ligar, configIce: () => ({ iceServers: [] }), enviarSinal, log });
  const tocador = new Tocador({ log });
  tocador.on('rtp', (pacote) => conexoes.enviar(pacote));
  return { conexoes, tocador };
}

/** Dez salas cheias, com quem ouve num processo à parte. */
export async function abrirSalas() {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-medir-'));
  const arquivo = join(pasta, 'tons.ogg');
  await gravarTons(arquivo, [440, 1000], 600);
  const ouvintes = fork(join(import.meta.dirname, 'musica.filho.ts'), ['ouvintes']);
  const salas = Array.from({ length: SALAS }, () => abrirSom((de, sinal) => ouvintes.send({ de, sinal })));
  let pacotes = 0;
  ouvintes.on('message', (dito: DosOuvintes) => {
    if (typeof dito === 'number') pacotes = dito;
    else salas[Number(dito.de.split('-')[0])]?.conexoes.sinal(dito.de, dito.sinal);
  });
  for (const [n, { conexoes }] of salas.entries()) {
    for (let pessoa = 0; pessoa < OUVINTES; pessoa++) conexoes.conectar(`${n}-${pessoa}`);
  }
  const tocar = () => Promise.all(salas.map(({ tocador }) => tocador.tocar({ arquivo })));
  function parar(): void {
    for (const { tocador } of salas) tocador.parar();
  }
  await tocar();
  // São 50 pacotes por segundo para cada pessoa, quando todas já ouvem.
  while (pacotes < 45 * SALAS * OUVINTES) await esperar(100);
  parar();
  return {
    arquivo,
    tocar,
    parar,
    fechar(): void {
      for (const { tocador } of salas) tocador.fechar();
      ouvintes.kill();
      rmSync(pasta, { recursive: true });
    },
  };
}
