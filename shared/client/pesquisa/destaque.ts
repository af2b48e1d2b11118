import { dobrar } from '../../regras/texto.ts';
import { el } from '../dom.ts';

/** Onde um trecho aparece, sem que uma ocorrência entre na outra. */
function ocorrencias(base: string, trecho: string): number[] {
  const achadas: number[] = [];
  for (let lugar = base.indexOf(trecho); lugar >= 0; lugar = base.indexOf(trecho, lugar + trecho.length)) {
    achadas.push(lugar);
  }
  return achadas;
}

/**
 * O texto como foi escrito, com as palavras procuradas em destaque mesmo que lá tenham acentos ou maiúsculas.
 * Sem os acentos um caractere pode virar vários ou nenhum: cada pedaço do texto dobrado lembra de onde veio.
 */
export function textoDestacado(texto: string, termos: readonly string[]): DocumentFragment {
  const caracteres = [...texto];
  const origem = caracteres.flatMap((caractere, posicao) => Array(dobrar(caractere).length).fill(posicao) as number[]);
  const base = caracteres.map(dobrar).join('');
  const marcados = new Set<number>();
  for (const termo of termos.map(dobrar).filter(Boolean)) {
    for (const inicio of ocorrencias(base, termo)) {
      for (const posicao of origem.slice(inicio, inicio + termo.length)) marcados.add(posicao);
    }
  }

  const partes = document.createDocumentFragment();
  for (let de = 0, ate = 0; de < caracteres.length; de = ate) {
    const marcado = marcados.has(de);
    while (ate < caracteres.length && marcados.has(ate) === marcado) ate++;
    const trecho = caracteres.slice(de, ate).join('');
    partes.append(marcado ? el('mark', {}, trecho) : trecho);
  }
  return partes;
}
