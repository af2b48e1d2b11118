/*
 * Opens the dialog of a running event, with its rule, its prize and the person's progress. Name,
 * texts and deadline come from the event received and are written once. The progress bar is drawn
 * from the shared page state and redrawn whenever that state changes, until the dialog closes and
 * stops observing.
 */
import type { Evento } from '../../protocolo/registros.ts';
import { especialPorId } from '../../regras/fundos.ts';
import { XP_POR_MINUTO } from '../../regras/niveis.ts';
import { criarPalco, nomeDePresente } from '../bordas.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';
import { colorir } from './cores.ts';
import { caminho, falta, meta, quando } from './textos.ts';

/** O evento que está rolando: a regra, o prêmio na foto da pessoa e o quanto ela já fez. */
export function abrirEvento(
  nucleo: Nucleo,
  evento: Evento,
  { gerenciar, aoFechar }: { gerenciar: () => void; aoFechar?: () => void },
): void {
  const { pagina } = nucleo;
  const { estado } = pagina;
  const { nome, descricao, enfeite, icone, fim, minutos } = evento;
  // The prize may no longer be in the catalogue. Then the text says just "o prêmio", the border's
  // name is left out and the stage takes the event's colour.
  const borda = especialPorId(evento.premio);
  const oPremio = borda ? `a ${nomeDePresente(borda)}` : 'o prêmio';

  const cheio = el('div', { class: 'nivel-barra-cheio evento-barra-cheio' });
  const legenda = el('small', { class: 'nivel-barra-legenda' });
  // Created empty and filled later: as a status region, it lets screen readers announce the
  // completion when the text appears.
  const feito = el('p', { class: 'evento-feito', role: 'status' });
  function pintar(): void {
    // Here agora is the event now in the state, not a time. It is read again at each painting
    // because the state object is replaced, not changed in place.
    const { evento: agora, progresso } = estado.evento;
    // Se ele acabou com a janela aberta, fica o que a pessoa fez.
    if (agora?.id !== evento.id) return;
    // With a goal of 60 minutes and 900 seconds done, the bar goes to 25%.
    const { pct, legenda: texto } = caminho(agora.minutos, progresso);
    cheio.style.width = `${pct}%`;
    legenda.textContent = texto;
    feito.textContent = progresso?.concluido ? '✅ Você completou o evento! A borda já é sua.' : '';
  }
  pintar();
  // The first painting is done by hand above; from here on, changes to the 'evento' key repaint
  // it.
  const parar = pagina.observar(['evento'], pintar);

  // The remaining time is computed once, at opening, and does not count down while the dialog is
  // open.
  const conteudo = el(
    'div',
    { class: 'evento' },
    el(
      'div',
      { class: 'evento-faixa' },
      enfeite && el('span', { class: 'evento-enfeite', 'aria-hidden': 'true' }, enfeite),
      el('b', {}, nome),
      descricao && el('p', {}, descricao),
      el('span', { class: 'evento-prazo' }, `Termina em ${falta(fim - Date.now())} (${quando(fim)})`),
    ),
    criarPalco(nucleo, borda, borda?.cor || evento.cor),
    borda && el('b', {}, nomeDePresente(borda)),
    el(
      'p',
      { class: 'dica' },
      `Fique ${meta(minutos)} em qualquer canal de voz até ${quando(fim)} e ganhe ${oPremio}. Cada minuto vale ${XP_POR_MINUTO} XP do evento.`,
    ),
    el(
      'div',
      { class: 'nivel-barra evento-barra' },
      el('div', { class: 'nivel-barra-trilho', 'aria-hidden': 'true' }, cheio),
      legenda,
    ),
    feito,
  );
  colorir(conteudo, evento);
  modal({
    titulo: `${icone} Evento`,
    conteudo,
    acoes: [
      ...(estado.eu?.fundador
        ? [
            {
              texto: '⚙️ Gerenciar eventos',
              aoClicar(fechar: () => void) {
                fechar();
                gerenciar();
              },
            },
          ]
        : []),
      { texto: 'Fechar', aoClicar: (fechar) => fechar() },
    ],
    // Without parar, the observer would go on painting elements that have left the page. The
    // caller's own callback is optional and runs after it.
    aoFechar() {
      parar();
      aoFechar?.();
    },
  });
}
