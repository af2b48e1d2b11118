/*
 * Exercises the host session's timing and bookkeeping without a network: a fake connection
 * replaces RTCPeerConnection and fake timers replace the clock. transmitir opens a session, adds
 * the viewers one by one and records each outgoing signal as JSON. The tests then change
 * connection states or send signals by hand, advance the time and read the recorded offers and the
 * encodings last applied.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { presetDeQualidade } from './qualidade.ts';
import { createHostSession } from './transmissor.ts';

const OFERTA = 'm=video 9 UDP/TLS/RTP/SAVPF 102\r\na=fmtp:102 packetization-mode=1\r\n';

/** Uma conexão que só muda de estado quando o teste manda. */
class Conexao {
  static todas: Conexao[] = [];
  connectionState = 'new';
  /**
   * It stays stable even after an offer, so the session never postpones one while waiting for an
   * answer.
   */
  signalingState = 'stable';
  localDescription: { toJSON(): object } | null = null;
  onconnectionstatechange: (() => void) | null = null;
  codificacao: RTCRtpEncodingParameters = {};
  constructor() {
    Conexao.todas.push(this);
  }
  readonly sender = {
    track: null,
    replaceTrack: async () => {},
    getParameters: () => ({ encodings: [{}] }),
    // The last encoding applied is kept on the connection, where the tests read the rate and
    // whether the picture is active.
    setParameters: async ({ encodings: [codificacao = {}] }: RTCRtpSendParameters) => {
      this.codificacao = codificacao;
    },
  };
  addTransceiver() {}
  getTransceivers() {
    return [
      { sender: this.sender, receiver: { track: { kind: 'video' } }, direction: 'sendonly', setCodecPreferences() {} },
    ];
  }
  /**
   * An ICE restart yields a recognisable text, which is how procuras counts the searches for
   * another path.
   */
  createOffer = async ({ iceRestart }: RTCOfferOptions) => ({
    type: 'offer',
    sdp: iceRestart ? 'outro caminho' : OFERTA,
  });
  async setLocalDescription(descricao: object) {
    this.localDescription = { toJSON: () => descricao };
  }
  close() {
    this.connectionState = 'closed';
  }
  mudar(estado: string) {
    this.connectionState = estado;
    this.onconnectionstatechange?.();
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  Conexao.todas = [];
  vi.stubGlobal('RTCPeerConnection', Conexao);
  for (const nome of ['RTCRtpSender', 'RTCRtpReceiver']) vi.stubGlobal(nome, { getCapabilities: () => null });
});
afterEach(() => vi.useRealTimers());

async function transmitir(...espectadores: string[]) {
  const enviados: string[] = [];
  const trilha = { kind: 'video' } as MediaStreamTrack;
  const fluxo = { getTracks: () => [trilha], getVideoTracks: () => [trilha] } as unknown as MediaStream;
  const sessao = createHostSession({
    ligacao: { contar: (_, dados) => enviados.push(JSON.stringify(dados)) } as Parameters<
      typeof createHostSession
    >[0]['ligacao'],
    getRtcConfig: async () => ({}),
    getSettings: () => presetDeQualidade(1080, 60),
    getStream: () => fluxo,
    getTid: () => 't',
  });
  for (const id of espectadores) await sessao.addViewer(id);
  return { sessao, enviados, procuras: () => enviados.filter((sinal) => sinal.includes('outro caminho')).length };
}

test('uma oscilação se cura sozinha; um caminho perdido se procura três vezes, e depois se desiste', async () => {
  const { sessao, procuras } = await transmitir('bia');
  const [conexao] = Conexao.todas as [Conexao];
  conexao.mudar('connected');
  conexao.mudar('disconnected');
  // 3900 ms is just short of the 4000 ms wait. Reconnecting then clears the timer, so no search
  // happens later.
  await vi.advanceTimersByTimeAsync(3900);
  conexao.mudar('connected');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(procuras()).toBe(0);

  conexao.mudar('disconnected');
  await vi.advanceTimersByTimeAsync(4000);
  expect(procuras()).toBe(1);
  conexao.mudar('connected');
  // De novo de pé, a conta recomeça.
  conexao.mudar('failed');
  await vi.advanceTimersByTimeAsync(0);
  expect(procuras()).toBe(2);
  await vi.advanceTimersByTimeAsync(20_000);
  // The failure starts a search at once, and the 10 s timer repeats it at 10 s and 20 s: three
  // attempts on top of the earlier one make 4. At 30 s the limit is reached, and the viewer is
  // removed and the connection closed.
  expect([procuras(), sessao.size]).toEqual([4, 1]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([procuras(), sessao.size, conexao.connectionState]).toEqual([4, 0, 'closed']);
});

test('quem sai no meio de uma oferta não segura as dos outros', async () => {
  const { sessao, enviados } = await transmitir('a', 'b');
  const [conexao] = Conexao.todas as [Conexao];
  // This offer never settles. Offers go out one viewer at a time, so only the removal of "a",
  // which resolves its fim promise, lets the loop reach "b".
  conexao.createOffer = () => new Promise(() => {});
  const antes = enviados.length;
  sessao.renegotiateAll();
  await vi.advanceTimersByTimeAsync(0);
  sessao.removeViewer('a');
  await vi.advanceTimersByTimeAsync(0);
  expect(enviados).toHaveLength(antes + 1);
});

test('a subida se divide só entre quem olha', async () => {
  const { sessao, enviados } = await transmitir('a', 'b', 'c');
  // Quem chega a uma transmissão cheia não fica com a parte pequena quando os outros saem.
  for (const oferta of enviados) expect(oferta).toContain('x-google-max-bitrate=12000');
  // Gives false for a paused picture, otherwise its maximum in bits per second.
  const taxas = () => Conexao.todas.map(({ codificacao }) => codificacao.active && codificacao.maxBitrate);
  await vi.advanceTimersByTimeAsync(400);
  expect(taxas()).toEqual([8_333_000, 8_333_000, 8_333_000]);
  sessao.handleSignal('b', { type: 'vendo', vendo: false, tid: 't' });
  await vi.advanceTimersByTimeAsync(0);
  // With two watching, 25000/2 is 12500 kbps, capped at 12000. The change is applied without a
  // delay, so advancing by 0 ms is enough.
  expect(taxas()).toEqual([12_000_000, false, 12_000_000]);
  sessao.removeViewer('a');
  sessao.handleSignal('b', { type: 'vendo', vendo: true });
  await vi.advanceTimersByTimeAsync(300);
  // The first connection is skipped because it is closed and still holds its last encoding. The
  // signal without a tid is accepted, so "b" counts again.
  expect(taxas().slice(1)).toEqual([12_000_000, 12_000_000]);
});
