import type { EstadoDaSobreposicao } from '../../desktop/ponte.ts';
import { cortar } from '../../shared/regras/texto.ts';
import type { JogoNaTela } from '../tipos.ts';

type Config = EstadoDaSobreposicao['config'];

export const ATALHO_PADRAO = 'Shift+`';
const ATALHO_MAX = 40;
const QUANDO: readonly unknown[] = ['jogo', 'sempre'] satisfies Config['quando'][];

/** A página guarda a escolha da pessoa no computador dela, onde qualquer coisa pode ter escrito. */
export function lerConfig(config?: { [Campo in keyof Config]?: unknown } | null): Config {
  const { ligada, quando, atalho, notificacoes } = config ?? {};
  return {
    ligada: ligada !== false,
    quando: QUANDO.includes(quando) ? (quando as Config['quando']) : 'jogo',
    atalho: typeof atalho === 'string' && atalho ? cortar(atalho, ATALHO_MAX) : ATALHO_PADRAO,
    notificacoes: notificacoes !== false,
  };
}

interface Situacao {
  config: Pick<Config, 'ligada' | 'quando'>;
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
