/**
 * Reads what someone writes in the chat as a command for the music bot. The table of commands and
 * their names is inverted once into a lookup by name, which the reader consults after lowercasing
 * what was written. The loop modes and the help text complete what the commands need.
 */
export type Comando = keyof typeof COMANDOS;

/** Cada comando do bot, com todos os nomes por que atende. */
export const COMANDOS = {
  play: ['play', 'p', 'tocar'],
  skip: ['skip', 's', 'pular', 'next', 'proxima', 'próxima'],
  stop: ['stop', 'parar'],
  leave: ['leave', 'sair', 'dc', 'disconnect'],
  pause: ['pause', 'pausar'],
  resume: ['resume', 'continuar', 'unpause'],
  queue: ['queue', 'q', 'fila'],
  np: ['np', 'nowplaying', 'tocando', 'agora'],
  volume: ['volume', 'vol'],
  loop: ['loop', 'repetir'],
  shuffle: ['shuffle', 'embaralhar', 'misturar'],
  remove: ['remove', 'remover', 'rm'],
  clear: ['clear', 'limpar'],
  seek: ['seek', 'ir'],
  help: ['help', 'ajuda', 'comandos', 'musica', 'música'],
} as const;

/**
 * Accents are not folded, which is why `proxima` and `próxima` are both listed. A name given to
 * two commands would stay with the later one.
 */
const PELO_NOME: ReadonlyMap<string, Comando> = new Map(
  Object.entries(COMANDOS).flatMap(([comando, nomes]) => nomes.map((nome) => [nome, comando as Comando])),
);

export interface ComandoLido {
  nome: Comando;
  args: string;
}

/**
 * `/Tocar  Minha Música` gives `play` with `Minha Música`: just the name loses its case. Arguments
 * may span lines. Text without the slash, a lone slash or an unknown name gives null.
 */
export function lerComando(texto: string): ComandoLido | null {
  const [, escrito = '', args = ''] = /^\/(\S+)(?:\s+(.*))?$/s.exec(texto.trim()) ?? [];
  const nome = PELO_NOME.get(escrito.toLowerCase());
  return nome ? { nome, args } : null;
}

export type Repeticao = 'desligado' | 'musica' | 'fila';

/** O que se escreve depois de `/loop`. */
export const MODOS: ReadonlyMap<string, Repeticao> = new Map([
  ['musica', 'musica'],
  ['música', 'musica'],
  ['song', 'musica'],
  ['track', 'musica'],
  ['fila', 'fila'],
  ['queue', 'fila'],
  ['off', 'desligado'],
  ['desligar', 'desligado'],
  ['desligado', 'desligado'],
]);

export const AJUDA = `🎵 Comandos do Bot de Música
/play <nome ou link> — toca uma música do YouTube ou põe na fila
/pause e /resume — pausa e continua
/skip — pula para a próxima
/queue · /np — mostra a fila · o que está tocando
/volume <1-150> — muda o volume
/loop — repete a música, a fila ou desliga a repetição
/shuffle · /remove <nº> · /clear — embaralha a fila · tira uma música · esvazia
/seek <1:23> — vai para um ponto da música
/stop — para tudo, e o bot sai do canal`;
