import type { Anuncios } from '../../../protocolo/tempo-real.ts';
import { el } from '../../dom.ts';

const DIGITANDO_MS = 3000;
const ENTRE_AVISOS_MS = 2000;
const CARREGANDO_MS = 6000;

export interface OpcoesDoRodape {
  antesDe: HTMLElement;
  entrada: HTMLTextAreaElement;
  /** Conta ao servidor que a pessoa está escrevendo. */
  avisar: () => void;
  euId: () => string | null;
  salaAtual: () => string | null;
  canalAtual: () => string | null;
}

/** "Ana", "Ana e Bia" ou "Ana, Bia e Caio", com cada nome em negrito. */
function frase(nomes: readonly string[]): (Node | string)[] {
  if (nomes.length > 3) return ['Várias pessoas estão digitando'];
  const partes = nomes.flatMap((nome, posicao) => {
    const faltam = nomes.length - posicao - 1;
    return [el('b', {}, nome), faltam === 0 ? '' : faltam === 1 ? ' e ' : ', '];
  });
  return [...partes, nomes.length > 1 ? ' estão digitando' : ' está digitando'];
}

/** As linhas logo acima da caixa de texto: quem está escrevendo, e o que o Bot de Música procura. */
export function criarRodapeDoChat(opcoes: OpcoesDoRodape) {
  const { antesDe, entrada, avisar, euId, salaAtual, canalAtual } = opcoes;
  const digitam = new Map<string, { nome: string; relogio: number }>();
  let relogioDoBot = 0;
  let avisadoEm = 0;

  const oQueCarrega = el('span');
  const cartao = el(
    'div',
    { class: 'bot-carregando', role: 'status', hidden: true },
    el('span', { class: 'bot-carregando-giro', 'aria-hidden': 'true' }),
    el('div', { class: 'bot-carregando-corpo' }, el('b', {}, '🎵 Bot de Música'), oQueCarrega),
  );
  const linha = el('div', { class: 'digitando', 'aria-live': 'polite' });
  antesDe.before(cartao, linha);

  function desenhar(): void {
    const nomes = [...digitam.values()].map(({ nome }) => nome);
    const pontos = el('span', { class: 'digitando-pontos', 'aria-hidden': 'true' }, el('i'), el('i'), el('i'));
    linha.replaceChildren(...(nomes.length > 0 ? [pontos, ...frase(nomes)] : []));
  }

  function parou(usuarioId: string): void {
    clearTimeout(digitam.get(usuarioId)?.relogio);
    if (digitam.delete(usuarioId)) desenhar();
  }

  function esconderCartao(): void {
    clearTimeout(relogioDoBot);
    cartao.hidden = true;
  }

  /** Um aviso sem canal vale para qualquer canal da sala. */
  const eDaqui = ({ salaId, canalId }: { salaId: string; canalId: string | null }) =>
    salaId === salaAtual() && (canalId === null || canalId === canalAtual());

  entrada.addEventListener('input', () => {
    const agora = Date.now();
    if (!entrada.value.trim() || !salaAtual() || agora - avisadoEm < ENTRE_AVISOS_MS) return;
    avisadoEm = agora;
    avisar();
  });

  return {
    digitando(aviso: Anuncios['chat:digitando']): void {
      const { id, usuario: nome } = aviso.usuario;
      if (!eDaqui(aviso) || id === euId()) return;
      clearTimeout(digitam.get(id)?.relogio);
      digitam.set(id, { nome, relogio: window.setTimeout(parou, DIGITANDO_MS, id) });
      desenhar();
    },
    carregando(aviso: Anuncios['musica:carregando']): void {
      if (!eDaqui(aviso)) return;
      if (!aviso.texto) {
        esconderCartao();
        return;
      }
      // O aviso se repete enquanto a espera dura; escrito de novo, um leitor de tela o leria de novo.
      if (aviso.texto !== oQueCarrega.textContent) oQueCarrega.textContent = aviso.texto;
      cartao.hidden = false;
      clearTimeout(relogioDoBot);
      relogioDoBot = window.setTimeout(esconderCartao, CARREGANDO_MS);
    },
    parou,
    limpar(): void {
      for (const id of [...digitam.keys()]) parou(id);
      esconderCartao();
    },
  };
}

export type RodapeDoChat = ReturnType<typeof criarRodapeDoChat>;
