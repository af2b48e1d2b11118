/*
 * Drives criarVoz from the outside, with the microphone and the peers mocked, the clock faked and
 * the server played by hand. The function montar builds one voice over a false connection:
 * requests pile up in pedidos, the test answers the latest through aceitar or responder, and
 * chegar, cair and conectar play what the network does. The checks read the state given to
 * aoMudar, the requests sent and the spies. A request has to be pending before it can be answered,
 * so tests wait for it, or let the clock run a little, first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PADRAO } from '../microfone/ajustes.ts';
import type { Chamada } from '../nucleo/estado.ts';
import type { Ligacao } from '../nucleo/ligacao.ts';
import { criarVoz } from './cliente.ts';

/**
 * The vi.mock factories are lifted above the imports, so what they use has to be hoisted with
 * them.
 */
const abrirMicrofone = vi.hoisted(() => vi.fn());
/** O som de alguém parou de chegar, ou voltou. */
const som = vi.hoisted(() => ({ perder: () => {}, voltar: () => {} }));
vi.mock('../microfone/index.ts', () => ({ criarMicrofone: abrirMicrofone }));
vi.mock('./pares.ts', () => ({
  criarPares: ({ aoPerder, aoLigar }: { aoPerder: () => void; aoLigar: () => void }) => {
    // Building another voice overwrites these callbacks, so som acts on the latest one made by
    // montar.
    Object.assign(som, { perder: aoPerder, voltar: aoLigar });
    return {
      abrir: async () => null,
      fechar() {},
      fecharTodos() {},
      acertar() {},
      porVoz: async () => {},
      conexoes: () => [],
    };
  },
}));

/** Uma voz com o servidor nas mãos do teste: cada pedido espera a resposta que ele der. */
function montar() {
  const ouvintes = new Map<string, (dados?: unknown) => void>();
  const pedidos: [nome: string, dados: unknown][] = [];
  // Holds only the answer to the latest request, and is not cleared once used. A drop during a
  // call therefore answers an old request again, which the voice has to ignore.
  let responder: ((resposta: unknown) => void) | null = null;
  let conectada = true;
  const ouvir = (nome: string, fazer: (dados?: unknown) => void) => ouvintes.set(nome, fazer);
  const [aviso, aoMovimento, aoEncerrar, religar] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()];
  // Only chegar raises this count. It is how the voice can tell a slow answer from a dead line.
  let recebidos = 0;
  const ligacao = {
    conectada: () => conectada,
    recebidos: () => recebidos,
    religar,
    // Offline, nothing is recorded and the result is false. In contrast, perguntar records the
    // request whatever the state of the connection.
    contar: (nome: string, dados: unknown) => conectada && pedidos.push([nome, dados]),
    async perguntar(nome: string, dados: unknown, aoResponder: (resposta: unknown) => void) {
      pedidos.push([nome, dados]);
      responder = aoResponder;
    },
    ouvir,
    aoCair: (fazer: () => void) => ouvir('cair', fazer),
    aoConectar: (fazer: () => void) => ouvir('conectar', fazer),
  } as unknown as Ligacao;
  // Each change replaces chamada, so tests read estado.chamada anew instead of keeping a reference
  // to it.
  const estado = { chamada: {} as Chamada };
  const voz = criarVoz({
    ligacao,
    obterIce: async () => ({}),
    preferencias: { volume: () => 1, silenciada: () => false, definirVolume() {}, silenciar() {} },
    ajustes: () => PADRAO,
    aviso,
    aoMudar: (chamada) => Object.assign(estado, { chamada }),
    aoFalar() {},
    aoMedir() {},
    aoMovimento,
    aoEncerrar,
  });
  return {
    voz,
    estado,
    pedidos,
    aviso,
    aoMovimento,
    aoEncerrar,
    religar,
    responder: (resposta: unknown) => responder?.(resposta),
    // The first argument is the socket id the server gives this person, which later shows up as
    // meuSocket.
    aceitar: (eu = 'eu-1', participantes: object[] = []) =>
      responder?.({ ok: true, canal: { id: 'c' }, eu, participantes }),
    chegar(nome: string, dados?: unknown) {
      recebidos++;
      ouvintes.get(nome)?.(dados);
    },
    // The order matters: the connection is already down when the pending request fails, and the
    // drop listener runs last.
    cair() {
      conectada = false;
      responder?.({ ok: false, erro: 'Sem conexão.', caiu: true });
      ouvintes.get('cair')?.();
    },
    conectar() {
      conectada = true;
      ouvintes.get('conectar')?.();
    },
  };
}

/**
 * A microphone with a single track. Its enabled flag shows whether sound could go out, whatever
 * the state says.
 */
const microfone = () => {
  const trilha = { enabled: true };
  const calar = (mudo: boolean) => {
    trilha.enabled = !mudo;
  };
  return {
    trilha,
    stream: { getAudioTracks: () => [trilha] },
    calar,
    parar: vi.fn(),
    definir: async () => {},
    falta: vi.fn(() => false),
    procurar: vi.fn(async () => false),
  };
};
/**
 * This error name is what browsers give when there is no audio device, and it leads to the message
 * checked below.
 */
const semMicrofone = () => Object.assign(new Error('não há'), { name: 'NotFoundError' });
/** Deixa correr o que já foi pedido. */
const passar = () => vi.advanceTimersByTimeAsync(1);

beforeEach(() => {
  vi.useFakeTimers();
  // The reset also drops one-time answers left over from an earlier test. By default, each opening
  // gives a new microphone.
  abrirMicrofone.mockReset().mockImplementation(async () => microfone());
});
afterEach(() => vi.useRealTimers());

test('quem desiste de entrar não fica no canal, em nenhum ponto do caminho', async () => {
  const { voz, estado, pedidos, aceitar } = montar();
  let abriu = (_: unknown) => {};
  abrirMicrofone.mockReturnValueOnce(
    new Promise((pronto) => {
      abriu = pronto;
    }),
  );
  const naPermissao = voz.entrar('c');
  await vi.waitFor(() => expect(abrirMicrofone).toHaveBeenCalled());
  // Leaves while the permission is still open. The microphone that arrives afterwards has no call
  // to serve, so it must be stopped.
  voz.sair();
  const solto = microfone();
  abriu(solto);
  expect(await naPermissao).toEqual({ ok: false });
  expect(solto.parar).toHaveBeenCalled();

  const naResposta = voz.entrar('c');
  await vi.waitFor(() => expect(pedidos.at(-1)?.[0]).toBe('voz:entrar'));
  // This time the request is already out, so the server has to be told, and the late acceptance
  // must not bring the call back.
  voz.sair();
  expect(pedidos.at(-1)).toEqual(['voz:sair', {}]);
  aceitar();
  expect(await naResposta).toEqual({ ok: false });
  expect(estado.chamada).toMatchObject({ canalId: null, entrandoEm: null });
});

test('uma queda no meio da entrada a pede de novo; uma queda na chamada volta a ela, a não ser que outro aparelho a tenha', async () => {
  const { voz, estado, pedidos, aceitar, responder, cair, conectar, aoEncerrar } = montar();
  const entrou = voz.entrar('c');
  await vi.waitFor(() => expect(pedidos).toHaveLength(1));
  cair();
  // The promise from entrar stays pending through the drop, and settles only with the answer to
  // the second request.
  expect(estado.chamada.entrandoEm).toBe('c');
  conectar();
  // Enquanto a linha não voltava, ela pode ter entrado por outro aparelho: só a primeira vez toma a chamada dele.
  expect(pedidos).toEqual(
    [false, true].map((retomar) => ['voz:entrar', { canalId: 'c', retomar, mudo: false, surdo: false }]),
  );
  aceitar('eu-1');
  expect(await entrou).toMatchObject({ ok: true });

  cair();
  expect(estado.chamada).toMatchObject({ canalId: 'c', reconectando: true });
  conectar();
  expect(pedidos.at(-1)).toEqual(['voz:entrar', { canalId: 'c', retomar: true, mudo: false, surdo: false }]);
  // A volta também pode cair.
  cair();
  conectar();
  aceitar('eu-2');
  // The new connection has a new socket id, and meuSocket has to follow it.
  expect(estado.chamada).toMatchObject({ canalId: 'c', reconectando: false, meuSocket: 'eu-2' });

  cair();
  conectar();
  // This refusal ends the call instead of leading to another attempt.
  responder({ ok: false, erro: 'Em outro aparelho.', outroAparelho: true });
  expect(estado.chamada.canalId).toBe(null);
  expect(aoEncerrar).toHaveBeenCalledWith('outro-aparelho', 'c');
});

test('sem microfone se entra muda, e o que a pessoa escolhe por último é o que vale', async () => {
  const { voz, estado, pedidos, aceitar, aviso } = montar();
  const entrar = async () => {
    const antes = pedidos.length;
    const entrou = voz.entrar('c');
    // Looks only at requests made since antes, because an earlier entry left a voz:entrar in the
    // same list.
    await vi.waitFor(() => expect(pedidos.slice(antes).at(-1)?.[0]).toBe('voz:entrar'));
    aceitar();
    return entrou;
  };
  abrirMicrofone.mockRejectedValueOnce(semMicrofone());
  expect(await entrar()).toEqual({ ok: true, semMicrofone: 'Nenhum microfone encontrado.' });
  expect(estado.chamada.mudo).toBe(true);
  abrirMicrofone.mockRejectedValueOnce(semMicrofone());
  expect(await voz.definirMudo(false)).toBe(false);
  expect(aviso).toHaveBeenCalledWith('Nenhum microfone encontrado. Você continua na voz, só ouvindo.', true);
  // Não foi ela que quis ficar muda, nem quando deixou de ouvir por um instante.
  voz.definirSurdo(true);
  voz.definirSurdo(false);
  voz.sair();
  expect(estado.chamada.mudo).toBe(false);

  abrirMicrofone.mockRejectedValueOnce(semMicrofone());
  await entrar();
  const tarde = microfone();
  let permitir = () => {};
  abrirMicrofone.mockReturnValueOnce(
    new Promise((pronto) => {
      permitir = () => pronto(tarde);
    }),
  );
  const falar = voz.definirMudo(false);
  await passar();
  // The sound is turned off while the permission is still open. That later choice wins: the
  // microphone opens, but its track stays disabled and definirMudo answers false.
  voz.definirSurdo(true);
  permitir();
  expect(await falar).toBe(false);
  expect([estado.chamada.mudo, tarde.trilha.enabled]).toEqual([true, false]);
  // Falar também volta a ouvir; voltar a ouvir não reabre o microfone.
  expect(await voz.definirMudo(false)).toBe(true);
  expect(pedidos.at(-1)).toEqual(['voz:estado', { mudo: false, surdo: false }]);
  voz.definirSurdo(true);
  voz.definirSurdo(false);
  expect([estado.chamada.mudo, tarde.trilha.enabled]).toEqual([true, false]);
  voz.sair();
  // She had a working microphone when she turned the sound off, so this mute outlives the call,
  // unlike the forced one above.
  expect(estado.chamada.mudo).toBe(true);
});

test('sem microfone e ainda entrando, falar abre um', async () => {
  const { voz, estado, pedidos, aceitar } = montar();
  abrirMicrofone.mockRejectedValueOnce(semMicrofone());
  const entrou = voz.entrar('c');
  await vi.waitFor(() => expect(pedidos).toHaveLength(1));
  expect(estado.chamada.mudo).toBe(true);
  expect(await voz.definirMudo(false)).toBe(true);
  expect(abrirMicrofone).toHaveBeenCalledTimes(2);
  aceitar();
  // The second microphone arrived before the acceptance, so the result no longer says that one is
  // lacking.
  expect(await entrou).toEqual({ ok: true });
});

test('quando a voz se perde, só uma conexão que não responde se troca; uma que responde tarde não se troca sem parar', async () => {
  const { responder, religar } = montar();
  // Loses the sound, answers after the given delay and counts how often the connection was
  // swapped, with thirty seconds more for any late swap to show.
  const perguntar = async (respostaEmMs: number) => {
    religar.mockClear();
    som.perder();
    await vi.advanceTimersByTimeAsync(respostaEmMs);
    responder({ ok: true });
    await vi.advanceTimersByTimeAsync(30_000);
    return religar.mock.calls.length;
  };
  // The first answer that takes five seconds causes a swap, but the same delay afterwards does
  // not. The quick answer in the next check restores the first patience, so five seconds is too
  // long again.
  expect([await perguntar(1000), await perguntar(5000), await perguntar(5000), await perguntar(5000)]).toEqual([
    0, 1, 0, 0,
  ]);
  expect([await perguntar(1000), await perguntar(5000)]).toEqual([0, 1]);
});

test('uma linha em que ainda chega alguma coisa não está morta, por mais que a resposta demore', async () => {
  const { chegar, religar } = montar();
  som.perder();
  // Twenty seconds pass without an answer, but never more than two without something arriving. The
  // 3.5 seconds of silence after the loop are enough for one swap.
  for (let vez = 0; vez < 10; vez++) {
    await vi.advanceTimersByTimeAsync(2000);
    chegar('chat:nova');
  }
  expect(religar).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3500);
  expect(religar).toHaveBeenCalledOnce();
});

test('cada troca de rede se nota tão depressa quanto a primeira', async () => {
  const { voz, religar, aceitar, cair, conectar } = montar();
  const entrou = voz.entrar('c');
  await passar();
  aceitar();
  await entrou;
  /** Quanto a página espera pela conexão morta antes de trocá-la. A voz volta depois de outro tanto. */
  const trocarDeRede = async (voltaEmMs: number) => {
    religar.mockClear();
    const comeco = Date.now();
    som.perder();
    while (religar.mock.calls.length === 0) await vi.advanceTimersByTimeAsync(500);
    const esperou = Date.now() - comeco;
    cair();
    conectar();
    aceitar();
    await vi.advanceTimersByTimeAsync(voltaEmMs);
    som.voltar();
    return esperou;
  };
  expect([await trocarDeRede(1000), await trocarDeRede(1000)]).toEqual([3000, 3000]);
  // Uma volta que demora é de uma máquina ocupada, e não da rede.
  expect([await trocarDeRede(4000), await trocarDeRede(4000), await trocarDeRede(1000)]).toEqual([3000, 6000, 12_000]);
  expect(await trocarDeRede(1000)).toBe(3000);
});

test('quem some por mais de dez minutos não volta à chamada, e o microfone se fecha', async () => {
  const MINUTO = 60_000;
  type Montada = ReturnType<typeof montar>;
  // Moves the clock without running the timers, as when a computer sleeps.
  const dormir = (minutos: number) => vi.setSystemTime(Date.now() + minutos * MINUTO);
  const casos: [nome: string, sumir: (montada: Montada) => unknown, fica: boolean][] = [
    [
      'dorme, e acorda antes de notar a queda',
      async () => {
        dormir(10);
        await vi.advanceTimersByTimeAsync(1000);
      },
      false,
    ],
    [
      'dorme, e a conexão volta antes de tudo',
      ({ cair, conectar }) => {
        dormir(300);
        cair();
        conectar();
      },
      false,
    ],
    [
      'acordada, com a linha morta',
      async ({ cair }) => {
        cair();
        await vi.advanceTimersByTimeAsync(10 * MINUTO + 1000);
      },
      false,
    ],
    [
      'dorme pouco',
      async ({ cair, conectar, aceitar }) => {
        dormir(9);
        cair();
        conectar();
        aceitar();
        // Nine minutes asleep and nine more awake make eighteen, but the return in between starts
        // the count again.
        await vi.advanceTimersByTimeAsync(9 * MINUTO);
      },
      true,
    ],
  ];
  for (const [nome, sumir, fica] of casos) {
    // Each case runs twice, once inside the call and once with the entry still unanswered.
    for (const jaDentro of [true, false]) {
      const montada = montar();
      const aberto = microfone();
      abrirMicrofone.mockResolvedValueOnce(aberto);
      const entrou = montada.voz.entrar('c');
      await passar();
      if (jaDentro) montada.aceitar();
      await sumir(montada);
      const { estado, aoEncerrar, pedidos, conectar } = montada;
      // A connection that comes back after the call was given up must not ask to enter again.
      if (!fica) conectar();
      const onde = `${nome}, ${jaDentro ? 'na chamada' : 'ainda entrando'}`;
      expect(estado.chamada.canalId, onde).toBe(fica ? 'c' : null);
      expect(estado.chamada.entrandoEm, onde).toBe(null);
      expect(aberto.parar.mock.calls.length, onde).toBe(fica ? 0 : 1);
      expect(aoEncerrar.mock.calls, onde).toEqual(fica ? [] : [['sumico', 'c']]);
      // Someone who stays has asked twice, once to enter and once to resume; someone who was gone
      // too long asked only once.
      expect(pedidos.filter(([pedido]) => pedido === 'voz:entrar').length, onde).toBe(fica ? 2 : 1);
      // An entry accepted before the disappearance keeps its success. One still pending succeeds
      // only if the person comes back in time.
      expect(await entrou, onde).toMatchObject({ ok: jaDentro || fica });
    }
  }
});

test('cada pessoa entra e sai uma vez só, por mais conexões que troque', async () => {
  const { voz, estado, pedidos, aceitar, chegar, aoMovimento } = montar();
  const entrou = voz.entrar('c');
  await vi.waitFor(() => expect(pedidos).toHaveLength(1));
  aceitar('eu-1', [{ socketId: 'bia-1', usuarioId: 'bia' }]);
  await entrou;
  // The same user arrives on a new socket before the old one leaves, so nobody has come or gone:
  // the count stays at two, this person and bia.
  chegar('voz:entrou', { canalId: 'c', participante: { socketId: 'bia-2', usuarioId: 'bia' } });
  chegar('voz:saiu', { canalId: 'c', socketId: 'bia-1' });
  chegar('voz:entrou', { canalId: 'outro', participante: { socketId: 'x', usuarioId: 'x' } });
  expect([estado.chamada.pessoas, aoMovimento.mock.calls]).toEqual([2, []]);
  chegar('voz:entrou', { canalId: 'c', participante: { socketId: 'caio-1', usuarioId: 'caio' } });
  chegar('voz:saiu', { canalId: 'c', socketId: 'bia-2' });
  // A repeated departure of the same socket must not count or sound twice.
  chegar('voz:saiu', { canalId: 'c', socketId: 'bia-2' });
  expect([estado.chamada.pessoas, aoMovimento.mock.calls]).toEqual([2, [['entrou'], ['saiu']]]);
  chegar('voz:fim', { canalId: 'outro' });
  expect(estado.chamada.canalId).toBe('c');
  chegar('voz:fim', { canalId: 'c' });
  expect(estado.chamada.canalId).toBe(null);
});

test('quem fica sem microfone aparece muda até ele voltar, e ninguém volta a falar sem querer', async () => {
  const { voz, estado, pedidos, aceitar } = montar();
  const aberto = microfone();
  abrirMicrofone.mockResolvedValueOnce(aberto);
  const entrou = voz.entrar('c');
  await passar();
  aceitar();
  await entrou;
  // The voice passes aoFaltar when it opens the microphone, so the test takes it from the
  // arguments of the first call.
  const [[{ aoFaltar }]] = abrirMicrofone.mock.calls as [[{ aoFaltar: (falta: boolean) => void }]];
  const mudar = (falta: boolean) => {
    // Both ways of learning of the lack have to agree: the answer of falta and the callback.
    aberto.falta.mockReturnValue(falta);
    aoFaltar(falta);
    return estado.chamada.mudo;
  };
  // The array is evaluated from left to right, so the last request is read after the change.
  // Others are told of the forced mute too.
  expect([mudar(true), pedidos.at(-1)]).toEqual([true, ['voz:estado', { mudo: true, surdo: false }]]);
  expect([mudar(false), pedidos.at(-1)]).toEqual([false, ['voz:estado', { mudo: false, surdo: false }]]);

  // Um clique procura o microfone. Ainda sem nenhum, ela fala assim que ele for ligado.
  mudar(true);
  // The search finds nothing, so the answer is false, but the wish to speak is kept and takes
  // effect once the microphone returns.
  expect([await voz.definirMudo(false), estado.chamada.mudo]).toEqual([false, true]);
  expect(mudar(false)).toBe(false);
  mudar(true);
  aberto.procurar.mockResolvedValueOnce(true);
  expect([await voz.definirMudo(false), estado.chamada.mudo]).toEqual([true, false]);

  // Quem se calou, antes ou depois de ele faltar, continua calada.
  await voz.definirMudo(true);
  expect([mudar(true), mudar(false)]).toEqual([true, true]);
  await voz.definirMudo(false);
  mudar(true);
  // Turning the sound off while the microphone is missing counts as choosing silence, so its
  // return does not open the voice again.
  voz.definirSurdo(true);
  voz.definirSurdo(false);
  expect(mudar(false)).toBe(true);
});
