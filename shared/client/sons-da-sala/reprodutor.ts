import type { Plataforma } from '../nucleo/plataforma.ts';
import { ganhoDe, guardarVolume, lerVolume } from './volume.ts';

/** Um som da sala tem até 10 s. O que não diz quando acaba também se cala. */
const TOCA_MAX_MS = 12_000;

interface OpcoesDoReprodutor {
  plataforma: Pick<Plataforma, 'servidor' | 'token'>;
  /** A pessoa não quer ouvir nada, ou já saiu da chamada. */
  calado: () => boolean;
  /** Põe o som na saída da voz, no volume dela vezes o dele. */
  aplicarSaida: (som: HTMLAudioElement, volume: number) => void;
  /** Algo começou a tocar, ou acabou. */
  aoMudar: () => void;
}

/** O que se baixa, e com que nome fica guardado. */
export interface Clipe {
  chave: string;
  caminho: string;
}

/** Baixa um som que só é servido a quem entrou, e o deixa na memória. */
export async function baixarSom(
  { servidor, token }: Pick<Plataforma, 'servidor' | 'token'>,
  caminho: string,
): Promise<string> {
  const meu = token();
  const resposta = await fetch(`${servidor}/api${caminho}`, {
    headers: meu ? { Authorization: `Bearer ${meu}` } : undefined,
  });
  if (!resposta.ok) throw new Error(`HTTP ${resposta.status}`);
  return URL.createObjectURL(await resposta.blob());
}

/** Toca neste aparelho os sons que alguém apertou: cada um se baixa uma vez, e depois sai da memória. */
export function criarReprodutor({ plataforma, calado, aplicarSaida, aoMudar }: OpcoesDoReprodutor) {
  const arquivos = new Map<string, Promise<string>>();
  const tocando = new Set<HTMLAudioElement>();
  let volume = lerVolume();

  function baixar({ chave, caminho }: Clipe): Promise<string> {
    const guardado = arquivos.get(chave);
    if (guardado) return guardado;
    const download = baixarSom(plataforma, caminho);
    arquivos.set(chave, download);
    // O próximo aperto tenta de novo.
    download.catch(() => {
      if (arquivos.get(chave) === download) arquivos.delete(chave);
    });
    return download;
  }

  return {
    /** Termina quando o som acaba, ou quando não há o que tocar: no meio de uma conversa, isso não é notícia. */
    async tocar(clipe: Clipe, sinal?: AbortSignal): Promise<void> {
      if (calado()) return;
      const endereco = await baixar(clipe).catch(() => null);
      if (endereco === null || sinal?.aborted || calado()) return;
      const som = new Audio(endereco);
      const parar = () => som.pause();
      aplicarSaida(som, ganhoDe(volume));
      sinal?.addEventListener('abort', parar);
      const limite = setTimeout(parar, TOCA_MAX_MS);
      tocando.add(som);
      aoMudar();
      await new Promise<void>((fim) => {
        for (const evento of ['ended', 'error', 'pause']) som.addEventListener(evento, () => fim(), { once: true });
        som.play().catch(() => fim());
      });
      clearTimeout(limite);
      tocando.delete(som);
      aoMudar();
    },
    tocando: (): boolean => tocando.size > 0,
    parar(): void {
      for (const som of tocando) som.pause();
    },
    volume: (): number => volume,
    definirVolume(novo: number): void {
      volume = novo;
      guardarVolume(novo);
      for (const som of tocando) aplicarSaida(som, ganhoDe(novo));
    },
    /** Larga da memória os sons que não ficam. */
    largar(fica: (chave: string) => boolean): void {
      for (const [chave, download] of arquivos) {
        if (fica(chave)) continue;
        arquivos.delete(chave);
        download.then(URL.revokeObjectURL, () => {});
      }
    },
  };
}

export type Reprodutor = ReturnType<typeof criarReprodutor>;
