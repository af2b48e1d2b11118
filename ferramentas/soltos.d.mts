/*
 * Gives TypeScript the esbuild plugin type for `PROGRAMAS_SOLTOS`.
 */
import type { Plugin } from 'esbuild';

export const PROGRAMAS_SOLTOS: Plugin;
