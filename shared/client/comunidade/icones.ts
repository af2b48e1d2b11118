/*
 * Builds the community's icons once, at load, by passing SVG shapes to svgIcone; other modules
 * import the results.
 */
import { svgIcone } from '../icones.ts';

/**
 * Only the shapes, not a finished icon, so that the closed eye can add its slash to them before
 * svgIcone runs.
 */
const OLHO =
  '<path d="M2.5 12c2-4 5.5-6.5 9.5-6.5s7.5 2.5 9.5 6.5c-2 4-5.5 6.5-9.5 6.5S4.5 16 2.5 12z"/><circle cx="12" cy="12" r="3"/>';

export const GLOBO = svgIcone(
  '<circle cx="12" cy="12" r="8.5"/><path d="M3.5 12h17M12 3.5c5 5.5 5 11.5 0 17M12 3.5c-5 5.5-5 11.5 0 17"/>',
);
export const CORACAO = svgIcone(
  '<path d="M12 19.5S4.5 15 4.5 9.6A3.9 3.9 0 0 1 12 7.8a3.9 3.9 0 0 1 7.5 1.8C19.5 15 12 19.5 12 19.5z"/>',
);
export const ATUALIZAR = svgIcone('<path d="M19 12a7 7 0 1 1-2.2-5.1M19 4.5V8h-3.5"/>');
export const OPCOES = svgIcone('<path d="M5.5 12h.01M12 12h.01M18.5 12h.01"/>');
export const OLHO_FECHADO = svgIcone(`${OLHO}<path d="M4 4l16 16"/>`);
export const BANDEIRA = svgIcone('<path d="M6 20.5v-16M6 5c4-2 7.5 2 12 0v9c-4.5 2-8-2-12 0"/>');
export const ESCUDO = svgIcone('<path d="M12 3.5 19 6v5.5c0 4.5-3 7.5-7 9-4-1.5-7-4.5-7-9V6z"/>');
