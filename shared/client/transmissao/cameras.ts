/*
 * Wraps the browser's camera API for the rest of the camera code: it lists the devices, remembers
 * the chosen id, opens a stream and turns a failure into text to show. An empty id means the
 * system camera throughout, both in storage and in the request.
 */
import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';

const CHAVE = 'quorbel.camera.dispositivo';

const FALHAS: Readonly<Record<string, string>> = {
  NotAllowedError: 'O Quorbel não tem permissão para usar a câmera. Libere nas configurações de privacidade.',
  SecurityError: 'O Quorbel não tem permissão para usar a câmera. Libere nas configurações de privacidade.',
  NotFoundError: 'Nenhuma câmera encontrada.',
  OverconstrainedError: 'Nenhuma câmera encontrada.',
  NotReadableError: 'A câmera está sendo usada por outro programa.',
};
/** O aparelho pedido já não está aqui. */
export const sumiu = (erro: unknown): boolean =>
  erro instanceof Error && (erro.name === 'NotFoundError' || erro.name === 'OverconstrainedError');

/** Por que a câmera não abriu. */
export function textoDoErro(erro: unknown): string {
  // A thrown value that isn't an Error leaves both strings empty and ends in the general message;
  // an unlisted name with a message gets that message appended.
  const { name = '', message = '' } = erro instanceof Error ? erro : {};
  return FALHAS[name] ?? (message ? `Não consegui ligar a câmera: ${message}` : 'Não consegui ligar a câmera.');
}

/** As câmeras deste aparelho. Antes da permissão elas vêm sem nome. */
export async function listarCameras(): Promise<MediaDeviceInfo[]> {
  // Where the browser exposes no mediaDevices, the whole chain gives undefined; a refused listing
  // gives an empty array. Both end as no cameras.
  const todos = await navigator.mediaDevices?.enumerateDevices().catch(() => []);
  return (todos ?? []).filter(({ kind }) => kind === 'videoinput');
}

export const cameraGuardada = (): string => lerTextoLocal(CHAVE) ?? '';
/**
 * The empty id is passed on as null, so forgetting a camera doesn't store an empty string.
 */
export const guardarCamera = (id: string): void => gravarTextoLocal(CHAVE, id || null);

/** Sem id, a câmera do sistema. */
export async function capturarCamera(id: string): Promise<MediaStream> {
  const captura = await navigator.mediaDevices.getUserMedia({
    video: {
      width: { ideal: 1280 },
      height: { ideal: 720 },
      frameRate: { ideal: 30, max: 30 },
      ...(id && { deviceId: { exact: id } }),
    },
  });
  // Tells the encoder to favour smooth movement over fine detail.
  for (const trilha of captura.getVideoTracks()) trilha.contentHint = 'motion';
  return captura;
}
