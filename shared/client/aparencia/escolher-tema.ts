/*
 * Builds the theme dialog, where the page itself is the preview. A local `escolha` holds the
 * pending pick: each click, palette change or intensity change goes through `escolher`, which
 * paints the page without storing anything and then refreshes both grids and the intensity strip.
 * Only `salvar` hands the pick to `definirTema`. Closing runs `aplicarTema`, which repaints from
 * the stored choice and so undoes an unsaved preview.
 */
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { marcarUm, modal, segmentos } from '../ui/index.ts';
import { aplicarTema, definirTema, nomeDoTema, pintarTema, temaEscolhido } from './tema.ts';
import {
  ANIMADOS,
  type EscolhaDeTema,
  type IdDeIntensidade,
  INTENSIDADES,
  LIVRE,
  propriedadesDe,
  TEMA_PADRAO,
  TEMAS,
  type Tema,
} from './temas.ts';

const TROCA_MS = 300;
let trocando = 0;

/** As cores só se esvaem na troca; no resto do tempo mudam na hora. */
function trocar(pintar: () => void): void {
  const { classList } = document.documentElement;
  classList.add('tema-trocando');
  pintar();
  // Without this, swaps at 0 and 200 ms would lose the class at 300, cutting the second fade
  // short; now it goes at 500.
  clearTimeout(trocando);
  trocando = window.setTimeout(() => classList.remove('tema-trocando'), TROCA_MS);
}

const tracos = (quantos: number) => el('span', {}, ...Array.from({ length: quantos }, () => el('i')));

/** Escolher a cor do aplicativo, com ele mesmo de prévia. Fechar sem salvar traz a de antes. */
export function abrirEscolhaDeTema({ pagina, aviso }: Pick<Nucleo, 'pagina' | 'aviso'>, doar: () => void): void {
  const doador = pagina.estado.eu?.doou ?? false;
  let escolha = temaEscolhido();
  const paleta = el('input', {
    type: 'color',
    class: 'tema-paleta',
    value: escolha.id === LIVRE ? escolha.cor : '#00c2a8',
    tabindex: -1,
    'aria-label': 'Cor personalizada',
    // `input` fires while the person is still moving through the picker, so the page follows the
    // colour live.
    oninput: () => escolher({ id: LIVRE, cor: paleta.value }),
  });

  function opcaoDe({ id, nome, cor, cores }: Tema) {
    const miniatura = el(
      'span',
      { class: cores ? 'tema-mini animado' : 'tema-mini', 'data-tema': id },
      tracos(2),
      tracos(3),
      tracos(3),
    );
    // Read at the time of use, since the free option has an empty `cor` and its real colour is
    // whatever the palette holds by then.
    const corDeAgora = () => (id === LIVRE ? paleta.value : cor);
    const botao = el(
      'button',
      {
        type: 'button',
        class: 'escolha',
        title: nome,
        onclick() {
          escolher({ id, cor: corDeAgora() });
          // The palette's current colour is already applied at this point; the picker only opens
          // to change it.
          if (id === LIVRE) paleta.click();
        },
      },
      miniatura,
      cores && !doador && el('span', { class: 'tema-cadeado', title: 'Exclusivo para doadores' }, '🔒'),
      nome,
    );
    return {
      botao,
      repintar(): void {
        // The miniature carries the pending intensity and its own colour as inline properties, so
        // it shows its theme and not the one the page is wearing.
        const valores = propriedadesDe({ id, cor: corDeAgora(), intensidade: escolha.intensidade });
        for (const [propriedade, valor] of Object.entries(valores)) miniatura.style.setProperty(propriedade, valor);
      },
    };
  }
  function gradeDe(nome: string, temas: readonly Tema[], ...mais: Node[]) {
    const opcoes = temas.map(opcaoDe);
    const grade = el(
      'div',
      { class: 'escolhas', role: 'radiogroup', 'aria-label': nome },
      ...opcoes.map(({ botao }) => botao),
      ...mais,
    );
    return {
      grade,
      repintar(): void {
        for (const opcao of opcoes) opcao.repintar();
        // Only one grid contains the chosen id. In the other `findIndex` gives -1, and `marcarUm`
        // receives `undefined` instead of a button.
        marcarUm(grade, opcoes[temas.findIndex(({ id }) => id === escolha.id)]?.botao);
      },
    };
  }
  const simples = gradeDe('Tema', [...TEMAS, { id: LIVRE, nome: 'Personalizado', cor: '' }], paleta);
  const animados = gradeDe('Temas animados', ANIMADOS);
  const fundo = segmentos(
    'Intensidade do fundo',
    INTENSIDADES.map(({ id, nome }) => [id, nome] as const),
    (intensidade) => escolher({ ...escolha, intensidade }),
  );
  fundo.faixa.role = 'radiogroup';

  function repintar(): void {
    simples.repintar();
    animados.repintar();
    // O tema padrão não tinge nada.
    const semTinta = escolha.id === TEMA_PADRAO.id;
    fundo.faixa.classList.toggle('desligada', semTinta);
    // The default theme has a tint of 0, so intensity would change nothing. The pending value is
    // kept: going from `forte` through the default to another theme is still `forte`.
    for (const botao of fundo.faixa.querySelectorAll('button')) botao.disabled = semTinta;
    fundo.marcar(escolha.intensidade);
  }
  function escolher(nova: Pick<EscolhaDeTema, 'id' | 'cor'> & { intensidade?: IdDeIntensidade }): void {
    // A pick from a grid brings no `intensidade`, so the spread keeps the previous one.
    escolha = { ...escolha, ...nova };
    trocar(() => pintarTema(escolha));
    repintar();
  }
  function salvar(fechar: () => void): void {
    // Anyone may preview an animated theme, but without a donation this path leaves before
    // `definirTema`, so the stored choice stays as it was.
    if (!doador && ANIMADOS.some(({ id }) => id === escolha.id)) {
      fechar();
      aviso('Os temas animados são exclusivos para doadores. Apoie o Quorbel para liberar.');
      doar();
      return;
    }
    // Must come before `fechar`: the repaint on closing reads the stored choice, and in the other
    // order it would bring back the old theme.
    definirTema(escolha);
    fechar();
    aviso(`Tema ${nomeDoTema()} aplicado.`);
  }

  // Miniatures have no colours and no option is marked until this first pass, which needs both
  // grids and the strip already built.
  repintar();
  modal({
    titulo: 'Tema',
    sub: 'Escolha a cor do Quorbel. A prévia é ao vivo.',
    largo: true,
    conteudo: el(
      'div',
      {},
      el('h4', {}, 'Cor'),
      simples.grade,
      el(
        'h4',
        { class: 'titulo-com-etiqueta' },
        'Animados ',
        el('span', { class: 'etiqueta' }, '💜 Exclusivo para doadores'),
      ),
      animados.grade,
      el('h4', {}, 'Fundo'),
      fundo.faixa,
      el('p', { class: 'dica' }, 'Quanto o fundo do app puxa para a cor do tema. Fica salvo neste aparelho.'),
    ),
    acoes: [
      { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
      { texto: 'Salvar', classe: 'btn-primario', aoClicar: salvar },
    ],
    aoFechar: () => trocar(aplicarTema),
  });
}
