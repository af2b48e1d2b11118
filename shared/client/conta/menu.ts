/*
 * Builds the popover of the person's own account as an element that is returned, not placed on the
 * page. It stores and sends nothing itself: choices leave through the callbacks in OpcoesDoMenu.
 * What it shows is read once from eu and grupos, so a change of status or name needs a new menu to
 * appear.
 */
import type { ContaPropria, StatusEscolhido } from '../../protocolo/registros.ts';
import type { PessoaComFoto } from '../avatares.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES_CONTA, icone } from '../icones.ts';
import type { Avatar } from '../nucleo/nucleo.ts';
import { bolinha, info, STATUS } from '../presenca.ts';
import { marcarUm } from '../ui/index.ts';

export interface LinhaDaConta {
  icone: keyof typeof ICONES_CONTA;
  texto: string;
  /** Como está agora. */
  detalhe?: string;
  selo?: string;
  /** Corre com o menu já fechado. */
  aoClicar: () => unknown;
}

interface OpcoesDoMenu {
  eu: ContaPropria;
  avatar: Avatar;
  pintarCapa: (faixa: HTMLElement, pessoa: PessoaComFoto) => HTMLElement;
  /**
   * Choosing a status does not call fechar here, unlike the rows in grupos; closing is left to
   * this callback.
   */
  aoEscolherStatus: (status: StatusEscolhido) => void;
  copiarCodigo: () => void;
  grupos: readonly (readonly LinhaDaConta[])[];
  fechar: () => void;
}

/**
 * The wrapper passes no arguments on, so a click event never reaches the action. false and
 * undefined are accepted so that optional parts can be written in place with &&.
 */
const linha = (classe: string, aoClicar: () => unknown, ...conteudo: (Node | string | false | undefined)[]) =>
  botao(conteudo, () => aoClicar(), { class: classe });

function cabeca({ eu, avatar, copiarCodigo }: OpcoesDoMenu): HTMLElement {
  const foto = avatar(eu);
  foto.append(bolinha(eu.status));
  // With no code the && stops early and no copy button is built.
  const codigo =
    eu.codigo &&
    el(
      'button',
      { type: 'button', title: 'Copiar o seu código', onclick: () => copiarCodigo() },
      `#${eu.codigo}`,
      icone(ICONES_CONTA.copiar),
    );
  return el(
    'div',
    { class: 'conta-cabeca' },
    foto,
    el('span', { class: 'conta-quem' }, el('b', {}, eu.usuario), codigo),
  );
}

/** O status de agora e, quando se pede, os outros. */
function escolhaDeStatus({ eu, aoEscolherStatus }: OpcoesDoMenu): HTMLElement {
  const opcoes = STATUS.map(({ id, nome, descricao }) =>
    linha(
      'linha conta-status',
      () => aoEscolherStatus(id),
      bolinha(id),
      el('span', {}, nome),
      el('small', {}, descricao),
    ),
  );
  const todos = el('div', { 'aria-label': 'Status', hidden: true }, ...opcoes);
  // opcoes keeps the order of STATUS, so the index found in one is valid in the other: a match at
  // index 2 marks opcoes[2].
  marcarUm(todos, opcoes[STATUS.findIndex(({ id }) => id === eu.status)]);
  const atual = linha(
    'linha',
    () => {
      // ariaExpanded holds a string, hence the comparison with 'true'. On the first click it is
      // 'false', so abrir is true and the list loses hidden.
      const abrir = atual.ariaExpanded !== 'true';
      atual.ariaExpanded = String(abrir);
      todos.hidden = !abrir;
    },
    bolinha(eu.status),
    el('span', {}, info(eu.status).nome),
    icone(ICONES_CONTA.seta),
  );
  atual.ariaExpanded = 'false';
  return el('div', { class: 'conta-grupo' }, atual, todos);
}

/** O menu da própria conta: quem sou, como apareço, e o que se muda nela. Cada abertura faz um novo. */
export function criarMenuConta(opcoes: OpcoesDoMenu): HTMLElement {
  const { eu, pintarCapa, grupos, fechar } = opcoes;
  // Only undefined leaves out the badge or the detail; an empty string would still create its
  // element.
  const desenhar = ({ icone: desenho, texto, detalhe, selo, aoClicar }: LinhaDaConta) =>
    linha(
      'linha',
      () => {
        fechar();
        aoClicar();
      },
      icone(ICONES_CONTA[desenho]),
      el('span', {}, texto),
      selo !== undefined && el('span', { class: 'etiqueta' }, selo),
      detalhe !== undefined && el('small', {}, detalhe),
    );
  return el(
    'section',
    { class: 'voz-popover conta', role: 'dialog', 'aria-label': 'Sua conta', tabindex: -1 },
    pintarCapa(el('div', { class: 'capa' }), eu),
    cabeca(opcoes),
    escolhaDeStatus(opcoes),
    ...grupos.map((linhas) => el('div', { class: 'conta-grupo' }, ...linhas.map(desenhar))),
  );
}
