/*
 * Shows a small tooltip beside a room's bubble with the room's name and the people in its voice
 * channels. Opening only notes the bubble and starts a timer; when that fires, the card is filled
 * from a request whose answer covers the person's rooms and is reused for a few seconds. The noted
 * bubble decides whether a late result may still draw, so closing drops it along with the timer.
 */
import type { ParticipanteNaVoz, VozDasSalas } from '../../protocolo/rotas.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { colocar } from '../ui/index.ts';

const ESPERA_MS = 220;
const VOZES_VALEM_MS = 4000;
const AO_LADO = 12;

export interface OpcoesDoCartao {
  nomeDe: (salaId: string) => string;
  /** Quem está na voz, de todas as salas da pessoa. */
  vozes: () => Promise<VozDasSalas>;
  avatar: (pessoa: ParticipanteNaVoz, classe: string) => HTMLElement;
}

function desenharPessoa(pessoa: ParticipanteNaVoz, avatar: OpcoesDoCartao['avatar']): HTMLElement {
  const marca = (desenho: string, dica: string) => el('span', { class: 'voz-icone', title: dica }, icone(desenho));
  return el(
    'div',
    { class: 'trilha-cartao-pessoa' },
    avatar(pessoa, 'avatar avatar-pp'),
    el('span', { class: 'nome' }, pessoa.usuario),
    pessoa.aoVivo && el('span', { class: 'trilha-cartao-live' }, 'AO VIVO'),
    pessoa.surdo ? marca(ICONES.foneMudo, 'sem som') : pessoa.mudo && marca(ICONES.micMudo, 'microfone desligado'),
  );
}

/** O cartão que aparece ao pousar numa sala da trilha: o nome dela e quem está conversando lá. */
export function criarCartao({ nomeDe, vozes, avatar }: OpcoesDoCartao) {
  let cartao: HTMLElement | null = null;
  let bolha: HTMLElement | null = null;
  let espera = 0;
  // The last request and the time its age counts from. The promise is kept rather than the answer,
  // so bubbles visited while it is pending share it.
  let sabidas: { quando: number; pedido: Promise<VozDasSalas> } | null = null;

  /** Uma resposta vale para todas as salas por um tempo: correr o ponteiro pela trilha custa um pedido. */
  function buscar(): Promise<VozDasSalas> {
    if (!sabidas || Date.now() - sabidas.quando > VOZES_VALEM_MS) {
      const nova = { quando: Date.now(), pedido: vozes() };
      nova.pedido.then(
        () => {
          // Age counts from the answer's arrival: sent at 0 and answered at 1000, it serves until
          // 5000.
          nova.quando = Date.now();
        },
        () => {
          // A failure is forgotten so the next card asks again, unless a newer request has already
          // taken its place.
          if (sabidas === nova) sabidas = null;
        },
      );
      sabidas = nova;
    }
    return sabidas.pedido;
  }

  function mostrar(alvo: HTMLElement, salaId: string, ...conteudo: HTMLElement[]): void {
    // Filling waits on the network, and by then the pointer may have left or moved to another
    // bubble.
    if (bolha !== alvo) return;
    cartao ??= el('div', { class: 'trilha-cartao', role: 'tooltip' });
    cartao.replaceChildren(el('b', { class: 'trilha-cartao-nome' }, nomeDe(salaId)), ...conteudo);
    document.body.append(cartao);
    colocar(cartao, alvo, { lado: 'direita', alinhar: 'meio', folga: AO_LADO });
  }

  async function preencher(alvo: HTMLElement, salaId: string): Promise<void> {
    if (bolha !== alvo || !alvo.isConnected) return;
    const recado = (texto: string) => el('span', { class: 'trilha-cartao-vazio' }, texto);
    const pronta = sabidas && Date.now() - sabidas.quando <= VOZES_VALEM_MS;
    if (!pronta) mostrar(alvo, salaId, recado('Vendo quem está na voz…'));
    const canais = await buscar().then(
      (salas) => salas[salaId] ?? [],
      () => [],
    );
    // Flat siblings: a channel with two people gives three elements, its name and then each
    // person.
    const linhas = canais.flatMap(({ nome, participantes }) => [
      el('span', { class: 'trilha-cartao-canal' }, `🔊 ${nome}`),
      ...participantes.map((pessoa) => desenharPessoa(pessoa, avatar)),
    ]);
    mostrar(alvo, salaId, ...(linhas.length > 0 ? linhas : [recado('Ninguém em canal de voz')]));
  }

  function fechar(): void {
    clearTimeout(espera);
    cartao?.remove();
    bolha = null;
  }

  return {
    abrir(alvo: HTMLElement, salaId: string): void {
      fechar();
      bolha = alvo;
      espera = window.setTimeout(preencher, ESPERA_MS, alvo, salaId);
    },
    fechar,
    /** A voz de uma sala mudou: o que se sabia envelheceu, e o cartão aberto nela se refaz. */
    mudou(alvo: HTMLElement | undefined, salaId: string): void {
      sabidas = null;
      // A card still waiting on its timer is left alone, because the timer will fill it.
      if (alvo && bolha === alvo && cartao?.isConnected) preencher(alvo, salaId);
    },
  };
}
