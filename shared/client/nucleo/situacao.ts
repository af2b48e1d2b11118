/*
 * Puts a connection status line in the top bar and offers a reload when the server announces
 * another version. Status changes go straight from ligacao into the line; an announcement is first
 * compared with the version heard earlier, and its notice leads to atualizar, which asks perdas
 * what would be lost before reloading.
 */
import { botao, botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { confirmar } from '../ui/index.ts';
import type { Nucleo } from './nucleo.ts';

/** A linha que diz se a página fala com o servidor, e o recado de que há uma versão mais nova dele. */
export function ligarSituacao({ casca, ligacao, perdas }: Nucleo): void {
  const linha = el('span', { class: 'conexao', id: 'conexao', role: 'status' }, 'conectando');
  casca.topo.firstElementChild?.after(linha);
  ligacao.aoMudar((situacao) => {
    linha.textContent = situacao;
    linha.dataset.situacao = situacao;
  });

  async function atualizar(): Promise<void> {
    const texto = perdas.agora('atualizar');
    if (texto && !(await confirmar({ titulo: 'Atualizar agora?', texto, botao: 'Atualizar' }))) return;
    // Has to come before the reload, or beforeunload would ask again about what was just
    // confirmed.
    perdas.largar();
    location.reload();
  }

  function avisarVersao(versao: string): void {
    const recado = el(
      'div',
      { class: 'torrada-versao', role: 'status' },
      el('b', {}, `Nova versão do Quorbel${versao && ` (${versao})`}`),
      el('p', {}, 'Atualize quando quiser — esta continua funcionando.'),
      botao('Atualizar', atualizar, { class: 'btn btn-primario' }),
      botaoDeIcone('Depois', ICONES.fechar, () => recado.remove(), { class: 'icone-btn' }),
    );
    casca.recados.append(recado);
  }

  let carregada: string | null = null;
  let avisou = false;
  // Uma vez por página, e nada se recarrega sozinho.
  ligacao.ouvir('servidor:versao', ({ versao, gitSha }) => {
    const id = gitSha || versao;
    if (!id) return;
    // The first id heard becomes the baseline: '1' then '2' shows the notice, '1' again after a
    // reconnection does not.
    carregada ??= id;
    if (id === carregada || avisou) return;
    avisou = true;
    avisarVersao(versao);
  });
}
