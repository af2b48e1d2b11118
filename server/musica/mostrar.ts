/*
 * Writes the chat texts that show songs: the announcement, the progress of the current one and the
 * queue. The functions are pure and share small helpers that leave out an unknown duration or
 * author. listarFila also shortens titles until the text fits the message limit.
 */
import { cortar } from '../../shared/regras/texto.ts';
import { LIMITES } from '../../shared/salas/base.ts';
import type { Repeticao } from './comandos.ts';
import type { Faixa } from './faixas.ts';
import { formatarDuracao } from './textos.ts';

/**
 * Width of the bar, knob included.
 */
const CASAS = 14;
const NA_LISTA = 10;
const TITULO_MAX = 150;

const comDuracao = (titulo: string, { duracao }: Faixa): string =>
  duracao > 0 ? `${titulo} (${formatarDuracao(duracao)})` : titulo;

export const descrever = (faixa: Faixa): string => comDuracao(faixa.titulo, faixa);

const comAutor = (texto: string, { autor }: Faixa): string => (autor ? `${texto} — ${autor}` : texto);

/**
 * A song with no requester gives an empty name rather than "undefined".
 */
const pedinteDe = ({ pedidoPor }: Faixa): string => pedidoPor?.usuario ?? '';

export const anunciarFaixa = (faixa: Faixa): string =>
  [comAutor(`🎶 Tocando agora: ${descrever(faixa)}`, faixa), `📨 Pedido por ${pedinteDe(faixa)}`, faixa.url].join('\n');

interface Andamento {
  posicao: number;
  pausado: boolean;
}

export const mostrarAndamento = (faixa: Faixa, { posicao, pausado }: Andamento): string =>
  [
    comAutor(`${pausado ? '⏸️ Pausado' : '🎶 Tocando agora'}: ${faixa.titulo}`, faixa),
    barraDeProgresso(posicao, faixa.duracao),
    `📨 Pedido por ${pedinteDe(faixa)}`,
  ].join('\n');

function barraDeProgresso(posicao: number, duracao: number): string {
  if (duracao <= 0) return `⏱️ ${formatarDuracao(posicao)}`;
  // At 65 s of 120 s, 65 / 120 × 14 is 7.58, so seven dashes come before the knob and six after.
  // At the very end the quotient reaches 14; without the cap at 13 the second repeat would get −1
  // and throw.
  const casa = Math.min(CASAS - 1, Math.floor((posicao / duracao) * CASAS));
  const barra = `${'▬'.repeat(casa)}🔘${'▬'.repeat(CASAS - 1 - casa)}`;
  return `${barra} ${formatarDuracao(posicao)} / ${formatarDuracao(duracao)}`;
}

interface OQueListar {
  atual: Faixa | null;
  fila: readonly Faixa[];
  loop: Repeticao;
}

/**
 * The leading empty string becomes a blank line once joined.
 */
const REPETE = { desligado: [], musica: ['', '🔂 Repetindo a música'], fila: ['', '🔁 Repetindo a fila'] } as const;

/** A fila como o chat a mostra. Com muitos nomes compridos são os títulos que encolhem, e não a lista que perde o fim. */
export function listarFila({ atual, fila, loop }: OQueListar): string {
  const listar = (tituloMax: number): string => {
    const linha = (faixa: Faixa): string => {
      const titulo = cortar(faixa.titulo, tituloMax);
      const encolhido = titulo === faixa.titulo ? titulo : `${titulo}…`;
      return `${comDuracao(encolhido, faixa)} — ${pedinteDe(faixa)}`;
    };
    // Sums the whole queue, not just the ten shown. Songs of unknown length count as 0.
    const total = fila.reduce((soma, { duracao }) => soma + duracao, 0);
    const naFila = [
      `📃 Na fila (${fila.length} · ${formatarDuracao(total)}):`,
      ...fila.slice(0, NA_LISTA).map((faixa, i) => `${i + 1}. ${linha(faixa)}`),
      ...(fila.length > NA_LISTA ? [`…e mais ${fila.length - NA_LISTA}`] : []),
    ];
    return [
      ...(atual ? [`🎶 Agora: ${linha(atual)}`] : []),
      '',
      ...(fila.length > 0 ? naFila : ['Nada na fila depois desta.']),
      ...REPETE[loop],
    ].join('\n');
  };
  let tituloMax = TITULO_MAX;
  // Goes from 150 down to 0 in steps of 10, rebuilding the list each time. Short titles are
  // untouched until the limit drops below their length. At 0 the text is returned whatever its
  // size.
  while (tituloMax > 0 && listar(tituloMax).length > LIMITES.mensagem) tituloMax -= 10;
  return listar(tituloMax);
}
