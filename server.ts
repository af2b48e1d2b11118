import { criarLog } from './shared/log.ts';

export const log = criarLog(process.env.NODE_ENV === 'production');
