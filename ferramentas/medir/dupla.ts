import type { Browser, Page } from '@playwright/test';
import { abrirPessoa, pedirComo } from '../../testes/pessoas.ts';

/** Quem roda este código marca cada função com o nome dela, e a página não conhece a marca. */
export const SEM_MARCA = 'globalThis.__name = (funcao) => funcao';

/** A IA ligada, e o portão sempre aberto: o que se mede é o caminho, e não o que ele julga ser fala. */
const AJUSTES = { ruido: 'ia', sensAuto: false, sensDb: -100, eco: false, ganhoAuto: false };

/**
 * Duas pessoas na mesma sala, cada uma por um endereço. No lugar do microfone há um zumbido cheio como uma voz, que se
 * cala e volta a pedido, e cada página anota quando o ouve chegar e quanto ficou sem ouvir.
 */
export async function abrirDupla(
  navegador: Browser,
  raizes: readonly [string, string],
  antesDeAbrir?: (paginas: readonly Page[]) => Promise<unknown>,
): Promise<readonly [Page, Page]> {
  const uma = await abrirPessoa(navegador, raizes[0], 'Boca', '/version');
  const outra = await abrirPessoa(navegador, raizes[1], 'Ouvido', '/version');
  for (const page of [uma, outra]) {
    await page.addInitScript(SEM_MARCA);
    await page.addInitScript((ajustes) => {
      localStorage.setItem('quorbel.mic.v1', ajustes);
      const contexto = new AudioContext({ latencyHint: 'interactive' });
      const agora = () => performance.timeOrigin + performance.now();
      const volumes: GainNode[] = [];
      const ouvidos = new Map<MediaStream, AnalyserNode>();
      const niveis = new Float32Array(256);
      let ultima = 0;
      const dupla = {
        ouviu: 0,
        silencio: 0,
        falar(sim: boolean): number {
          for (const { gain } of volumes) gain.value = sim ? 0.5 : 0;
          return agora();
        },
      };
      navigator.mediaDevices.getUserMedia = async () => {
        const saida = contexto.createMediaStreamDestination();
        const volume = new GainNode(contexto, { gain: 0.5 });
        const zumbido = new OscillatorNode(contexto, { type: 'sawtooth', frequency: 150 });
        zumbido.connect(volume).connect(saida);
        zumbido.start();
        volumes.push(volume);
        return saida.stream;
      };
      setInterval(() => {
        const fluxos = [...document.querySelectorAll('audio')].flatMap(({ srcObject }) =>
          srcObject instanceof MediaStream ? srcObject : [],
        );
        for (const fluxo of fluxos) {
          if (ouvidos.has(fluxo)) continue;
          const ouvido = new AnalyserNode(contexto, { fftSize: 256 });
          contexto.createMediaStreamSource(fluxo).connect(ouvido);
          ouvidos.set(fluxo, ouvido);
        }
        const soa = fluxos.some((fluxo) => {
          ouvidos.get(fluxo)?.getFloatTimeDomainData(niveis);
          return niveis.some((nivel) => Math.abs(nivel) > 0.01);
        });
        if (!soa) return;
        const instante = agora();
        dupla.ouviu ||= instante;
        if (ultima) dupla.silencio = Math.max(dupla.silencio, instante - ultima);
        ultima = instante;
      }, 4);
      Object.assign(window, { dupla });
    }, JSON.stringify(AJUSTES));
  }
  const { sala } = await pedirComo<{ sala: { id: string } }>(uma, 'POST', '/salas', { nome: 'Dupla' });
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(uma, 'POST', `/salas/${sala.id}/convites`, {});
  await pedirComo(outra, 'POST', `/convites/${convite.codigo}/aceitar`);
  await antesDeAbrir?.([uma, outra]);
  for (const page of [uma, outra]) await page.goto(new URL(`app?sala=${sala.id}`, page.url()).href);
  return [uma, outra];
}

/** Esquece o que se ouviu até aqui. */
export const recomecar = (page: Page) => page.evaluate('dupla.ouviu = 0; dupla.silencio = 0');

/** Quando o som chegou pela primeira vez desde o recomeço, no relógio do computador. */
export async function quandoOuvir(page: Page): Promise<number> {
  const ouviu = () => Reflect.get(window, 'dupla').ouviu;
  return (await page.waitForFunction(ouviu, null, { polling: 20, timeout: 60_000 })).jsonValue();
}

/** O maior silêncio desde o recomeço, em segundos. */
export const maiorSilencio = async (page: Page) => (await page.evaluate<number>('dupla.silencio')) / 1000;

/** A página passa a ouvir a própria voz crua, que vai e volta por duas conexões nuas. Devolve como desligar. */
export async function ouvirSeNua(page: Page): Promise<() => Promise<void>> {
  await page.evaluate(async () => {
    const fluxo = await navigator.mediaDevices.getUserMedia({ audio: true });
    const [a, b] = [new RTCPeerConnection(), new RTCPeerConnection()];
    a.onicecandidate = ({ candidate }) => candidate && b.addIceCandidate(candidate);
    b.onicecandidate = ({ candidate }) => candidate && a.addIceCandidate(candidate);
    const som = new Audio();
    b.ontrack = ({ streams: [recebido = null] }) => {
      som.srcObject = recebido;
      som.play();
      document.body.append(som);
    };
    for (const trilha of fluxo.getTracks()) a.addTrack(trilha, fluxo);
    await a.setLocalDescription();
    if (a.localDescription) await b.setRemoteDescription(a.localDescription);
    await b.setLocalDescription();
    if (b.localDescription) await a.setRemoteDescription(b.localDescription);
    const desligar = () => {
      a.close();
      b.close();
      som.remove();
    };
    Object.assign(window, { desligarNuas: desligar });
  });
  await quandoOuvir(page);
  return () => page.evaluate('desligarNuas()');
}
