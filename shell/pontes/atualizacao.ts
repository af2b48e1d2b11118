/*
 * Exposes `atualizacao` to its page; it can only listen, having no requests.
 */
import { contextBridge, ipcRenderer } from 'electron';
import { DA_ATUALIZACAO } from './canais.ts';
import { montarPonte } from './montar.ts';

contextBridge.exposeInMainWorld('atualizacao', montarPonte(ipcRenderer, DA_ATUALIZACAO));
