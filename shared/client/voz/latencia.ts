const MEDIR_MS = 2500;

interface Transporte extends RTCStats {
  selectedCandidatePairId?: string;
}

/** A ida e volta pelo caminho em uso. Os outros que já serviram dariam um número maior do que a conversa sente. */
async function idaEVolta(pc: RTCPeerConnection): Promise<number[]> {
  if (pc.connectionState !== 'connected') return [];
  const relatorio = await pc.getStats().catch(() => null);
  if (!relatorio) return [];
  const tempos: number[] = [];
  relatorio.forEach((item: Transporte) => {
    if (item.type !== 'transport') return;
    const par: RTCIceCandidatePairStats | undefined = relatorio.get(item.selectedCandidatePairId ?? '');
    if (par?.currentRoundTripTime !== undefined) tempos.push(par.currentRoundTripTime * 1000);
  });
  return tempos;
}

/** A demora da chamada é a da pior conexão dela; nada enquanto não se sabe. */
export function criarLatencia(conexoes: () => RTCPeerConnection[], aoMudar: (ms: number | null) => void) {
  let ultima: number | null = null;
  let relogio: ReturnType<typeof setInterval> | undefined;
  let medicao = 0;

  function mudar(ms: number | null): void {
    if (ms === ultima) return;
    ultima = ms;
    aoMudar(ms);
  }
  async function medir(): Promise<void> {
    const esta = ++medicao;
    const tempos = (await Promise.all(conexoes().map(idaEVolta))).flat();
    if (esta === medicao) mudar(tempos.length > 0 ? Math.round(Math.max(...tempos)) : null);
  }

  function parar(): void {
    clearInterval(relogio);
    medicao++;
    mudar(null);
  }

  return {
    iniciar(): void {
      parar();
      medir();
      relogio = setInterval(medir, MEDIR_MS);
    },
    parar,
  };
}
