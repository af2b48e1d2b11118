/*
 * Runs the real createCamera against a fake browser and a fake server connection. montar builds
 * both and returns what they record: the ids asked of getUserMedia, the names sent to the server,
 * the opened streams and the notices. The tests then follow the camera through its choice,
 * failure, swap and loss. Only the peer session is mocked, so the storage, device and on-air code
 * between them takes part as it is.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Ligacao } from '../nucleo/ligacao.ts';
import { createCamera } from './camera.ts';

const escolher = vi.fn();
vi.mock('./transmissor.ts', () => ({
  createHostSession: () => ({ closeAll() {}, replaceTrackEverywhere: async () => {} }),
}));

const guardado = new Map<string, string>();
const CHAVE = 'quorbel.camera.dispositivo';
// clearAllMocks forgets the calls but keeps implementations, so an answer given to escolher in one
// test lasts into the next; a test that reaches the question sets its own.
beforeEach(() => {
  vi.clearAllMocks();
  guardado.clear();
  vi.stubGlobal('localStorage', {
    getItem: (chave: string) => guardado.get(chave) ?? null,
    setItem: (chave: string, valor: string) => guardado.set(chave, valor),
    removeItem: (chave: string) => guardado.delete(chave),
  });
});

/** Um fluxo e trilhas como os do navegador, no que interessa aqui. */
function capturar(id: string) {
  const trilha = Object.assign(new EventTarget(), {
    label: id,
    readyState: 'live',
    // As in a browser, stop() ends a track without firing ended. That event therefore stands for a
    // camera lost from outside, and the last test dispatches it by hand.
    stop() {
      trilha.readyState = 'ended';
    },
  });
  let trilhas = [trilha];
  return {
    getTracks: () => trilhas,
    getVideoTracks: () => trilhas,
    addTrack: (nova: typeof trilha) => trilhas.push(nova),
    removeTrack(antiga: typeof trilha) {
      trilhas = trilhas.filter((cada) => cada !== antiga);
    },
  };
}

/**
 * falhas maps a device id to the name of the error that opening it throws.
 */
function montar(cameras: string[], falhas: Record<string, string> = {}) {
  const pedidas: string[] = [];
  const enviados: string[] = [];
  const capturas: ReturnType<typeof capturar>[] = [];
  vi.stubGlobal('navigator', {
    mediaDevices: {
      enumerateDevices: async () => cameras.map((deviceId) => ({ kind: 'videoinput', deviceId })),
      async getUserMedia({ video }: { video: { deviceId?: { exact: string } } }) {
        // The system camera is asked for without a deviceId, and is recorded as an empty string.
        const id = video.deviceId?.exact ?? '';
        // Recorded before the failure, so refused attempts show up in pedidas too.
        pedidas.push(id);
        if (falhas[id]) throw Object.assign(new Error('x'), { name: falhas[id] });
        const captura = capturar(id);
        capturas.push(captura);
        return captura;
      },
    },
  });
  const [aviso, aoMudar] = [vi.fn(), vi.fn()];
  const ligacao = {
    conectada: () => true,
    ouvir() {},
    aoConectar() {},
    contar: (nome: string) => enviados.push(nome),
    // The reply is handed to the callback first and then returned, so code that relies on either
    // one gets it.
    async perguntar(_: string, __: unknown, aoResponder: (resposta: unknown) => void) {
      const resposta = { ok: true, transmissao: { id: 't' }, tokenRetomada: 'c' };
      aoResponder(resposta);
      return resposta;
    },
  } as unknown as Ligacao;
  const camera = createCamera({ ligacao, getRtcConfig: async () => ({}), aviso, escolher, aoMudar });
  const sinal = new AbortController().signal;
  const ligar = (pedido = {}) => camera.ligar({ salaId: 's', titulo: 'Ana', sinal, ...pedido });
  return { camera, ligar, pedidas, enviados, capturas, aviso, aoMudar };
}

test.each([
  { caso: 'a guardada, quando está ligada', guardada: 'b', cameras: ['a', 'b'], pedidas: ['b'], pergunta: false },
  { caso: 'a do sistema, quando é a única', guardada: 'x', cameras: ['a'], pedidas: [''], pergunta: false },
  { caso: 'a que a pessoa escolher entre várias', guardada: 'x', cameras: ['a', 'b'], pedidas: ['a'], pergunta: true },
])('liga $caso', async ({ guardada, cameras, pedidas, pergunta }) => {
  // With x stored and only a listed, nothing stored is present and there is no doubt, so the
  // system camera opens. With a and b listed, the same x leads to the question.
  guardado.set(CHAVE, guardada);
  escolher.mockResolvedValue('a');
  const mesa = montar(cameras);
  expect(await mesa.ligar()).toMatchObject({ ok: true });
  expect(mesa.pedidas).toEqual(pedidas);
  expect(escolher).toHaveBeenCalledTimes(pergunta ? 1 : 0);
});

test('uma câmera que sumiu depois de listada dá lugar à do sistema, e se esquece', async () => {
  guardado.set(CHAVE, 'a');
  const mesa = montar(['a', 'b'], { a: 'NotFoundError' });
  expect(await mesa.ligar()).toMatchObject({ ok: true });
  // a is listed, so it is tried first; NotFoundError then makes capturar forget it and ask for the
  // system camera. The listed b is not tried by id, and nobody is asked.
  expect(mesa.pedidas).toEqual(['a', '']);
  expect(guardado.has(CHAVE)).toBe(false);
});

test('uma ocupada não se troca por outra: diz por quê', async () => {
  guardado.set(CHAVE, 'a');
  const mesa = montar(['a'], { a: 'NotReadableError' });
  expect(await mesa.ligar()).toEqual({ ok: false, erro: 'A câmera está sendo usada por outro programa.' });
  escolher.mockResolvedValue(null);
  // perguntar forces the question even though the stored a is present, and a null answer is a
  // cancellation, not an error to show.
  expect(await mesa.ligar({ perguntar: true })).toEqual({ ok: false, cancelado: true });
});

test('a que entra no lugar da outra também é vigiada, e desligar no meio da troca vale', async () => {
  const mesa = montar(['a']);
  await mesa.ligar();
  const [primeira] = mesa.capturas;
  escolher.mockResolvedValue('a');
  await mesa.camera.trocar();
  // The swap keeps the stream object and changes the track inside it: the label was empty for the
  // system camera and is now a.
  const fluxo = mesa.aoMudar.mock.lastCall?.[1];
  expect(fluxo).toBe(primeira);
  expect(fluxo.getTracks().map(({ label }: { label: string }) => label)).toEqual(['a']);

  escolher.mockImplementation(async () => {
    // Queued before the answer resolves, so desligar runs before trocar resumes from the choice.
    queueMicrotask(() => mesa.camera.desligar({ silencioso: true }));
    return 'a';
  });
  await mesa.camera.trocar();
  expect(
    mesa.capturas.flatMap((captura) => captura.getTracks()).every(({ readyState }) => readyState === 'ended'),
  ).toBe(true);

  await mesa.ligar();
  // A que some enquanto se escolhe outra leva a escolha, que deixaria a outra acesa para ninguém.
  escolher.mockImplementation((sinal) => new Promise((pronto) => sinal.addEventListener('abort', () => pronto(null))));
  // Not awaited yet: trocar runs up to escolher at once, so the abort listener is in place when
  // ended fires. The lost track switches the camera off, which aborts the choice, and only then
  // can this promise settle.
  const troca = mesa.camera.trocar();
  mesa.capturas.at(-1)?.getTracks()[0]?.dispatchEvent(new Event('ended'));
  await troca;
  // Exactly one notice: the silent switch-off must not add its own.
  expect(mesa.aviso.mock.calls).toEqual([['A câmera foi desconectada.', true]]);
  expect(mesa.enviados.at(-1)).toBe('stream:encerrar');
});
