import { io } from 'socket.io-client';
import { BASE } from '../api.ts';
import type { Falha } from '../protocolo/resultado.ts';
import type { Anuncios, NomeDeAnuncio, NomeDePedido, PedidoEnviado, Respostas } from '../protocolo/tempo-real.ts';

/** Depois de uma troca de versão todo mundo volta, mas não no mesmo instante. */
const VOLTA_MAX_MS = 500;

/** `caiu` é de um pedido que ficou sem resposta: ninguém sabe se ele chegou. */
export type SemResposta = Falha & { caiu?: true };

/** Pede algo ao servidor pela conexão. Nunca rejeita, e termina também quando a conexão cai no meio. */
export type Perguntar = <Nome extends keyof Respostas>(
  nome: Nome,
  dados: PedidoEnviado<Nome>,
) => Promise<Respostas[Nome] | SemResposta>;

export interface OpcoesDaLigacao {
  aoConectar: () => void;
  /** O texto da linha de conexão. */
  aoMudar: (situacao: 'online' | 'reconectando…' | 'offline') => void;
  aoPerderSessao: () => void;
}

/** A conexão em tempo real da página. Volta sozinha depois de uma queda. */
export function criarLigacao({ aoConectar, aoMudar, aoPerderSessao }: OpcoesDaLigacao) {
  let anterior: string | undefined;
  const esperando = new Set<() => void>();
  const socket = io({
    path: `${BASE}/socket.io`,
    withCredentials: true,
    transports: ['websocket', 'polling'],
    tryAllTransports: true,
    // Numa troca de rede o servidor ainda segura a conexão morta; assim ele sabe qual pode largar.
    auth: (responder) => responder({ anterior }),
  });

  socket.on('connect', () => {
    anterior = socket.id;
    aoMudar('online');
    aoConectar();
  });
  socket.on('disconnect', () => {
    aoMudar('reconectando…');
    for (const desistir of esperando) desistir();
    esperando.clear();
  });
  socket.on('connect_error', ({ message }) => {
    aoMudar('offline');
    if (/autenticado/i.test(message)) aoPerderSessao();
  });
  socket.on('servidor:trocando', () => {
    setTimeout(() => socket.disconnect().connect(), Math.random() * VOLTA_MAX_MS);
  });

  const perguntar: Perguntar = (nome, dados) =>
    new Promise((responder) => {
      const semConexao = { ok: false, erro: 'Sem conexão.' } as const;
      // Sem conexão, a biblioteca guardaria o pedido e o mandaria antes de a página voltar à sala.
      if (!socket.connected) {
        responder(semConexao);
        return;
      }
      const desistir = () => responder({ ...semConexao, caiu: true });
      esperando.add(desistir);
      socket.emit(nome as string, dados, (resposta: Respostas[typeof nome] | null) => {
        esperando.delete(desistir);
        responder(resposta ?? { ok: false, erro: '' });
      });
    });

  return {
    perguntar,
    conectada: () => socket.connected,
    /** Conta algo que ninguém responde. Sem conexão, já não interessa. */
    avisar<Nome extends NomeDePedido>(nome: Nome, dados: PedidoEnviado<Nome>): void {
      if (socket.connected) socket.emit(nome as string, dados);
    },
    ouvir<Nome extends NomeDeAnuncio>(nome: Nome, aoChegar: (dados: Anuncios[Nome]) => void): void {
      socket.on(nome as string, aoChegar);
    },
  };
}

export type Ligacao = ReturnType<typeof criarLigacao>;
