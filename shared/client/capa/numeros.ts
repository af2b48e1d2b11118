/*
 * Fetches the community statistics at once and then every 30 seconds while the page is visible,
 * and spreads each answer over counters, texts, bars, day chart and week map. The esperando class
 * marks that no good answer has arrived yet: the first one removes it, and a failure hides the
 * section only while it is there. Each counter keeps its last value so that the next count starts
 * from it.
 */
import type { ResumoDeEstatisticas } from '../../protocolo/registros.ts';
import { numero } from '../../regras/niveis.ts';
import { el, porId } from '../dom.ts';
import { semMovimento } from '../ui/movimento.ts';
import { criarGrafico, relogio } from './grafico.ts';
import { criarMapa } from './mapa.ts';

const DE_NOVO_MS = 30_000;
const CONTAGEM_MS = 900;
const DATA = new Intl.DateTimeFormat('pt-BR', { dateStyle: 'long' });

/** Um lugar que guarda a linha dele também sem o que dizer: nada anda, e nenhum zero se gaba. */
const contado = (quantos: number, um: string, varios: string) =>
  quantos > 0 ? `${numero(quantos)} ${quantos === 1 ? um : varios}` : '\u00a0';
const quando = (atras: number) => (atras === 0 ? 'hoje' : atras === 1 ? 'ontem' : `há ${atras} dias`);

function barras(porDia: readonly number[]): HTMLElement[] {
  // At least 1, so that a period with no new accounts at all does not divide by zero.
  const maior = Math.max(1, ...porDia);
  // The last entry is today: with 30 days, index 29 gives "hoje" and 28 gives "ontem".
  return porDia.map((contas, dia) =>
    el('i', {
      class: contas === 0 && 'zero',
      style: `height:${Math.max(6, (contas / maior) * 100)}%`,
      title: `${numero(contas)} conta${contas === 1 ? ' nova' : 's novas'} ${quando(porDia.length - 1 - dia)}`,
    }),
  );
}

/** Leva um número do que estava na tela ao novo. */
function contar(elemento: HTMLElement, de: number, ate: number): void {
  if (semMovimento() || de === ate) {
    elemento.textContent = numero(ate);
    return;
  }
  const comeco = performance.now();
  const passo = (agora: number) => {
    // Held between 0 and 1, since a frame's timestamp can be slightly earlier than comeco and the
    // last frame can land past the end.
    const parte = Math.min(1, Math.max(0, (agora - comeco) / CONTAGEM_MS));
    // Fast at first and slow at the end: going from 0 to 100, half of the time already shows 88.
    elemento.textContent = numero(Math.round(de + (ate - de) * (1 - (1 - parte) ** 3)));
    if (parte < 1) requestAnimationFrame(passo);
  };
  requestAnimationFrame(passo);
}

/**
 * Os números da comunidade. O lugar deles já está na página quando chegam, e nada anda; se não vêm, a página se fecha
 * sobre ele; e depois uma falha deixa os últimos.
 */
export function ligarNumeros(servidor: string): void {
  const secao = porId('numeros');
  const [lugarDoGrafico, semana] = [porId('grafico'), porId('semana')];
  const desenharDia = criarGrafico(lugarDoGrafico.querySelector<HTMLElement>('.grafico') ?? lugarDoGrafico);
  const desenharSemana = criarMapa(porId('mapa'), porId('movimento'));
  const mostrados = [...secao.querySelectorAll<HTMLElement>('[data-numero]')].map((elemento) => ({
    elemento,
    campo: elemento.dataset.numero as keyof ResumoDeEstatisticas,
    valor: 0,
  }));

  async function carregar(): Promise<void> {
    const resposta = await fetch(`${servidor}/api/estatisticas`, { credentials: 'same-origin' });
    // fetch resolves on error statuses too, so they are turned into a failure here.
    if (!resposta.ok) throw new Error(`HTTP ${resposta.status}`);
    const resumo: ResumoDeEstatisticas = await resposta.json();
    secao.hidden = false;
    secao.classList.remove('esperando');
    for (const mostrado of mostrados) {
      // A field that is missing or not a number counts as 0.
      const novo = Number(resumo[mostrado.campo]) || 0;
      contar(mostrado.elemento, mostrado.valor, novo);
      mostrado.valor = novo;
    }
    const { picoOnlineEm, atualizadoEm = Date.now(), contasPorDia, contasUltimos30Dias, downloads } = resumo;
    porId('recorde').textContent = picoOnlineEm ? `em ${DATA.format(picoOnlineEm)}` : 'pessoas ao mesmo tempo';
    porId('novas').textContent = contado(contasUltimos30Dias, 'nova em 30 dias', 'novas em 30 dias');
    porId('downloads').textContent = contado(downloads, 'download do app', 'downloads do app');
    porId('atualizado').textContent = `atualizado às ${relogio(atualizadoEm)}`;
    // Com a caixa escondida, nada dentro dela tem tamanho.
    lugarDoGrafico.hidden = false;
    lugarDoGrafico.hidden = !desenharDia(resumo);
    // An empty or absent list leaves the earlier bars standing.
    if (contasPorDia?.length > 0) porId('contas').replaceChildren(...barras(contasPorDia));
    semana.hidden = !desenharSemana(resumo);
  }
  const tentar = () =>
    carregar().catch(() => {
      secao.hidden = secao.classList.contains('esperando');
    });
  tentar();
  setInterval(() => document.visibilityState === 'visible' && tentar(), DE_NOVO_MS);
}
