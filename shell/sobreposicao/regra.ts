import type { ConfigDaSobreposicao } from '../../shared/regras/sobreposicao.ts';
import type { JogoNaTela } from '../tipos.ts';

interface Situacao {
  config: Pick<ConfigDaSobreposicao, 'ligada' | 'quando'>;
  emVoz: boolean;
  /** Os jogos abertos, o da frente primeiro. */
  apps: readonly JogoNaTela[];
  /** A pessoa está na janela principal, que já mostra tudo. */
  principalFocada: boolean;
  editando: boolean;
}

/** Se a sobreposição aparece, e por cima de que jogo. Sem jogo, é por cima do monitor em que a pessoa está. */
export function decidir({ config, emVoz, apps, principalFocada, editando }: Situacao): {
  mostrar: boolean;
  jogo: JogoNaTela | null;
} {
  const naFrente = apps.find(({ foreground, minimized }) => foreground && !minimized) ?? null;
  if (!config.ligada || !emVoz) return { mostrar: false, jogo: null };
  // Destravada, é ela que tem o foco, e nenhum jogo está na frente.
  if (editando) return { mostrar: true, jogo: naFrente ?? apps[0] ?? null };
  if (principalFocada || (config.quando === 'jogo' && !naFrente)) return { mostrar: false, jogo: null };
  return { mostrar: true, jogo: naFrente };
}
