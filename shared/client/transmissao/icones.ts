import { svgIcone } from '../icones.ts';

/** Procurar de novo as telas, ou os sons, que se podem transmitir. */
export const DE_NOVO = svgIcone('<path d="M5 12a7 7 0 1 1 2.2 5.1M5 12V7M5 12h5"/>');
