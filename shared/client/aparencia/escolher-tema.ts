import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';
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
  clearTimeout(trocando);
  trocando = window.setTimeout(() => classList.remove('tema-trocando'), TROCA_MS);
}

const tracos = (quantos: number) => el('span', {}, ...Array.from({ length: quantos }, () => el('i')));

function marcar(botao: HTMLElement, sim: boolean): void {
  botao.classList.toggle('ativo', sim);
  botao.ariaChecked = String(sim);
}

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
    const corDeAgora = () => (id === LIVRE ? paleta.value : cor);
    const botao = el(
      'button',
      {
        type: 'button',
        class: 'escolha',
        role: 'radio',
        title: nome,
        onclick() {
          escolher({ id, cor: corDeAgora() });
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
        marcar(botao, id === escolha.id);
        const valores = propriedadesDe({ id, cor: corDeAgora(), intensidade: escolha.intensidade });
        for (const [propriedade, valor] of Object.entries(valores)) miniatura.style.setProperty(propriedade, valor);
      },
    };
  }
  const simples = [...TEMAS, { id: LIVRE, nome: 'Personalizado', cor: '' }].map(opcaoDe);
  const animados = ANIMADOS.map(opcaoDe);
  const intensidades = INTENSIDADES.map(({ id, nome }) => ({
    id,
    botao: el(
      'button',
      { type: 'button', role: 'radio', onclick: () => escolher({ ...escolha, intensidade: id }) },
      nome,
    ),
  }));
  const fundo = el(
    'div',
    { class: 'segmentos', role: 'radiogroup', 'aria-label': 'Intensidade do fundo' },
    ...intensidades.map(({ botao }) => botao),
  );

  function repintar(): void {
    for (const opcao of [...simples, ...animados]) opcao.repintar();
    // O tema padrão não tinge nada.
    const semTinta = escolha.id === TEMA_PADRAO.id;
    fundo.classList.toggle('desligada', semTinta);
    for (const { id, botao } of intensidades) {
      marcar(botao, id === escolha.intensidade);
      botao.disabled = semTinta;
    }
  }
  function escolher(nova: Pick<EscolhaDeTema, 'id' | 'cor'> & { intensidade?: IdDeIntensidade }): void {
    escolha = { ...escolha, ...nova };
    trocar(() => pintarTema(escolha));
    repintar();
  }
  function salvar(fechar: () => void): void {
    if (!doador && ANIMADOS.some(({ id }) => id === escolha.id)) {
      fechar();
      aviso('Os temas animados são exclusivos para doadores. Apoie o Quorbel para liberar.');
      doar();
      return;
    }
    definirTema(escolha);
    fechar();
    aviso(`Tema ${nomeDoTema()} aplicado.`);
  }

  const grade = (nome: string, opcoes: typeof simples, ...mais: Node[]) =>
    el(
      'div',
      { class: 'escolhas', role: 'radiogroup', 'aria-label': nome },
      ...opcoes.map(({ botao }) => botao),
      ...mais,
    );
  repintar();
  modal({
    titulo: 'Tema',
    sub: 'Escolha a cor do Quorbel. A prévia é ao vivo.',
    largo: true,
    conteudo: el(
      'div',
      {},
      el('h4', {}, 'Cor'),
      grade('Tema', simples, paleta),
      el(
        'h4',
        { class: 'titulo-com-etiqueta' },
        'Animados ',
        el('span', { class: 'etiqueta' }, '💜 Exclusivo para doadores'),
      ),
      grade('Temas animados', animados),
      el('h4', {}, 'Fundo'),
      fundo,
      el('p', { class: 'dica' }, 'Quanto o fundo do app puxa para a cor do tema. Fica salvo neste aparelho.'),
    ),
    acoes: [
      { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
      { texto: 'Salvar', classe: 'btn-primario', aoClicar: salvar },
    ],
    aoFechar: () => trocar(aplicarTema),
  });
}
