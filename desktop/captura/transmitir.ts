/*
 * Puts one screen or window on air. Joining voice and grabbing the picture begin as soon as
 * `transmitir` is called, and the sound joins the same stream later, through `completarSom`. The
 * returned methods share `som`, which the watcher started by `aoIrAoAr` may replace, and
 * `aoAcabar` stops the watcher, the isolated audio and the picture.
 */
import type { OpcoesDoDialogo, TelaEscolhida } from '../../shared/client/transmissao/compartilhar.ts';
import type { AjustesDaTela } from '../../shared/client/transmissao/qualidade.ts';
import type { AppComSom, DesktopStream } from '../ponte.ts';
import type { AudioIsolado } from './audio-isolado.ts';
import type { Fonte } from './fontes.ts';
import { criarImagem } from './imagem.ts';
import { modoDoJogo, obterTrilhaDeAudio, SEM_AUDIO } from './som.ts';
import { iniciarVigia } from './vigia.ts';

interface OpcoesDaCaptura extends Pick<OpcoesDoDialogo, 'aviso' | 'entrarNaVoz'> {
  ajustes: AjustesDaTela;
  somLinux: AppComSom | null;
  isolado: AudioIsolado;
}

/** Uma tela ou janela deste computador a caminho do ar, com o som dela, até sair. */
export function transmitir(ponte: Partial<DesktopStream>, fonte: Fonte, opcoes: OpcoesDaCaptura): TelaEscolhida {
  const { ajustes, somLinux, isolado, aviso, entrarNaVoz } = opcoes;
  const imagem = criarImagem(fonte.id, ajustes, { wayland: ponte.plataforma?.wayland === true });
  let som = SEM_AUDIO;
  let pararVigia = () => {};

  async function capturar(): Promise<MediaStream | null> {
    if (!(await entrarNaVoz())) return null;
    try {
      return new MediaStream([await imagem.capturar()]);
    } catch (erro) {
      aviso(`Não consegui capturar essa janela: ${(erro as Error).message}`, true);
      return null;
    }
  }

  return {
    ...(fonte.name && { fonte: fonte.name }),
    captura: capturar(),
    async completarSom(captura) {
      if (ajustes.audio) som = await obterTrilhaDeAudio(ponte, { fonte, somLinux, isolado });
      if (som.track) captura.addTrack(som.track);
      return som.falta;
    },
    som: () => som.modo,
    capturarDeNovo: imagem.recapturarVideo,
    aoIrAoAr(trocarSom) {
      // Only a whole screen whose sound has no process yet is worth watching: a nonzero `som.pid`
      // means a full-screen game was already isolated when the capture began.
      if (!fonte.isScreen || som.pid || !ajustes.audio || !ponte.procAudio?.available) return;
      pararVigia = iniciarVigia(ponte, fonte.id, async ({ pid, title }) => {
        const track = await isolado.iniciarAudioIsolado(pid);
        // False keeps the watcher trying on its next turn, so `som` changes only after `trocarSom`
        // has accepted the track.
        const trocou = track !== null && (await trocarSom(track));
        if (trocou) som = { ...SEM_AUDIO, track, pid, modo: modoDoJogo(title) };
        return trocou;
      });
    },
    aoAcabar() {
      pararVigia();
      isolado.pararAudioIsolado();
      imagem.soltar();
    },
  };
}
