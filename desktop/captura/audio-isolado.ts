import type { AppComSom, BlocoPcm, Bytes, DesktopStream } from '../ponte.ts';
import { prepararTocadorPcm, type TocadorPcm } from './tocador.ts';

/** Os bytes vêm partidos em qualquer lugar, e o que sobra de uma amostra espera pelo pedaço seguinte. */
export function criarRealinhamento(tocar: (bloco: BlocoPcm) => void): (dados: Bytes) => void {
  let sobra = new Uint8Array();
  return (dados) => {
    const juntos = new Uint8Array(sobra.length + dados.length);
    juntos.set(sobra);
    juntos.set(dados, sobra.length);
    const amostras = juntos.length >> 1;
    sobra = juntos.slice(2 * amostras);
    if (amostras > 0) tocar(new Int16Array(juntos.buffer, 0, amostras));
  };
}

/** O som de um programa só. Um de cada vez: começar outro solta o de antes. */
export function criarAudioIsolado({ procAudio, audioLinux }: Partial<DesktopStream>) {
  let vez = 0;
  let soltar = () => {};
  const doLinux = new Map<number, (dados: Bytes) => void>();
  audioLinux?.aoDados(({ id, dados }) => doLinux.get(id)?.(dados));

  function pararAudioIsolado(): void {
    vez++;
    soltar();
    soltar = () => {};
  }
  // O módulo do Windows mora no processo da página, que pode ficar para a página seguinte.
  addEventListener('pagehide', pararAudioIsolado);

  /** `capturar` devolve como parar; nada quando não há o que capturar. */
  async function iniciar(
    capturar: (tocador: TocadorPcm) => Promise<(() => void) | null>,
  ): Promise<MediaStreamTrack | null> {
    pararAudioIsolado();
    const esta = vez;
    const tocador = await prepararTocadorPcm();
    const parar = await capturar(tocador).catch((erro) => {
      tocador.fechar();
      throw erro;
    });
    const soltarEste = () => {
      parar?.();
      tocador.fechar();
    };
    if (parar && esta === vez) {
      soltar = soltarEste;
      return tocador.track;
    }
    // Não há o que ouvir, ou quem pediu desistiu durante a espera.
    soltarEste();
    return null;
  }

  return {
    /** O som de um processo e dos que ele abriu. Rejeita sem o módulo, ou quando o sistema recusa. */
    iniciarAudioIsolado: (pid: number) =>
      iniciar(async ({ tocar }) => {
        if (!procAudio) throw new Error('procaudio indisponível');
        const captura = procAudio.start(pid, { includeTree: true, sampleRate: 48_000, channels: 2 }, tocar);
        return () => procAudio.stop(captura);
      }),
    iniciarAudioDoAppLinux: (app: AppComSom) =>
      iniciar(async ({ tocar }) => {
        const id = (await audioLinux?.iniciar(app)) ?? null;
        if (!audioLinux || id === null) return null;
        doLinux.set(id, criarRealinhamento(tocar));
        return () => {
          doLinux.delete(id);
          audioLinux.parar(id).catch(() => {});
        };
      }),
    pararAudioIsolado,
  };
}

export type AudioIsolado = ReturnType<typeof criarAudioIsolado>;
