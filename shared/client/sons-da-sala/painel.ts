/*
 * Opens a room's sound panel as a popover and keeps it in step with the list. A list the caller
 * already holds is drawn at once, while ler fetches the current one. Additions, deletions and
 * lists pushed through receber go through mudar, which replaces lista, hands it to aoLer and
 * redraws. Redrawing swaps just the part that shows the sounds, so the volume slider and the form
 * survive. The returned handle lets the caller ask whether the panel is still open and refresh it.
 */
import type { Som } from '../../protocolo/registros.ts';
import type { SonsDaSala } from '../../protocolo/rotas.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el, refazer } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { criarFormulario } from './formulario.ts';
import type { Reprodutor } from './reprodutor.ts';

const DESARMAR_MS = 2500;

interface OpcoesDoPainel {
  salaId: string;
  /** A lista que esta página já leu, até a de agora chegar. */
  guardada: SonsDaSala | undefined;
  reprodutor: Reprodutor;
  /**
   * Called after a fetch and after local changes alike, so the caller's copy can serve as guardada
   * next time.
   */
  aoLer: (lista: SonsDaSala) => void;
}

/** Os sons da sala da chamada: um clique toca para todos no canal, e quem cuida da sala põe e tira. */
export function abrirPainelDeSons(
  nucleo: Nucleo,
  ancora: HTMLElement,
  { salaId, guardada, reprodutor, aoLer }: OpcoesDoPainel,
) {
  const { pedir, popover, ligacao, tentar } = nucleo;
  const caminho = `/salas/${encodeURIComponent(salaId)}/sons` as const;
  // Undefined until a first list is known; until then desenhar and mudar do nothing.
  let lista = guardada;

  const dicaDeParar = 'Parar os sons que estão tocando para você';
  const parar = botao('Parar', reprodutor.parar, { class: 'btn-link perigo sons-parar', title: dicaDeParar });
  const nota = (texto: string) => el('p', { class: 'sons-vazio', role: 'status' }, texto);
  const grade = el('div', { class: 'sons-grade' });
  const porcento = el('span');
  // The slider counts 0 to 100 and the player 0 to 1: a volume of 0.35 shows as 35 and goes back
  // as 0.35.
  const volume = el('input', {
    type: 'range',
    min: 0,
    max: 100,
    value: Math.round(reprodutor.volume() * 100),
    'aria-label': 'Volume dos sons',
    oninput() {
      reprodutor.definirVolume(volume.valueAsNumber / 100);
      mostrarVolume();
    },
  });
  const mostrarVolume = () => {
    porcento.textContent = `${volume.value}%`;
  };
  mostrarVolume();
  const regua = el(
    'label',
    { class: 'voz-popover-vol sons-volume', title: 'Volume dos sons (só para você)' },
    el('span', { class: 'sons-vol-icone' }, icone(ICONES.volume)),
    volume,
    porcento,
  );
  // The loading note has to be the last child, because the first drawing and a failed read both
  // replace whatever is last. The tabindex lets code focus the box without adding a tab stop.
  const caixa = el(
    'div',
    {
      class: 'voz-popover sons-popover',
      role: 'dialog',
      'aria-label': 'Sons da sala',
      tabindex: -1,
    },
    el('div', { class: 'sons-topo' }, el('b', {}, 'Sons da sala'), parar),
    nota('Carregando…'),
  );
  let formulario: HTMLElement | null = null;

  // Nothing plays here: this just asks the server, and the sound starts when its 'som:tocar' event
  // reaches the page.
  const tocar = ({ id }: Som) => tentar(ligacao.perguntar('som:tocar', { somId: id }), 'Não consegui tocar o som.');

  /** O primeiro clique só arma; o segundo apaga. */
  function botaoDeApagar({ id, nome }: Som): HTMLElement {
    let desarmar: ReturnType<typeof setTimeout> | undefined;
    const rotular = (armado: boolean) => {
      apagar.classList.toggle('armado', armado);
      apagar.title = armado ? 'Clique de novo para apagar' : 'Apagar som';
      apagar.ariaLabel = `${apagar.title}: ${nome}`;
    };
    async function aoClicar(): Promise<void> {
      if (!apagar.classList.contains('armado')) {
        rotular(true);
        // The trailing false is passed to rotular, which disarms the button if no second click
        // comes in 2.5 s.
        desarmar = setTimeout(rotular, DESARMAR_MS, false);
        return;
      }
      // Otherwise the timer could change the label while the deletion is under way.
      clearTimeout(desarmar);
      apagar.disabled = true;
      const apagado = await tentar(pedir('DELETE', `${caminho}/${id}`));
      apagar.disabled = false;
      // Success redraws the grid without this sound, so the button is gone and focus falls to the
      // box. After a failure the button stays, disarmed, and can take focus back.
      if (apagado) mudar((sons) => sons.filter((som) => som.id !== id));
      else rotular(false);
      // O botão levou o foco com ele.
      if (document.activeElement === document.body) (apagar.isConnected ? apagar : caixa).focus();
    }
    const apagar = botao(icone(ICONES.fechar), aoClicar, { class: 'som-apagar' });
    rotular(false);
    return apagar;
  }
  const desenharSom = (som: Som, podeGerenciar: boolean) =>
    el(
      'div',
      { class: 'som-item' },
      el(
        'button',
        {
          type: 'button',
          class: 'som-btn',
          title: 'Tocar para todos no canal',
          'data-id': som.id,
          onclick: () => tocar(som),
        },
        el('span', { class: 'som-emoji' }, som.emoji),
        el('span', { class: 'som-nome' }, som.nome),
      ),
      podeGerenciar && botaoDeApagar(som),
    );

  function desenhar(): void {
    if (!lista) return;
    const { sons, podeGerenciar, limites } = lista;
    const nenhum = podeGerenciar
      ? 'Nenhum som ainda. Adicione o primeiro aqui embaixo.'
      : 'Nenhum som ainda. Só o dono ou um admin da sala pode adicionar.';
    // An empty list leaves the grid untouched, since a note takes its place.
    if (sons.length > 0)
      refazer(
        grade,
        sons.map((som) => desenharSom(som, podeGerenciar)),
      );
    const corpo = sons.length > 0 ? grade : nota(nenhum);
    // The same form is reused while the person may manage sounds, which keeps what was typed.
    // Losing that right discards it.
    if (podeGerenciar) formulario ??= criarFormulario(nucleo, { caminho, limites, aoAdicionar });
    else formulario = null;
    // Só a lista se troca: o que se escreve no formulário continua onde está.
    if (!caixa.contains(regua)) caixa.lastElementChild?.replaceWith(corpo, regua);
    else if (regua.previousElementSibling !== corpo) regua.previousElementSibling?.replaceWith(corpo);
    // The form's place is right after the slider, so when there is no form, whatever follows the
    // slider is an old one to remove.
    if (formulario && !formulario.isConnected) regua.after(formulario);
    else if (!formulario) regua.nextElementSibling?.remove();
    popover.reposicionar();
  }
  /** O aviso do servidor só vem à sala que está na tela, e a chamada pode ser de outra. */
  function mudar(comSons: (sons: readonly Som[]) => Som[]): void {
    // A change that comes before the first list is dropped: there are no limits or permissions to
    // join it to.
    if (!lista) return;
    lista = { ...lista, sons: comSons(lista.sons) };
    aoLer(lista);
    desenhar();
  }
  // The server's notice may have brought the same sound already; removing its id first avoids
  // showing it twice.
  const aoAdicionar = (novo: Som) => mudar((sons) => [...sons.filter(({ id }) => id !== novo.id), novo]);

  async function ler(): Promise<void> {
    try {
      lista = await pedir('GET', caminho);
      aoLer(lista);
      desenhar();
    } catch (erro) {
      // lista keeps its value when the request fails, so a list already on screen stays and the
      // error shows only in place of the loading note.
      if (!lista) caixa.lastElementChild?.replaceWith(nota(textoDaFalha(erro)));
    }
  }

  // Runs once here and again from the player's change callback, through the returned handle.
  const mostrarParar = () => {
    parar.hidden = !reprodutor.tocando();
  };
  mostrarParar();
  // Opened before drawing, because desenhar repositions the popover at its end.
  popover.abrir(caixa, ancora, { lado: 'acima' });
  desenhar();
  caixa.focus();
  // Not awaited: the handle returns at once, and ler deals with its own failures.
  ler();

  return {
    salaId,
    // Compares with this box, so another popover being open counts as closed.
    aberto: () => popover.aberto() === caixa,
    fechar: popover.fechar,
    mostrarParar,
    /** Os sons da sala mudaram. */
    receber: (sons: Som[]) => mudar(() => sons),
  };
}

export type PainelDeSons = ReturnType<typeof abrirPainelDeSons>;
