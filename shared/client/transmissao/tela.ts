import type { Nucleo } from '../nucleo/nucleo.ts';
import { sons } from '../sons.ts';
import type { VozDaPagina } from '../voz/index.ts';
import type { DialogoDaTela, TelaEscolhida } from './compartilhar.ts';
import { criarNoAr, pararTrilhas } from './no-ar.ts';
import { carregar, presetDeQualidade, type Qualidade, salvar } from './qualidade.ts';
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
export function criarTela({ plataforma, pagina, ligacao, aviso, tentar }: Nucleo, { voz, irParaASala }: OpcoesDaTela) {
  const { estado, mudar, salaAtual } = pagina;
  const podeCompartilhar = typeof navigator.mediaDevices?.getDisplayMedia === 'function';
  /** Quem transmite os lê a cada oferta: mudam aqui dentro, e nunca são outros. */
  const ajustes = carregar();
  let dialogoAberto = false;
  /** Da confirmação até a resposta do servidor. */
  let comecando = false;
  /** A que vai ao ar. */
  let tela: TelaEscolhida | null = null;
  let trocas = 0;

  const noAr = criarNoAr({
    ligacao,
    getRtcConfig: voz.obterIce,
    getSettings: () => ajustes,
    onViewerCount(espectadores) {
      if (estado.minhaTransmissao) mudar({ minhaTransmissao: { ...estado.minhaTransmissao, espectadores } });
    },
    aoMovimento: (movimento) => (movimento === 'entrou' ? sons.espectadorEntrou() : sons.espectadorSaiu()),
    aoPerder(porque) {
      largar();
      if (porque === 'encerrada') avisarFim();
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
    const modulo = sala && (await tentar<DialogoDaTela>(plataforma.dialogoDaTela?.() ?? import('./compartilhar.ts')));
    if (!sala || !modulo || saiu()) {
      aoFechar();
      return;
    }
    const aoEscolher = (escolhida: TelaEscolhida) => comecar(sala, escolhida, saiu);
    modulo.abrirDialogoDaTela(ajustes, { aviso, aoFechar, aoEscolher, sinal: desistencia.signal });
  }

  async function comecar(salaId: string, escolhida: TelaEscolhida, saiu: () => boolean): Promise<void> {
    comecando = true;
    try {
      const captura = await escolhida.captura;
      tela = escolhida;
      if (captura) await porNoAr(salaId, captura, escolhida, saiu);
    } finally {
      comecando = false;
      if (!noAr.transmissao) largar();
    }
  }

  /** Pelos controles do próprio navegador também se para. */
  function vigiarFim(trilha: MediaStreamTrack): void {
    trilha.addEventListener('ended', () => {
      if (estado.minhaTransmissao && noAr.fluxo?.getTracks().includes(trilha)) parar();
    });
  }

  /** Escolher a tela pode demorar, e a pessoa ter ido ver outra sala: de lá, é o servidor que diz por que não. */
  const garantirNaVoz = async (salaId: string): Promise<boolean> =>
    estado.chamada.salaId === salaId || salaAtual() !== salaId || voz.garantirParaTransmitir();

  async function porNoAr(
    salaId: string,
    captura: MediaStream,
    { fonte, completarSom }: TelaEscolhida,
    saiu: () => boolean,
  ): Promise<void> {
    const [trilha] = captura.getVideoTracks();
    const pronta = !saiu() && (await garantirNaVoz(salaId)) && !saiu();
    const semSom = pronta ? await completarSom(captura) : null;
    if (!trilha || !pronta || saiu()) {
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
    if (saiu()) {
      noAr.encerrar();
      return;
    }
    if (!resposta.ok) {
      aviso(resposta.erro || 'Não consegui iniciar a transmissão.', true);
      return;
    }
    mudar({ minhaTransmissao: resposta.transmissao });
    // Só há um aviso por vez, e o que falta importa mais.
    aviso(semSom ?? 'Você está ao vivo na sala.', semSom !== null);
  }

  async function capturarDeNovo(fluxo: MediaStream, agora: MediaStreamTrack): Promise<void> {
    const vez = ++trocas;
    const nova = await tela?.capturarDeNovo?.(agora);
    if (!nova) return;
    // Outra escolha, feita enquanto ela vinha, já pediu a sua.
    if (vez !== trocas) return nova.stop();
    nova.contentHint = ajustes.contentHint;
    vigiarFim(nova);
    if (await noAr.trocarImagem(fluxo, nova)) mudar({ minhaTransmissao: estado.minhaTransmissao });
  }

  /** Vale na hora para quem assiste. Uma captura já aberta se abaixa, mas não passa do que o navegador entrega. */
  async function mudarQualidade({ altura, fps }: Qualidade): Promise<void> {
    const { outputHeight, maxFramerate, contentHint } = salvar(Object.assign(ajustes, presetDeQualidade(altura, fps)));
    const { fluxo } = noAr;
    const [trilha] = fluxo?.getVideoTracks() ?? [];
    if (fluxo && trilha) {
      trilha.contentHint = contentHint;
      const pedido = { height: { max: outputHeight }, frameRate: { ideal: maxFramerate, max: maxFramerate } };
      await trilha.applyConstraints(pedido).catch(() => {});
      await capturarDeNovo(fluxo, trilha);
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
    /** O que vai ao ar agora. A que ainda espera pelo servidor pode ter de parar, e uma cópia dela seguiria. */
    captura: () => noAr.transmissao && noAr.fluxo,
    handleSignal: noAr.handleSignal,
  };
}

export type TelaDaPagina = ReturnType<typeof criarTela>;
