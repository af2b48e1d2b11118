import type { Nucleo } from '../nucleo/nucleo.ts';
import { sons } from '../sons.ts';
import type { TransmissaoQueComeca } from '../voz/entrada-na-voz.ts';
import type { VozDaPagina } from '../voz/index.ts';
import type { TelaEscolhida } from './compartilhar.ts';
import { criarNoAr, pararTrilhas } from './no-ar.ts';
import { carregar, presetDeQualidade, type Qualidade, salvar } from './qualidade.ts';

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
export function criarTela({ pagina, ligacao, aviso, tentar }: Nucleo, { voz, irParaASala }: OpcoesDaTela) {
  const { estado, mudar, salaAtual } = pagina;
  const podeCompartilhar = typeof navigator.mediaDevices?.getDisplayMedia === 'function';
  /** Quem transmite os lê a cada oferta: mudam aqui dentro, e nunca são outros. */
  const ajustes = carregar();
  let dialogoAberto = false;
  /** Da confirmação até a resposta do servidor. */
  let comecando = false;

  const noAr = criarNoAr({
    ligacao,
    getRtcConfig: voz.obterIce,
    getSettings: () => ajustes,
    onViewerCount(espectadores) {
      if (estado.minhaTransmissao) mudar({ minhaTransmissao: { ...estado.minhaTransmissao, espectadores } });
    },
    aoMovimento: (movimento) => (movimento === 'entrou' ? sons.espectadorEntrou() : sons.espectadorSaiu()),
    aoPerder(porque) {
      mudar({ minhaTransmissao: null });
      if (porque === 'encerrada') avisarFim();
    },
  });
  const avisarFim = () => aviso('Sua transmissão foi encerrada: você saiu do canal de voz.', true);

  function parar({ silencioso = false } = {}): void {
    noAr.encerrar();
    mudar({ minhaTransmissao: null });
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
    const comeco = voz.comecarTransmissao();
    let largar = () => {};
    const aoFechar = () => {
      dialogoAberto = false;
      largar();
    };
    const sala = await irParaASala('Entre numa sala ou conversa para transmitir.', { aqui });
    const modulo = sala && (await tentar(import('./compartilhar.ts')));
    if (!sala || !modulo || comeco.saiu()) {
      aoFechar();
      return;
    }
    const aoEscolher = (escolhida: TelaEscolhida) => comecar(sala, escolhida, comeco);
    const fechar = modulo.abrirDialogoDaTela(ajustes, { aviso, aoFechar, aoEscolher });
    largar = pagina.observar(['chamada'], () => comeco.saiu() && fechar());
  }

  async function comecar(salaId: string, escolhida: TelaEscolhida, comeco: TransmissaoQueComeca): Promise<void> {
    comecando = true;
    try {
      const captura = await escolhida.captura;
      if (captura) await porNoAr(salaId, captura, escolhida, comeco);
    } finally {
      comecando = false;
    }
  }

  async function porNoAr(
    salaId: string,
    captura: MediaStream,
    { completarSom }: TelaEscolhida,
    { saiu, garantirNaVoz }: TransmissaoQueComeca,
  ): Promise<void> {
    const [trilha] = captura.getVideoTracks();
    // Escolher a tela pode demorar, e a pessoa ter ido ver outra sala: de lá, é o servidor que diz por que não.
    const naVoz = estado.chamada.salaId === salaId || salaAtual() !== salaId || (await garantirNaVoz());
    const semSom = naVoz && !saiu() ? await completarSom(captura) : null;
    if (!trilha || !naVoz || saiu()) {
      pararTrilhas(captura);
      return;
    }
    trilha.contentHint = ajustes.contentHint;
    // Pelos controles do próprio navegador também se para.
    trilha.addEventListener('ended', () => {
      if (estado.minhaTransmissao && noAr.fluxo === captura) parar();
    });
    const resposta = await noAr.iniciar(captura, {
      salaId,
      titulo: estado.eu?.usuario ?? '',
      fonte: nomeDaFonte(trilha),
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

  /** Vale na hora para quem assiste. Uma captura já aberta se abaixa, mas não passa do que o navegador entrega. */
  async function mudarQualidade({ altura, fps }: Qualidade): Promise<void> {
    const { outputHeight, maxFramerate, contentHint } = salvar(Object.assign(ajustes, presetDeQualidade(altura, fps)));
    for (const trilha of noAr.fluxo?.getVideoTracks() ?? []) {
      trilha.contentHint = contentHint;
      const pedido = { height: { max: outputHeight }, frameRate: { ideal: maxFramerate, max: maxFramerate } };
      await trilha.applyConstraints(pedido).catch(() => {});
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
