/*
 * Opens the account menu in a popover on the given anchor and ties it to the page's state. A
 * chosen status closes the menu, goes to the server, and the user in the answer replaces `eu` for
 * the whole page.
 */
import type { StatusEscolhido } from '../../protocolo/registros.ts';
import { pintarCapa } from '../avatares.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { colocar } from '../ui/index.ts';
import { linhasDaConta } from './linhas.ts';
import { criarMenuConta } from './menu.ts';
import type { RecursosDaConta } from './recursos.ts';

/** O menu da conta, em cima da foto que o abriu. */
export function abrirMenuDaConta(
  nucleo: Nucleo,
  { copiarCodigo, ...recursos }: RecursosDaConta & { copiarCodigo: () => void },
  ancora: HTMLElement,
): void {
  const { api, pedir, tentar, pagina, popover, avatar } = nucleo;
  const { eu } = pagina.estado;
  // Without a loaded account there is nothing to show, and the click does nothing.
  if (!eu) return;

  async function escolherStatus(status: StatusEscolhido): Promise<void> {
    popover.fechar();
    const resposta = await tentar(pedir('POST', '/perfil/status', { status }));
    // The page changes only once the server has answered; after a failure the old status stays.
    if (resposta) pagina.mudar({ eu: resposta.usuario });
  }
  const menu = criarMenuConta({
    eu,
    avatar,
    pintarCapa: (faixa, pessoa) => pintarCapa(faixa, pessoa, api.capaUrl),
    aoEscolherStatus: escolherStatus,
    copiarCodigo,
    grupos: linhasDaConta(nucleo, eu, recursos),
    fechar: popover.fechar,
  });
  popover.abrir(menu, ancora);
  // Corre também agora, e de novo quando os status aparecem.
  new ResizeObserver(() => colocar(menu, ancora, { lado: 'acima', folga: 8 })).observe(menu);
  menu.focus();
}
