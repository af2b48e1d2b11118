import type { Nucleo } from '../nucleo/nucleo.ts';
import type { VozDaPagina } from '../voz/index.ts';
import { ligarBotoes } from './botoes.ts';
import { createCamera } from './camera.ts';
import { criarTela } from './tela.ts';

interface Vizinhos {
  voz: VozDaPagina;
  abrirSala: (salaId: string) => Promise<boolean>;
}

/** A tela e a câmera que esta pessoa transmite, e os botões que as ligam e desligam. */
export function ligarTransmissao(nucleo: Nucleo, { voz, abrirSala }: Vizinhos) {
  const { pagina, ligacao, perdas, aviso, trazer } = nucleo;
  const { estado, mudar, salaAtual, observarJa } = pagina;

  /**
   * A sala da chamada, que se abre, ou a da tela. Os botões da chamada nunca levam a pessoa a outra: quem está na sala
   * que ela só olhava a veria.
   */
  async function irParaASala(semSala: string, { aqui = false } = {}): Promise<string | null> {
    const alvo = (!aqui && estado.chamada.salaId) || salaAtual();
    if (!alvo) aviso(semSala, true);
    else if (alvo !== salaAtual()) await abrirSala(alvo);
    return alvo === salaAtual() ? alvo : null;
  }

  const tela = criarTela(nucleo, { voz, irParaASala });
  let capturaDaCamera: MediaStream | null = null;
  const camera = createCamera({
    ligacao,
    getRtcConfig: voz.obterIce,
    aviso,
    async escolher(...como) {
      const modulo = await trazer(import('./escolher-camera.ts'));
      return modulo ? modulo.escolherCamera(aviso, ...como) : null;
    },
    aoMudar(minhaCamera, captura) {
      capturaDaCamera = captura;
      mudar({ minhaCamera });
    },
  });

  async function ligarCamera(perguntar: boolean, sinal: AbortSignal): Promise<void> {
    const salaId = await irParaASala('Entre numa sala ou conversa para ligar a câmera.');
    if (!salaId || sinal.aborted || !(await voz.garantirParaTransmitir()) || sinal.aborted) return;
    const resposta = await camera.ligar({ salaId, titulo: estado.eu?.usuario ?? '', perguntar, sinal });
    if (!sinal.aborted && !resposta.ok && !('cancelado' in resposta)) aviso(resposta.erro, true);
  }
  /** A câmera que ainda liga é do canal em que foi pedida: quem sai dele desiste dela, e no seguinte ninguém a vê. */
  let ligando: AbortController | undefined;
  async function alternarCamera({ perguntar = false } = {}): Promise<void> {
    // Um clique a mais enquanto ela liga não é outro pedido.
    if (ligando?.signal.aborted === false) return;
    if (estado.minhaCamera) {
      camera.desligar();
      return;
    }
    const esta = new AbortController();
    ligando = esta;
    await ligarCamera(perguntar, esta.signal).finally(() => esta.abort());
  }

  ligarBotoes(nucleo, {
    voz,
    podeCompartilhar: tela.podeCompartilhar,
    alternarTela: tela.alternar,
    alternarCamera,
    escolherCamera: () => (estado.minhaCamera ? camera.trocar() : alternarCamera({ perguntar: true })),
  });

  // O servidor também encerra, mas sem conexão ele não fica sabendo, e a transmissão voltaria com ela.
  observarJa(['chamada'], () => {
    const { canalId, entrandoEm } = estado.chamada;
    if (canalId) return;
    // Quem troca de canal sai de um antes de entrar no outro.
    if (!entrandoEm) ligando?.abort();
    // Depois do aviso de quem saiu da voz.
    queueMicrotask(() => {
      camera.desligar({ silencioso: true });
      tela.saiuDaVoz();
    });
  });

  function encerrar(): void {
    tela.parar({ silencioso: true });
    camera.desligar({ silencioso: true });
  }
  // Quem perde a sala lê por quê noutro aviso, e o desta transmissão o cobriria.
  const perdeuSala = (salaId: string) => {
    if (estado.minhaTransmissao?.salaId === salaId) encerrar();
  };
  ligacao.ouvir('sala:membros', ({ salaId, membros }) => {
    if (!membros.some(({ id }) => id === pagina.euId())) perdeuSala(salaId);
  });
  ligacao.ouvir('sala:excluida', ({ salaId }) => perdeuSala(salaId));

  perdas.vigiar((ato) => {
    const paraQuem = ato === 'reiniciar' ? ' para todo mundo' : '';
    return estado.minhaTransmissao && `Você está transmitindo: ${ato} encerra a transmissão${paraQuem}.`;
  });

  return {
    tela,
    /** A tela e a câmera saem do ar, sem dizer nada. */
    encerrar,
    capturaDaCamera: () => capturaDaCamera,
    handleSignal: (de: string, dados: unknown): boolean =>
      tela.handleSignal(de, dados) || camera.handleSignal(de, dados),
  };
}

export type TransmissaoDaPagina = ReturnType<typeof ligarTransmissao>;
