import { anotarFalha } from '../../shared/client/transmissao/falhas.ts';
import type { DesktopStream, FonteDeCaptura, ProgramaEmTelaCheia, TipoDeFonte } from '../ponte.ts';

/** `pid` é de quem é a janela; 0 quando não se sabe, e numa tela. */
export type Fonte = FonteDeCaptura & { pid: number };

/** Uma lista que falha é uma lista vazia. */
export async function listarFontes(
  { listSources, procAudio }: Partial<DesktopStream>,
  tipos: TipoDeFonte[],
  miniaturas = true,
): Promise<Fonte[]> {
  const fontes = await listSources?.({ tipos, miniaturas }).catch((erro) => anotarFalha('não listei as fontes', erro));
  return (fontes ?? []).map((fonte) => ({
    ...fonte,
    pid: fonte.isScreen ? 0 : (procAudio?.pidForWindowId(fonte.id) ?? 0),
  }));
}

export function rotuloDeAudio({ isScreen, pid }: Fonte, { linux, telaCheia }: { linux: boolean; telaCheia: boolean }) {
  if (linux) return 'Som: o app escolhido abaixo';
  if (isScreen) return telaCheia ? 'Áudio isolado do jogo em tela cheia' : 'Áudio do sistema';
  return pid ? 'Áudio isolado deste app' : 'Áudio do sistema';
}

const NENHUM = { pid: 0, title: '' };

/** O programa que ocupa a tela inteira de um monitor, pela fonte dele. Um só vale em qualquer monitor. */
export async function pidEmTelaCheia(
  { procAudio, listDisplays }: Partial<DesktopStream>,
  tela: string,
): Promise<Pick<ProgramaEmTelaCheia, 'pid' | 'title'>> {
  const programas = procAudio?.fullscreenApps() ?? [];
  const [primeiro = NENHUM] = programas;
  if (programas.length < 2) return primeiro;
  const [, id] = tela.split(':');
  const monitores = (await listDisplays?.().catch(() => [])) ?? [];
  const monitor = monitores.find((cada) => String(cada.id) === id);
  if (!monitor) return primeiro;
  const { bounds, scaleFactor } = monitor;
  const [x, y] = [Math.round(bounds.x * scaleFactor), Math.round(bounds.y * scaleFactor)];
  const distancia = ({ monitor: { left, top } }: ProgramaEmTelaCheia) => Math.abs(left - x) + Math.abs(top - y);
  return programas.reduce((perto, outro) => (distancia(outro) < distancia(perto) ? outro : perto));
}
