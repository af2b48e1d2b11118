/*
 * Carries out the playback commands that act on a running session, one handler per command in the
 * CONTROLES table. Each handler checks its preconditions first and returns falha with a usage or
 * state message before anything is changed. Otherwise it changes the session and returns what
 * dizer gives back, except for stop and leave, which share parar and put their message in the call
 * that ends the session. Handlers keep no state of their own: the queue, volume and loop mode live
 * in sessao.
 */
import { falha, type Resultado } from '../../shared/protocolo/resultado.ts';
import { type Comando, MODOS, type Repeticao } from './comandos.ts';
import { descartar } from './faixas.ts';
import type { SessaoDeMusica } from './sessao.ts';
import { formatarDuracao, lerTempo } from './textos.ts';

interface Pedido {
  sessao: SessaoDeMusica;
  /** Quem pediu. */
  nome: string;
  /**
   * Text after the command; when empty, volume reports the current level and loop moves to the
   * next mode.
   */
  args: string;
  /** Responde a todos, no canal em que se pediu. */
  dizer: (texto: string) => Resultado;
}

const VOLUME_MAX = 150;
const SEM_MUSICA = 'Não tem nada tocando.';
const SEGUINTE: Record<Repeticao, Repeticao> = { desligado: 'musica', musica: 'fila', fila: 'desligado' };
const REPETE: Record<Repeticao, string> = {
  musica: '🔂 Repetindo esta música.',
  fila: '🔁 Repetindo a fila inteira.',
  desligado: '➡️ Repetição desligada.',
};

/** Um número inteiro de 1 até o limite, ou nada. */
function lerNumero(texto: string, ate: number): number | null {
  // Only digits pass, so "-5", "1.5" and an empty text become 0, which the range check then turns
  // into null.
  const numero = /^\d+$/.test(texto.trim()) ? Number(texto) : 0;
  return numero >= 1 && numero <= ate ? numero : null;
}

/** Todos com a mesma chance em cada lugar. */
function embaralhar(lista: unknown[]): void {
  for (let i = lista.length - 1; i > 0; i--) {
    // j may equal i, letting an item stay where it is; with i = 3 it is drawn from 0 to 3. Leaving
    // i out would make the orders unequal.
    const j = Math.floor(Math.random() * (i + 1));
    [lista[i], lista[j]] = [lista[j], lista[i]];
  }
}

function parar({ sessao, nome }: Pedido): Resultado {
  sessao.encerrar(`⏹️ ${nome} parou a música. Até a próxima! 👋`);
  return { ok: true };
}

/** O que só quem está no canal do bot pode pedir. */
export const CONTROLES: Record<Exclude<Comando, 'play' | 'queue' | 'np' | 'help'>, (pedido: Pedido) => Resultado> = {
  skip({ sessao, nome, dizer }) {
    if (!sessao.atual) return falha(SEM_MUSICA);
    // The title has to be read before seguir moves the session on.
    const dito = dizer(`⏭️ ${nome} pulou: ${sessao.atual.titulo}`);
    sessao.seguir({ pulou: true });
    return dito;
  },
  stop: parar,
  leave: parar,
  pause({ sessao, nome, dizer }) {
    if (!sessao.atual) return falha(SEM_MUSICA);
    if (sessao.pausado) return falha('Já está pausado. Use /resume para continuar.');
    sessao.pausar();
    return dizer(`⏸️ ${nome} pausou. Use /resume para continuar.`);
  },
  resume({ sessao, nome, dizer }) {
    if (!sessao.pausado) return falha('A música não está pausada.');
    sessao.retomar();
    return dizer(`▶️ ${nome} continuou a música.`);
  },
  volume({ sessao, nome, args, dizer }) {
    if (!args) return dizer(`🔊 Volume: ${sessao.volume}%`);
    // One percent sign is dropped, so "80%" and "80" both give 80. Zero is refused, which is why
    // the falsy test below is enough.
    const volume = lerNumero(args.replace('%', ''), VOLUME_MAX);
    if (!volume) return falha('Use um volume de 1 a 150.');
    // Compared before mudarVolume, while the session still holds the old level.
    const simbolo = volume > sessao.volume ? '🔊' : '🔉';
    sessao.mudarVolume(volume);
    return dizer(`${simbolo} ${nome} mudou o volume para ${volume}%`);
  },
  loop({ sessao, args, dizer }) {
    const modo = args ? MODOS.get(args.toLowerCase()) : SEGUINTE[sessao.loop];
    if (!modo) return falha('Use /loop musica, /loop fila ou /loop off.');
    sessao.loop = modo;
    return dizer(REPETE[modo]);
  },
  shuffle({ sessao, nome, dizer }) {
    const { length } = sessao.fila;
    if (length < 2) return falha('Precisa de pelo menos 2 músicas na fila.');
    embaralhar(sessao.fila);
    sessao.preBaixar();
    return dizer(`🔀 ${nome} embaralhou ${length} músicas.`);
  },
  remove({ sessao, nome, args, dizer }) {
    const { length } = sessao.fila;
    const posicao = lerNumero(args, length);
    // Positions count from 1: "3" removes index 2. With an empty queue the limit is 0, so no
    // number is accepted and nothing is spliced.
    const [faixa] = posicao ? sessao.fila.splice(posicao - 1, 1) : [];
    if (!faixa) return falha(`Diga o número da música na fila (1 a ${length || 1}). Veja com /queue.`);
    // Once out of the queue the track will not be played from it, so its download is cancelled and
    // its files go.
    descartar(faixa);
    sessao.preBaixar();
    return dizer(`🗑️ ${nome} tirou da fila: ${faixa.titulo}`);
  },
  clear({ sessao, nome, dizer }) {
    if (sessao.fila.length === 0) return falha('A fila já está vazia.');
    // splice(0) empties the same array in place and hands over the removed tracks, so the queue is
    // already empty when the first download is cancelled.
    for (const faixa of sessao.fila.splice(0)) descartar(faixa);
    return dizer(`🧹 ${nome} limpou a fila.`);
  },
  seek({ sessao, nome, args, dizer }) {
    if (!sessao.atual) return falha(SEM_MUSICA);
    const segundos = lerTempo(args);
    if (segundos === null) return falha('Use o tempo assim: /seek 1:23');
    const { duracao } = sessao.atual;
    // A duration of 0 means unknown, so there any point is accepted. For a 200-second track, 199
    // passes and 200 is refused.
    if (duracao > 0 && segundos >= duracao) return falha('Esse ponto passa do fim da música.');
    sessao.irPara(segundos);
    return dizer(`⏩ ${nome} foi para ${formatarDuracao(segundos)}.`);
  },
};
