/*
 * Builds the donation dialog, where a person picks an amount, gets a Pix and sees what it brings
 * them. The chips and the free field feed one current amount, which marcar uses to refresh the
 * highlight and the hint, and gerarPix sends to the server. Once a Pix exists, its element takes
 * the place of the form. The list of the person's own donations supplies resumo on each load, and
 * the journey and the hint depend on it. When the Pix ends, that list and the ranking are fetched
 * again.
 */
import type { ResumoDoDoador } from '../../protocolo/registros.ts';
import { centavosDe, MAXIMO, MINIMO, nivelDoador, reais, VALORES } from '../../regras/doadores.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { seloDoador } from '../selos.ts';
import { marcarUm, modal } from '../ui/index.ts';
import type { Caminhos } from './caminhos.ts';
import { jornada } from './jornada.ts';
import { criarMinhas } from './minhas.ts';
import { criarPix, DESISTIU } from './pix.ts';
import { placar } from './placar.ts';

/**
 * In reais, like VALORES, and not in cents; it is looked up in fichas to highlight the starting
 * chip.
 */
const PRIMEIRA_ESCOLHA = 10;

/** O que muda para a pessoa com uma doação deste valor; nada quando não há o que prometer. */
export function oQueRende({ centavos, nivel, proximo, mes }: ResumoDoDoador, doacao: number): (Node | string)[] {
  // The donation is in cents and MINIMO in reais. NaN needs its own test because NaN compared with
  // the minimum is false and would get through.
  if (Number.isNaN(doacao) || doacao < MINIMO * 100) return [];
  const novo = nivelDoador(centavos + doacao);
  // The order matters: a new level is announced first, the distance to the next one second, and
  // the ranking is mentioned just when no level is left to reach.
  if (novo > nivel) return ['✨ Com esta doação você vira ', seloDoador(novo), '!'];
  if (proximo) {
    // With 100 cents given, a next level at 1500 and a donation of 500, 900 remain, shown as R$
    // 9,00.
    const resto = reais(proximo.centavos - centavos - doacao);
    return [`Depois desta, faltam ${resto} para `, seloDoador(proximo.nivel), '.'];
  }
  // Giving exactly what is missing already counts as passing.
  if (!mes.paraPassar || doacao < mes.paraPassar.faltam) return [];
  return [`🏆 Com esta doação você passa ${mes.paraPassar.usuario} no Top do mês!`];
}

/** Mostrar ou esconder a tag, para quem já doou. */
function preferencias({ pagina, pedir, tentar, aviso }: Nucleo, escolherFundo: (() => void) | undefined) {
  const { eu } = pagina.estado;
  if (!eu?.doou) return null;
  const marca = el('input', { type: 'checkbox', onchange: mudar });
  marca.checked = eu.doadorTag;
  async function mudar(): Promise<void> {
    const tag = marca.checked;
    // Locked while the request runs, so a second click can't send the opposite choice before the
    // first is answered.
    marca.disabled = true;
    const mudado = await tentar(pedir('POST', '/perfil/doador', { tag }));
    marca.disabled = false;
    if (!mudado) {
      // Goes back to what the server still holds. Setting checked from code fires no change event,
      // so this doesn't call mudar again.
      marca.checked = !tag;
      return;
    }
    pagina.mudar({ eu: mudado.usuario });
    aviso(
      tag ? 'A tag de doador está aparecendo.' : 'A tag foi escondida e você aparece como Doador anônimo no placar.',
    );
  }
  const texto = el('span', {}, 'Mostrar a tag ', seloDoador(eu.doadorNivel || 1), ' ao lado do meu nome e no placar');
  return el(
    'div',
    { class: 'cartao doacao-preferencias' },
    el('b', {}, '💜 Obrigado! Você é doador oficial.'),
    el('label', { class: 'marcar' }, marca, texto),
    escolherFundo && botao('Escolher o fundo de doador', escolherFundo),
  );
}

/** Doar por Pix: escolher o valor, pagar, e ver onde isso leva. */
export function abrirDoacao(nucleo: Nucleo, { abrirFundos }: Caminhos): void {
  const { pagina, pedir, tentar, aviso } = nucleo;
  let resumo: ResumoDoDoador | null = null;
  let escolhido: number = PRIMEIRA_ESCOLHA;
  // Null until a Pix is generated. The id is kept beside its actions so that giving up in the list
  // can be matched to the Pix on screen.
  let pago: (Omit<ReturnType<typeof criarPix>, 'elemento'> & { id: string }) | null = null;
  const parar = pagina.observar(['eu'], () => pago?.aoMudarAConta());

  const intro = el(
    'p',
    { class: 'dica' },
    `O Quorbel é feito por uma pessoa só, sem anúncio. Se ele te ajuda, um Pix (a partir de R$\u00a0${MINIMO}) ajuda a pagar o servidor. Cada doação soma no seu total e sobe o seu nível de doador: são 5 tags, um fundo animado exclusivo e um lugar no placar de Top doadores. E, como agradecimento, cada R$\u00a01 vira 1.000 Pontos Quorbel para resgatar bordas de dragão nas 🪙 Recompensas.`,
  );
  const lugarDaJornada = el('div', { class: 'doacao-lugar' });

  const fichas = new Map<number, HTMLButtonElement>(
    VALORES.map((valor) => [valor, botao(`R$ ${valor}`, () => escolher(valor), { class: 'escolha' })]),
  );
  const valores = el('div', { class: 'escolhas doacao-valores', 'aria-label': 'Quanto doar' }, ...fichas.values());
  const campo = el('input', {
    inputmode: 'decimal',
    placeholder: 'Outro valor (R$)',
    'aria-label': 'Valor da doação em reais',
    oninput: marcar,
    // Enter respects the disabled button; otherwise a second press during the request would create
    // another donation.
    onkeydown: ({ key }: KeyboardEvent) => key === 'Enter' && !gerar.disabled && gerarPix(),
  });
  const dica = el('p', { class: 'doacao-dica', role: 'status' });
  const gerar = botao('Gerar Pix', gerarPix, { class: 'btn btn-primario' });
  const passo = el(
    'div',
    { class: 'doacao-passo' },
    valores,
    dica,
    el('div', { class: 'campo-com-botao' }, el('span', { class: 'campo' }, campo), gerar),
  );

  // Quem acabou de doar já está nele, e uma resposta de meio minuto atrás não sabe disso.
  const criarPlacar = () =>
    placar((periodo) => pedir('GET', `/doadores/ranking?periodo=${periodo}`, undefined, 'no-cache'));
  let top = criarPlacar();

  // Typed text wins over the chip, and goes to the server as written, without being converted
  // here.
  const valorDeAgora = () => campo.value.trim() || String(escolhido);
  function escolher(valor: number): void {
    escolhido = valor;
    // Cleared before marcar, which reads the field: with text left in it, no chip would be
    // highlighted.
    campo.value = '';
    marcar();
  }
  function marcar(): void {
    campo.removeAttribute('aria-invalid');
    marcarUm(valores, campo.value.trim() ? null : fichas.get(escolhido));
    // The hint stays empty until the first summary arrives; aoCarregar calls marcar again to fill
    // it.
    dica.replaceChildren(...(resumo ? oQueRende(resumo, centavosDe(valorDeAgora())) : []));
  }

  async function gerarPix(): Promise<void> {
    gerar.disabled = true;
    gerar.textContent = 'Gerando…';
    const pedida = await tentar(pedir('POST', '/doacoes', { valor: valorDeAgora() }));
    gerar.disabled = false;
    gerar.textContent = 'Gerar Pix';
    if (!pedida) {
      // Também se recusa quem já tem doações demais esperando, e aí o valor não tem culpa.
      const escrito = centavosDe(valorDeAgora());
      // Written as a negated range so that NaN, which fails both comparisons, is also marked
      // invalid.
      if (!(escrito >= MINIMO * 100 && escrito <= MAXIMO * 100)) campo.ariaInvalid = 'true';
      return;
    }
    const pix = criarPix(pedir, pedida, {
      aoAcabar() {
        minhas.carregar();
        // A new ranking is built instead of updating the old one, so it makes its own request, and
        // top must then point to it for the next replacement.
        const novo = criarPlacar();
        top.replaceWith(novo);
        top = novo;
      },
    });
    pago = { ...pix, id: pedida.doacao.id };
    intro.remove();
    lugarDaJornada.remove();
    // Nothing is awaited between enabling the button again and this replacement, so it can't be
    // clicked in between.
    passo.replaceWith(pix.elemento);
    // O botão que tinha o foco se foi, e num telefone a pessoa tinha rolado até ele.
    corpo.closest('.modal')?.scrollTo({ top: 0 });
    // preventScroll keeps the focus from undoing the scroll to the top.
    pix.elemento.querySelector('button')?.focus({ preventScroll: true });
    minhas.carregar();
  }

  const minhas = criarMinhas(nucleo, {
    aoCarregar(novo) {
      // A load that brings no summary keeps the last known one, and the journey already drawn
      // stays on screen.
      resumo = novo ?? resumo;
      lugarDaJornada.hidden = !resumo;
      if (novo) lugarDaJornada.replaceChildren(jornada(novo));
      marcar();
    },
    aoDesistir(id) {
      // The Pix on screen handles its own withdrawal; for another donation in the list a notice is
      // enough.
      if (pago?.id === id) pago.desistir();
      else aviso(DESISTIU);
    },
  });

  const corpo = el('div', { class: 'doacao' });
  const fechar = modal({
    titulo: '💜 Apoie o Quorbel',
    largo: true,
    conteudo: corpo,
    aoFechar: parar,
    acoes: [
      ...(pagina.estado.eu?.admin
        ? [
            {
              texto: 'Painel de doações',
              async aoClicar() {
                // The panel is loaded on demand, and this dialog closes only after that works, so
                // a failed load leaves the person where they were.
                const painel = await tentar(import('./painel.ts'));
                if (!painel) return;
                fechar();
                painel.abrirPainelDeDoacoes(nucleo);
              },
            },
          ]
        : []),
      { texto: 'Fechar', aoClicar: () => fechar() },
    ],
  });
  // Stays undefined when the caller offers no path to the backgrounds, and preferencias then
  // leaves its button out.
  const escolherFundo =
    abrirFundos &&
    (() => {
      fechar();
      abrirFundos();
    });
  // Um diálogo leva o foco ao primeiro campo que já tem, e aqui isso abriria o teclado do telefone por cima dos valores.
  const partes = [
    ...[intro, lugarDaJornada, passo, preferencias(nucleo, escolherFundo)],
    ...[el('h4', {}, 'Suas doações'), minhas.lugar],
    ...[el('h4', {}, '🏆 Top doadores'), top],
  ];
  // preferencias returns null for someone who hasn't donated, and append would write that null as
  // text.
  corpo.append(...partes.filter((parte) => parte !== null));
  marcar();
  minhas.carregar();
}
