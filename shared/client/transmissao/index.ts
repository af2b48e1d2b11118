import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { sons } from '../sons.ts';
import type { VozDaPagina } from '../voz/index.ts';
import { createCamera } from './camera.ts';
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

interface Vizinhos {
  voz: VozDaPagina;
  abrirSala: (salaId: string) => Promise<boolean>;
}

/** A tela e a câmera que esta pessoa transmite, e os botões que as ligam e desligam. */
export function ligarTransmissao(nucleo: Nucleo, { voz, abrirSala }: Vizinhos) {
  const { pagina, ligacao, casca, aviso, tentar } = nucleo;
  const { estado, mudar, salaAtual } = pagina;
  const podeCompartilhar = typeof navigator.mediaDevices?.getDisplayMedia === 'function';
  /** Quem transmite os lê a cada oferta: mudam aqui dentro, e nunca são outros. */
  const ajustes = carregar();
  let dialogoAberto = false;
  /** Da confirmação até a resposta do servidor. */
  let comecando = false;

  const tela = criarNoAr({
    ligacao,
    getRtcConfig: voz.obterIce,
    getSettings: () => ajustes,
    onViewerCount(espectadores) {
      if (estado.minhaTransmissao) mudar({ minhaTransmissao: { ...estado.minhaTransmissao, espectadores } });
    },
    aoMovimento: (movimento) => (movimento === 'entrou' ? sons.espectadorEntrou() : sons.espectadorSaiu()),
    aoPerder(porque) {
      mudar({ minhaTransmissao: null });
      if (porque === 'encerrada') aviso('Sua transmissão foi encerrada: você saiu do canal de voz.', true);
    },
  });

  function parar({ silencioso = false } = {}): void {
    tela.encerrar();
    mudar({ minhaTransmissao: null });
    if (!silencioso) aviso('Transmissão encerrada.');
  }

  /** A sala de onde se transmite: a da tela ou, no Início, a da chamada, que se abre. */
  async function irParaASala(semSala: string): Promise<string | null> {
    const { salaId } = estado.chamada;
    if (salaAtual()) return salaAtual();
    if (salaId) return (await abrirSala(salaId)) ? salaAtual() : null;
    aviso(semSala, true);
    return null;
  }

  async function abrirSeletorDeTela(): Promise<void> {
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
    const aoFechar = () => {
      dialogoAberto = false;
    };
    const sala = await irParaASala('Entre numa sala ou conversa para transmitir.');
    const modulo = sala && (await tentar(import('./compartilhar.ts')));
    if (!sala || !modulo) aoFechar();
    else modulo.abrirDialogoDaTela(ajustes, { aviso, aoFechar, aoEscolher: (escolhida) => comecar(sala, escolhida) });
  }

  async function comecar(salaId: string, escolhida: TelaEscolhida): Promise<void> {
    comecando = true;
    try {
      const captura = await escolhida.captura;
      if (captura) await porNoAr(salaId, captura, escolhida);
    } finally {
      comecando = false;
    }
  }

  async function porNoAr(salaId: string, captura: MediaStream, { completarSom }: TelaEscolhida): Promise<void> {
    const [trilha] = captura.getVideoTracks();
    // Escolher a tela pode demorar, e a pessoa ter ido ver outra sala.
    const naVoz = estado.chamada.salaId === salaId || (salaAtual() === salaId && (await voz.garantirParaTransmitir()));
    if (!trilha || !naVoz) {
      pararTrilhas(captura);
      return;
    }
    const semSom = await completarSom(captura);
    trilha.contentHint = ajustes.contentHint;
    // Pelos controles do próprio navegador também se para.
    trilha.addEventListener('ended', () => {
      if (estado.minhaTransmissao && tela.fluxo === captura) parar();
    });
    const resposta = await tela.iniciar(captura, {
      salaId,
      titulo: estado.eu?.usuario ?? '',
      fonte: nomeDaFonte(trilha),
    });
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
    for (const trilha of tela.fluxo?.getVideoTracks() ?? []) {
      trilha.contentHint = contentHint;
      const pedido = { height: { max: outputHeight }, frameRate: { ideal: maxFramerate, max: maxFramerate } };
      await trilha.applyConstraints(pedido).catch(() => {});
    }
    await tela.sessao.applyLiveEncoding();
    await tela.sessao.renegotiateAll();
  }

  let capturaDaCamera: MediaStream | null = null;
  const camera = createCamera({
    ligacao,
    getRtcConfig: voz.obterIce,
    aviso,
    aoMudar(minhaCamera, captura) {
      capturaDaCamera = captura;
      mudar({ minhaCamera });
    },
  });
  let ligandoCamera = false;
  async function ligarCamera(escolher: boolean): Promise<void> {
    const salaId = await irParaASala('Entre numa sala ou conversa para ligar a câmera.');
    if (!salaId || !(await voz.garantirParaTransmitir())) return;
    const resposta = await camera.ligar({ salaId, titulo: estado.eu?.usuario ?? '', escolher });
    if (!resposta.ok && !('cancelado' in resposta)) aviso(resposta.erro, true);
  }
  async function alternarCamera({ escolher = false } = {}): Promise<void> {
    // Um clique a mais enquanto ela liga não é outro pedido.
    if (ligandoCamera) return;
    if (estado.minhaCamera) {
      camera.desligar();
      return;
    }
    ligandoCamera = true;
    await ligarCamera(escolher).finally(() => {
      ligandoCamera = false;
    });
  }

  const alternarTransmissao = () => (estado.minhaTransmissao ? parar() : abrirSeletorDeTela());
  const botaoDaTela = (id: string) =>
    el(
      'button',
      { type: 'button', class: 'btn-icone so-computador', id, hidden: !podeCompartilhar, onclick: alternarTransmissao },
      icone(ICONES.tela),
    );
  const botaoDaCamera = (id: string) =>
    el('button', {
      type: 'button',
      class: 'btn-icone',
      id,
      onclick: () => alternarCamera(),
      oncontextmenu(evento: Event) {
        evento.preventDefault();
        if (estado.minhaCamera) camera.trocar();
        else alternarCamera({ escolher: true });
      },
    });
  const botoes = {
    '': { camera: botaoDaCamera('btn-camera'), tela: botaoDaTela('btn-transmitir-voz') },
    '-topo': { camera: botaoDaCamera('btn-camera-topo'), tela: botaoDaTela('btn-transmitir-voz-topo') },
  };
  voz.acrescentarBotoes((onde) => Object.values(botoes[onde]));
  const rotulo = el('span', { class: 'rotulo' });
  const botaoDaConversa = el(
    'button',
    {
      type: 'button',
      class: 'cabecalho-acao so-computador',
      id: 'btn-transmitir',
      'data-modos': 'dm',
      hidden: !podeCompartilhar,
      onclick: alternarTransmissao,
    },
    icone(ICONES.tela),
    rotulo,
  );
  casca.cabecalho.append(botaoDaConversa);

  function pintarBotoes(): void {
    const noAr = estado.minhaTransmissao !== null;
    for (const { tela, camera } of Object.values(botoes)) {
      tela.classList.toggle('ativo', noAr);
      tela.title = noAr ? 'Parar de compartilhar a tela' : 'Compartilhar tela';
      tela.ariaLabel = tela.title;
      const ligada = estado.minhaCamera !== null;
      camera.classList.toggle('ativo', ligada);
      camera.replaceChildren(icone(ligada ? ICONES.camera : ICONES.cameraDesligada));
      camera.title = ligada
        ? 'Desligar câmera (botão direito: trocar de câmera)'
        : 'Ligar câmera (botão direito: escolher a câmera)';
      camera.ariaLabel = camera.title;
    }
    rotulo.textContent = noAr ? 'Parar' : 'Transmitir tela';
    botaoDaConversa.classList.toggle('perigo', noAr);
    botaoDaConversa.title = noAr ? 'Parar de compartilhar a tela' : 'Transmitir tela';
    botaoDaConversa.ariaLabel = botaoDaConversa.title;
  }
  pintarBotoes();
  pagina.observar(['minhaTransmissao', 'minhaCamera'], pintarBotoes);

  addEventListener('beforeunload', (evento) => {
    // Quem já perdeu a sessão perdeu também a conexão, e não tem o que proteger.
    if (estado.minhaTransmissao && ligacao.conectada()) evento.preventDefault();
  });

  return {
    podeCompartilhar,
    abrirSeletorDeTela,
    parar,
    ajustes,
    mudarQualidade,
    /** O que a tela desta pessoa mostra agora. */
    captura: () => tela.fluxo,
    capturaDaCamera: () => capturaDaCamera,
    handleSignal: (de: string, dados: unknown): boolean =>
      tela.handleSignal(de, dados) || camera.handleSignal(de, dados),
  };
}

export type TransmissaoDaPagina = ReturnType<typeof ligarTransmissao>;
