import { botaoDeIcone } from '../shared/client/botoes.ts';
import { el } from '../shared/client/dom.ts';
import { ICONES, svgIcone } from '../shared/client/icones.ts';
import type { DesktopStream } from './ponte.ts';

const ATUALIZAR = svgIcone('<circle cx="12" cy="12" r="8.5"/><path d="M12 7.5v8M8.5 12.3l3.5 3.5 3.5-3.5"/>');

/** O que a barra do topo tem a mais no aplicativo. Devolve a versão dele, que cada página põe no seu lugar. */
export function ligarBarra(
  topo: HTMLElement,
  { getAppVersion, checkForUpdates }: Partial<DesktopStream>,
  abrirConfiguracoes: () => void,
): HTMLElement {
  const versao = el('small', { class: 'conexao-versao' });
  getAppVersion?.().then(
    (qual) => {
      if (qual) versao.textContent = `v${qual}`;
    },
    () => {},
  );
  const buscar = botaoDeIcone('Buscar atualização', ATUALIZAR, async () => {
    buscar.disabled = true;
    // A casca conta o resultado numa janela do sistema.
    await checkForUpdates?.().catch(() => {});
    buscar.disabled = false;
  });
  buscar.hidden = !checkForUpdates;
  topo.querySelector('.topo-marca')?.append(' ', el('small', {}, 'Desktop'));
  topo.append(
    el(
      'div',
      { class: 'topo-app' },
      botaoDeIcone('Configurações do app (atalhos, iniciar com o Windows)', ICONES.engrenagem, abrirConfiguracoes),
      buscar,
    ),
  );
  return versao;
}
