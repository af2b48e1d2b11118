import { limpar } from '../salas/texto.ts';

export const TIPOS = ['texto', 'voz'] as const;
export type TipoDeCanal = (typeof TIPOS)[number];

export const LIMITES = {
  nome: 40,
  /** Texto e voz juntos, sem contar os tópicos. */
  porSala: 40,
  topicosPorSala: 60,
  /** De quem não cuida dos canais. */
  topicosPorPessoa: 10,
  categorias: 20,
  nomeCategoria: 32,
} as const;

/** Um canal de texto se chama como um endereço, "bate-papo"; um de voz, como a pessoa escreveu. */
export function normalizarNome(nome: unknown, tipo: TipoDeCanal): string {
  const limpo = limpar(nome, LIMITES.nome);
  if (tipo === 'voz') return limpo;
  return limpo
    .toLowerCase()
    .replace(/\s+/g, '-')
    .replace(/[^\p{L}\p{N}_-]/gu, '')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
}
