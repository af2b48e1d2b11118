/** Frequência em Hz e duração em segundos. */
type Nota = readonly [frequencia: number, duracao: number];
type Grupo = 'mensagem' | 'voz' | 'transmissao';

const SILENCIO = 0.0001;
/** Um som que chega muito depois do que o causou só confunde. */
const ATRASO_MAX_MS = 1000;
/** Nenhum som dura mais do que isto, nem com o eco. */
const SOM_MAX_MS = 3000;
const ligados: Record<Grupo, boolean> = { mensagem: true, voz: true, transmissao: true };
let contexto: AudioContext | null = null;
let descansando = false;
let relogio: ReturnType<typeof setTimeout> | undefined;

/** Um áudio aberto ocupa a saída de som e o processador mesmo calado, enquanto a página viver. */
function descansarDepois(audio: AudioContext): void {
  clearTimeout(relogio);
  relogio = setTimeout(() => {
    descansando = true;
    audio.suspend().catch(() => {});
  }, SOM_MAX_MS);
}

/** O áudio nasce no primeiro som; o navegador o mantém suspenso até um gesto da pessoa. */
function comAudio(tocar: (audio: AudioContext) => void): void {
  try {
    contexto ??= new AudioContext();
    const audio = contexto;
    if (audio.state !== 'suspended' && !descansando) {
      descansarDepois(audio);
      tocar(audio);
      return;
    }
    descansando = false;
    // Suspenso, o áudio guardaria os sons para soltá-los todos juntos no primeiro clique.
    const agora = Date.now();
    const aoAcordar = () => {
      descansarDepois(audio);
      if (Date.now() - agora < ATRASO_MAX_MS) tocar(audio);
    };
    audio
      .resume()
      .then(aoAcordar)
      .catch(() => {});
  } catch {
    // Sem áudio nesta página, o som só não toca.
  }
}

function ganho(audio: AudioContext, volume: number, destino: AudioNode): GainNode {
  const no = audio.createGain();
  no.gain.value = volume;
  no.connect(destino);
  return no;
}

/** A curva de uma nota: sobe até o pico e some, sem estalo. */
function envelope(parametro: AudioParam, inicio: number, subida: number, pico: number, fim: number): void {
  parametro.setValueAtTime(SILENCIO, inicio);
  parametro.exponentialRampToValueAtTime(pico, inicio + subida);
  parametro.exponentialRampToValueAtTime(SILENCIO, fim);
}

function tocarSequencia(notas: readonly Nota[], volume = 0.14): void {
  comAudio((audio) => {
    const mestre = ganho(audio, volume, audio.destination);
    let inicio = audio.currentTime + 0.02;
    for (const [frequencia, duracao] of notas) {
      const oscilador = audio.createOscillator();
      oscilador.frequency.value = frequencia;
      const volumeDaNota = ganho(audio, SILENCIO, mestre);
      envelope(volumeDaNota.gain, inicio, 0.012, 1, inicio + duracao);
      oscilador.connect(volumeDaNota);
      oscilador.start(inicio);
      oscilador.stop(inicio + duracao + 0.03);
      inicio += duracao * 0.92;
    }
  });
}

/** Um sininho com eco, mais alto, para ser ouvido por cima de um jogo ou de música. */
function tocarPlim(notas: readonly Nota[], volume = 0.34, subindo = true): void {
  comAudio((audio) => {
    const compressor = audio.createDynamicsCompressor();
    compressor.threshold.value = -16;
    compressor.ratio.value = 4;
    compressor.connect(audio.destination);
    const mestre = ganho(audio, volume, compressor);

    const eco = audio.createDelay(0.5);
    eco.delayTime.value = 0.12;
    mestre.connect(eco);
    const retorno = ganho(audio, 0.24, eco);
    eco.connect(retorno);
    retorno.connect(compressor);

    let inicio = audio.currentTime + 0.02;
    for (const [frequencia, duracao] of notas) {
      const vozes = [
        { tipo: 'sine', alvo: frequencia, pico: 1 },
        { tipo: 'triangle', alvo: frequencia * 2, pico: 0.3 },
      ] as const;
      for (const { tipo, alvo, pico } of vozes) {
        const oscilador = audio.createOscillator();
        oscilador.type = tipo;
        oscilador.frequency.setValueAtTime(alvo * (subindo ? 0.94 : 1.06), inicio);
        oscilador.frequency.exponentialRampToValueAtTime(alvo, inicio + 0.045);
        const volumeDaVoz = ganho(audio, SILENCIO, mestre);
        envelope(volumeDaVoz.gain, inicio, 0.008, pico, inicio + duracao * 1.7);
        oscilador.connect(volumeDaVoz);
        oscilador.start(inicio);
        oscilador.stop(inicio + duracao * 1.7 + 0.05);
      }
      inicio += duracao * 0.85;
    }
  });
}

const seLigado = (grupo: Grupo, tocar: () => void) => (): void => {
  if (ligados[grupo] !== false) tocar();
};

const transmissao = (volume: number, ...notas: Nota[]) => seLigado('transmissao', () => tocarSequencia(notas, volume));
const vozSubindo = (...notas: Nota[]) => seLigado('voz', () => tocarPlim(notas, 0.34));
const vozDescendo = (...notas: Nota[]) => seLigado('voz', () => tocarPlim(notas, 0.3, false));

/** Os sons da página, feitos na hora, sem arquivo. */
export const sons = {
  /** No primeiro gesto da pessoa: sem isto o navegador engole o primeiro som. */
  destravar: (): void => comAudio(() => {}),
  preferir: (grupos?: Partial<Record<Grupo, boolean>>): void => {
    Object.assign(ligados, grupos);
  },

  aoVivo: transmissao(0.14, [587, 0.1], [880, 0.17]),
  transmissaoEncerrou: transmissao(0.12, [880, 0.1], [587, 0.17]),
  espectadorEntrou: transmissao(0.12, [784, 0.08], [1046, 0.11], [1318, 0.13]),
  espectadorSaiu: transmissao(0.1, [1318, 0.08], [1046, 0.1], [784, 0.13]),
  entreiParaAssistir: transmissao(0.12, [523, 0.09], [698, 0.14]),
  saiDaTransmissao: transmissao(0.11, [698, 0.09], [523, 0.14]),

  toque: (): void =>
    tocarSequencia(
      [
        [659, 0.16],
        [784, 0.16],
        [988, 0.3],
      ],
      0.16,
    ),
  mensagem: seLigado('mensagem', () =>
    tocarSequencia(
      [
        [880, 0.07],
        [1175, 0.1],
      ],
      0.09,
    ),
  ),

  vozEntrou: vozSubindo([587, 0.09], [880, 0.17]),
  vozSaiu: vozDescendo([880, 0.09], [587, 0.17]),
  conecteiNaVoz: vozSubindo([523, 0.07], [659, 0.07], [784, 0.16]),
  desconecteiDaVoz: vozDescendo([784, 0.07], [659, 0.07], [523, 0.16]),

  ligou: (): void => tocarSequencia([[988, 0.06]], 0.07),
  desligou: (): void => tocarSequencia([[494, 0.06]], 0.07),
};

export type Sons = typeof sons;
export type GruposDeSom = Record<Grupo, boolean>;
