import type { PedidoDeMusica } from '../../desktop/ponte.ts';
import type { JanelaPrincipal } from '../janela.ts';
import type { BaixadorDeMusica } from '../tipos.ts';

interface Opcoes {
  criar: () => BaixadorDeMusica;
  janela: Pick<JanelaPrincipal, 'estaPagina' | 'avisar'>;
}

/** As músicas que o servidor pede a este computador. Quem baixa só passa a existir no primeiro pedido. */
export function criarMusica({ criar, janela }: Opcoes) {
  let baixador: BaixadorDeMusica | null = null;

  return {
    baixar(pedido: PedidoDeMusica): true {
      const ainda = janela.estaPagina();
      baixador ??= criar();
      baixador.baixar(pedido ?? {}, (evento) => ainda() && janela.avisar('musica.aoEvento', evento));
      return true;
    },
    cancelar: (pedido: string): void => baixador?.cancelar(String(pedido ?? '')),
    encerrar: (): void => baixador?.encerrar(),
  };
}
