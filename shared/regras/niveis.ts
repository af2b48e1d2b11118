/** XP por minuto inteiro em voz com mais alguém. */
export const XP_POR_MINUTO = 10;

export const TITULOS = [
  { nivel: 0, nome: 'Novato' },
  { nivel: 2, nome: 'Ferro' },
  { nivel: 5, nome: 'Bronze' },
  { nivel: 10, nome: 'Prata' },
  { nivel: 15, nome: 'Ouro' },
  { nivel: 20, nome: 'Platina' },
  { nivel: 30, nome: 'Diamante' },
  { nivel: 50, nome: 'Mestre' },
] as const;

export const xpDoNivel = (nivel: number): number => 50 * nivel * (nivel + 1);

/** O que não é um número finito conta como zero: com infinito, o acerto das bordas não terminaria. */
function xpValido(xp: unknown): number {
  const lido = Number(xp ?? 0);
  return Number.isFinite(lido) && lido > 0 ? lido : 0;
}

export function nivelDe(xp: unknown): number {
  const total = xpValido(xp);
  let nivel = Math.floor((-1 + Math.sqrt(1 + (4 * total) / 50)) / 2);
  // A raiz arredonda; nas bordas quem decide é a tabela. Acima disto a soma de 1 já não muda o número.
  if (nivel > 2 ** 40) return nivel;
  while (xpDoNivel(nivel + 1) <= total) nivel++;
  while (nivel > 0 && xpDoNivel(nivel) > total) nivel--;
  return nivel;
}

/** O índice da faixa de metal do nível, de 0 a 7. */
export const faixaDe = (nivel: number): number =>
  Math.max(
    TITULOS.findLastIndex((titulo) => titulo.nivel <= nivel),
    0,
  );

export const tituloDe = (nivel: number): string => TITULOS[faixaDe(nivel)]?.nome ?? TITULOS[0].nome;

/** Onde a pessoa está no caminho para o próximo nível. */
export interface ProgressoDeNivel {
  nivel: number;
  titulo: string;
  xp: number;
  noNivel: number;
  tamanhoDoNivel: number;
  faltam: number;
  pct: number;
  minutosParaSubir: number;
}

export function progresso(xp: unknown): ProgressoDeNivel {
  const total = xpValido(xp);
  const nivel = nivelDe(total);
  const noNivel = total - xpDoNivel(nivel);
  const tamanhoDoNivel = 100 * (nivel + 1);
  const faltam = xpDoNivel(nivel + 1) - total;
  return {
    nivel,
    titulo: tituloDe(nivel),
    xp: total,
    noNivel,
    tamanhoDoNivel,
    faltam,
    pct: Math.min(Math.round((noNivel / tamanhoDoNivel) * 100), 100),
    minutosParaSubir: Math.ceil(faltam / XP_POR_MINUTO),
  };
}

const NUMERO = new Intl.NumberFormat('pt-BR', { useGrouping: 'always' });

/** O número com ponto entre os milhares. */
export const numero = (valor: number | null | undefined): string => NUMERO.format(valor ?? 0);

export function duracao(segundos: unknown): string {
  const minutos = Math.floor((Number(segundos ?? 0) || 0) / 60);
  const horas = Math.floor(minutos / 60);
  if (horas < 1) return `${minutos} min`;
  return `${numero(horas)} h ${String(minutos % 60).padStart(2, '0')} min`;
}
