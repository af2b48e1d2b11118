/*
 * Checks the parts of a broadcast that need no connection: quality presets and their storage, the
 * split of the upload, codec order, SDP rewriting and the reading of signals. Plain values go in
 * and exact results come out; the only shared state is a map standing in for localStorage, emptied
 * before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import {
  type AjustesDeCodificacao,
  bitratePorEspectador,
  carregar,
  presetDeQualidade,
  qualidadeDe,
  salvar,
} from './qualidade.ts';
import { copiarDaOferta, hwRank, mungeSdp, orderCodecs, semDicas } from './sdp.ts';
import { lerSinal } from './sinais.ts';

const guardado = new Map<string, string>();
beforeEach(() => {
  guardado.clear();
  vi.stubGlobal('localStorage', {
    getItem: (chave: string) => guardado.get(chave) ?? null,
    setItem: (chave: string, valor: string) => guardado.set(chave, valor),
  });
});

test('uma qualidade traz o conjunto inteiro, e o que não existe vira a menor', () => {
  expect(presetDeQualidade('1080', 60)).toMatchObject({
    outputHeight: 1080,
    maxFramerate: 60,
    maxBitrate: 12_000,
    minBitrate: 300,
    startBitrate: 7000,
    contentHint: 'motion',
    degradation: 'maintain-framerate',
  });
  // Height and frame rate fall back separately: 900 becomes 720 while 60 is kept, and 45 becomes
  // 30 while 1080 is kept.
  expect(presetDeQualidade(900, 60)).toEqual(presetDeQualidade(720, 60));
  expect(presetDeQualidade(1080, 45)).toEqual(presetDeQualidade(1080, 30));
  // The reverse lookup follows other rules than the preset: 45 fps counts as 60 here, and an
  // unknown height below discards the frame rate too, giving 720 at 30.
  expect(qualidadeDe({ outputHeight: 1080, maxFramerate: 45 })).toEqual({ altura: 1080, fps: 60 });
  expect(qualidadeDe({ outputHeight: 900, maxFramerate: 60 })).toEqual({ altura: 720, fps: 30 });
  expect(qualidadeDe(null)).toEqual({ altura: 720, fps: 30 });
});

test('de uma transmissão para outra fica só a qualidade', () => {
  expect(carregar()).toEqual(presetDeQualidade(720, 30));
  // The altered maxBitrate must not survive: loading rebuilds the preset from the height and frame
  // rate, so stale numbers in storage cannot override it.
  salvar({ ...presetDeQualidade(1080, 60), maxBitrate: 1 });
  expect(carregar()).toEqual(presetDeQualidade(1080, 60));
  guardado.set('quorbel.encoder.v1', '{estragado');
  expect(carregar()).toEqual(presetDeQualidade(720, 30));
});

// Rates are in kbps. The upload is divided by the viewers and rounded, raised to at least 500,
// then capped by maxBitrate: 25000/3 gives 8333, 25000/60 gives 417 and so 500, and with a cap of
// 400 a hundred viewers still get 400. Zero viewers get the full cap.
test.each([
  [{ maxBitrate: 12_000, uploadMaxKbps: 25_000 }, [0, 1, 2, 3, 4, 60], [12_000, 12_000, 12_000, 8333, 6250, 500]],
  [{ maxBitrate: 4500, uploadMaxKbps: 25_000 }, [5, 6], [4500, 4167]],
  [{ maxBitrate: 400, uploadMaxKbps: 25_000 }, [100], [400]],
  // A câmera não divide nada.
  [{ maxBitrate: 2500 }, [1, 50], [2500, 2500]],
])('a subida de %o se divide entre os que recebem imagem', (ajustes, espectadores, taxas) => {
  expect(espectadores.map((quantos) => bitratePorEspectador(ajustes, quantos))).toEqual(taxas);
});

const codec = (mimeType: string, sdpFmtpLine?: string) => ({ mimeType, ...(sdpFmtpLine && { sdpFmtpLine }) });
const CODECS = [
  codec('video/VP8'),
  codec('video/rtx'),
  codec('video/H264', 'packetization-mode=0;profile-level-id=42e01f'),
  codec('video/H264', 'packetization-mode=1;profile-level-id=42001f'),
  codec('video/H264', 'packetization-mode=1;profile-level-id=42E01F'),
  codec('video/VP9'),
];

test('o codificador pedido vai na frente, e nenhum se perde', () => {
  expect(CODECS.map(hwRank)).toEqual([0, 0, 1, 2, 3, 0]);
  // Results are positions in CODECS. indexOf compares identity, so orderCodecs must return the
  // same objects; a copy would show as -1.
  const ordem = (ajustes: Partial<AjustesDeCodificacao>) =>
    orderCodecs(CODECS, ajustes).map((cada) => CODECS.indexOf(cada));
  // H.264 entries move ahead in their original order here; with hwPreferred they are sorted by
  // hwRank, highest first. A codec that is not in the list, such as AV1 below, leaves the order
  // alone.
  expect(ordem({ codec: 'auto', hwPreferred: false })).toEqual([2, 3, 4, 0, 1, 5]);
  // Preferir a placa de vídeo é sempre H.264.
  expect(ordem({ codec: 'VP9', hwPreferred: true })).toEqual([4, 3, 2, 0, 1, 5]);
  expect(ordem({ codec: 'VP9', hwPreferred: false })).toEqual([5, 0, 1, 2, 3, 4]);
  expect(ordem({ codec: 'AV1', hwPreferred: false })).toEqual([0, 1, 2, 3, 4, 5]);
});

const H264 = 'level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f';
/**
 * The audio line has stray spaces around stereo=0 to exercise trimming, and the final empty entry
 * gives the text its closing CRLF.
 */
const oferta = [
  'v=0',
  'o=- 7 2 IN IP4 127.0.0.1',
  'm=video 9 UDP/TLS/RTP/SAVPF 102 103',
  'a=rtpmap:102 H264/90000',
  `a=fmtp:102 ${H264}`,
  'a=rtpmap:103 rtx/90000',
  'a=fmtp:103 apt=102',
  'm=audio 9 UDP/TLS/RTP/SAVPF 111 63',
  'a=rtpmap:111 opus/48000/2',
  'a=fmtp:111 minptime=10;useinbandfec=1; stereo=0 ;sprop-stereo=0',
  'a=rtpmap:63 red/48000/2',
  'a=fmtp:63 111/111',
  '',
].join('\r\n');
const linha = (sdp: string, formato: number) => sdp.match(new RegExp(`^a=fmtp:${formato} (.*)\\r$`, 'm'))?.[1];

test('a oferta pede as taxas da imagem e o som em estéreo', () => {
  const pedidos = { maxBitrate: 12_000, minBitrate: 300, startBitrate: 7000, audioBitrate: 256 };
  const pedida = mungeSdp(oferta, pedidos);
  const taxas = 'x-google-start-bitrate=7000;x-google-min-bitrate=300;x-google-max-bitrate=12000';
  expect(linha(pedida, 102)).toBe(`${H264};${taxas}`);
  expect(linha(pedida, 103)).toBe(`apt=102;${taxas}`);
  // Opus keys that are set again lose their old value and go to the end, so none appears twice;
  // minptime stays. 256 kbps becomes 256000 because this key is in bits per second.
  const som = 'minptime=10;maxaveragebitrate=256000;stereo=1;sprop-stereo=1;useinbandfec=1;usedtx=0';
  expect(linha(pedida, 111)).toBe(som);
  expect(linha(pedida, 63)).toBe('111/111');
  expect(pedida.split('\r\n')).toHaveLength(oferta.split('\r\n').length);

  // O navegador repete as taxas de antes, e elas têm de sair para as novas entrarem.
  expect(linha(mungeSdp(pedida, { ...pedidos, maxBitrate: 6000 }), 102)).toContain('max-bitrate=12000');
  // mungeSdp leaves existing rate hints alone, so semDicas has to run first. With cbr the start
  // and minimum rates both take the maximum, 6000, whatever was asked for.
  const trocada = linha(mungeSdp(semDicas(pedida), { ...pedidos, maxBitrate: 6000, cbr: true }), 102);
  expect(trocada).toBe(`${H264};x-google-start-bitrate=6000;x-google-min-bitrate=6000;x-google-max-bitrate=6000`);

  const semLinha = oferta.replace(/^a=fmtp:111 .*\r\n/m, '');
  expect(linha(mungeSdp(semLinha, pedidos), 111)).toBe(
    'minptime=10;useinbandfec=1;usedtx=0;maxaveragebitrate=256000;stereo=1;sprop-stereo=1',
  );
});

test('quem assiste repete na resposta o que a oferta pediu, e só isso', () => {
  const pedida = mungeSdp(oferta, { maxBitrate: 4500, startBitrate: 3000, audioBitrate: 256 });
  // The different minptime shows that the answer keeps its own values and takes only the requested
  // ones from the offer.
  const resposta = copiarDaOferta(oferta.replace('minptime=10', 'minptime=20'), pedida);
  expect(linha(resposta, 102)).toBe(linha(pedida, 102));
  expect(linha(resposta, 111)).toBe(
    'minptime=20;maxaveragebitrate=256000;stereo=1;sprop-stereo=1;useinbandfec=1;usedtx=0',
  );
});

test('um sinal de outra página só passa inteiro', () => {
  const sdp = { type: 'answer', sdp: 'v=0' };
  // The inner description said "answer", but the outer type wins, and the unknown field is
  // dropped.
  expect(lerSinal({ type: 'offer', sdp, tid: 'a', outro: 1 })).toEqual({
    type: 'offer',
    sdp: { type: 'offer', sdp: 'v=0' },
    tid: 'a',
  });
  // A truthy vendo becomes true, and a tid that is not a string is left out without rejecting the
  // signal.
  expect(lerSinal({ type: 'vendo', vendo: 'sim', tid: 7 })).toEqual({ type: 'vendo', vendo: true });
  for (const torto of [
    null,
    'offer',
    { type: 'offer' },
    { type: 'answer', sdp: 'v=0' },
    { type: 'ice' },
    { type: 'x' },
  ]) {
    expect(lerSinal(torto)).toBeNull();
  }
});
