/*
 * Exposes `sobreposicao`: one request without reply, `concluir`, and four notices.
 */
import { contextBridge, ipcRenderer } from 'electron';
import { DA_SOBREPOSICAO } from './canais.ts';
import { montarPonte } from './montar.ts';

contextBridge.exposeInMainWorld('sobreposicao', montarPonte(ipcRenderer, DA_SOBREPOSICAO));
