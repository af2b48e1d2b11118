import { caixaEm } from './caixas.ts';
import { apagar, type Percurso } from './percurso.ts';

/** O lugar e o aparelho da gravação, e o que mais se anotou. Nenhuma destas caixas faz falta para tocar. */
const ANOTACOES = new Set(['udta', 'meta', 'uuid', 'sefd']);
/** As caixas em que há outras dessas, de fora para dentro. */
const POR_DENTRO = ['moov', 'trak'];

/** Uma caixa de anotações vira um espaço livre do mesmo tamanho, e todo o resto fica onde estava. */
export function* limparFilme(ate: number, em = 0, [abre, ...depois] = POR_DENTRO): Percurso {
  for (let caixa = yield* caixaEm(em, ate); caixa; caixa = yield* caixaEm(caixa.ate, ate)) {
    if (ANOTACOES.has(caixa.nome)) {
      (yield { de: caixa.em + 4, minimo: 4, muda: true }).write('free', 'latin1');
      yield* apagar(caixa.de, caixa.ate);
    } else if (caixa.nome === abre) yield* limparFilme(caixa.ate, caixa.de, depois);
  }
}
