/*
 * Puts the feedback button in the top bar and keeps it in step with the account. Server events
 * only write to the shared state; the observer of 'eu' then repaints the button, so its mark has a
 * single source. A click loads the screen it needs on demand, the inbox for the founder and the
 * form for everyone else.
 */
import { botao, dizerNoBotao } from '../botoes.ts';
import { el } from '../dom.ts';
import { icone, svgIcone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { anunciar, modal, type OpcoesDoModal } from '../ui/index.ts';

const LAMPADA = svgIcone(
  '<path d="M9.5 17.5h5M10 20.5h4M8.5 14.5a5.5 5.5 0 1 1 7 0c-.7.6-1 1.3-1 2.2v.8h-5v-.8c0-.9-.3-1.6-1-2.2z"/>',
);

/** O caminho até quem faz o Quorbel. Na conta de quem o fundou, o mesmo botão abre o que chegou. */
export function ligarFeedback(nucleo: Nucleo): void {
  const { pagina, ligacao, casca, trazer } = nucleo;
  const { estado, mudar } = pagina;
  const atalho = botao([icone(LAMPADA), el('span', { class: 'rotulo' }, 'Feedback')], abrir, {
    class: 'topo-acao',
    id: 'btn-feedback',
  });
  casca.acoesDoTopo.append(atalho);

  /** Na primeira vez o código ainda vem, e um segundo clique abriria outro igual. */
  let abrindo = false;
  async function abrir(): Promise<void> {
    if (abrindo) return;
    abrindo = true;
    if (estado.eu?.fundador) await (await trazer(import('./caixa.ts')))?.abrirCaixa(nucleo);
    else (await trazer(import('./formulario.ts')))?.abrirFormulario(nucleo);
    abrindo = false;
  }

  function pintar(): void {
    // For anyone but the founder the count is zero, so no mark appears.
    const novos = estado.eu?.fundador ? estado.eu.feedbacksNovos : 0;
    atalho.classList.toggle('tem-novidade', novos > 0);
    dizerNoBotao(atalho, novos > 0 ? `Feedback e ideias — ${novos} para ler` : 'Feedback e ideias');
  }
  pintar();
  pagina.observar(['eu'], pintar);

  ligacao.ouvir('feedback:novos', ({ novos }) => {
    // A new object with just the count changed; without an account there is nothing to update.
    if (estado.eu) mudar({ eu: { ...estado.eu, feedbacksNovos: novos } });
  });
  ligacao.ouvir('feedback:parceiro', ({ usuario }) => {
    // Must be worked out before mudar replaces the old account: afterwards the tag would look
    // already held, and no dialog would open.
    const ganhou = usuario.parceiro && !estado.eu?.parceiro;
    mudar({ eu: usuario });
    if (!ganhou) return;
    const dialogo: OpcoesDoModal = {
      titulo: '🤝 Você agora é Feedback Parceiro!',
      sub: 'O criador do Quorbel leu e gostou do seu feedback. A tag Feedback Parceiro já aparece ao lado do seu nome para todo mundo. Obrigado por ajudar!',
      acoes: [{ texto: 'Fechar', classe: 'btn-primario', aoClicar: (fechar) => fechar() }],
    };
    anunciar(async () => (aoFechar) => modal({ ...dialogo, aoFechar }));
  });
}
