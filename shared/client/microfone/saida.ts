import type { AjustesDoMicrofone } from './ajustes.ts';

/** Se este navegador deixa escolher por onde o som sai. */
export const suportaSaida = (): boolean => 'setSinkId' in HTMLMediaElement.prototype;

/** Põe um som no aparelho e no volume escolhidos. `proprio` é o volume só dele, de 0 a 1. */
export function aplicarSaida(elemento: HTMLMediaElement, ajustes: AjustesDoMicrofone, proprio = 1): void {
  const volume = proprio * ajustes.volumeSaida;
  elemento.volume = Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : 1;
  const saida = ajustes.saida === 'default' ? '' : ajustes.saida;
  // Um aparelho que sumiu deixa o som no do sistema.
  if (suportaSaida() && elemento.sinkId !== saida) elemento.setSinkId(saida).catch(() => {});
}

export interface Aparelho {
  id: string;
  nome: string;
}

/** Os microfones e as saídas de som. Antes da permissão eles vêm sem nome, ou não vêm. */
export async function listarDispositivos(): Promise<{ entradas: Aparelho[]; saidas: Aparelho[] }> {
  const todos = (await navigator.mediaDevices?.enumerateDevices().catch(() => [])) ?? [];
  const deTipo = (tipo: MediaDeviceKind, semNome: string) =>
    todos
      .filter(({ kind, deviceId }) => kind === tipo && deviceId !== '')
      .map(({ deviceId, label }, i) => ({ id: deviceId, nome: label || `${semNome} ${i + 1}` }));
  return { entradas: deTipo('audioinput', 'Microfone'), saidas: deTipo('audiooutput', 'Saída') };
}
