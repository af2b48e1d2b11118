import type { Transmissao } from '../../protocolo/registros.ts';
import { falha, type Resultado } from '../../protocolo/resultado.ts';
import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';
import type { ObterIce } from '../ice.ts';
import type { Ligacao } from '../nucleo/ligacao.ts';
import type { Aviso } from '../ui/index.ts';
import { createViewer, type Viewer } from './espectador.ts';
import { criarJanela, type Janela } from './janela.ts';

/** Cada janela é mais um vídeo que esta máquina decodifica. */
const MAX_PADRAO = 4;
/** O tempo de ler por que a janela vai embora. */
const ATRASO_DO_FIM_MS = 1800;
const CHAVE_VOLUME = 'quorbel.palco.vol';

interface OpcoesDoMural {
  ligacao: Ligacao;
  gradeEl: HTMLElement;
  getRtcConfig: ObterIce;
  nomeDe: (usuarioId: string) => string;
  aviso: Aviso;
  /** Manda o som para o aparelho da chamada. */
  porSaida: (video: HTMLVideoElement) => void;
  /** Uma janela entrou ou saiu. */
  onMudou: () => void;
  /** A pessoa deixou de assistir a uma transmissão. */
  aoSair: () => void;
}

interface Aberta {
  janela: Janela;
  /** Nada na própria câmera. */
  viewer: Viewer | null;
}

function volumeInicial(): number {
  const guardado = Number.parseFloat(lerTextoLocal(CHAVE_VOLUME) ?? '');
  return Number.isFinite(guardado) ? Math.min(1, Math.max(0, guardado)) : 1;
}

/** As transmissões que a pessoa vê, lado a lado, cada uma com a sua conexão e os seus controles. */
export function createMural({
  ligacao,
  gradeEl,
  getRtcConfig,
  nomeDe,
  aviso,
  porSaida,
  onMudou,
  aoSair,
}: OpcoesDoMural) {
  const janelas = new Map<string, Aberta>();
  /** As que a pessoa fechou: sozinhas, elas não voltam. */
  const dispensadas = new Set<string>();
  /** As câmeras que não abriram não se tentam de novo enquanto estiverem na lista. */
  const recusadas = new Set<string>();
  /** As câmeras dos outros no canal, também as que não couberam. */
  let doCanal: readonly string[] = [];
  let focado: string | null = null;

  function arrumar(): void {
    gradeEl.dataset.n = String(janelas.size);
    gradeEl.classList.toggle('com-foco', focado !== null && janelas.size > 1);
    for (const [id, { janela }] of janelas) janela.destacar(id === focado);
  }
  function alternarFoco(id: string): void {
    focado = focado === id ? null : id;
    arrumar();
  }

  function porNaGrade(transmissao: Transmissao, local: boolean): Janela {
    const { id } = transmissao;
    const janela = criarJanela(transmissao, {
      nomeDe,
      local,
      volume: volumeInicial(),
      aviso,
      aoEscolherVolume: (volume) => gravarTextoLocal(CHAVE_VOLUME, String(volume)),
      aoDestacar: () => alternarFoco(id),
      aoFechar() {
        dispensadas.add(id);
        fechar(id);
      },
    });
    porSaida(janela.video);
    gradeEl.append(janela.raiz);
    return janela;
  }

  async function abrir(transmissao: Transmissao): Promise<Resultado<{ jaAberta?: true }>> {
    const { id } = transmissao;
    if (janelas.has(id)) {
      alternarFoco(id);
      return { ok: true, jaAberta: true };
    }
    if (janelas.size >= MAX_PADRAO) {
      return falha(`Você já está assistindo a ${MAX_PADRAO} transmissões. Feche uma para abrir outra.`);
    }
    const janela = porNaGrade(transmissao, false);
    const viewer = createViewer({ ligacao, videoEl: janela.video, setStatus: janela.dizer, getRtcConfig });
    // A janela existe antes da conexão: quem abre outra agora já conta com ela.
    janelas.set(id, { janela, viewer });
    arrumar();
    onMudou();
    const resposta = await viewer.assistir(id);
    if (resposta.ok) return { ok: true };
    if (janelas.get(id)?.janela === janela) fechar(id, { avisarServidor: false });
    return resposta;
  }

  function fechar(id: string, { avisarServidor = true } = {}): boolean {
    const aberta = janelas.get(id);
    if (!aberta) return false;
    const { janela, viewer } = aberta;
    if (avisarServidor) viewer?.parar();
    else viewer?.handleEncerrada();
    janela.tirar();
    janelas.delete(id);
    if (focado === id) focado = null;
    arrumar();
    onMudou();
    if (avisarServidor && viewer) aoSair();
    return true;
  }

  document.addEventListener('fullscreenchange', () => {
    for (const { janela } of janelas.values()) janela.pintarTelaCheia();
  });
  ligacao.aoCair(() => {
    for (const { viewer } of janelas.values()) viewer?.caiu();
  });

  return {
    abrir,
    fechar,
    assistindo: (id: string): boolean => janelas.has(id),
    ids: (): string[] => [...janelas.keys()],
    get quantidade() {
      return janelas.size;
    },
    /** A própria câmera, ou a que entrou no lugar dela. Cabe sempre. */
    abrirLocal(transmissao: Transmissao, fluxo: MediaStream): void {
      const aberta = janelas.get(transmissao.id);
      const janela = aberta?.janela ?? porNaGrade(transmissao, true);
      // O mesmo fluxo com outra trilha dentro não troca a imagem por si.
      janela.video.srcObject = new MediaStream(fluxo.getVideoTracks());
      janela.video.play().catch(() => {});
      if (aberta) return;
      janela.dizer('você');
      janelas.set(transmissao.id, { janela, viewer: null });
      arrumar();
      onMudou();
    },
    fecharTodas(): void {
      // As câmeras que não couberam tomariam o lugar das que se fecham.
      for (const id of doCanal) dispensadas.add(id);
      for (const [id, { viewer }] of [...janelas]) {
        if (!viewer) continue;
        dispensadas.add(id);
        fechar(id);
      }
    },
    /** Fora do canal de uma transmissão ninguém a assiste. */
    fecharForaDe(canalId: string | null): void {
      for (const [id, { janela, viewer }] of [...janelas]) {
        if (viewer && janela.transmissao.canalId !== canalId) fechar(id, { avisarServidor: false });
      }
    },
    /** As câmeras de quem está no mesmo canal de voz abrem sozinhas, enquanto cabem. */
    sincronizarCameras(lista: readonly Transmissao[], canalId: string | null, euId: string): void {
      for (const id of recusadas) if (!lista.some((outra) => outra.id === id)) recusadas.delete(id);
      const cameras = lista.filter(
        (cada) => cada.tipo === 'camera' && cada.canalId === canalId && cada.usuarioId !== euId,
      );
      doCanal = cameras.map(({ id }) => id);
      if (canalId === null || !ligacao.conectada()) return;
      for (const transmissao of cameras) {
        const { id } = transmissao;
        if (janelas.has(id) || janelas.size >= MAX_PADRAO || dispensadas.has(id) || recusadas.has(id)) continue;
        abrir(transmissao).then(({ ok }) => {
          // Numa queda, a resposta é só que ela não veio.
          if (!ok && ligacao.conectada()) recusadas.add(id);
        });
      }
    },
    /** A pessoa trocou de aparelho de som. */
    acertarSaida(): void {
      for (const { janela } of janelas.values()) porSaida(janela.video);
    },
    /** Os nomes podem chegar depois das janelas. */
    atualizarRotulos(): void {
      for (const { janela } of janelas.values()) janela.nomear();
    },
    handleSignal: (de: string, dados: unknown): boolean =>
      [...janelas.values()].some(({ viewer }) => viewer?.handleSignal(de, dados)),
    handleHostCaiu: ({ id, gracaMs }: { id: string; gracaMs: number }): void =>
      janelas.get(id)?.viewer?.handleHostCaiu(gracaMs),
    handleHostVoltou({ id, hostSocket }: { id: string; hostSocket: string }): void {
      const viewer = janelas.get(id)?.viewer;
      if (viewer) viewer.handleHostVoltou(hostSocket);
      // Quem assistia antes de uma troca de versão e abriu a página de novo já não assiste.
      else ligacao.contar('stream:parar', { id });
    },
    handleEncerrada(id: string): void {
      const aberta = janelas.get(id);
      if (!aberta) return;
      aberta.viewer?.handleEncerrada();
      setTimeout(() => {
        if (janelas.get(id) === aberta) fechar(id, { avisarServidor: false });
      }, ATRASO_DO_FIM_MS);
    },
    /** De volta à voz depois de uma queda: cada janela pede a sua transmissão de novo. */
    voltar(): void {
      for (const [id, aberta] of janelas) {
        aberta.viewer?.voltar().then((continua) => {
          if (!continua && janelas.get(id) === aberta) fechar(id, { avisarServidor: false });
        });
      }
    },
  };
}

export type Mural = ReturnType<typeof createMural>;
