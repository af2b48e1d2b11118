import type { Server } from 'socket.io';
import type { Funil } from './funil.ts';

/** O que se usa de dentro da biblioteca de transporte; o teste ao lado acusa quando isto muda. */
interface Linha {
  /** Entrega ao transporte os pacotes que esperam. */
  flush(): void;
  transport: { socket?: { _socket?: { cork(): void; uncork(): void } } };
}

/** Cada pacote é escrito à parte pela biblioteca. Só um WebSocket tem um fio que se possa segurar. */
function mandar(linha: Linha): void {
  const fio = linha.transport.socket?._socket;
  fio?.cork();
  try {
    Object.getPrototypeOf(linha).flush.call(linha);
  } finally {
    fio?.uncork();
  }
}

/**
 * Tudo o que uma conexão recebe na mesma volta do laço vai numa escrita só. É a escrita que custa, e não o tamanho
 * dela: uma mensagem e o aviso dela, a 500 pessoas, eram mil.
 */
export function juntarEscritas(io: Server, tentar: Funil['tentar']): void {
  const fila = new Set<Linha>();
  const escrever = () => {
    const vez = [...fila];
    fila.clear();
    for (const linha of vez) tentar('escrita', () => mandar(linha));
  };
  io.engine.on('connection', (linha: Linha) => {
    linha.flush = () => {
      if (fila.size === 0) setImmediate(escrever);
      fila.add(linha);
    };
  });
}
