import { type Browser, chromium, type Page } from '@playwright/test';
import { abrirPessoa, pedirComo } from '../../testes/pessoas.ts';
import { subirServidor } from '../../testes/servidor.ts';
import { medir } from './quadro.ts';

const SEGUNDOS = 6;

const servidor = await subirServidor({ CADASTRO_BURST: '1000' });
const navegador = await chromium.launch({
  executablePath: process.env.QUORBEL_CHROMIUM ?? '/usr/bin/chromium',
  args: [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--autoplay-policy=no-user-gesture-required',
  ],
});

/** Pessoas na mesma sala, fora da voz. Cada página guarda o que abre, para se contar o que ficou aberto. */
async function abrirSala(quantas: number): Promise<Page[]> {
  const nomes = Array.from(
    { length: quantas },
    (_, i) => `Voz${quantas === 2 ? 'Dupla' : 'Roda'}${String.fromCharCode(65 + i)}`,
  );
  const pessoas: Page[] = [];
  for (const nome of nomes) pessoas.push(await abrirPessoa(navegador, servidor.url, nome, '/version'));
  const [dona, ...outras] = pessoas as [Page, ...Page[]];
  const { sala } = await pedirComo<{ sala: { id: string } }>(dona, 'POST', '/salas', { nome: 'Voz' });
  const { convite } = await pedirComo<{ convite: { codigo: string } }>(dona, 'POST', `/salas/${sala.id}/convites`, {});
  for (const outra of outras) await pedirComo(outra, 'POST', `/convites/${convite.codigo}/aceitar`);
  for (const pessoa of pessoas) {
    await pessoa.addInitScript(() => {
      const abertos = {
        conexoes: [] as RTCPeerConnection[],
        sons: [] as AudioContext[],
        trilhas: [] as MediaStreamTrack[],
      };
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
      Object.assign(window, { abertos });
    });
    await pessoa.goto(`${servidor.url}/app?sala=${sala.id}`);
    await canalDeVoz(pessoa).waitFor();
  }
  return pessoas;
}
const canalDeVoz = (page: Page) =>
  page.getByRole('navigation', { name: 'Canais' }).getByRole('button', { name: 'Geral', exact: true });
const sair = (page: Page) => page.locator('#btn-desligar').click();

/** Espera o som de todas as outras pessoas chegar. */
const ouvirTodas = (page: Page, outras: number) =>
  page.waitForFunction(
    (outras) => {
      const sons = [...document.querySelectorAll('audio')].filter((som) => som.currentTime > 0);
      return sons.length === outras;
    },
    outras,
    { polling: 20, timeout: 60_000 },
  );

/** Duas conexões nuas numa página só, do pedido do microfone ao som do outro lado. */
const ligarNuas = (page: Page) =>
  page.evaluate(async () => {
    const comeco = performance.now();
    const fluxo = await navigator.mediaDevices.getUserMedia({ audio: true });
    const [a, b] = [new RTCPeerConnection(), new RTCPeerConnection()];
    a.onicecandidate = ({ candidate }) => candidate && b.addIceCandidate(candidate);
    b.onicecandidate = ({ candidate }) => candidate && a.addIceCandidate(candidate);
    const som = new Audio();
    const soou = new Promise((pronto) => {
      som.ontimeupdate = () => som.currentTime > 0 && pronto(null);
    });
    b.ontrack = ({ streams: [recebido = null] }) => {
      som.srcObject = recebido;
      som.play();
    };
    for (const trilha of fluxo.getTracks()) a.addTrack(trilha, fluxo);
    await a.setLocalDescription();
    if (a.localDescription) await b.setRemoteDescription(a.localDescription);
    await b.setLocalDescription();
    if (b.localDescription) await a.setRemoteDescription(b.localDescription);
    await soou;
    const passou = performance.now() - comeco;
    a.close();
    b.close();
    som.srcObject = null;
    for (const trilha of fluxo.getTracks()) trilha.stop();
    return passou;
  });

async function gasto(browser: Browser): Promise<number> {
  const cdp = await browser.newBrowserCDPSession();
  const { processInfo } = await cdp.send('SystemInfo.getProcessInfo');
  await cdp.detach();
  return processInfo.reduce((soma, { cpuTime }) => soma + cpuTime, 0);
}

try {
  const [ana, bia] = (await abrirSala(2)) as [Page, Page];
  await canalDeVoz(ana).click();
  await medir({
    nome: 'do clique no canal até se ouvir alguém, ao lado de duas conexões nuas',
    teto: 2.5,
    unidade: '×',
    async rodada() {
      const nua = await ligarNuas(bia);
      const comeco = performance.now();
      await canalDeVoz(bia).click();
      await ouvirTodas(bia, 1);
      const nossa = performance.now() - comeco;
      await sair(bia);
      return nossa / nua;
    },
  });
  await medir({
    nome: 'o que fica aberto depois de entrar e sair',
    teto: 0,
    unidade: '',
    async rodada() {
      for (let vez = 0; vez < 4; vez++) {
        await canalDeVoz(bia).click();
        await ouvirTodas(bia, 1);
        await sair(bia);
      }
      await bia.waitForTimeout(300);
      return bia.evaluate(() => {
        const { conexoes, sons, trilhas } = Reflect.get(window, 'abertos');
        const vivas = [
          ...conexoes.filter((pc: RTCPeerConnection) => pc.connectionState !== 'closed'),
          ...trilhas.filter((trilha: MediaStreamTrack) => trilha.readyState === 'live'),
          ...document.querySelectorAll('audio'),
        ];
        // Os sons da página têm o deles, que fica.
        return vivas.length + Math.max(0, sons.filter((som: AudioContext) => som.state !== 'closed').length - 1);
      });
    },
  });
  await sair(ana);

  const doze = await abrirSala(12);
  const comeco = performance.now();
  for (const pessoa of doze) await canalDeVoz(pessoa).click();
  await Promise.all(doze.map((pessoa) => ouvirTodas(pessoa, 11)));
  console.log(`  doze pessoas se ouvem em ${((performance.now() - comeco) / 1000).toFixed(1)} s`);
  await medir({
    nome: 'processador por pessoa numa chamada de doze',
    teto: 25,
    unidade: ' % de um núcleo',
    async rodada() {
      const antes = await gasto(navegador);
      await doze[0]?.waitForTimeout(SEGUNDOS * 1000);
      return (100 * ((await gasto(navegador)) - antes)) / SEGUNDOS / doze.length;
    },
  });
} finally {
  await navegador.close();
  await servidor.parar();
}
