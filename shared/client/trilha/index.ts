import { gravarLocal, lerLocal } from '../chat/ajudantes.ts';
import { el, refazer } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { SalaNaTrilha } from '../protocolo/rotas.ts';
import type { Aviso, MenuDeContexto } from '../ui/index.ts';
import { criarCartao, type OpcoesDoCartao } from './cartao.ts';
import { criarNaoLidas } from './nao-lidas.ts';

export const ORDEM_KEY = 'quorbel.salas.ordem';
export const MUDAS_KEY = 'quorbel.salas.mudas';
const MIGRADO_KEY = 'quorbel.salas.mudas.migrado';

export interface OpcoesDaTrilha extends Omit<OpcoesDoCartao, 'nomeDe'> {
  lista: HTMLElement;
  /** Os registros das salas; a trilha anota neles o que muda. */
  obterSalas: () => SalaNaTrilha[];
  salaAtual: () => string | null;
  canalAtual: () => string | null;
  pintarIcone: (bolha: HTMLElement, sala: SalaNaTrilha) => void;
  aoAbrir: (salaId: string) => void;
  /** O ponteiro pousou numa sala; dá tempo de buscá-la antes do clique. */
  aoPassar: (salaId: string) => void;
  /** Guarda na conta o silêncio de uma sala. */
  aoSilenciar: (salaId: string, muda: boolean) => void;
  aoMudarNaoLidas: () => void;
  menu: MenuDeContexto;
  aviso: Aviso;
}

const lerIds = (chave: string): string[] => {
  const ids = lerLocal<unknown>(chave, []);
  return Array.isArray(ids) ? ids : [];
};

/** Até um limite o número; depois dele, o limite e um "+". */
export const ate = (maximo: number, quantos: number): string => (quantos > maximo ? `${maximo}+` : String(quantos));

/** A coluna com uma bolha por sala: a ordem, o silêncio, o que há por ler e quem está na voz. */
export function criarTrilha(opcoes: OpcoesDaTrilha) {
  const { lista, obterSalas, salaAtual, canalAtual, pintarIcone, aoAbrir, aoPassar, menu, aviso } = opcoes;
  const { aoSilenciar, aoMudarNaoLidas } = opcoes;
  let ordem = lerIds(ORDEM_KEY);
  let mudas = new Set(lerIds(MUDAS_KEY));
  const naoLidas = criarNaoLidas({ canalNaTela: (salaId) => (salaId === salaAtual() ? canalAtual() : null) });

  const salaDe = (salaId: string) => obterSalas().find(({ id }) => id === salaId);
  const bolhaDe = (salaId: string) => lista.querySelector<HTMLElement>(`[data-sala-id="${CSS.escape(salaId)}"]`);
  const estaMuda = (salaId: string) => mudas.has(salaId);
  const nomeDe = (salaId: string) => `${salaDe(salaId)?.nome ?? ''}${estaMuda(salaId) ? ' (silenciada)' : ''}`;
  const cartao = criarCartao({ ...opcoes, nomeDe });

  /** Na ordem que a pessoa escolheu; as salas novas vão para o fim. */
  function ordenadas(): SalaNaTrilha[] {
    const lugarDe = ({ id }: SalaNaTrilha) => (ordem.includes(id) ? ordem.indexOf(id) : ordem.length);
    return obterSalas().toSorted((uma, outra) => lugarDe(uma) - lugarDe(outra));
  }

  /** O silêncio é da conta. O que um aparelho antigo guardava só para si sobe para ela uma vez. */
  function sincronizarMudas(): void {
    const salas = obterSalas();
    if (salas.length === 0) return;
    if (lerLocal(MIGRADO_KEY, null) === null) {
      for (const sala of salas.filter(({ id, silenciada }) => estaMuda(id) && !silenciada)) {
        sala.silenciada = 1;
        aoSilenciar(sala.id, true);
      }
      gravarLocal(MIGRADO_KEY, 1);
    }
    mudas = new Set(salas.filter(({ silenciada }) => silenciada).map(({ id }) => id));
    gravarLocal(MUDAS_KEY, [...mudas]);
  }

  function definirMuda(salaId: string, muda: boolean): void {
    const sala = salaDe(salaId);
    if (sala) sala.silenciada = muda ? 1 : 0;
    aoSilenciar(salaId, muda);
    desenhar();
  }

  function abrirMenu({ id, nome }: SalaNaTrilha, evento: MouseEvent): void {
    evento.preventDefault();
    cartao.fechar();
    const muda = estaMuda(id);
    const alternar = () => {
      definirMuda(id, !muda);
      aviso(muda ? `Sons de "${nome}" reativados.` : `"${nome}" silenciada.`);
    };
    const texto = muda ? '🔔 Reativar sons desta sala' : '🔕 Silenciar sala';
    const aberto = menu.abrir([{ texto, aoClicar: alternar }], evento.clientX, evento.clientY);
    // Aberto pelo teclado, continua no teclado.
    if (evento.button !== 2) aberto.querySelector('button')?.focus();
  }

  function pintarNaoLidas(bolha: HTMLElement, salaId: string): void {
    const total = estaMuda(salaId) ? 0 : naoLidas.daSala(salaId);
    // Na sala aberta os números estão ao lado dos canais.
    const comNumero = total > 0 && salaId !== salaAtual();
    bolha.classList.toggle('nao-lida', total > 0);
    bolha.classList.toggle('com-badge', comNumero);
    bolha.querySelector('.bolha-badge')?.remove();
    if (comNumero) bolha.append(el('span', { class: 'bolha-badge bolha-extra' }, ate(99, total)));
  }

  function pintarVoz(bolha: HTMLElement, emVoz: number): void {
    bolha.querySelector('.bolha-voz')?.remove();
    if (emVoz === 0) return;
    const title = emVoz === 1 ? '1 pessoa em voz' : `${emVoz} pessoas em voz`;
    bolha.append(el('span', { class: 'bolha-voz bolha-extra', title }, icone(ICONES.volume), ate(9, emVoz)));
  }

  /** A bolha clicada, até o ponteiro sair dela: o cartão cobriria o nome da sala que acabou de abrir. */
  let clicada: string | null = null;

  function desenharBolha(sala: SalaNaTrilha): HTMLElement {
    const { id } = sala;
    const aberta = id === salaAtual();
    const bolha = el('button', {
      type: 'button',
      class: ['bolha', aberta && 'ativa', estaMuda(id) && 'muda'].filter(Boolean).join(' '),
      'data-sala-id': id,
      'data-id': id,
      'aria-label': nomeDe(id),
      'aria-current': aberta && 'true',
      onpointerenter: ({ pointerType }: PointerEvent) => {
        if (pointerType !== 'touch' && id !== clicada) cartao.abrir(bolha, id);
        aoPassar(id);
      },
      onpointerleave: () => {
        clicada = null;
        cartao.fechar();
      },
      onclick: () => {
        clicada = id;
        cartao.fechar();
        if (id !== salaAtual()) aoAbrir(id);
      },
      oncontextmenu: (evento: MouseEvent) => abrirMenu(sala, evento),
    });
    pintarIcone(bolha, sala);
    pintarVoz(bolha, sala.emVoz);
    pintarNaoLidas(bolha, id);
    return bolha;
  }

  function desenhar(): void {
    sincronizarMudas();
    cartao.fechar();
    for (const sala of obterSalas()) naoLidas.receber(sala);
    refazer(lista, ordenadas().map(desenharBolha));
    aoMudarNaoLidas();
  }

  function mudouNaoLidas(salaId: string): void {
    const bolha = bolhaDe(salaId);
    if (bolha) pintarNaoLidas(bolha, salaId);
    aoMudarNaoLidas();
  }

  // Fecha o cartão quando a coluna rola ou a janela perde o foco.
  document.addEventListener(
    'scroll',
    ({ target }) => {
      if (target instanceof Node && target.contains(lista)) cartao.fechar();
    },
    { capture: true, passive: true },
  );
  window.addEventListener('blur', cartao.fechar);

  return {
    desenhar,
    estaMuda,
    definirMuda,
    ordenadas,
    /** Muda uma sala de lugar na coluna deste aparelho. */
    moverPara(salaId: string, indice: number): void {
      const ids = ordenadas()
        .map(({ id }) => id)
        .filter((id) => id !== salaId);
      ids.splice(Math.max(indice, 0), 0, salaId);
      ordem = ids;
      gravarLocal(ORDEM_KEY, ordem);
    },
    /** Uma conversa direta tem a sua própria contagem, fora da trilha. */
    marcarNaoLida(salaId: string, canalId: string | null): void {
      if (!canalId || !salaDe(salaId)) return;
      naoLidas.marcar(salaId, canalId);
      mudouNaoLidas(salaId);
    },
    lido(salaId: string, canalId: string): void {
      if (naoLidas.lido(salaId, canalId)) mudouNaoLidas(salaId);
    },
    naoLidasDoCanal: naoLidas.doCanal,
    naoLidas: () => obterSalas().reduce((total, { id }) => total + (estaMuda(id) ? 0 : naoLidas.daSala(id)), 0),
    atualizarVoz(salaId: string, emVoz: number): void {
      const sala = salaDe(salaId);
      if (sala) sala.emVoz = emVoz;
      const bolha = bolhaDe(salaId);
      if (bolha) pintarVoz(bolha, emVoz);
      cartao.mudou(bolha, salaId);
    },
  };
}

export type Trilha = ReturnType<typeof criarTrilha>;
