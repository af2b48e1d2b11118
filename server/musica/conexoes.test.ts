/*
 * Tests the bot's connections with simulated time and a simulated connection stack, so ten minutes
 * of retries pass at once. Each connection opened leaves a record of when it began and what was
 * done to it, along with the callbacks that let the test announce its state or a candidate. The
 * tests then compare how many were opened, when, and what reached each.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ConexoesDoBot } from './conexoes.ts';
import type { Ligar } from './webrtc.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** As conexões do bot sobre uma pilha que só anota: o teste diz em que estado cada ligação está. */
function abrir() {
  const linhas: string[] = [];
  const enviados: string[] = [];
  const ligacoes: { em: number; feito: string[]; estado: (estado: string) => void; achar: () => void }[] = [];
  const ligar: Ligar = (_, { aoCandidato, aoEstado }) => {
    const feito: string[] = [];
    // `push` returns the new length, so connections are numbered from 1. The number goes into the
    // `o=` line of the offer, and an answer can quote it to say which offer it is for. The time
    // recorded is the simulated one.
    const origem = ligacoes.push({
      em: Date.now(),
      feito,
      estado: aoEstado,
      achar: () => aoCandidato({ candidate: 'candidate:1', sdpMid: '0' }),
    });
    return {
      ofertar: () => `v=0\r\no=rtc ${origem} 0 IN IP4 127.0.0.1\r\n`,
      responder(sdp) {
        if (sdp === 'ruim') throw new Error('não entendi');
        feito.push(sdp);
      },
      candidato: ({ candidate = '' }) => void feito.push(candidate),
      // Bytes 8 to 11 of an RTP header carry the SSRC, so the record tells which source the packet
      // went out under.
      enviar: (rtp) => void feito.push(`som de ${rtp.readUInt32BE(8)}`),
      fechar: () => void feito.push('fechada'),
    };
  };
  const conexoes = new ConexoesDoBot({
    ligar,
    configIce: () => ({ iceServers: [] }),
    enviarSinal: (para, sinal) => enviados.push(`${para}: ${sinal.tipo}`),
    log: (_, msg) => linhas.push(msg),
  });
  // Without a number the answer names no offer at all, instead of carrying an empty field.
  const responder = (sdp: string, oferta?: number) =>
    conexoes.sinal('ana', {
      tipo: 'resposta',
      sdp: { type: 'answer', sdp },
      ...(oferta && { oferta: String(oferta) }),
    });
  return { conexoes, ligacoes, enviados, linhas, responder };
}

test('quem não se liga custa nove ofertas, cada vez mais espaçadas; quem cai e volta não custa nenhuma', () => {
  const { conexoes, ligacoes, linhas } = abrir();
  conexoes.conectar('ana');
  vi.advanceTimersByTime(600_000);
  const comeco = ligacoes[0]?.em ?? 0;
  const segundos = ligacoes.map(({ em }) => Math.floor((em - comeco) / 1000));
  // The first wait is 15 seconds and each one after is 3 longer: 15, 18, 21, up to 36, which adds
  // up to 204.
  expect(segundos).toEqual([0, 15, 33, 54, 78, 105, 135, 168, 204]);
  expect(linhas).toEqual(['bot de música: desisti de uma conexão']);
  // Nine records with nothing but the closing: the last attempt is closed too when the bot gives
  // up.
  expect(ligacoes.map(({ feito }) => feito)).toEqual(Array(9).fill(['fechada']));

  // Um pedido no meio das tentativas não as recomeça.
  const insistente = abrir();
  insistente.conexoes.conectar('ana');
  vi.advanceTimersByTime(60_000);
  insistente.conexoes.sinal('ana', { tipo: 'reconectar' });
  vi.advanceTimersByTime(600_000);
  // Four offers had gone out by second 60, at 0, 15, 33 and 54. Starting over would add nine and
  // make thirteen; ten means the request cost a single extra one.
  expect(insistente.ligacoes).toHaveLength(10);

  // Depois da desistência, recomeça.
  conexoes.sinal('ana', { tipo: 'reconectar' });
  // Index 9 is the tenth connection, opened by the request just above. A drop that recovers in
  // three seconds opens no other, while `failed` brings a new one almost at once, without the
  // 15-second wait.
  ligacoes[9]?.estado('connected');
  ligacoes[9]?.estado('disconnected');
  vi.advanceTimersByTime(3000);
  ligacoes[9]?.estado('connected');
  vi.advanceTimersByTime(60_000);
  expect(ligacoes).toHaveLength(10);
  ligacoes[9]?.estado('failed');
  vi.advanceTimersByTime(1);
  expect(ligacoes).toHaveLength(11);
  // O que acontece a uma conexão já refeita não conta.
  ligacoes[9]?.estado('failed');
  vi.advanceTimersByTime(1000);
  expect(ligacoes).toHaveLength(11);
});

test('só a resposta à oferta de agora liga, e só quem está ligado recebe som', () => {
  const { conexoes, ligacoes, enviados, linhas, responder } = abrir();
  const candidato = { tipo: 'ice', candidate: { candidate: 'dela' } };
  // Connecting Ana twice replaces her first connection, so the records are Ana's old one, her new
  // one and Bia's.
  for (const quem of ['ana', 'ana', 'bia']) conexoes.conectar(quem);
  const [antiga, nova] = ligacoes;
  antiga?.achar();
  nova?.achar();
  // Both of Ana's connections found a candidate, but a single `ice` went out: the replaced one no
  // longer speaks for her.
  expect(enviados).toEqual(['ana: oferta', 'ana: oferta', 'bia: oferta', 'ana: ice']);

  // O candidato ainda é da conexão que a página largou para responder a esta.
  conexoes.sinal('ana', candidato);
  responder('à antiga', 1);
  responder('à nova', 2);
  responder('de novo', 2);
  conexoes.sinal('ana', candidato);
  nova?.estado('connected');
  conexoes.enviar(Buffer.alloc(20));
  // The old connection got just its closing. The new one took one answer, the candidate that came
  // after it and the sound. Bia's never reached `connected`, so nothing was sent to it.
  expect(ligacoes.map(({ feito }) => feito)).toEqual([['fechada'], ['à nova', 'dela', 'som de 1000001'], []]);

  conexoes.fechar();
  conexoes.conectar('ana');
  conexoes.sinal('ana', { tipo: 'oferta' });
  // Still three: after `fechar`, neither a call to connect nor an offer from the page opens
  // anything.
  expect(ligacoes).toHaveLength(3);

  // Uma resposta que não se entende se conta uma vez só.
  const outra = abrir();
  outra.conexoes.conectar('ana');
  outra.responder('ruim');
  outra.responder('ruim');
  // Malformed signals are dropped without throwing and without a log line; the one line expected
  // below comes from the answer `ruim`.
  for (const lixo of [null, 'x', { tipo: 'ice' }, { tipo: 'resposta' }]) outra.conexoes.sinal('ana', lixo);
  expect([linhas, outra.linhas]).toEqual([[], ['bot de música: sinal']]);
});

test('quem oferta sem parar abre uma conexão por segundo, e quem saiu nenhuma', () => {
  const { conexoes, ligacoes } = abrir();
  const ofertar = (vezes: number) => {
    for (let vez = 0; vez < vezes; vez++) conexoes.sinal('ana', { tipo: 'oferta' });
  };
  // Fifty offers in the same instant open one connection, and the rest become a single one when
  // the second is up. The limit is per person, so Bia's opens at once.
  ofertar(50);
  conexoes.sinal('bia', { tipo: 'oferta' });
  expect(ligacoes).toHaveLength(2);
  vi.advanceTimersByTime(1000);
  expect(ligacoes).toHaveLength(3);

  // Um pedido logo depois de uma oferta não muda nada: ela ainda está a caminho.
  conexoes.sinal('ana', { tipo: 'reconectar' });
  vi.advanceTimersByTime(4999);
  conexoes.sinal('ana', { tipo: 'reconectar' });
  expect(ligacoes).toHaveLength(3);
  // Completes five seconds since Ana's last connection was opened, and from there a request to
  // reconnect counts again.
  vi.advanceTimersByTime(1);
  conexoes.sinal('ana', { tipo: 'reconectar' });
  expect(ligacoes).toHaveLength(4);

  ofertar(2);
  conexoes.remover('ana');
  vi.advanceTimersByTime(60_000);
  // A record with nothing in it is a connection still open. The one left is Bia's: Ana's were
  // closed, and the offer she had waiting opened nothing after she left.
  expect(ligacoes.filter(({ feito }) => feito.length === 0)).toHaveLength(1);
});
