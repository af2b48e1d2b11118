import { anotarFalha } from '../../shared/client/transmissao/falhas.ts';
import type { AppComSom, DesktopStream } from '../ponte.ts';
import type { AudioIsolado } from './audio-isolado.ts';
import { type Fonte, listarFontes, pidEmTelaCheia } from './fontes.ts';
import { doComputador } from './imagem.ts';

/** O som que vai com uma tela. */
export interface SomDaTela {
  track: MediaStreamTrack | null;
  /** O que se ouve, para a dica do nome. */
  modo: string;
  /** De que processo ele é; 0 quando é do computador inteiro. */
  pid: number;
  /** O que a pessoa precisa saber, quando não é o que ela espera. */
  falta: string | null;
}

export const SEM_AUDIO: SomDaTela = { track: null, modo: 'sem áudio', pid: 0, falta: null };

export const modoDoJogo = (titulo: string): string =>
  `áudio isolado do jogo em tela cheia${titulo ? ` (${titulo})` : ''}`;

/** Tudo o que o computador toca. O navegador só o entrega com uma imagem, que aqui é a menor, e logo para. */
async function capturarAudioDoSistema(ponte: Partial<DesktopStream>): Promise<MediaStreamTrack | null> {
  try {
    const [tela] = await listarFontes(ponte, ['screen'], false);
    if (!tela) return null;
    const captura = await navigator.mediaDevices.getUserMedia({
      audio: doComputador(),
      video: doComputador({ chromeMediaSourceId: tela.id, maxWidth: 2, maxHeight: 2, maxFrameRate: 1 }),
    });
    for (const imagem of captura.getVideoTracks()) imagem.stop();
    return captura.getAudioTracks()[0] ?? null;
  } catch (erro) {
    anotarFalha('loopback do sistema falhou', erro);
    return null;
  }
}

const semSom = (deQuem: string): SomDaTela => ({
  ...SEM_AUDIO,
  falta: `Transmitindo sem som: não consegui capturar o ${deQuem}.`,
});

/** Só o programa que se mostra, quando se sabe qual é; senão, o computador inteiro. No Linux, só o escolhido. */
export async function obterTrilhaDeAudio(
  ponte: Partial<DesktopStream>,
  { fonte, somLinux, isolado }: { fonte: Fonte; somLinux: AppComSom | null; isolado: AudioIsolado },
): Promise<SomDaTela> {
  if (ponte.plataforma?.linux) {
    if (!somLinux) return SEM_AUDIO;
    const { nome } = somLinux;
    const track = await isolado.iniciarAudioDoAppLinux(somLinux).catch((erro) => anotarFalha(`o som de ${nome}`, erro));
    return track ? { ...SEM_AUDIO, track, modo: `som de ${nome}` } : semSom(`de ${nome}`);
  }
  const { pid, title } = fonte.isScreen ? await pidEmTelaCheia(ponte, fonte.id) : { pid: fonte.pid, title: '' };
  if (pid) {
    const track = await isolado.iniciarAudioIsolado(pid).catch((erro) => anotarFalha('o som não se isolou', erro));
    const modo = fonte.isScreen ? modoDoJogo(title) : 'áudio isolado da janela';
    if (track) return { track, modo, pid, falta: null };
  }
  const track = await capturarAudioDoSistema(ponte);
  if (!track) return semSom('do computador');
  const falta = 'Não consegui isolar o som: quem assiste ouve tudo o que toca neste computador.';
  return { track, modo: 'áudio do sistema (saída padrão)', pid: 0, falta: pid ? falta : null };
}
