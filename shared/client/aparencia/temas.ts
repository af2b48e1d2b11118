export interface Tema {
  id: string;
  nome: string;
  cor: string;
  /** As cores da aurora de um tema animado. */
  cores?: readonly [string, string, string];
}

export const TEMA_PADRAO: Tema = { id: 'padrao', nome: 'Quorbel', cor: '#7c5cff' };

export const TEMAS: readonly Tema[] = [
  TEMA_PADRAO,
  { id: 'azul', nome: 'Oceano', cor: '#3b82f6' },
  { id: 'ciano', nome: 'Gelo', cor: '#22c3e6' },
  { id: 'verde', nome: 'Menta', cor: '#2fbf71' },
  { id: 'amarelo', nome: 'Mel', cor: '#f5c542' },
  { id: 'laranja', nome: 'Pôr do sol', cor: '#f97316' },
  { id: 'vermelho', nome: 'Rubi', cor: '#ef4444' },
  { id: 'rosa', nome: 'Sakura', cor: '#ec4899' },
  { id: 'lilas', nome: 'Lavanda', cor: '#b18cff' },
  { id: 'grafite', nome: 'Grafite', cor: '#9aa3b5' },
];

/** Só para doadores. */
export const ANIMADOS: readonly Tema[] = [
  { id: 'aurora', nome: 'Aurora', cor: '#2fd3a0', cores: ['#22c3e6', '#2fbf71', '#7c5cff'] },
  { id: 'nebulosa', nome: 'Nebulosa', cor: '#b05cff', cores: ['#ec4899', '#7c5cff', '#3b82f6'] },
  { id: 'crepusculo', nome: 'Crepúsculo', cor: '#fb7a3c', cores: ['#f97316', '#ec4899', '#f5c542'] },
  { id: 'abismo', nome: 'Abismo', cor: '#3b9cf6', cores: ['#1d4ed8', '#22c3e6', '#6366f1'] },
];

/** O quanto o fundo puxa para a cor: um fator da folha de estilo. */
export const INTENSIDADES = [
  { id: 'suave', nome: 'Suave', tinta: 0.6 },
  { id: 'media', nome: 'Média', tinta: 1.4 },
  { id: 'forte', nome: 'Forte', tinta: 2.5 },
] as const;

export type IdDeIntensidade = (typeof INTENSIDADES)[number]['id'];

/** Uma cor que não é de tema nenhum. */
export const LIVRE = 'personalizado';

export interface EscolhaDeTema {
  id: string;
  cor: string;
  intensidade: IdDeIntensidade;
}

/** Uma escolha como ela vale, venha de onde vier: a cor de um tema conhecido é sempre a dele. */
export function arrumarEscolha(veio: Partial<Record<keyof EscolhaDeTema, unknown>>): EscolhaDeTema {
  const intensidade = INTENSIDADES.find(({ id }) => id === veio.intensidade)?.id ?? 'media';
  const tema = [...TEMAS, ...ANIMADOS].find(({ id }) => id === veio.id);
  if (tema) return { id: tema.id, cor: tema.cor, intensidade };
  const cor = typeof veio.cor === 'string' && /^#[\da-f]{6}$/i.test(veio.cor) ? veio.cor.toLowerCase() : null;
  return cor ? { id: LIVRE, cor, intensidade } : { id: TEMA_PADRAO.id, cor: TEMA_PADRAO.cor, intensidade: 'media' };
}

const BRANCO = '#ffffff';
const ESCURO = '#15161c';
/** A mais clara das superfícies da folha de estilo. */
const SUPERFICIE = '#292a31';
/** O contraste com que se lê um texto, e com que se vê um traço. */
const DE_TEXTO = 4.5;
const DE_TRACO = 3;

const canais = (cor: string) => [1, 3, 5].map((onde) => Number.parseInt(cor.slice(onde, onde + 2), 16));

function luminancia(cor: string): number {
  const [r = 0, g = 0, b = 0] = canais(cor).map((valor) => {
    const canal = valor / 255;
    return canal <= 0.03928 ? canal / 12.92 : ((canal + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

export function contraste(uma: string, outra: string): number {
  const [escura = 0, clara = 0] = [luminancia(uma), luminancia(outra)].sort((x, y) => x - y);
  return (clara + 0.05) / (escura + 0.05);
}

/** Leva uma cor para perto de outra, só até o contraste bastar. */
function levar(cor: string, rumo: string, contra: string, basta: number): string {
  const fim = canais(rumo);
  let levada = cor;
  for (let passo = 1; passo <= 100 && contraste(levada, contra) < basta; passo++) {
    const misturados = canais(cor).map((canal, qual) => Math.round(canal + ((fim[qual] ?? 0) - canal) * (passo / 100)));
    levada = `#${misturados.map((canal) => canal.toString(16).padStart(2, '0')).join('')}`;
  }
  return levada;
}

/** A cor do texto sobre uma cor: branco enquanto se lê bem. */
export const textoSobre = (cor: string): string => (contraste(cor, BRANCO) >= 3 ? BRANCO : ESCURO);

/** As propriedades que a folha de estilo lê, na página inteira ou numa miniatura dela. */
export function propriedadesDe({ id, cor, intensidade }: EscolhaDeTema): Record<string, string> {
  const tinta = INTENSIDADES.find((uma) => uma.id === intensidade)?.tinta ?? 0;
  const cores = ANIMADOS.find((animado) => animado.id === id)?.cores ?? [];
  // Uma cor escura demais sumiria no fundo, com o anel do foco e tudo o que ela marca.
  const destaque = levar(cor, BRANCO, SUPERFICIE, DE_TRACO);
  const texto = textoSobre(destaque);
  return {
    '--tema-cor': cor,
    '--tema-destaque': destaque,
    '--tema-cheio': levar(destaque, '#000000', texto, DE_TEXTO),
    // Sob um texto escuro, apontar para o botão o escurece menos.
    '--tema-forte': texto === BRANCO ? '84%' : '90%',
    '--tema-tinta': id === TEMA_PADRAO.id ? '0' : String(tinta),
    '--no-roxo': texto,
    ...Object.fromEntries(cores.map((uma, posicao) => [`--anim-${posicao + 1}`, uma])),
  };
}
