/*
 * Builds a grid of days by hours whose cells get a strength from the peak count, plus a sentence
 * with the busiest hour. Each new summary replaces the cells and refills casas, the map from cell
 * to balloon texts that the pointer handler looks up. With too little history it returns before
 * touching anything already drawn.
 */
import type { ResumoDeEstatisticas } from '../../protocolo/registros.ts';
import { el } from '../dom.ts';
import { criarDica } from './dica.ts';
import { hora, pessoas, resumirSemana } from './serie.ts';

/**
 * The third value is the number Date.getDay gives, with Sunday as 0, while the rows start on
 * Monday.
 */
const DIAS = [
  ['seg', 'segunda', 1],
  ['ter', 'terça', 2],
  ['qua', 'quarta', 3],
  ['qui', 'quinta', 4],
  ['sex', 'sexta', 5],
  ['sáb', 'sábado', 6],
  ['dom', 'domingo', 0],
] as const;
const HORAS = Array.from({ length: 24 }, (_, qual) => qual);

/** Quando a comunidade aparece: uma casa por hora da semana, mais forte onde houve mais gente. */
export function criarMapa(mapa: HTMLElement, movimento: HTMLElement) {
  // The balloon goes in the parent because replaceChildren on the map would throw it out along
  // with the cells.
  const cartao = mapa.parentElement ?? mapa;
  const dica = criarDica(cartao);
  const casas = new Map<Element, readonly [string, string]>();

  function apontar({ target }: PointerEvent): void {
    const casa = target as HTMLElement;
    const textos = casas.get(casa);
    if (!textos) {
      dica.esconder();
      return;
    }
    const [dela, dele] = [casa.getBoundingClientRect(), cartao.getBoundingClientRect()];
    dica.mostrar(...textos, dela.left + dela.width / 2 - dele.left, dela.top - dele.top);
  }
  for (const gesto of ['pointerover', 'pointerdown'] as const) mapa.addEventListener(gesto, apontar);
  mapa.addEventListener('pointerleave', dica.esconder);

  /** Falso quando ainda há história de menos. */
  return ({ semana }: ResumoDeEstatisticas): boolean => {
    const resumo = resumirSemana(semana);
    if (!resumo) return false;
    const { picoEm, maior, movimentada } = resumo;
    dica.esconder();
    casas.clear();
    const linhas = DIAS.flatMap(([curto, longo, dia]) => [
      el('b', {}, curto),
      ...HORAS.map((qual) => {
        const pico = picoEm(dia, qual);
        // A known hour with zero people still gets 0.120, apart from the 0 of an unknown one; a
        // peak of 15 against a largest of 30 gives 0.560.
        const forca = pico === undefined ? '0' : (0.12 + 0.88 * (pico / maior)).toFixed(3);
        const casa = el('i', { class: pico === undefined && 'vazio', style: `--forca:${forca}` });
        const quantas = pico === undefined ? 'sem dados' : `pico de ${pessoas(pico)}`;
        casas.set(casa, [quantas, `${longo}, ${hora(qual)} às ${hora(qual + 1)}`]);
        return casa;
      }),
    ]);
    const cabeca = HORAS.map((qual) => el('span', { class: qual % 2 === 1 && 'impar' }, String(qual)));
    mapa.replaceChildren(el('span'), ...cabeca, ...linhas);

    const faixa = movimentada === null ? null : `${hora(movimentada)} às ${hora(movimentada + 1)}`;
    movimento.replaceChildren(...(faixa ? ['Horário mais movimentado: ', el('b', {}, faixa)] : []));
    // Reads movimento after it has been filled; trim removes the space left over when there is no
    // busiest hour.
    mapa.ariaLabel = `Pico de pessoas online por hora nos últimos 7 dias. ${movimento.textContent}`.trim();
    return true;
  };
}
