import type { Server } from 'socket.io';
import type { NomeDeAnuncio } from '../../shared/protocolo/tempo-real.ts';
import type { Funil } from './funil.ts';

interface Pacote {
  type: string;
  data?: string | Buffer;
}

/** O que se usa de dentro da biblioteca de transporte; o teste ao lado acusa quando isto muda. */
interface Linha {
  writeBuffer: Pacote[];
  /** Entrega ao transporte os pacotes que esperam. */
  flush(): void;
  transport: { socket?: { _socket?: { cork(): void; uncork(): void } } };
}

/** O que ninguém nota chegar um pouco depois, e que vai a muita gente. */
const SEM_PRESSA: ReadonlySet<string> = new Set<NomeDeAnuncio>([
  'chat:digitando',
  'chat:lido',
  'amigos:presenca',
  'sala:presenca',
  'sala:atividade',
  'sala:ouvindo',
]);
const ESPERA_MAX_MS = 500;
const COMECO_DE_ANUNCIO = '2["';

function podeEsperar({ type, data }: Pacote): boolean {
  if (type !== 'message' || typeof data !== 'string' || !data.startsWith(COMECO_DE_ANUNCIO)) return false;
  return SEM_PRESSA.has(data.slice(COMECO_DE_ANUNCIO.length, data.indexOf('"', COMECO_DE_ANUNCIO.length)));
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
 * dela: uma mensagem e o aviso dela, a 500 pessoas, eram mil. O que não tem pressa espera um pouco pela escrita de
 * outra coisa à mesma conexão.
 */
export function juntarEscritas(io: Server, tentar: Funil['tentar']): void {
  const fila = new Set<Linha>();
  /** Quem só tem o que não tem pressa, e até quando espera. O prazo é igual para todos, e a ordem é a deles. */
  const esperando = new Map<Linha, number>();
  let relogio: NodeJS.Timeout | undefined;

  function escrever(): void {
    const vez = [...fila];
    fila.clear();
    for (const linha of vez) {
      esperando.delete(linha);
      tentar('escrita', () => mandar(linha));
    }
  }
  function naVez(linha: Linha): void {
    if (fila.size === 0) setImmediate(escrever);
    fila.add(linha);
  }
  function conferirPrazos(): void {
    relogio = undefined;
    const agora = performance.now();
    for (const [linha, prazo] of esperando) {
      if (prazo > agora) {
        relogio = setTimeout(conferirPrazos, prazo - agora);
        return;
      }
      esperando.delete(linha);
      naVez(linha);
    }
  }
  function semPressa(linha: Linha): void {
    if (!esperando.has(linha)) esperando.set(linha, performance.now() + ESPERA_MAX_MS);
    if (!relogio) relogio = setTimeout(conferirPrazos, ESPERA_MAX_MS);
  }

  io.engine.on('connection', (linha: Linha) => {
    // A biblioteca chama a cada pacote novo, e quando o transporte volta a aceitar o que ficou.
    linha.flush = () => {
      if (fila.has(linha)) return;
      // De quem já espera só o último é novidade: numa sala cheia juntam-se centenas.
      const novos = esperando.has(linha) ? linha.writeBuffer.slice(-1) : linha.writeBuffer;
      if (novos.every(podeEsperar)) semPressa(linha);
      else naVez(linha);
    };
  });
}
