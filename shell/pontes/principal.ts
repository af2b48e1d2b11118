/*
 * Exposes the main page's bridge: the channel members plus two parts answered without a channel,
 * the platform flags and the sound module. It then reports once whether that module loaded.
 */
import { join } from 'node:path';
import { contextBridge, ipcRenderer } from 'electron';
import type { DesktopStream } from '../../desktop/ponte.ts';
import { carregarProcaudio } from '../../native/procaudio/index.ts';
import { DA_PRINCIPAL, RELATO_DO_SOM } from './canais.ts';
import { montarPonte } from './montar.ts';
import { criarProcAudio } from './procaudio.ts';

const linux = process.platform === 'linux';
/**
 * Both signs are required; a session type without a display counts as not Wayland.
 */
const wayland = linux && process.env.XDG_SESSION_TYPE === 'wayland' && Boolean(process.env.WAYLAND_DISPLAY);
const procAudio = criarProcAudio(() => carregarProcaudio(join(import.meta.dirname, '..', '..', 'native', 'procaudio')));

const desktopStream: Partial<DesktopStream> = {
  ...montarPonte(ipcRenderer, DA_PRINCIPAL),
  plataforma: { linux, wayland },
  procAudio,
};
contextBridge.exposeInMainWorld('desktopStream', desktopStream);
ipcRenderer.send(RELATO_DO_SOM, { procAudioAvailable: procAudio.available, procAudioError: procAudio.error });
