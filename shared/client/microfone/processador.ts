import type { AjustesDoMicrofone } from './ajustes.ts';
import { type DoProcessador, type Nivel, type ParaOProcessador, PROCESSADOR } from './audio/mensagens.ts';
import rnnoise from './audio/modulo.ts?solto';
import microfone from './audio/processador.ts?solto';

/** O primeiro som não espera mais do que isto pelo filtro. */
const PRONTO_MAX_MS = 4000;

const mensagem = (ajustes: AjustesDoMicrofone, relatar: boolean): ParaOProcessador => ({
  tipo: 'ajustes',
  relatar,
  ganho: ajustes.volumeEntrada,
  auto: ajustes.sensAuto,
  limiarDb: ajustes.sensDb,
  ruido: ajustes.ruido === 'ia',
});

interface Ouvintes {
  aoNivel: ((nivel: Nivel) => void) | undefined;
  /** O filtro ficou pronto quando já não se esperava por ele. */
  aoAtrasar: () => void;
}

/** Põe o processador do microfone no fio de áudio. Rejeita quando este navegador não o roda. */
export async function montarProcessador(
  contexto: AudioContext,
  ajustes: AjustesDoMicrofone,
  { aoNivel, aoAtrasar }: Ouvintes,
) {
  const relatar = aoNivel !== undefined;
  if (!contexto.audioWorklet) throw new Error('AudioWorklet indisponível');
  // Em qualquer ordem: o processador só procura o filtro quando nasce.
  await Promise.all(
    [rnnoise, microfone].map((programa) => contexto.audioWorklet.addModule(new URL(programa, import.meta.url).href)),
  );
  const no = new AudioWorkletNode(contexto, PROCESSADOR, {
    numberOfInputs: 1,
    numberOfOutputs: 1,
    outputChannelCount: [1],
    channelCount: 1,
    channelCountMode: 'explicit',
    processorOptions: mensagem(ajustes, relatar),
  });
  let erro: string | null = 'o processador não respondeu';
  let passouDoPrazo = false;
  await new Promise<void>((pronto, falhar) => {
    const prazo = setTimeout(() => {
      passouDoPrazo = true;
      pronto();
    }, PRONTO_MAX_MS);
    no.onprocessorerror = () => falhar(new Error('o processador de áudio falhou'));
    no.port.onmessage = ({ data }: MessageEvent<DoProcessador>) => {
      if (data.tipo === 'nivel') {
        aoNivel?.(data);
        return;
      }
      clearTimeout(prazo);
      erro = data.erro;
      if (passouDoPrazo) aoAtrasar();
      else pronto();
    };
  });

  return {
    no,
    /** Por que não há filtro de ruído; nada quando há. */
    erroIa: () => erro,
    definir: (novos: AjustesDoMicrofone) => no.port.postMessage(mensagem(novos, relatar)),
    fechar(): void {
      no.port.postMessage({ tipo: 'encerrar' } satisfies ParaOProcessador);
      no.port.onmessage = null;
      no.disconnect();
    },
  };
}

export type Processador = Awaited<ReturnType<typeof montarProcessador>>;
