import type { IpcRenderer } from 'electron';
import type { Canais } from './canais.ts';

/** O objeto que a página recebe: cada membro fala pelo canal de mesmo nome, e nada mais do Electron passa. */
export function montarPonte<Ponte>(
  ipc: Pick<IpcRenderer, 'invoke' | 'send' | 'on'>,
  { pedidos, avisos }: Canais<Ponte>,
): Partial<Ponte> {
  const ponte: Record<string, unknown> = {};
  function por(caminho: string, membro: unknown): void {
    const [parte = '', nome] = caminho.split('.');
    if (nome) ponte[parte] = Object.assign(ponte[parte] ?? {}, { [nome]: membro });
    else ponte[parte] = membro;
  }
  for (const [canal, temResposta] of Object.entries(pedidos)) {
    por(canal, (...dados: unknown[]) => (temResposta ? ipc.invoke(canal, ...dados) : ipc.send(canal, ...dados)));
  }
  for (const canal of Object.keys(avisos)) {
    por(canal, (fazer: (dado: unknown) => void) => void ipc.on(canal, (_evento, dado) => fazer(dado)));
  }
  return ponte as Partial<Ponte>;
}
