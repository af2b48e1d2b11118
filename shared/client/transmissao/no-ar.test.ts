/*
 * Drives criarNoAr and createViewer against a hand-made server connection, so each drop, refusal
 * and late answer happens exactly when a test says. On the sending side the tests check what is
 * asked of the server and whether the capture is released, with the session to the viewers
 * replaced by spies. On the watching side they run on a fake clock and fake peer connections, and
 * count how often the transmission is requested. Requests queue up until a test answers them,
 * oldest first, so the order of answers has to follow the order of requests.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Ligacao } from '../nucleo/ligacao.ts';
import { createViewer } from './espectador.ts';
import { criarNoAr } from './no-ar.ts';
import { presetDeQualidade } from './qualidade.ts';

/**
 * vi.mock is lifted above the imports, so its factory can only reach an object that is hoisted
 * along with it.
 */
const sessao = vi.hoisted(() => ({
  addViewer: vi.fn(),
  removeViewer: vi.fn(),
  closeAll: vi.fn(),
  handleSignal: vi.fn(),
}));
vi.mock('./transmissor.ts', () => ({ createHostSession: () => sessao }));
// Every test shares the one sessao, and calls counted in one would otherwise show up in the next.
beforeEach(() => vi.clearAllMocks());

/** Uma conexão com o servidor nas mãos do teste: cada pedido espera a resposta que ele der. */
function servidor() {
  // One listener per name: registering the same name again replaces the earlier one.
  const ouvintes = new Map<string, (dados?: unknown) => unknown>();
  const enviados: [nome: string, dados: unknown][] = [];
  const esperando: ((resposta: unknown) => void)[] = [];
  let conectada = true;
  const ligacao = {
    conectada: () => conectada,
    // A notice sent while the line is down is lost and never recorded, whereas a question is
    // recorded and waits even then.
    contar: (nome: string, dados: unknown) => conectada && enviados.push([nome, dados]),
    perguntar: (nome: string, dados: unknown, aoResponder?: (resposta: unknown) => void) =>
      new Promise((pronto) => {
        enviados.push([nome, dados]);
        esperando.push((resposta) => {
          // The callback runs before the promise settles. iniciar takes ownership of the
          // transmission inside it, so an event delivered straight after the answer already finds
          // it there.
          aoResponder?.(resposta);
          pronto(resposta);
        });
      }),
    ouvir: (nome: string, fazer: () => void) => ouvintes.set(nome, fazer),
    aoConectar: (fazer: () => void) => ouvintes.set('conectar', fazer),
  } as unknown as Ligacao;
  return {
    ligacao,
    enviados,
    responder: (resposta: unknown) => esperando.shift()?.(resposta),
    chegar: (nome: string, dados?: unknown) => ouvintes.get(nome)?.(dados),
    cair() {
      // The flag goes down before the answers go out, so code that checks conectada() while
      // handling one already sees the drop.
      conectada = false;
      while (esperando.length > 0) esperando.shift()?.({ ok: false, erro: 'Sem conexão.', caiu: true });
    },
    voltar() {
      // Can also be called without cair first, which makes the client run its reconnect steps
      // again on a line that never fell.
      conectada = true;
      ouvintes.get('conectar')?.();
    },
  };
}

function capturar() {
  const trilha = {
    readyState: 'live',
    // iniciar looks for a 'live' video track when the answer comes, so stopping this one is enough
    // to make the capture count as finished.
    stop: () => {
      trilha.readyState = 'ended';
    },
  };
  const captura = { getTracks: () => [trilha], getVideoTracks: () => [trilha] } as unknown as MediaStream;
  return { captura, trilha };
}
const PEDIDO = { salaId: 's', titulo: 'Ana', fonte: 'Tela' };
const ACEITA = { ok: true, transmissao: { id: 't1' }, tokenRetomada: 'chave' };

function montar() {
  const rede = servidor();
  const aoPerder = vi.fn();
  const noAr = criarNoAr({
    ligacao: rede.ligacao,
    getRtcConfig: async () => ({}),
    getSettings: () => presetDeQualidade(720, 30),
    aoPerder,
  });
  return { ...rede, noAr, aoPerder };
}

test('uma captura que acaba antes da resposta não deixa uma transmissão de ninguém', async () => {
  const { noAr, responder, enviados, chegar } = montar();
  const { captura, trilha } = capturar();
  const comeco = noAr.iniciar(captura, PEDIDO);
  trilha.stop();
  responder(ACEITA);
  expect(await comeco).toMatchObject({ ok: false });
  expect(enviados.at(-1)).toEqual(['stream:encerrar', { id: 't1' }]);
  // The transmission was never adopted, so a viewer announced for t1 must be ignored.
  chegar('stream:espectador-entrou', { id: 't1', socketEspectador: 'b' });
  expect(sessao.addViewer).not.toHaveBeenCalled();
});

test.each([
  ['uma recusa', ({ responder }: ReturnType<typeof montar>) => responder({ ok: false, erro: 'Não.' })],
  ['uma resposta perdida numa queda', ({ cair }: ReturnType<typeof montar>) => cair()],
])('%s solta a captura, e dá para começar de novo', async (_, acontecer) => {
  const mesa = montar();
  const { captura, trilha } = capturar();
  const comeco = mesa.noAr.iniciar(captura, PEDIDO);
  acontecer(mesa);
  expect(await comeco).toMatchObject({ ok: false });
  expect([trilha.readyState, mesa.noAr.fluxo, mesa.noAr.transmissao]).toEqual(['ended', null, null]);
  // With nothing on air and nothing left to end, reconnecting asks nothing, so the next answer
  // goes to the second iniciar.
  mesa.voltar();
  const outro = mesa.noAr.iniciar(capturar().captura, PEDIDO);
  mesa.responder(ACEITA);
  expect(await outro).toMatchObject({ ok: true });
});

test('depois de uma queda a transmissão volta com a chave dela, e acaba se o servidor a recusa', async () => {
  const { noAr, responder, enviados, cair, voltar, chegar, aoPerder } = montar();
  const { captura, trilha } = capturar();
  const comeco = noAr.iniciar(captura, PEDIDO);
  responder(ACEITA);
  await comeco;
  const retomar = ['stream:retomar', { id: 't1', tokenRetomada: 'chave' }];

  voltar();
  expect(enviados.at(-1)).toEqual(retomar);
  // Outra queda no meio não diz nada da transmissão.
  cair();
  // Lets the reconnect handler resume with its failed answer. Without this pause the next check
  // would pass before the handler had decided anything.
  await Promise.resolve();
  expect(noAr.transmissao).not.toBeNull();
  voltar();
  responder({ ok: true, transmissao: { id: 't1' } });
  chegar('stream:espectador-entrou', { id: 't1', socketEspectador: 'b' });
  expect(sessao.addViewer).toHaveBeenCalledWith('b');

  // This time the line holds and the server itself refuses, which is what separates a lost
  // transmission from another drop.
  voltar();
  responder({ ok: false, erro: 'Transmissão não encontrada.' });
  await vi.waitFor(() => expect(aoPerder).toHaveBeenCalledWith('nao-voltou'));
  expect(trilha.readyState).toBe('ended');
});

test('a que se encerra durante uma queda acaba para todos na volta', async () => {
  const { noAr, responder, enviados, cair, voltar } = montar();
  const comeco = noAr.iniciar(capturar().captura, PEDIDO);
  responder(ACEITA);
  await comeco;
  cair();
  // The line is down, so the notice to end is lost. The transmission is remembered with its key
  // and has to be resumed before it can be ended.
  noAr.encerrar();
  voltar();
  expect(enviados.at(-1)).toEqual(['stream:retomar', { id: 't1', tokenRetomada: 'chave' }]);
  responder({ ok: true, transmissao: { id: 't1' } });
  await vi.waitFor(() => expect(enviados.at(-1)).toEqual(['stream:encerrar', { id: 't1' }]));
  // The pending end is forgotten once it has been tried, so a second reconnect sends nothing new.
  voltar();
  expect(enviados.at(-1)?.[0]).toBe('stream:encerrar');
});

/** Alguém que assiste, com o relógio e a conexão com quem transmite nas mãos do teste. */
async function assistir() {
  vi.useFakeTimers();
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }));
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      disconnect() {}
    },
  );
  const conexoes: { connectionState: string; onconnectionstatechange: () => void }[] = [];
  vi.stubGlobal(
    'RTCPeerConnection',
    class {
      connectionState = 'new';
      onconnectionstatechange = () => {};
      constructor() {
        conexoes.push(this);
      }
      close() {}
    },
  );
  const rede = servidor();
  const { ligacao, responder, enviados } = rede;
  const video = Object.assign(new EventTarget(), { srcObject: null }) as HTMLVideoElement;
  const espectador = createViewer({ ligacao, videoEl: video, setStatus() {}, getRtcConfig: async () => ({}) });
  const aberta = espectador.assistir('t1');
  // Answered before awaiting: the request must already be queued by now, because responder does
  // nothing on an empty queue.
  responder({ ok: true, transmissao: { id: 't1' }, hostSocket: 'a' });
  await aberta;
  return {
    ...rede,
    espectador,
    // Includes the request made while opening, so the count starts at 1.
    pedidos: () => enviados.filter(([nome]) => nome === 'stream:assistir').length,
    caminho(estado: RTCPeerConnectionState) {
      // Acts on the newest connection, since a repeated request may have opened another.
      const agora = conexoes.at(-1);
      if (agora) agora.connectionState = estado;
      agora?.onconnectionstatechange();
    },
  };
}

test('quem fica sem caminho até quem transmite pede a transmissão de novo, até a imagem voltar', async () => {
  const { espectador, pedidos, caminho, cair, responder } = await assistir();
  const passar = (segundos: number) => vi.advanceTimersByTimeAsync(segundos * 1000);
  caminho('connected');
  await passar(600);
  // Quem transmite ainda procura outro caminho, e muitas vezes o acha.
  for (const estado of ['disconnected', 'connecting', 'failed'] as const) {
    caminho(estado);
    await passar(14);
  }
  expect(pedidos()).toBe(1);
  await passar(4);
  expect(pedidos()).toBe(2);
  // Nobody answers these requests, and they still repeat: two more within 90 seconds.
  await passar(90);
  expect(pedidos()).toBe(4);
  caminho('connected');
  await passar(600);
  expect(pedidos()).toBe(4);

  // Numa queda desta página, quem pede é a volta dela, e a conexão que ela abre tem o prazo inteiro.
  caminho('disconnected');
  await passar(30);
  // Also answers whatever is still queued, so that the answer given further down reaches the
  // request made by voltar.
  cair();
  espectador.caiu();
  // 60 seconds have now passed since the path was lost, beyond the earlier limit, so caiu must
  // have stopped the count.
  await passar(30);
  expect(pedidos()).toBe(4);
  const volta = espectador.voltar();
  responder({ ok: true, transmissao: { id: 't1' }, hostSocket: 'a' });
  expect(await volta).toBe(true);
  // Added to the 30 seconds before the drop, these 40 would exceed the limit, so a fifth request
  // and no sixth shows that the count started afresh.
  await passar(40);
  expect(pedidos()).toBe(5);
  caminho('failed');
  espectador.handleEncerrada();
  // Once the transmission has ended, no timer may stay behind to request it again.
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test('quem assistia espera por quem transmite, mas não por uma recusa', async () => {
  const { espectador, responder, pedidos } = await assistir();
  // There was no drop, and nobody answers here, so this has to resolve without asking.
  expect(await espectador.voltar()).toBe(true);

  espectador.caiu();
  const volta = espectador.voltar();
  for (const erro of ['Transmissão não encontrada.', 'O transmissor está reconectando.']) {
    responder({ ok: false, erro });
    // Time enough for the next attempt to be queued before the loop answers again.
    await vi.advanceTimersByTimeAsync(2000);
  }
  // One request from opening plus three from voltar: the first, and one after each of the two
  // passing errors.
  expect(pedidos()).toBe(4);
  responder({ ok: false, erro: 'Entre no canal de voz para assistir.' });
  expect(await volta).toBe(false);

  // Passada a espera do servidor, quem transmitia não volta mais.
  const outra = espectador.voltar();
  // Gives up to 25 answers, 2 seconds apart, 50 seconds in all. Those that come after the viewer
  // gives up find an empty queue.
  for (let passou = 0; passou < 50; passou += 2) {
    responder({ ok: false, erro: 'Transmissão não encontrada.' });
    await vi.advanceTimersByTimeAsync(2000);
  }
  expect(await outra).toBe(false);
  vi.useRealTimers();
});
