/*
 * Shows a notice when a new version has been downloaded, with a button that restarts into it.
 * Before restarting, the page is asked what would be lost, and the person confirms only if there
 * is something. Bridge functions may be absent: without the ready event nothing appears.
 */
import { botao, botaoDeIcone } from '../shared/client/botoes.ts';
import { el } from '../shared/client/dom.ts';
import { ICONES } from '../shared/client/icones.ts';
import type { Pagina } from '../shared/client/pagina.ts';
import { type Aviso, confirmar } from '../shared/client/ui/index.ts';
import type { DesktopStream } from './ponte.ts';

/** Uma versão nova já baixada: entra quando o aplicativo fechar, ou agora. Ele nunca reinicia sozinho. */
export function ligarVersao(
  ponte: Partial<DesktopStream>,
  { recados, aviso }: { recados: HTMLElement; aviso: Aviso },
  pagina?: Pagina,
): void {
  const { aoAtualizacaoPronta, instalarAtualizacao } = ponte;
  // Read once, as the notice is built: a broadcast that starts later does not change its text.
  const noAr = () => Boolean(pagina?.nucleo.pagina.estado.minhaTransmissao);

  async function reiniciar(): Promise<void> {
    const texto = pagina?.nucleo.perdas.agora('reiniciar');
    const sim =
      !texto || (await confirmar({ titulo: 'Reiniciar agora?', texto, botao: 'Reiniciar mesmo assim', perigo: true }));
    // A missing function, a rejection and a false answer all lead to the same notice. Refusing the
    // question ends quietly.
    if (sim && !(await instalarAtualizacao?.().catch(() => false))) {
      aviso('Não consegui reiniciar agora: a versão nova entra quando você fechar o app.', true);
    }
  }

  aoAtualizacaoPronta?.(({ versao }) => {
    const recado: HTMLElement = el(
      'div',
      { class: 'torrada-versao', role: 'status' },
      el('b', {}, `Quorbel ${versao} pronto`),
      el('p', {}, noAr() ? 'Entra quando você fechar o app.' : 'Reinicie para aplicar.'),
      botao('Reiniciar', reiniciar, { class: 'btn btn-primario' }),
      botaoDeIcone('Fechar', ICONES.fechar, () => recado.remove(), { class: 'icone-btn' }),
    );
    // Quem deixa o aplicativo aberto por dias pode receber outra antes de reiniciar: vale a última.
    recados.querySelector('.torrada-versao')?.remove();
    recados.append(recado);
  });
}
