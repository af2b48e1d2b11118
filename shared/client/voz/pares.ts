import {
  type Descricao,
  ehDoBot,
  lerSinal,
  origemDe,
  respondeA,
  type SinalDeVoz,
} from '../../protocolo/sinais-de-voz.ts';
import type { ObterIce } from '../ice.ts';
import { copiarDaOferta, pedirSemSilencio } from '../transmissao/sdp.ts';
import { esperaAposPerda, PRAZO_CONECTAR_MS, prazoDaResposta, proximoPasso, RECENTE_MS } from './recuperacao.ts';

interface OpcoesDosPares {
  obterIce: ObterIce;
  enviar: (para: string, sinal: SinalDeVoz) => void;
  /** O id desta conexão na chamada; nada fora dela. */
  eu: () => string | null;
  /** Se a pessoa ainda está na chamada. */
  presente: (id: string) => boolean;
  /** A voz que sai daqui; nada sem microfone. */
  voz: () => MediaStream | null;
  /** Volume, silêncio e aparelho de quem toca neste elemento. */
  acertarSom: (id: string, som: HTMLAudioElement) => void;
  aoOuvir: (id: string, fluxo: MediaStream) => void;
  /** O som de alguém começou a passar, ou voltou. */
  aoLigar: () => void;
  /** O som de alguém parou de chegar. */
  aoPerder: () => void;
  aoFechar: (id: string) => void;
}

interface Par {
  pc: RTCPeerConnection;
  som: HTMLAudioElement;
  /** Fez a oferta, e é quem conserta a conexão. */
  ofertante: boolean;
  /** A oferta daqui ainda não teve resposta. */
  ofertando: boolean;
  tentativas: number;
  relogio: ReturnType<typeof setTimeout> | undefined;
  /** A última oferta, o começo, a resposta, ou quando se ligou. */
  mexeuEm: number;
  fim: Promise<void>;
  acabar: () => void;
}

interface Abertura {
  par: Promise<Par | null>;
  desistiu: boolean;
}

/** Este lado da conexão, como o outro o recebe. Da música não se tira nada. */
const descricaoPara = (id: string, { type, sdp }: RTCSessionDescription): Descricao => ({
  type,
  sdp: ehDoBot(id) ? sdp : pedirSemSilencio(sdp),
});

interface ComoAbrir {
  ofertante: boolean;
  tentativas?: number;
  recriar?: boolean;
}

/**
 * Uma conexão de som com cada pessoa da chamada. Quem chega oferta; os outros esperam. Uma conexão que se perde é
 * consertada enquanto os dois continuarem na chamada.
 */
export function criarPares({
  obterIce,
  enviar,
  eu,
  presente,
  voz,
  acertarSom,
  aoOuvir,
  aoLigar,
  aoPerder,
  aoFechar,
}: OpcoesDosPares) {
  const pares = new Map<string, Par>();
  const abrindo = new Map<string, Abertura>();
  const filas = new Map<string, Promise<void>>();
  let ligou = false;
  /** Sem microfone, o lugar da voz nasce com este fluxo, para que ela possa entrar depois. */
  let vazio: MediaStream | null = null;
  const fluxoDeEnvio = () => {
    vazio ??= new MediaStream();
    return voz() ?? vazio;
  };
  const eDeAgora = (id: string, par: Par) => pares.get(id) === par;
  /** O que o navegador fazia numa conexão que se fecha nunca termina, e seguraria a fila da pessoa para sempre. */
  const ate = ({ fim }: Par, feito: Promise<unknown>): Promise<unknown> => Promise.race([feito, fim]);

  function abrir(id: string, como: ComoAbrir): Promise<Par | null> {
    const pronto = pares.get(id);
    if (pronto) return Promise.resolve(pronto);
    const emCurso = abrindo.get(id);
    if (emCurso) return emCurso.par;
    const abertura: Abertura = { par: Promise.resolve(null), desistiu: false };
    abrindo.set(id, abertura);
    abertura.par = criar(id, abertura, como);
    return abertura.par;
  }

  async function criar(id: string, abertura: Abertura, como: ComoAbrir): Promise<Par | null> {
    const configuracao = await obterIce();
    if (abertura.desistiu) return null;
    abrindo.delete(id);
    // Um sinal de quem acabou de sair não liga ninguém.
    if (!eu() || !presente(id)) return null;

    const pc = new RTCPeerConnection(configuracao);
    const som = new Audio();
    som.autoplay = true;
    let acabar = () => {};
    const fim = new Promise<void>((pronto) => {
      acabar = pronto;
    });
    const par: Par = {
      pc,
      som,
      fim,
      acabar,
      ofertante: como.ofertante,
      ofertando: false,
      tentativas: como.tentativas ?? 0,
      relogio: undefined,
      mexeuEm: Date.now(),
    };
    pares.set(id, par);
    acertarSom(id, som);
    document.body.append(som);

    const minhaVoz = voz();
    if (minhaVoz) for (const trilha of minhaVoz.getAudioTracks()) pc.addTrack(trilha, minhaVoz);
    else if (como.ofertante) pc.addTransceiver('audio', { direction: 'sendrecv', streams: [fluxoDeEnvio()] });

    pc.ontrack = ({ track, streams: [fluxo = new MediaStream([track])] }) => {
      if (!eDeAgora(id, par)) return;
      som.srcObject = fluxo;
      // Sem permissão para tocar sozinho, o som começa no próximo gesto da pessoa.
      som.play().catch(() => {});
      aoOuvir(id, fluxo);
    };
    pc.onicecandidate = ({ candidate }) => {
      if (candidate && eDeAgora(id, par)) enviar(id, { tipo: 'ice', candidate: candidate.toJSON() });
    };
    pc.onconnectionstatechange = () => vigiar(id, par);
    agendar(id, par, prazoDaResposta(par.tentativas));
    if (como.ofertante) await ofertar(id, par, { recriar: como.recriar });
    return par;
  }

  /** Uma oferta que falha fica para a próxima tentativa. */
  async function ofertar(id: string, par: Par, { recriar = false, iceRestart = false }): Promise<void> {
    par.ofertando = true;
    par.mexeuEm = Date.now();
    try {
      await ate(
        par,
        par.pc.createOffer({ iceRestart }).then((oferta) => par.pc.setLocalDescription(oferta)),
      );
      const { localDescription: sdp } = par.pc;
      if (sdp && eDeAgora(id, par))
        enviar(id, { tipo: 'oferta', sdp: descricaoPara(id, sdp), ...(recriar && { recriar }) });
    } catch {
      par.ofertando = false;
    }
  }

  /** As duas pontas já se conhecem: daqui em diante o prazo é o da rede, e não o de uma máquina ocupada. */
  async function conhecer(id: string, par: Par, sdp: RTCSessionDescriptionInit): Promise<void> {
    const primeira = par.pc.remoteDescription === null;
    await par.pc.setRemoteDescription(sdp);
    if (!primeira || !eDeAgora(id, par)) return;
    par.mexeuEm = Date.now();
    agendar(id, par, PRAZO_CONECTAR_MS);
  }

  async function responder(id: string, par: Par, oferta: RTCSessionDescriptionInit): Promise<void> {
    const { pc } = par;
    await conhecer(id, par, oferta);
    const [trilha] = voz()?.getAudioTracks() ?? [];
    for (const lugar of pc.getTransceivers()) {
      const { sender, receiver, direction } = lugar;
      if (sender.track || receiver.track.kind !== 'audio' || direction === 'stopped') continue;
      // Respondido como só de ouvir, este lado nunca mais seria ouvido.
      lugar.direction = 'sendrecv';
      sender.setStreams?.(fluxoDeEnvio());
      // O microfone pode ter aberto enquanto se esperava a oferta.
      if (trilha) await sender.replaceTrack(trilha);
    }
    const { sdp = '' } = await pc.createAnswer();
    // Sem isto na resposta, o navegador junta num só os dois lados da música.
    await pc.setLocalDescription({ type: 'answer', sdp: ehDoBot(id) ? copiarDaOferta(sdp, oferta.sdp ?? '') : sdp });
    if (pc.localDescription) {
      enviar(id, { tipo: 'resposta', sdp: descricaoPara(id, pc.localDescription), oferta: origemDe(oferta) });
    }
  }

  function vigiar(id: string, par: Par): void {
    if (!eDeAgora(id, par)) return;
    const { connectionState: estado } = par.pc;
    if (estado === 'connected') {
      ligou = true;
      par.tentativas = 0;
      par.mexeuEm = Date.now();
      clearTimeout(par.relogio);
      aoLigar();
    } else if (estado === 'disconnected' || estado === 'failed') {
      agendar(id, par, esperaAposPerda(estado, par.tentativas));
      aoPerder();
    }
  }

  function agendar(id: string, par: Par, esperaMs: number): void {
    clearTimeout(par.relogio);
    par.relogio = setTimeout(() => recuperar(id, par), esperaMs);
  }

  async function recuperar(id: string, par: Par): Promise<void> {
    const { pc } = par;
    if (!eDeAgora(id, par) || !eu() || pc.connectionState === 'connected') return;
    par.tentativas++;
    const estavel = pc.signalingState === 'stable' && pc.remoteDescription !== null;
    const passo = proximoPasso({ tentativa: par.tentativas, ofertante: par.ofertante, estavel });
    if (passo.fazer === 'desistir') fechar(id);
    else if (passo.fazer === 'recriar') await recriar(id, par.tentativas);
    else {
      agendar(id, par, passo.esperarMs);
      if (passo.fazer === 'pedir') enviar(id, { tipo: 'reconectar' });
      else await procurarCaminho(id, par);
    }
  }

  async function procurarCaminho(id: string, par: Par): Promise<void> {
    const configuracao = await obterIce();
    if (!eDeAgora(id, par)) return;
    try {
      // As senhas dos servidores vencem no meio de uma chamada comprida.
      par.pc.setConfiguration(configuracao);
    } catch {
      // Vale a configuração de antes.
    }
    await ofertar(id, par, { iceRestart: true });
  }

  function recriar(id: string, tentativas: number): Promise<Par | null> {
    fechar(id);
    return abrir(id, { ofertante: true, tentativas, recriar: true });
  }

  function fechar(id: string): void {
    const abertura = abrindo.get(id);
    if (abertura) abertura.desistiu = true;
    abrindo.delete(id);
    const par = pares.get(id);
    if (!par) return;
    pares.delete(id);
    clearTimeout(par.relogio);
    par.pc.close();
    par.acabar();
    par.som.srcObject = null;
    par.som.remove();
    aoFechar(id);
  }

  /** A conexão de agora com alguém, ou a que está sendo aberta. */
  const parDe = async (id: string): Promise<Par | null> => pares.get(id) ?? (await abrindo.get(id)?.par) ?? null;

  async function aoOfertarem(de: string, sdp: RTCSessionDescriptionInit, nova: boolean): Promise<void> {
    const atual = nova ? pares.get(de) : await parDe(de);
    const cruzou = atual?.ofertando ?? false;
    // As duas pontas escolhem a mesma oferta sem combinar: quem tem o menor id fica com a sua.
    if (cruzou && !ehDoBot(de) && (eu() ?? '') < de) return;
    const antiga = atual?.pc.remoteDescription ?? null;
    // Uma conexão que já não é a do outro lado aceitaria a oferta, e ficaria calada para sempre.
    if (nova || cruzou || (antiga && origemDe(antiga) !== origemDe(sdp))) fechar(de);
    const par = await abrir(de, { ofertante: false });
    if (!par) return;
    try {
      await ate(par, responder(de, par, sdp));
    } catch {
      fechar(de);
      const outro = await abrir(de, { ofertante: false });
      if (outro) await ate(outro, responder(de, outro, sdp));
    }
  }

  async function aoPedirem(de: string): Promise<void> {
    const par = await parDe(de);
    if (!par) {
      await abrir(de, { ofertante: true, recriar: true });
      return;
    }
    // Sem ofertante nenhum, só um dos dois refaz.
    if (!par.ofertante && (eu() ?? '') > de) return;
    if (Date.now() - par.mexeuEm < RECENTE_MS) return;
    const ligada = par.pc.connectionState === 'connected';
    // A oferta ou a resposta ainda vem, e há um prazo para ela.
    if (par.ofertando && !ligada) return;
    // Só o outro lado não ouve: por aqui não há o que consertar.
    if (ligada || !par.ofertante) await recriar(de, par.tentativas + 1);
    else await recuperar(de, par);
  }

  async function tratar(de: string, sinal: SinalDeVoz): Promise<void> {
    if (sinal.tipo === 'oferta') return aoOfertarem(de, sinal.sdp, sinal.recriar === true);
    if (sinal.tipo === 'reconectar') return aoPedirem(de);
    const par = await parDe(de);
    if (!par) return;
    if (sinal.tipo === 'ice') {
      await ate(par, par.pc.addIceCandidate(sinal.candidate));
      return;
    }
    // A resposta a uma conexão que já se refez deixaria esta muda.
    if (!respondeA(par.pc.localDescription, sinal)) {
      // Quem sai e volta responde à oferta feita a quem saiu, e cada lado ficaria à espera do outro.
      if (!par.ofertante) await recriar(de, par.tentativas);
      return;
    }
    await ate(par, conhecer(de, par, sinal.sdp));
    par.ofertando = false;
  }

  return {
    abrir,
    fechar,
    /** Se alguma conexão já esteve de pé, desde a última vez que todas se fecharam. */
    ligou: () => ligou,
    fecharTodos(): void {
      ligou = false;
      for (const id of [...abrindo.keys(), ...pares.keys()]) fechar(id);
    },
    /** Um sinal por vez de cada pessoa: um candidato nunca passa à frente da oferta dele. */
    receber(de: string, dados: unknown): void {
      const sinal = lerSinal(dados);
      const para = eu();
      if (!sinal || !para) return;
      const vez = (filas.get(de) ?? Promise.resolve())
        // O que era para a conexão de antes de uma queda estragaria a de agora.
        .then(() => (para === eu() ? tratar(de, sinal) : undefined))
        // O que não coube numa conexão já refeita não faz falta.
        .catch(() => {})
        .then(() => {
          if (filas.get(de) === vez) filas.delete(de);
        });
      filas.set(de, vez);
    },
    /** Volta a acertar o som de uma pessoa, ou de todas. */
    acertar(id?: string): void {
      for (const [outro, { som }] of pares) if (id === undefined || id === outro) acertarSom(outro, som);
    },
    /** Um microfone ligado depois entra no lugar que cada conexão guardou para ele. */
    async porVoz(trilha: MediaStreamTrack): Promise<void> {
      const porEm = async ([id, par]: [string, Par]) => {
        const lugar = par.pc
          .getTransceivers()
          .find(({ direction, receiver }) => direction !== 'stopped' && receiver.track.kind === 'audio');
        if (/send/.test(lugar?.currentDirection ?? lugar?.direction ?? '')) await lugar?.sender.replaceTrack(trilha);
        else if (par.ofertante) await recriar(id, 0);
        // Sem lugar nenhum, a oferta ainda vem, e a voz vai com a resposta.
        else if (lugar) enviar(id, { tipo: 'reconectar' });
      };
      await Promise.allSettled([...pares].map(porEm));
    },
    conexoes: (): RTCPeerConnection[] => Array.from(pares.values(), ({ pc }) => pc),
  };
}

export type Pares = ReturnType<typeof criarPares>;
