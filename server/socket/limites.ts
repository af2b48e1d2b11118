import type { Configuracao } from '../../shared/config.ts';
import { TokenBucket } from '../../shared/limite.ts';
import type { Conexao } from './conexoes.ts';

/** As páginas mandam quatro, e só olhar para milhares deles já ocuparia o servidor. */
const CAMPOS_MAX = 50;
/** Para cada lugar de som ou de imagem que se oferece, a página que recebe procura caminhos e manda dezenas de sinais. */
const LUGAR_BYTES = 4096;

/**
 * Um pedaço binário pode vir repetido mil vezes no mesmo sinal, e a página que recebe mais de dez cai na hora. O que vem
 * fundo demais nem se consegue mandar, e cada tentativa ia para o log.
 */
const nenhumaPaginaManda = (dados: unknown, niveis = 5): boolean =>
  ArrayBuffer.isView(dados) ||
  (typeof dados === 'object' &&
    dados !== null &&
    (niveis === 0 ||
      Object.keys(dados).length > CAMPOS_MAX ||
      Object.values(dados).some((dentro) => nenhumaPaginaManda(dentro, niveis - 1))));

/**
 * Quanto cada pessoa pode fazer seguido, por todas as conexões dela, e sem recomeçar quando uma acaba. Um pedido
 * recusado não muda nada, e o texto da recusa é de cada evento.
 */
export function criarLimites({ limits }: Pick<Configuracao, 'limits'>, now: () => number) {
  const balde = (capacity: number, refillPerSec: number) => new TokenBucket({ capacity, refillPerSec, now });
  const baldes = {
    evento: balde(limits.eventosBurst, limits.eventosPerSec),
    // Nenhuma página nossa chega perto disto depois de ouvir que não.
    recusa: balde(1000, 20),
    chat: balde(limits.chatBurst, limits.chatPerSec),
    sinal: balde(limits.signalBurst, limits.signalPerSec),
    reacao: balde(20, 4),
    som: balde(3, 0.5),
    // Cada entrada faz todos da chamada montarem uma ligação nova.
    entrarNaVoz: balde(20, 1),
    digitando: balde(5, 1),
    // Sinais atrasados são comuns quando alguém acaba de sair: o log conta um por minuto.
    sinalRecusado: balde(1, 1 / 60),
  };
  /** O que cobre a tela de alguém, a chama para outra ou a faz montar uma ligação: de cada pessoa para cada outra. */
  const interrupcoes = {
    ligar: balde(3, 1 / 30),
    ligarDeVolta: balde(1, 1 / 60),
    transmitir: balde(3, 1 / 30),
    // Quem espera a volta da tela e da câmera de alguém pergunta pelas duas a cada segundo e meio.
    assistir: balde(20, 2),
  };
  const par = (de: string, para: string) => `${de} ${para}`;
  /**
   * Em bytes, o que cada pessoa manda a cada conexão de uma chamada: uma câmera leva uns oito mil, e o que onze mandam
   * juntas ainda cabe na linha da outra.
   */
  const sinais = balde(256 * 1024, 16 * 1024);

  return {
    /** O que vale mais fichas do que cabem espera pelo balde cheio: de outro jeito não passaria nunca. */
    temFicha: (qual: keyof typeof baldes, { data }: Conexao, quantas = 1): boolean =>
      baldes[qual].take(data.conta.id, Math.min(quantas, baldes[qual].capacity)).allowed,
    /** Só para quem já se sabe que pode ouvir o sinal: cada destino ocupa memória. */
    cabeNaLinha(conexao: Conexao, para: string, dados: unknown): boolean {
      if (nenhumaPaginaManda(dados)) return false;
      const texto = JSON.stringify(dados);
      const lugares = texto.split('\\nm=').length - 1;
      return sinais.take(par(conexao.data.conta.id, para), Math.max(Buffer.byteLength(texto), lugares * LUGAR_BYTES))
        .allowed;
    },
    podeInterromper: (como: keyof typeof interrupcoes, de: string, para: string): boolean =>
      interrupcoes[como].take(par(de, para)).allowed,
    /** Quem atende quer conversar: dois amigos se ligam quantas vezes quiserem. */
    atendeu: (quem: string, aQuem: string): void => interrupcoes.ligar.giveBack(par(aQuem, quem)),
    varrer(): void {
      for (const cada of Object.values({ ...baldes, ...interrupcoes, sinais })) cada.sweep();
    },
  };
}

export type Limites = ReturnType<typeof criarLimites>;
