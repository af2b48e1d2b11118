import type { Transmissao } from '../../protocolo/registros.ts';
import { falha, type Resultado } from '../../protocolo/resultado.ts';
import type { ObterIce } from '../ice.ts';
import type { Ligacao } from '../nucleo/ligacao.ts';
import type { Aviso } from '../ui/index.ts';
import { cameraGuardada, capturarCamera, guardarCamera, listarCameras, sumiu, textoDoErro } from './cameras.ts';
import { criarNoAr, NAO_VOLTOU, pararTrilhas } from './no-ar.ts';
import type { AjustesDeCodificacao } from './qualidade.ts';

const FONTE_MAX = 60;

/** Sem som: a voz de cada um já vai pela chamada. */
const AJUSTES: AjustesDeCodificacao = {
  codec: 'auto',
  hwPreferred: true,
  maxBitrate: 2500,
  minBitrate: 250,
  startBitrate: 1200,
  cbr: false,
  maxFramerate: 30,
  scaleDownBy: 1,
  degradation: 'balanced',
  audioBitrate: 64,
  stereo: false,
};

interface OpcoesDaCamera {
  ligacao: Ligacao;
  getRtcConfig: ObterIce;
  aviso: Aviso;
  /** Pergunta qual câmera; nada quando a pessoa desiste, ou o sinal desiste por ela. */
  escolher: (sinal: AbortSignal, textoBotao?: string) => Promise<string | null>;
  /** A câmera ligou, ou outra entrou no lugar dela; nada quando desligou. */
  aoMudar: (transmissao: Transmissao | null, captura: MediaStream | null) => void;
}

interface PedidoDeCamera {
  salaId: string;
  titulo: string;
  perguntar?: boolean;
  /** Abrir a câmera pode demorar, e a pessoa, desistir dela no meio. */
  sinal: AbortSignal;
}

type Ligada = Resultado<{ transmissao: Transmissao }> | { ok: false; cancelado: true };
const CANCELADA: Ligada = { ok: false, cancelado: true };

/** A câmera desta pessoa: para o servidor ela é mais uma transmissão, que o canal de voz inteiro abre sozinho. */
export function createCamera({ ligacao, getRtcConfig, aviso, escolher, aoMudar }: OpcoesDaCamera) {
  /** Escolher outra câmera é de quem tem uma no ar: acaba com ela. */
  let troca = new AbortController();
  const noAr = criarNoAr({
    ligacao,
    getRtcConfig,
    getSettings: () => AJUSTES,
    aoPerder(porque) {
      saiuDoAr();
      if (porque === 'nao-voltou') aviso(NAO_VOLTOU, true);
    },
  });

  function saiuDoAr(): void {
    troca.abort();
    aoMudar(null, null);
  }

  /** A guardada, a do sistema quando não há dúvida, ou a que a pessoa escolher; nada quando ela desiste. */
  async function decidir(perguntar: boolean, sinal: AbortSignal): Promise<string | null> {
    const guardada = cameraGuardada();
    const cameras = await listarCameras();
    const presente = guardada !== '' && cameras.some(({ deviceId }) => deviceId === guardada);
    if (perguntar || (!presente && cameras.length > 1)) return escolher(sinal);
    return presente ? guardada : '';
  }

  async function capturar(id: string): Promise<MediaStream> {
    try {
      return await capturarCamera(id);
    } catch (erro) {
      if (!id || !sumiu(erro)) throw erro;
      // Estava na lista e já não está.
      guardarCamera('');
      return capturarCamera('');
    }
  }

  /** Uma câmera desplugada congelaria na última imagem. */
  function vigiarFim(trilha: MediaStreamTrack): void {
    trilha.addEventListener('ended', () => {
      if (!noAr.fluxo?.getTracks().includes(trilha)) return;
      desligar({ silencioso: true });
      aviso('A câmera foi desconectada.', true);
    });
  }

  function desligar({ silencioso = false } = {}): void {
    if (!noAr.encerrar()) return;
    saiuDoAr();
    if (!silencioso) aviso('Câmera desligada.');
  }

  async function ligar({ salaId, titulo, perguntar = false, sinal }: PedidoDeCamera): Promise<Ligada> {
    const id = await decidir(perguntar, sinal);
    if (id === null || sinal.aborted) return CANCELADA;
    let captura: MediaStream;
    try {
      captura = await capturar(id);
    } catch (erro) {
      return falha(textoDoErro(erro));
    }
    if (sinal.aborted) {
      pararTrilhas(captura);
      return CANCELADA;
    }
    const [trilha] = captura.getVideoTracks();
    if (trilha) vigiarFim(trilha);
    const fonte = (trilha?.label || 'Câmera').slice(0, FONTE_MAX);
    const resposta = await noAr.iniciar(captura, { salaId, titulo, fonte, tipo: 'camera' });
    if (!resposta.ok) return falha(resposta.erro || 'Não consegui ligar a câmera.');
    aoMudar(resposta.transmissao, captura);
    return resposta;
  }

  return {
    desligar,
    handleSignal: noAr.handleSignal,
    async ligar(pedido: PedidoDeCamera): Promise<Ligada> {
      if (noAr.transmissao) return falha('A câmera já está ligada.');
      if (!navigator.mediaDevices) return falha('Este navegador não deixa usar a câmera aqui.');
      return ligar(pedido);
    },
    /** Outra câmera no lugar desta, sem que ninguém a perca de vista. */
    async trocar(): Promise<void> {
      const fluxo = noAr.fluxo;
      troca = new AbortController();
      const id = noAr.transmissao && (await escolher(troca.signal, 'Usar esta câmera'));
      if (id === null || !fluxo || noAr.fluxo !== fluxo) return;
      let nova: MediaStream;
      try {
        nova = await capturarCamera(id);
      } catch (erro) {
        aviso(textoDoErro(erro), true);
        return;
      }
      const [trilha] = nova.getVideoTracks();
      if (!trilha) return;
      vigiarFim(trilha);
      // Desligada enquanto a outra abria, fica desligada.
      if (await noAr.trocarTrilha(fluxo, trilha)) aoMudar(noAr.transmissao, fluxo);
    },
  };
}

export type Camera = ReturnType<typeof createCamera>;
