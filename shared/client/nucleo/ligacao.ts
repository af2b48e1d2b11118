import { io } from 'socket.io-client';
import type { Falha } from '../../protocolo/resultado.ts';
import type { Anuncios, NomeDeAnuncio, NomeDePedido, PedidoEnviado, Respostas } from '../../protocolo/tempo-real.ts';
import type { Plataforma } from './plataforma.ts';

/** Depois de uma troca de versão todo mundo volta, mas não no mesmo instante. */
const VOLTA_MAX_MS = 500;
/** Quem lê tudo de novo sem ter caído pode esperar um pouco mais pela vez. */
const RELEITURA_MAX_MS = 2000;

/** `caiu` é de um pedido que ficou sem resposta: ninguém sabe se ele chegou. */
export type SemResposta = Falha & { caiu?: true };

export type RespostaDe<Nome extends keyof Respostas> = Respostas[Nome] | SemResposta;

/**
 * Pede algo ao servidor pela conexão. Nunca rejeita, e termina também quando a conexão cai no meio.
 *
 * `aoResponder` corre antes do próximo anúncio do servidor; o código depois de um `await` pode correr depois dele.
 */
export type Perguntar = <Nome extends keyof Respostas>(
  nome: Nome,
  dados: PedidoEnviado<Nome>,
  aoResponder?: (resposta: RespostaDe<Nome>) => void,
) => Promise<RespostaDe<Nome>>;

export type Situacao = 'online' | 'reconectando…' | 'offline';

function quandoOlharem(fazer: () => void): void {
  const olharam = new AbortController();
  const olhar = () => {
    if (document.hidden) return;
    olharam.abort();
    fazer();
  };
  document.addEventListener('visibilitychange', olhar, { signal: olharam.signal });
  for (const sinal of ['focus', 'pointerdown']) window.addEventListener(sinal, olhar, { signal: olharam.signal });
}

/** A conexão em tempo real da página. Volta sozinha depois de uma queda. */
export function criarLigacao({ servidor, token, aoPerderSessao }: Plataforma) {
  let anterior: string | undefined;
  const esperando = new Set<() => void>();
  const ouvintes = {
    conectar: [] as (() => void)[],
    cair: [] as (() => void)[],
    perderAvisos: [] as (() => void)[],
    mudar: [] as ((situacao: Situacao, recusa?: string) => void)[],
  };
  const chamar = (lista: Iterable<() => void>) => {
    for (const fazer of lista) fazer();
  };
  const mudar: (typeof ouvintes.mudar)[number] = (...agora) => {
    for (const fazer of ouvintes.mudar) fazer(...agora);
  };

  const { origin, pathname } = new URL(`${servidor}/socket.io`, location.href);
  const socket = io(origin, {
    path: pathname,
    withCredentials: token() === null,
    transports: ['websocket', 'polling'],
    tryAllTransports: true,
    // Numa troca de rede o servidor ainda segura a conexão morta; assim ele sabe qual pode largar.
    auth: (responder) => responder({ anterior, token: token() ?? undefined }),
  });

  const ouvir = <Nome extends NomeDeAnuncio>(nome: Nome, aoChegar: (dados: Anuncios[Nome]) => void): void => {
    socket.on(nome as string, aoChegar);
  };

  let recebidos = 0;
  // Cada volta tem o seu transporte.
  socket.io.on('open', () => {
    socket.io.engine.on('packet', () => {
      recebidos++;
    });
  });
  socket.on('connect', () => {
    anterior = socket.id;
    mudar('online');
    chamar(ouvintes.conectar);
  });
  socket.on('disconnect', (motivo) => {
    mudar('reconectando…');
    chamar(esperando);
    esperando.clear();
    chamar(ouvintes.cair);
    // De quem tem páginas demais o servidor larga a mais antiga, e voltar sozinha faria cair a seguinte.
    if (motivo === 'io server disconnect') quandoOlharem(() => socket.connect());
  });
  socket.on('connect_error', ({ message }) => {
    // De uma recusa a conexão não volta sozinha.
    mudar('offline', socket.active ? undefined : message);
    if (/autenticado/i.test(message)) aoPerderSessao();
  });
  socket.on('servidor:trocando', () => {
    setTimeout(() => socket.disconnect().connect(), Math.random() * VOLTA_MAX_MS);
  });

  // Cada instância avisa quando volta a ouvir as outras: os avisos que vêm juntos são uma releitura só.
  let relendo = false;
  ouvir('servidor:avisos-perdidos', () => {
    if (relendo) return;
    relendo = true;
    setTimeout(() => {
      relendo = false;
      if (socket.connected) chamar(ouvintes.perderAvisos);
    }, Math.random() * RELEITURA_MAX_MS);
  });

  const perguntar: Perguntar = (nome, dados, aoResponder) =>
    new Promise((pronto) => {
      const responder = (resposta: RespostaDe<typeof nome>) => {
        aoResponder?.(resposta);
        pronto(resposta);
      };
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

  let abrindo: Promise<void> | null = new Promise((pronta) => {
    const terminar = () => {
      abrindo = null;
      pronta();
    };
    socket.once('connect', terminar);
    socket.once('connect_error', terminar);
  });

  return {
    /** Enquanto a página abre, a primeira conexão ainda vem, e quem precisa dela espera; depois, nada. */
    abrindo: () => abrindo,
    /** O id desta conexão, que muda a cada volta; nada enquanto ela não está de pé. */
    id: () => socket.id ?? null,
    conectada: () => socket.connected,
    /** Quanto já chegou por ela, de qualquer coisa: enquanto cresce, a linha está viva. */
    recebidos: () => recebidos,
    perguntar,
    /** Troca uma conexão que parece viva e já não responde. */
    religar(): void {
      socket.disconnect().connect();
    },
    /** Conta algo que ninguém responde. Sem conexão, já não interessa. */
    contar<Nome extends NomeDePedido>(nome: Nome, dados: PedidoEnviado<Nome>): void {
      // O servidor fecha a linha de quem manda mais, e o tamanho de uma resposta quem escolhe é quem fez a oferta.
      const cabe = encodeURI(JSON.stringify(dados)).length < 60_000;
      if (cabe && socket.connected) socket.emit(nome as string, dados);
    },
    ouvir,
    /** A conexão está de pé: a primeira vez e a cada volta. */
    aoConectar: (fazer: () => void) => ouvintes.conectar.push(fazer),
    /** Sem queda nenhuma, avisos podem ter se perdido. */
    aoPerderAvisos: (fazer: () => void) => ouvintes.perderAvisos.push(fazer),
    /** Algo pode ter mudado sem que a página ouvisse: antes da primeira conexão, durante uma queda, ou sem queda. */
    aoVoltarAOuvir(fazer: () => void): void {
      ouvintes.conectar.push(fazer);
      ouvintes.perderAvisos.push(fazer);
    },
    aoCair: (fazer: () => void) => ouvintes.cair.push(fazer),
    /** `recusa` é o que o servidor disse a quem não deixou entrar. */
    aoMudar: (fazer: (situacao: Situacao, recusa?: string) => void) => ouvintes.mudar.push(fazer),
    /** Para sempre: a página não fala mais com o servidor. */
    encerrar: () => void socket.disconnect(),
  };
}

export type Ligacao = ReturnType<typeof criarLigacao>;
