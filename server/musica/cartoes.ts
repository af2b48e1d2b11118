import type { GanchosDoBot } from './ganchos.ts';

/** As páginas escondem o cartão que para de se repetir, e quem chega ao canal no meio da espera também o vê. */
const REPETIR_MS = 2500;

/**
 * O que o bot procura ou carrega, em cima da caixa de texto. Um cartão fica até quem o pôs o tirar; de vários no mesmo
 * canal, aparece o mais novo.
 */
export function criarCartoes(mostrar: GanchosDoBot['carregando']) {
  const canais = new Map<string, string[]>();

  return function porCartao(salaId: string, canalId: string | null, texto: string): () => void {
    const chave = canalId ?? salaId;
    const textos = canais.get(chave) ?? [];
    canais.set(chave, textos);
    const repetir = () => mostrar(salaId, canalId, textos.at(-1) ?? null);
    textos.push(texto);
    repetir();
    const relogio = setInterval(repetir, REPETIR_MS).unref();
    let posto = true;
    return () => {
      if (!posto) return;
      posto = false;
      clearInterval(relogio);
      textos.splice(textos.lastIndexOf(texto), 1);
      if (textos.length === 0) canais.delete(chave);
      repetir();
    };
  };
}

export type PorCartao = ReturnType<typeof criarCartoes>;
