import { nivelDe } from './niveis.ts';

/** Um fundo animado em volta do avatar. */
export interface Fundo {
  id: string;
  nome: string;
  nivel: number;
  descricao: string;
  soDoador?: boolean;
  /** Só se tem por presente, compra ou prêmio. */
  especial?: boolean;
  preco?: number;
  aVenda?: boolean;
  familia?: string;
  cor?: string;
  faisca?: string;
  nomePresente?: string;
  /** Feito no painel da loja, com arte própria. */
  personalizado?: boolean;
  arte?: string;
}

const metal = (id: string, nome: string, nivel: number, descricao: string): Fundo => ({ id, nome, nivel, descricao });

const dragao = (id: string, cor: string, tom: string, fogo: string): Fundo => ({
  id,
  nome: `Dragão ${cor}`,
  nivel: 0,
  descricao: `Um dragão ${cor.toLowerCase()} enrolado em volta da sua foto, ${fogo}.`,
  especial: true,
  preco: 5000,
  aVenda: true,
  familia: 'dragao',
  cor: tom,
  nomePresente: `Borda Animada de Dragão ${cor}`,
});

/** O catálogo. Muda em execução, com os itens da loja; quem guarda um registro vê sempre os valores atuais. */
export const FUNDOS: Fundo[] = [
  metal('ferro', 'Ferro', 2, 'Aço escovado com um reflexo discreto.'),
  metal('bronze', 'Bronze', 5, 'Bronze acobreado com brilho quente.'),
  metal('prata', 'Prata', 10, 'Prata polida refletindo a luz.'),
  metal('ouro', 'Ouro', 15, 'Ouro maciço com faíscas douradas.'),
  metal('platina', 'Platina', 20, 'Platina perolada com aura verde-água.'),
  metal('diamante', 'Diamante', 30, 'Cristal azul-gelo que cintila lapidado.'),
  metal('mestre', 'Mestre', 50, 'Ametista viva com aura e faíscas. Para poucos.'),
  {
    id: 'doador',
    nome: 'Doador oficial',
    nivel: 0,
    descricao: 'Anel rosa e roxo com coraçõezinhos. Obrigado por apoiar o Quorbel!',
    soDoador: true,
  },
  dragao('dragao', 'Vermelho', '#ff3d1a', 'cuspindo fogo, com brasas acesas girando'),
  dragao('dragao-amarelo', 'Dourado', '#ffc21a', 'soltando raios de fogo dourado'),
  dragao('dragao-azul', 'Azul', '#2f8bff', 'soprando chamas azuis elétricas'),
  dragao('dragao-verde', 'Verde', '#3ddc5a', 'cuspindo fogo verde esmeralda'),
  dragao('dragao-preto', 'Negro', '#9b5cff', 'com fogo roxo das sombras'),
  dragao('dragao-rosa', 'Rosa', '#ff3fae', 'soprando chamas cor-de-rosa'),
];

export const fundoPorId = new Map(FUNDOS.map((fundo) => [fundo.id, fundo]));

const ESPECIAIS_ORIGINAIS = new Map(FUNDOS.filter(({ especial }) => especial).map((fundo) => [fundo.id, { ...fundo }]));

/** Um especial que vem com o Quorbel, e não da loja. */
export const ehEmbutido = (id: string): boolean => ESPECIAIS_ORIGINAIS.has(id);

/** Um fundo que se compra, se ganha ou se recebe. */
export function especialPorId(id: string | null | undefined): Fundo | undefined {
  const fundo = fundoPorId.get(id ?? '');
  return fundo?.especial ? fundo : undefined;
}

/** As variáveis de estilo que a arte de uma borda põe no avatar. */
export const VARIAVEIS_ARTE = [
  '--dragao-arte',
  '--dragao-arte-parada',
  '--dragao-cor',
  '--dragao-faisca',
  '--arte-buraco',
  '--arte-recorte',
  '--arte-fora',
] as const;

export function fundoLiberado(id: string, xp: unknown, doador = false, especiais: readonly string[] = []): boolean {
  const fundo = fundoPorId.get(id);
  if (!fundo) return false;
  if (fundo.especial) return especiais.includes(id);
  if (fundo.soDoador) return doador;
  return nivelDe(xp) >= fundo.nivel;
}

/** Os fundos que uma subida de nível libera. */
export const fundosNovos = (nivelAntes: number, nivelDepois: number): Fundo[] =>
  FUNDOS.filter(
    ({ nivel, soDoador, especial }) => !soDoador && !especial && nivel > nivelAntes && nivel <= nivelDepois,
  );

export const itensAVenda = (): Fundo[] =>
  FUNDOS.filter(({ especial, preco = 0, aVenda }) => especial && preco > 0 && aVenda !== false);

/** Um item como a loja o guarda; `arte` é só o nome do arquivo. */
export interface ItemDoCatalogo {
  id: string;
  nome: string;
  descricao?: string | null;
  preco?: number | string | null;
  aVenda?: boolean;
  cor?: string;
  faisca?: string | null;
  arte?: string | null;
}

/** Junta a loja ao catálogo de fábrica. O resultado só depende da lista, não do que foi juntado antes. */
export function registrarItensLoja(
  lista: readonly (ItemDoCatalogo | null | undefined)[],
  { base = '' }: { base?: string } = {},
): void {
  const deFabrica = FUNDOS.filter(({ personalizado }) => !personalizado);
  FUNDOS.splice(0, FUNDOS.length, ...deFabrica);
  fundoPorId.clear();
  for (const fundo of deFabrica) {
    Object.assign(fundo, ESPECIAIS_ORIGINAIS.get(fundo.id));
    fundoPorId.set(fundo.id, fundo);
  }

  for (const item of lista) {
    if (!item?.id) continue;
    const ajuste = {
      nome: item.nome,
      descricao: item.descricao || '',
      preco: Number(item.preco) || 0,
      aVenda: item.aVenda === true,
      cor: item.cor,
    };
    if (ESPECIAIS_ORIGINAIS.has(item.id)) {
      // Um dragão de fábrica mantém o desenho: a faísca e a arte da linha não valem para ele.
      Object.assign(fundoPorId.get(item.id) ?? {}, ajuste, { nomePresente: `Borda Animada de ${item.nome}` });
      continue;
    }
    if (!item.arte || fundoPorId.has(item.id)) continue;
    const novo: Fundo = {
      id: item.id,
      ...ajuste,
      nomePresente: `Borda Animada ${item.nome}`,
      nivel: 0,
      especial: true,
      personalizado: true,
      familia: 'dragao',
      faisca: item.faisca || '#ffffff',
      arte: `${base}/loja/arte/${encodeURIComponent(item.arte)}`,
    };
    FUNDOS.push(novo);
    fundoPorId.set(novo.id, novo);
  }
}

/** Toda classe que um fundo pode pôr num avatar, para tirá-las antes de vestir outro. */
export function classesFundo(): string[] {
  const familias = new Set(FUNDOS.flatMap(({ familia }) => (familia ? [`fundo-fam-${familia}`] : [])));
  return [...FUNDOS.filter(({ personalizado }) => !personalizado).map(({ id }) => `fundo-${id}`), ...familias];
}
