/*
 * Fills the tab where a role gets its name, its colour and its own group in the member list. Each
 * control writes to the shared draft through `mudar`, and `acompanhar` brings the draft back to
 * the controls. The fields start blank and get their values from the first `acompanhar`, the same
 * function that is returned for later changes.
 */
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { campoTexto, marcarUm } from '../ui/index.ts';
import type { Aba } from './edicao.ts';
import { interruptor } from './pecas.ts';

const NOME_MAX = 32;
/**
 * A colour input cannot be empty, so this stands in it while the role has no colour or uses a
 * ready one for the button's look.
 */
const COR_INICIAL = '#7c5cff';
/** As claras e, embaixo de cada uma, a escura. */
const CORES = [
  ...['#1abc9c', '#2ecc71', '#3498db', '#9b59b6', '#e91e63', '#f1c40f', '#e67e22', '#e74c3c', '#95a5a6', '#607d8b'],
  ...['#11806a', '#1f8b4c', '#206694', '#71368a', '#ad1457', '#c27c0e', '#a84300', '#992d22', '#979c9f', '#546e7a'],
];

/** Como o cargo aparece: o nome, a cor e se quem o tem fica num grupo à parte. */
export const abaExibicao: Aba = (area, { escrito, mudar, pode }) => {
  const { campo, input } = campoTexto('Nome do cargo', '', undefined, NOME_MAX);
  input.addEventListener('input', () => mudar({ nome: input.value }));

  function escolher(cor: string | null): void {
    mudar({ cor });
    // `mudar` repaints the title and the column but not this tab, so the check mark has to be
    // moved here.
    acompanhar();
  }
  const amostra = (cor: string | null, dica: string, classe: string) =>
    el('button', {
      type: 'button',
      class: classe,
      title: dica,
      'aria-label': dica,
      style: cor && `--cor:${cor}`,
      onclick: () => escolher(cor),
    });
  const semCor = amostra(null, 'Padrão (sem cor)', 'cor cor-grande');
  const prontas = CORES.map((cor) => ({ cor, botao: amostra(cor, cor, 'cor') }));
  const dicaLivre = 'Escolher qualquer cor';
  const seletor = el('input', { type: 'color', 'aria-label': dicaLivre, oninput: () => escolher(seletor.value) });
  const livre = el('label', { class: 'cor cor-grande', title: dicaLivre }, seletor);

  const { marca: separar, linha: linhaSeparar } = interruptor(
    'Mostrar separado dos outros membros',
    'Quem tem este cargo aparece num grupo próprio na lista de membros, quando está online.',
    (ligado) => mudar({ separar: ligado }),
  );
  const grade = el('div', { class: 'cores-grade' }, ...prontas.map(({ botao }) => botao));
  const cores = el('div', { class: 'cores', 'aria-label': 'Cor do cargo' }, semCor, livre, grade);
  area.append(
    campo,
    el('hr', { class: 'divisa' }),
    el('b', {}, 'Cor do cargo'),
    el('p', { class: 'dica' }, 'Os membros usam a cor do cargo mais alto que tiverem.'),
    cores,
    el('hr', { class: 'divisa' }),
    linhaSeparar,
  );

  /** Só muda o que está diferente: o campo em que se escreve e o seletor aberto ficam como estão. */
  function acompanhar(): void {
    const { nome, cor, separar: separado } = escrito();
    // Assigning the value again could move the cursor of whoever is typing.
    if (input.value !== nome) input.value = nome;
    if (seletor.value !== (cor ?? COR_INICIAL)) seletor.value = cor ?? COR_INICIAL;
    // The picker gives lowercase hex like that of `CORES`, so choosing "#3498db" there marks the
    // ready swatch, while "#123456" counts as another colour.
    const outraCor = cor !== null && !CORES.includes(cor);
    livre.style.setProperty('--cor', outraCor ? cor : COR_INICIAL);
    // Takes out the icon of the previous call, or they would pile up.
    livre.querySelector('svg')?.remove();
    livre.prepend(icone(outraCor ? ICONES.check : ICONES.editar));
    separar.checked = separado;
    for (const controle of [input, semCor, seletor, separar, ...prontas.map(({ botao }) => botao)]) {
      controle.disabled = !pode();
    }
    // Undefined for a colour outside the ready ones: no button gets the mark, and the check goes
    // on `livre`, which is a label and stays out of the loop below.
    const escolhida = cor === null ? semCor : prontas.find((pronta) => pronta.cor === cor)?.botao;
    marcarUm(cores, escolhida);
    for (const botao of cores.querySelectorAll('button')) {
      botao.replaceChildren(...(botao === escolhida ? [icone(ICONES.check)] : []));
    }
  }
  acompanhar();
  return acompanhar;
};
