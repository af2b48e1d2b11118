import type { Estado } from '../nucleo/estado.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

/** Mantém no estado da página quem está em cada canal de voz da sala aberta, e na chamada, que pode ser de outra. */
export function ligarVozes({ pagina, ligacao }: Nucleo): void {
  const { estado, observarJa, mudar } = pagina;
  let doDetalhe: Estado['vozes'] | undefined;
  /** O que a sala disse desde que a página passou a ouvi-la: é mais novo do que um detalhe ainda a caminho. */
  let ouvidas: Estado['vozes'] = {};

  observarJa(['pedida'], () => {
    ouvidas = {};
  });
  observarJa(['detalhe'], () => {
    const { vozes } = estado.detalhe ?? {};
    if (vozes === doDetalhe) return;
    doDetalhe = vozes;
    mudar({ vozes: { ...vozes, ...ouvidas } });
  });
  ligacao.ouvir('voz:estado', ({ salaId, canalId, participantes }) => {
    const { chamada, pedida } = estado;
    // A lista de quem entra chega antes da resposta que o deixa entrar.
    if (canalId === (chamada.canalId ?? chamada.entrandoEm)) mudar({ naChamada: participantes });
    if (salaId !== pedida) return;
    ouvidas = { ...ouvidas, [canalId]: participantes };
    mudar({ vozes: { ...estado.vozes, [canalId]: participantes } });
  });
}
