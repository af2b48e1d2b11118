import type { Transmissao } from '../protocolo/registros.ts';
import { sons } from '../sons.ts';

export interface OpcoesDasTransmissoes {
  euId: () => string | null;
  silenciada: () => boolean;
}

/** Os sons de telas que entram no ar e saem dele na sala aberta. Câmeras e a própria tela não fazem som. */
export function criarSonsDasTransmissoes({ euId, silenciada }: OpcoesDasTransmissoes) {
  /** Transmissão → quem transmite. */
  let conhecidas = new Map<string, string>();
  const telas = (transmissoes: readonly Transmissao[]) =>
    new Map(transmissoes.filter(({ tipo }) => tipo !== 'camera').map(({ id, usuarioId }) => [id, usuarioId]));

  return {
    /** As que já estavam no ar quando a pessoa chegou. */
    conhecer(transmissoes: readonly Transmissao[]): void {
      conhecidas = telas(transmissoes);
    },
    mudaram(transmissoes: readonly Transmissao[]): void {
      const vivas = telas(transmissoes);
      const deOutraPessoa = (lista: Map<string, string>, sem: Map<string, string>) =>
        [...lista].some(([id, dono]) => !sem.has(id) && dono !== euId());
      const comecou = deOutraPessoa(vivas, conhecidas);
      const terminou = deOutraPessoa(conhecidas, vivas);
      conhecidas = vivas;
      if (silenciada()) return;
      if (comecou) sons.aoVivo();
      else if (terminou) sons.transmissaoEncerrou();
    },
  };
}
