import type { Mensagem } from '../../../protocolo/registros.ts';
import { botao } from '../../botoes.ts';
import { el } from '../../dom.ts';
import { ICONES, icone } from '../../icones.ts';
import type { AcoesDoChat } from './acoes.ts';
import { abrirMenuDaMensagem } from './menu.ts';

const REACOES_RAPIDAS = ['👍', '😂', '❤️'] as const;

/**
 * O que se faz com a mensagem num clique. Só aparece o que a pessoa pode; o servidor confere de novo. Onde falta lugar,
 * o estilo deixa os botões de sempre e o que abre o menu com os outros.
 */
export function criarBarra(m: Mensagem, acoes: AcoesDoChat): HTMLElement {
  const minha = acoes.euId() === m.usuario_id;
  const fixada = m.fixada_em !== null;
  const acao = (dica: string, conteudo: Node | string, aoClicar: (evento: MouseEvent) => void, classe = '') =>
    botao(conteudo, aoClicar, { class: `msg-acao ${classe}`.trim(), title: dica, 'aria-label': dica });
  const escolher = () => acoes.escolherEmoji(reagir, (emoji) => acoes.reagir(m, emoji));
  const reagir = acao('Adicionar reação', icone(ICONES.reagir), escolher, 'rara');
  const mais = acao('Mais ações', icone(ICONES.mais), () => abrirMenuDaMensagem(m, mais, acoes), 'mais');
  const botoes = el(
    'div',
    // Ela vai de uma mensagem à outra dentro de uma região que se lê em voz alta quando muda.
    { role: 'toolbar', 'aria-label': 'Ações da mensagem', 'aria-live': 'off' },
    ...REACOES_RAPIDAS.map((emoji) => acao(`Reagir com ${emoji}`, emoji, () => acoes.reagir(m, emoji), 'rapida')),
    reagir,
    acoes.podeEscrever() && acao('Responder', icone(ICONES.responder), () => acoes.responder(m)),
    acoes.podeFixar() &&
      acao(
        fixada ? 'Desafixar' : 'Fixar mensagem',
        icone(ICONES.fixar),
        () => acoes.fixar(m, !fixada),
        fixada ? 'rara ligado' : 'rara',
      ),
    minha && !m.enquete && acoes.podeEscrever() && acao('Editar', icone(ICONES.editar), () => acoes.editar(m), 'rara'),
    (minha || acoes.podeModerar()) &&
      acao(
        'Apagar (segure Shift para apagar sem perguntar)',
        icone(ICONES.lixeira),
        ({ shiftKey }) => acoes.apagar(m, { semPerguntar: shiftKey }),
        'rara perigo',
      ),
    mais,
  );
  return el('div', { class: 'msg-acoes' }, botoes);
}
