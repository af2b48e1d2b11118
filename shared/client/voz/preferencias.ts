import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';

const VOLUME = 'quorbel.voz.vol.';
const SILENCIO = 'quorbel.voz.mudo.';

function lerVolume(usuarioId: string): number {
  const lido = Number.parseFloat(lerTextoLocal(VOLUME + usuarioId) ?? '');
  return Number.isFinite(lido) ? Math.min(1, Math.max(0, lido)) : 1;
}

/**
 * O volume de cada pessoa e quem está silenciado, só neste aparelho. Vale para a conta: a conexão de uma pessoa muda
 * a cada volta dela.
 */
export function criarPreferencias() {
  // Sem onde guardar, a escolha vale enquanto a página viver.
  const volumes = new Map<string, number>();
  const silencios = new Map<string, boolean>();

  return {
    volume: (usuarioId: string): number => volumes.get(usuarioId) ?? lerVolume(usuarioId),
    silenciada: (usuarioId: string): boolean => silencios.get(usuarioId) ?? lerTextoLocal(SILENCIO + usuarioId) === '1',
    definirVolume(usuarioId: string, volume: number): void {
      volumes.set(usuarioId, volume);
      gravarTextoLocal(VOLUME + usuarioId, String(volume));
    },
    silenciar(usuarioId: string, silenciada: boolean): void {
      silencios.set(usuarioId, silenciada);
      gravarTextoLocal(SILENCIO + usuarioId, silenciada ? '1' : null);
    },
  };
}

export type Preferencias = ReturnType<typeof criarPreferencias>;
