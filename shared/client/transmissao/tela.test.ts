/*
 * Checks that a transmission abandoned halfway never goes on air. Each case opens the picker,
 * holds either the capture or its sound on one promise, makes the person leave or change channel,
 * and only then lets that promise settle.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { criarEstado } from '../nucleo/estado.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { VozDaPagina } from '../voz/index.ts';
import type { OpcoesDoDialogo } from './compartilhar.ts';
import { criarTela } from './tela.ts';

/**
 * Hoisted because `vi.mock` is lifted above the imports. `transmissao` stays null, so `comecar`
 * reaches its cleanup branch.
 */
const noAr = vi.hoisted(() => ({ sessao: {}, transmissao: null, iniciar: vi.fn(), encerrar: vi.fn() }));
vi.mock('./no-ar.ts', async (original) => ({ ...(await original<object>()), criarNoAr: () => noAr }));
beforeEach(() => vi.clearAllMocks());

test.each([
  ['sai da conta', 'a captura'],
  ['sai da conta', 'o som'],
  ['troca de canal', 'a captura'],
  ['troca de canal', 'o som'],
])('quem %s enquanto %s não vem não transmite nada, nem deixa nada aberto', async (ato, qual) => {
  // `criarTela` tests for `getDisplayMedia` once, on creation, so the stub must come first.
  vi.stubGlobal('navigator', { mediaDevices: { getDisplayMedia() {} } });
  vi.stubGlobal('requestAnimationFrame', () => {});
  const pagina = criarEstado();
  const irAoCanal = (canalId: string) => pagina.mudar({ chamada: { ...pagina.estado.chamada, salaId: 's1', canalId } });
  irAoCanal('v1');
  let dialogo: OpcoesDoDialogo | undefined;
  const tela = criarTela(
    {
      pagina,
      plataforma: {
        dialogoDaTela: async () => ({
          abrirDialogoDaTela: (_: unknown, opcoes: OpcoesDoDialogo) => (dialogo = opcoes),
        }),
      },
      trazer: (promessa: unknown) => promessa,
      aviso: vi.fn(),
    } as unknown as Nucleo,
    { voz: {} as VozDaPagina, irParaASala: async () => 's1' },
  );
  await tela.abrirSeletorDeTela();
  dialogo?.aoFechar();

  const trilha = { stop: vi.fn() };
  const captura = { getTracks: () => [trilha], getVideoTracks: () => [trilha] } as unknown as MediaStream;
  let chegar = () => {};
  const espera = new Promise<void>((pronto) => {
    chegar = pronto;
  });
  const aoAcabar = vi.fn();
  dialogo?.aoEscolher({
    captura: (qual === 'a captura' ? espera : Promise.resolve()).then(() => captura),
    completarSom: () => espera.then(() => null),
    aoAcabar,
  });
  // Lets the settled promises run first, so the code is already waiting on `espera` when the
  // person acts.
  await new Promise(setImmediate);
  if (ato === 'sai da conta') tela.parar({ silencioso: true });
  else irAoCanal('v2');
  // `parar` has already called `aoAcabar` once. Clearing it makes the last check prove the second
  // call, which closes whatever opened during the wait.
  aoAcabar.mockClear();
  chegar();
  await vi.waitFor(() => expect(trilha.stop).toHaveBeenCalled());
  expect(noAr.iniciar).not.toHaveBeenCalled();
  expect(aoAcabar).toHaveBeenCalled();
});
