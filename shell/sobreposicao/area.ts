import type { Rectangle, Screen } from 'electron';
import type { Retangulo } from '../../desktop/ponte.ts';
import type { JogoNaTela } from '../tipos.ts';

/** As medidas do módulo são em pixels da tela, e as das janelas, em pixels lógicos. Só o Windows as converte. */
function emLogicos(screen: Pick<Screen, 'screenToDipRect'>, { left, top, right, bottom }: Retangulo): Rectangle {
  const area = { x: left, y: top, width: right - left, height: bottom - top };
  const { x, y, width, height } = screen.screenToDipRect?.(null, area) ?? area;
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}

export type Telas = Pick<
  Screen,
  'screenToDipRect' | 'getDisplayMatching' | 'getDisplayNearestPoint' | 'getCursorScreenPoint' | 'getPrimaryDisplay'
>;

/** Onde a sobreposição fica: por cima da janela do jogo, ou do monitor dele quando ele o ocupa todo. */
export function areaDaSobreposicao(screen: Telas, jogo: JogoNaTela | null): Rectangle {
  try {
    if (!jogo) return screen.getDisplayNearestPoint(screen.getCursorScreenPoint()).bounds;
    const janela = emLogicos(screen, jogo.rect);
    // O Windows põe uma janela minimizada longe de todos os monitores.
    const serve = !jogo.fullscreen && !jogo.minimized && janela.width > 0 && janela.height > 0;
    return serve ? janela : screen.getDisplayMatching(emLogicos(screen, jogo.monitor)).bounds;
  } catch {
    return screen.getPrimaryDisplay().bounds;
  }
}
