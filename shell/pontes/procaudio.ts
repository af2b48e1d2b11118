import type { DesktopStream } from '../../desktop/ponte.ts';
import type { Procaudio } from '../../native/procaudio/index.ts';
import { pilhaDe } from '../../shared/log.ts';
import { tentar } from '../tentar.ts';

const OPCOES = { includeTree: true, sampleRate: 48_000, channels: 2 };

/** O módulo do Windows como a página o vê: sem ele tudo responde vazio, e só `start` reclama. */
export function criarProcAudio(carregar: () => Partial<Procaudio>): DesktopStream['procAudio'] {
  let nativo: Partial<Procaudio> = {};
  let error: string | null = null;
  try {
    nativo = carregar();
  } catch (erro) {
    error = pilhaDe(erro);
  }

  return {
    available: error === null,
    error,
    pidForWindowId: (fonte) => tentar(() => nativo.pidForWindowId?.(fonte), 0),
    fullscreenApps: () => tentar(() => nativo.fullscreenApps?.(), []),
    start(pid, opcoes, onData) {
      if (!nativo.start) throw new Error(`procaudio indisponível: ${error}`);
      // Uma página que falhe com um bloco perde só esse: a captura continua.
      return nativo.start(pid, { ...OPCOES, ...opcoes }, (bloco) => tentar(() => onData(bloco), undefined));
    },
    stop: (captura) => tentar(() => nativo.stop?.(captura), undefined),
  };
}
