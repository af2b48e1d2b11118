import { type AjustesDoMicrofone, normalizar, restricoes } from './ajustes.ts';
import type { Nivel } from './audio/mensagens.ts';
import { montarProcessador, type Processador } from './processador.ts';

export type { Nivel } from './audio/mensagens.ts';

interface OpcoesDoMicrofone {
  ajustes?: Partial<AjustesDoMicrofone>;
  aoNivel?: (nivel: Nivel) => void;
  /** O aparelho sumiu e não há outro; ou há um de novo. */
  aoFaltar?: (falta: boolean) => void;
}

/** O navegador nunca larga um contexto que se fecha com o processador ainda de pé, e ele leva um instante para acabar. */
const FIM_DO_PROCESSADOR_MS = 100;

const semFalhar = (desligar: () => void) => {
  try {
    desligar();
  } catch {
    // O que já estava desligado assim fica.
  }
};

const iguais = (um: MediaTrackConstraints, outro: MediaTrackConstraints): boolean =>
  JSON.stringify(um) === JSON.stringify(outro);

function abrirContexto(): AudioContext {
  try {
    // A taxa do filtro e da chamada: nada muda de taxa no caminho.
    return new AudioContext({ sampleRate: 48_000, latencyHint: 'interactive' });
  } catch {
    return new AudioContext({ latencyHint: 'interactive' });
  }
}

/**
 * Abre o microfone já tratado: sem os graves, sem ruído, no volume escolhido e calado no silêncio. A trilha que sai
 * é a mesma até o fim; trocar de aparelho ou de ajuste só religa o começo do caminho.
 */
export async function criarMicrofone({ ajustes: pedidos, aoNivel, aoFaltar }: OpcoesDoMicrofone = {}) {
  const aparelhos = navigator.mediaDevices;
  if (!aparelhos) throw new Error('Este navegador não dá acesso ao microfone.');
  let ajustes = normalizar(pedidos);
  let parado = false;
  let calado = false;
  let falta = false;
  let captura: MediaStream | null = null;
  let fonte: MediaStreamAudioSourceNode | null = null;
  let fila: Promise<void> = Promise.resolve();

  const contexto = abrirContexto();
  if (contexto.state === 'suspended') contexto.resume().catch(() => {});
  const semGraves = new BiquadFilterNode(contexto, { type: 'highpass', frequency: 80, Q: 0.7 });
  const saida = new MediaStreamAudioDestinationNode(contexto, { channelCount: 1 });

  let processador: Processador | null = null;
  let volume: GainNode | null = null;
  let semProcessador: string | null = null;
  const erroIa = () => (processador ? processador.erroIa() : semProcessador);
  const pedidoDe = (destes: AjustesDoMicrofone) => restricoes(destes, destes.ruido === 'ia' && erroIa() === null);

  async function montar(): Promise<void> {
    try {
      processador = await montarProcessador(contexto, ajustes, {
        aoNivel,
        // Com o filtro da IA ligado, o do navegador precisa sair.
        aoAtrasar: () => recapturar().catch(() => {}),
      });
      // O que mudou enquanto ele vinha.
      processador.definir(ajustes);
      if (parado) processador.fechar();
      else semGraves.connect(processador.no).connect(saida);
    } catch (erro) {
      semProcessador = erro instanceof Error ? erro.message : String(erro);
      if (parado) return;
      volume = new GainNode(contexto, { gain: ajustes.volumeEntrada });
      semGraves.connect(volume).connect(saida);
    }
  }

  function avisarFalta(agora: boolean): void {
    if (falta === agora || parado) return;
    falta = agora;
    aoFaltar?.(agora);
  }

  async function capturar(): Promise<void> {
    if (parado) return;
    const nova = await aparelhos.getUserMedia({ audio: pedidoDe(ajustes) });
    const [trilha] = nova.getAudioTracks();
    if (parado || !trilha) {
      for (const uma of nova.getTracks()) uma.stop();
      return;
    }
    const anterior = captura;
    const fonteAnterior = fonte;
    captura = nova;
    fonte = new MediaStreamAudioSourceNode(contexto, { mediaStream: nova });
    if (!calado) fonte.connect(semGraves);
    fonteAnterior?.disconnect();
    for (const uma of anterior?.getTracks() ?? []) uma.stop();
    // Parar a trilha não dispara isto; desligar o aparelho, sim.
    trilha.addEventListener('ended', () => {
      if (captura === nova) recapturar().catch(() => avisarFalta(true));
    });
    avisarFalta(false);
  }

  /** Uma captura por vez, com os ajustes de quando chega a vez dela. */
  function recapturar(): Promise<void> {
    const esta = fila.then(capturar);
    fila = esta.catch(() => {});
    return esta;
  }

  const aoMudarAparelhos = () => {
    if (falta) recapturar().catch(() => {});
  };

  function parar(): void {
    if (parado) return;
    parado = true;
    aparelhos.removeEventListener('devicechange', aoMudarAparelhos);
    processador?.fechar();
    for (const no of [fonte, semGraves, volume]) if (no) semFalhar(() => no.disconnect());
    for (const trilha of [...(captura?.getTracks() ?? []), ...saida.stream.getTracks()]) trilha.stop();
    montado.then(() => setTimeout(() => contexto.close().catch(() => {}), FIM_DO_PROCESSADOR_MS));
  }

  // A captura conta com o filtro da IA; se ele não vier, faz-se outra com o do navegador.
  const contandoComIa = pedidoDe(ajustes);
  const montado = montar()
    .then(() => (iguais(pedidoDe(ajustes), contandoComIa) ? undefined : recapturar()))
    .catch(() => {});
  try {
    await recapturar();
  } catch (erro) {
    parar();
    throw erro;
  }
  aparelhos.addEventListener('devicechange', aoMudarAparelhos);

  return {
    /** A voz como os outros a ouvem, numa trilha só. */
    stream: saida.stream,
    /** O processador está no caminho, e a voz sai. Quem entra numa chamada não espera por isto. */
    montado,
    /** Por que a IA não tira o ruído deste microfone; nada quando ela tira. */
    erroIa,
    /** Vale na hora. Rejeita quando o aparelho novo não abre; o anterior continua. */
    async definir(novos: Partial<AjustesDoMicrofone>): Promise<void> {
      if (parado) return;
      const antes = pedidoDe(ajustes);
      ajustes = normalizar({ ...ajustes, ...novos });
      processador?.definir(ajustes);
      if (volume) volume.gain.value = ajustes.volumeEntrada;
      if (!iguais(pedidoDe(ajustes), antes)) await recapturar();
    },
    /** Calado, o som nem chega ao filtro de ruído, que é o que mais trabalha aqui. */
    calar(novo: boolean): void {
      for (const trilha of saida.stream.getTracks()) trilha.enabled = !novo;
      if (novo === calado) return;
      calado = novo;
      if (calado) fonte?.disconnect();
      else fonte?.connect(semGraves);
    },
    /** O aparelho sumiu, e ainda não há outro. */
    falta: () => falta,
    /** Procura um de novo: o que outro programa largou, ou que volta a ser permitido, volta sem aviso nenhum. */
    async procurar(): Promise<boolean> {
      await recapturar().catch(() => aoFaltar?.(true));
      return !falta;
    },
    parar,
  };
}

export type Microfone = Awaited<ReturnType<typeof criarMicrofone>>;
