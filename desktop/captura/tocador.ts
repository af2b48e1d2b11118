import type { BlocoPcm } from '../ponte.ts';
import programa from './pcm-worklet.ts?solto';

const TAXA = 48_000;
/** Um contexto parado não diz que vai continuar assim. */
const COMECAR_MAX_MS = 3000;

async function comecar(contexto: AudioContext): Promise<void> {
  let prazo: ReturnType<typeof setTimeout> | undefined;
  const passou = new Promise<never>((_, falhar) => {
    prazo = setTimeout(() => falhar(new Error('o som não começou')), COMECAR_MAX_MS);
  });
  await Promise.race([contexto.resume(), passou]).finally(() => clearTimeout(prazo));
}

/**
 * Faz de amostras cruas uma trilha, que só quem assiste ouve. Já anda quando responde: num contexto parado as amostras se
 * juntariam, e o som sairia segundos depois da imagem.
 */
export async function prepararTocadorPcm() {
  const contexto = new AudioContext({ sampleRate: TAXA, latencyHint: 'interactive' });
  const fechar = () => contexto.close().catch(() => {});
  try {
    await contexto.audioWorklet.addModule(new URL(programa, import.meta.url).href);
    const no = new AudioWorkletNode(contexto, 'pcm-player', { numberOfInputs: 0, outputChannelCount: [2] });
    const destino = new MediaStreamAudioDestinationNode(contexto, { channelCount: 2 });
    no.connect(destino);
    await comecar(contexto);
    const [track] = destino.stream.getAudioTracks();
    if (!track) throw new Error('sem trilha de som');
    return {
      track,
      /** O bloco passa a ser do fio de áudio. */
      tocar: (bloco: BlocoPcm) => no.port.postMessage(bloco, [bloco.buffer]),
      fechar() {
        no.disconnect();
        fechar();
      },
    };
  } catch (erro) {
    fechar();
    throw erro;
  }
}

export type TocadorPcm = Awaited<ReturnType<typeof prepararTocadorPcm>>;
