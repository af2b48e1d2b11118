import type { Nucleo } from '../nucleo/nucleo.ts';
import { sons } from '../sons.ts';
import type { VozDaPagina } from '../voz/index.ts';
import type { DialogoDaTela, TelaEscolhida } from './compartilhar.ts';
import { anotarFalha } from './falhas.ts';
import { criarNoAr, NAO_VOLTOU, pararTrilhas } from './no-ar.ts';
import { carregar, limitesDaCaptura, presetDeQualidade, type Qualidade, salvar } from './qualidade.ts';
import { vigiarSaidaDaVoz } from './saida-da-voz.ts';

const FONTE_MAX = 60;

/** O que se mostra, pelo nome: os navegadores chamam uma tela de `screen:0:0`. */
function nomeDaFonte(trilha: MediaStreamTrack): string {
  if (trilha.label && !/^(screen|window|web-contents-media-stream):/.test(trilha.label)) {
    return trilha.label.slice(0, FONTE_MAX);
  }
  const { displaySurface } = trilha.getSettings();
  return displaySurface === 'window' ? 'Janela' : displaySurface === 'browser' ? 'Guia' : 'Tela';
}

/** `aqui` é a conversa aberta, também para quem está numa chamada de outra. */
interface Onde {
  aqui?: boolean;
}

interface OpcoesDaTela {
  voz: VozDaPagina;
  /** A sala de onde se transmite; nada, com o aviso, quando a pessoa não está em nenhuma. */
  irParaASala: (semSala: string, onde: Onde) => Promise<string | null>;
}

/** A tela que esta pessoa transmite, do diálogo ao fim. */
export function criarTela({ plataforma, pagina, ligacao, aviso, trazer }: Nucleo, { voz, irParaASala }: OpcoesDaTela) {
  const { estado, mudar, salaAtual } = pagina;
  const podeCompartilhar = typeof navigator.mediaDevices?.getDisplayMedia === 'function';
  /** Quem transmite os lê a cada oferta: mudam aqui dentro, e nunca são outros. */
  const ajustes = carregar();
  let dialogoAberto = false;
  /** Da escolha até a resposta do servidor. */
  let comecando = false;
  /** A que vai ao ar, desde a escolha. Quem para no meio do caminho a tira daqui. */
  let tela: TelaEscolhida | null = null;
  let trocas = 0;

  const noAr = criarNoAr({
    ligacao,
    getRtcConfig: voz.obterIce,
    getSettings: () => ajustes,
    // Há capturas que não se abaixam: quem as codifica as encolhe.
    getScaleDownBy() {
      const { height = 0 } = noAr.fluxo?.getVideoTracks()[0]?.getSettings() ?? {};
      return Math.max(ajustes.scaleDownBy, height / ajustes.outputHeight);
    },
    onViewerCount(espectadores) {
      if (estado.minhaTransmissao) mudar({ minhaTransmissao: { ...estado.minhaTransmissao, espectadores } });
    },
    aoMovimento: (movimento) => (movimento === 'entrou' ? sons.espectadorEntrou() : sons.espectadorSaiu()),
    aoPerder(porque) {
      largar();
      if (porque === 'encerrada') avisarFim();
      else aviso(NAO_VOLTOU, true);
    },
  });
  const avisarFim = () => aviso('Sua transmissão foi encerrada: você saiu do canal de voz.', true);

  function largar(): void {
    mudar({ minhaTransmissao: null });
    tela?.aoAcabar?.();
    tela = null;
  }

  function parar({ silencioso = false } = {}): void {
    noAr.encerrar();
    largar();
    if (!silencioso) aviso('Transmissão encerrada.');
  }

  async function abrirSeletorDeTela({ aqui }: Onde = {}): Promise<void> {
    if (dialogoAberto || comecando) return;
    if (!podeCompartilhar) {
      aviso('Seu navegador não permite compartilhar a tela aqui.', true);
      return;
    }
    if (estado.minhaTransmissao) {
      aviso('Você já está transmitindo. Pare antes de trocar.', true);
      return;
    }
    dialogoAberto = true;
    const saiu = vigiarSaidaDaVoz(pagina);
    const desistencia = new AbortController();
    const pararDeOlhar = pagina.observar(['chamada'], () => saiu() && desistencia.abort());
    const aoFechar = () => {
      dialogoAberto = false;
      pararDeOlhar();
    };
    const sala = await irParaASala('Entre numa sala ou conversa para transmitir.', { aqui });
    const modulo = sala && (await trazer<DialogoDaTela>(plataforma.dialogoDaTela?.() ?? import('./compartilhar.ts')));
    if (!sala || !modulo || saiu()) {
      aoFechar();
      return;
    }
    modulo.abrirDialogoDaTela(ajustes, {
      aviso,
      aoFechar,
      entrarNaVoz: () => entrarNaVoz(sala, saiu),
      aoEscolher: (escolhida) => comecar(sala, escolhida, saiu),
      sinal: desistencia.signal,
    });
  }

  /** Escolher a tela pode demorar, e a pessoa ter ido ver outra sala: de lá, é o servidor que diz por que não. */
  const entrarNaVoz = async (salaId: string, desistiu: () => boolean): Promise<boolean> =>
    !desistiu() &&
    (estado.chamada.salaId === salaId || salaAtual() !== salaId || (await voz.garantirParaTransmitir())) &&
    !desistiu();

  async function comecar(salaId: string, escolhida: TelaEscolhida, saiu: () => boolean): Promise<void> {
    comecando = true;
    tela = escolhida;
    const { canalId, salaId: salaDaChamada } = estado.chamada;
    // Quem é levado a outro canal enquanto ela se abre a mostraria a quem está nele. De outra sala, é ela que o traz.
    const trocou = () => salaDaChamada === salaId && canalId !== estado.chamada.canalId;
    try {
      const captura = await escolhida.captura;
      if (captura) await porNoAr(salaId, captura, escolhida, () => trocou() || saiu() || tela !== escolhida);
    } finally {
      comecando = false;
      if (!noAr.transmissao) {
        // Depois de uma desistência ela ainda pode ter aberto o som.
        tela = escolhida;
        largar();
      }
    }
  }

  /** Pelos controles do próprio navegador também se para. */
  function vigiarFim(trilha: MediaStreamTrack): void {
    trilha.addEventListener('ended', () => {
      if (estado.minhaTransmissao && noAr.fluxo?.getTracks().includes(trilha)) parar();
    });
  }

  /** `desistiu` diz se a pessoa saiu da voz ou da conta: pergunta-se depois de cada espera. */
  async function porNoAr(
    salaId: string,
    captura: MediaStream,
    { fonte, completarSom, aoIrAoAr }: TelaEscolhida,
    desistiu: () => boolean,
  ): Promise<void> {
    const [trilha] = captura.getVideoTracks();
    const pronta = await entrarNaVoz(salaId, desistiu);
    const semSom = pronta ? await completarSom(captura) : null;
    if (!trilha || !pronta || desistiu()) {
      pararTrilhas(captura);
      return;
    }
    trilha.contentHint = ajustes.contentHint;
    vigiarFim(trilha);
    const resposta = await noAr.iniciar(captura, {
      salaId,
      titulo: estado.eu?.usuario ?? '',
      fonte: fonte?.slice(0, FONTE_MAX) ?? nomeDaFonte(trilha),
    });
    if (desistiu()) {
      noAr.encerrar();
      return;
    }
    if (!resposta.ok) {
      aviso(resposta.erro || 'Não consegui iniciar a transmissão.', true);
      return;
    }
    mudar({ minhaTransmissao: resposta.transmissao });
    aoIrAoAr?.((som) => trocarTrilha(captura, som));
    // Só há um aviso por vez, e o que falta importa mais.
    aviso(semSom ?? 'Você está ao vivo na sala.', semSom !== null);
  }

  async function trocarTrilha(fluxo: MediaStream, trilha: MediaStreamTrack): Promise<boolean> {
    const trocou = await noAr.trocarTrilha(fluxo, trilha);
    if (trocou) mudar({ minhaTransmissao: estado.minhaTransmissao });
    return trocou;
  }

  async function capturarDeNovo(fluxo: MediaStream): Promise<void> {
    const vez = ++trocas;
    const [agora] = fluxo.getVideoTracks();
    const nova = agora && (await tela?.capturarDeNovo?.(agora));
    if (!nova) return;
    // Outra escolha, feita enquanto ela vinha, já pediu a sua.
    if (vez !== trocas) return nova.stop();
    nova.contentHint = ajustes.contentHint;
    vigiarFim(nova);
    await trocarTrilha(fluxo, nova);
  }

  /** Vale na hora para quem assiste. */
  async function mudarQualidade({ altura, fps }: Qualidade): Promise<void> {
    const { contentHint } = salvar(Object.assign(ajustes, presetDeQualidade(altura, fps)));
    const { fluxo } = noAr;
    const [trilha] = fluxo?.getVideoTracks() ?? [];
    if (fluxo && trilha) {
      trilha.contentHint = contentHint;
      await trilha
        .applyConstraints(limitesDaCaptura(ajustes))
        .catch((erro) => anotarFalha('a captura ficou com os limites de antes', erro));
      await capturarDeNovo(fluxo);
    }
    await noAr.sessao.applyLiveEncoding();
    await noAr.sessao.renegotiateAll();
  }

  return {
    podeCompartilhar,
    ajustes,
    abrirSeletorDeTela,
    parar,
    mudarQualidade,
    alternar: (onde?: Onde) => (estado.minhaTransmissao ? parar() : abrirSeletorDeTela(onde)),
    /** Fora da voz ninguém transmite. */
    saiuDaVoz(): void {
      if (!estado.minhaTransmissao) return;
      parar({ silencioso: true });
      avisarFim();
    },
    /** O que se ouve com a que está no ar, quando a plataforma sabe dizer. */
    som: () => tela?.som?.(),
    estatisticas: noAr.sessao.collectStats,
    /** O que vai ao ar agora. A que ainda espera pelo servidor pode ter de parar, e uma cópia dela seguiria. */
    captura: () => noAr.transmissao && noAr.fluxo,
    handleSignal: noAr.handleSignal,
  };
}

export type TelaDaPagina = ReturnType<typeof criarTela>;
