import { botaoDeIcone, dizerNoBotao } from '../shared/client/botoes.ts';
import { el } from '../shared/client/dom.ts';
import { icone } from '../shared/client/icones.ts';
import type { DesktopStream } from './ponte.ts';

const desenho = (caminho: string): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10" width="10" height="10" fill="none" stroke="currentColor" aria-hidden="true"><path d="${caminho}"/></svg>`;
const MINIMIZAR = desenho('M0 5.5h10');
const MAXIMIZAR = desenho('M.5.5h9v9h-9z');
const RESTAURAR = desenho('M.5 2.5h7v7h-7zM2.5 2.5v-2h7v7h-2');
const FECHAR = desenho('m.5.5 9 9M9.5.5l-9 9');

function ligarBotoes({ minimizar, maximizar, fechar, maximizada, aoMudarEstado }: DesktopStream['janela']): void {
  const botao = (classe: string, dica: string, oQue: string, fazer: () => void) =>
    botaoDeIcone(dica, oQue, () => fazer(), { class: classe });
  const tamanho = botao('maximizar', 'Maximizar', MAXIMIZAR, maximizar);
  function pintar(cheia: boolean): void {
    dizerNoBotao(tamanho, cheia ? 'Restaurar' : 'Maximizar');
    tamanho.replaceChildren(icone(cheia ? RESTAURAR : MAXIMIZAR));
  }
  // A casca soma o que arrasta a janela e o que não arrasta na ordem da página: a faixa vem antes de tudo.
  document.body.before(el('div', { class: 'arrastar' }));
  const botoes = el(
    'div',
    { class: 'janela', role: 'group', 'aria-label': 'Janela' },
    botao('minimizar', 'Minimizar', MINIMIZAR, minimizar),
    tamanho,
    botao('fechar', 'Fechar (o Quorbel continua nos ícones ocultos)', FECHAR, fechar),
  );
  // Fora do corpo da página: um diálogo deixa tudo o que está nele à espera, e a janela responde sempre. Um que é do
  // próprio navegador, como o de uma chamada, só deixa responder o que está dentro dele.
  const porNaFrente = () => (document.querySelector('dialog:modal') ?? document.documentElement).append(botoes);
  porNaFrente();
  new MutationObserver((mudancas) => {
    const mexidos = mudancas.flatMap(({ addedNodes, removedNodes }) => [...addedNodes, ...removedNodes]);
    if (mexidos.some((no) => no instanceof HTMLDialogElement)) porNaFrente();
  }).observe(document.body, { childList: true });
  // O sistema também a maximiza, por um gesto ou uma tecla.
  aoMudarEstado(pintar);
  maximizada().then(pintar, () => {});
}

/** Escondida na bandeja, a página ainda se acha à vista e com o foco. Quem sabe é a casca. */
function seguirFoco({ naFrente, aoMudarFoco }: DesktopStream['notificacoes']): void {
  const temFoco = document.hasFocus.bind(document);
  let aFrente = true;
  document.hasFocus = () => aFrente && temFoco();
  function mudar(agora: boolean): void {
    if (agora === aFrente) return;
    aFrente = agora;
    // O aviso da casca chega depois do da própria página, que então perguntou cedo demais.
    window.dispatchEvent(new Event(agora ? 'focus' : 'blur'));
  }
  aoMudarFoco(mudar);
  naFrente().then(mudar, () => {});
}

/** A janela não tem moldura do sistema: os botões dela são desta página. */
export function ligarJanela({ janela, notificacoes }: Partial<DesktopStream>): void {
  if (janela) ligarBotoes(janela);
  if (notificacoes) seguirFoco(notificacoes);
}
