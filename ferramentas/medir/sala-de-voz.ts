/*
 * Brings several browser pages into one room that has a voice channel, and offers the steps to
 * find that channel, leave the call and wait for sound. The first person creates the room and an
 * invitation, and the others accept it. Recording hooks are then installed before each page loads
 * the application, so connections, audio contexts and tracks can be inspected afterwards through
 * window.abertos.
 */
import type { Browser, Page } from '@playwright/test';
import { abrirPessoa, pedirComo } from '../../testes/pessoas.ts';
import { SEM_MARCA } from './dupla.ts';

/** Pessoas na mesma sala, fora da voz. Cada página guarda o que abre, para se contar o que ficou aberto. */
export async function abrirSalaDeVoz(navegador: Browser, url: string, quantas: number): Promise<Page[]> {
  const letra = (n: number) => String.fromCharCode(65 + n);
  // The group size is part of the name: three people are VozDA, VozDB and VozDC, so groups of
  // different sizes on one server do not share names.
  const nomes = Array.from({ length: quantas }, (_, i) => `Voz${letra(quantas)}${letra(i)}`);
  const pessoas: Page[] = [];
  for (const nome of nomes) pessoas.push(await abrirPessoa(navegador, url, nome, '/version'));
  const [dona, ...outras] = pessoas as [Page, ...Page[]];
  const { sala } = await pedirComo<{ sala: { id: string } }>(dona, 'POST', '/salas', { nome: 'Voz' });
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(dona, 'POST', `/salas/${sala.id}/convites`, {});
  for (const outra of outras) await pedirComo(outra, 'POST', `/convites/${convite.codigo}/aceitar`);
  for (const pessoa of pessoas) {
    // Init scripts take effect in documents loaded after they are added, so both must come before
    // goto.
    await pessoa.addInitScript(SEM_MARCA);
    await pessoa.addInitScript(() => {
      const abertos = {
        conexoes: [] as RTCPeerConnection[],
        sons: [] as AudioContext[],
        trilhas: [] as MediaStreamTrack[],
      };
      // The parent class is read before the assignment happens, so this extends the native
      // constructor and not itself.
      window.RTCPeerConnection = class extends RTCPeerConnection {
        constructor(configuracao?: RTCConfiguration) {
          super(configuracao);
          abertos.conexoes.push(this);
        }
      };
      window.AudioContext = class extends AudioContext {
        constructor(opcoes?: AudioContextOptions) {
          super(opcoes);
          abertos.sons.push(this);
        }
      };
      const abrir = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
      navigator.mediaDevices.getUserMedia = async (pedido) => {
        const fluxo = await abrir(pedido);
        abertos.trilhas.push(...fluxo.getTracks());
        return fluxo;
      };
      // The lists only grow: something closed stays in them, so a caller has to look at the state
      // of each entry.
      Object.assign(window, { abertos });
    });
    await pessoa.goto(`${url}/app?sala=${sala.id}`);
    await canalDeVoz(pessoa).waitFor();
  }
  return pessoas;
}

export const canalDeVoz = (page: Page) =>
  page.getByRole('navigation', { name: 'Canais' }).getByRole('button', { name: 'Geral, canal de voz' });

export const sair = (page: Page) => page.locator('#btn-desligar').click();

/** Espera o som de todas as outras pessoas chegar. */
export const ouvirTodas = (page: Page, outras: number) =>
  page.waitForFunction(
    (outras) => {
      // An element counts once its playback has advanced. The comparison is exact, so an extra one
      // playing also keeps the wait going.
      const sons = [...document.querySelectorAll('audio')].filter((som) => som.currentTime > 0);
      return sons.length === outras;
    },
    outras,
    { polling: 20, timeout: 60_000 },
  );
