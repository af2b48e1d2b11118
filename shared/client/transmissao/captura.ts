import type { Aviso } from '../ui/index.ts';
import { type AjustesDaTela, limitesDaCaptura } from './qualidade.ts';
import { type EscolhaDeSom, somDoNavegador } from './som-da-tela.ts';

/** É música e som de jogo: os filtros de voz os estragariam. */
const SEM_FILTROS = { autoGainControl: false, echoCancellation: false, noiseSuppression: false };

/** Pede a tela ao navegador. Tem de ser a primeira coisa de um clique; nada quando a pessoa desiste. */
export async function capturarTela(
  ajustes: AjustesDaTela,
  som: EscolhaDeSom,
  aviso: Aviso,
): Promise<MediaStream | null> {
  // O que um navegador não conhece, ele ignora.
  const pedido = {
    video: limitesDaCaptura(ajustes),
    // Sem a última, quem assiste a uma tela inteira ouviria a própria voz de volta.
    audio: som.tipo === 'navegador' && { ...SEM_FILTROS, restrictOwnAudio: true },
    systemAudio: 'include',
    windowAudio: 'window',
    surfaceSwitching: 'include',
    selfBrowserSurface: 'exclude',
  };
  try {
    return await navigator.mediaDevices.getDisplayMedia(pedido);
  } catch (erro) {
    const { name, message } = erro as Error;
    if (name !== 'NotAllowedError') aviso(`Não consegui capturar a tela: ${message}`, true);
    return null;
  }
}

function porQueSemSom(superficie: string | undefined): string {
  if (superficie !== 'window') {
    return 'Transmitindo sem som: marque "Compartilhar áudio" na janela do navegador, ou escolha um dispositivo em "Som da transmissão".';
  }
  return somDoNavegador?.janela
    ? 'Transmitindo sem som: o "Compartilhar áudio" ficou desligado na janela do navegador. Pare e transmita de novo deixando ele ligado — vai só o som do jogo.'
    : 'Transmitindo sem som: este navegador não leva o som de uma janela. Escolha "Tela inteira" (ou uma guia) com "Compartilhar áudio", ou um dispositivo em "Som da transmissão".';
}

/** Junta à captura o som que a pessoa escolheu. Devolve por que ele falta, quando falta. */
export async function completarSom(captura: MediaStream, som: EscolhaDeSom): Promise<string | null> {
  if (som.tipo === 'navegador' && captura.getAudioTracks().length === 0) {
    return porQueSemSom(captura.getVideoTracks()[0]?.getSettings().displaySurface);
  }
  if (som.tipo !== 'dispositivo') return null;
  const audio = { ...SEM_FILTROS, deviceId: { exact: som.deviceId }, channelCount: { ideal: 2 } };
  try {
    for (const trilha of (await navigator.mediaDevices.getUserMedia({ audio })).getAudioTracks()) {
      captura.addTrack(trilha);
    }
    return null;
  } catch (erro) {
    return `Não consegui abrir o som de "${som.nome}" (${(erro as Error).message}). Transmitindo sem som.`;
  }
}
