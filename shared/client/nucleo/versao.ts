/*
 * Shows a toast in the given container when the server announces a build other than the first one
 * this page heard of. The returned function takes each announcement, and reloading is left to a
 * button.
 */
import { el } from '../dom.ts';
import type { Anuncios } from '../protocolo/tempo-real.ts';

/** Avisa, uma vez por página, que o servidor já tem uma versão mais nova. Nada se recarrega sozinho. */
export function criarAvisoDeVersao(torradas: HTMLElement) {
  let carregada: string | null = null;
  let avisou = false;

  function avisar(versao: string): void {
    const fechar = () => aviso.remove();
    const aviso = el(
      'div',
      { class: 'torrada torrada-versao', role: 'status' },
      el('b', {}, `Nova versão do Quorbel${versao && ` (${versao})`}`),
      el('p', {}, 'Atualize quando quiser — esta continua funcionando.'),
      el('button', { type: 'button', class: 'btn btn-primario', onclick: () => location.reload() }, 'Atualizar'),
      el(
        'button',
        { type: 'button', class: 'icone-btn', title: 'Depois', 'aria-label': 'Depois', onclick: fechar },
        '✕',
      ),
    );
    torradas.append(aviso);
  }

  return function aoSaberVersao({ versao, gitSha }: Anuncios['servidor:versao']): void {
    const id = gitSha || versao;
    if (!id) return;
    // The first identifier heard stands for the running page: after "a1", "a1", "b2", only the
    // third call gets as far as the toast.
    carregada ??= id;
    if (id === carregada || avisou) return;
    avisou = true;
    avisar(versao);
  };
}
