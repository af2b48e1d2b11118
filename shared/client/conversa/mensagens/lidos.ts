import type { TrechoDaConversa } from '../../../protocolo/rotas.ts';
import type { Anuncios } from '../../../protocolo/tempo-real.ts';
import type { Ligacao } from '../../nucleo/ligacao.ts';

type CanalLido = Anuncios['chat:lido'];

/** Os canais que o servidor diz estarem lidos, neste aparelho ou noutro. Só isso tira deles o que há por ler. */
export function criarLidos({ ouvir }: Pick<Ligacao, 'ouvir'>) {
  const ouvintes: ((lido: CanalLido) => void)[] = [];
  function avisar(lido: CanalLido): void {
    for (const fazer of ouvintes) fazer(lido);
  }
  ouvir('chat:lido', avisar);

  return {
    aoLer: (fazer: (lido: CanalLido) => void) => void ouvintes.push(fazer),
    /** Um canal como o servidor o mandou. O que se contou nele e foi apagado, ou não era mensagem, ninguém mais leria. */
    conferir({ mensagens, lidaAte }: TrechoDaConversa, canal: Omit<CanalLido, 'mensagemId'>): void {
      if ((mensagens.at(-1)?.id ?? 0) <= (lidaAte ?? 0)) avisar({ ...canal, mensagemId: Number.POSITIVE_INFINITY });
    },
  };
}

export type Lidos = ReturnType<typeof criarLidos>;
