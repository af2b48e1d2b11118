/*
 * Shows a readout whose numbers drift around fixed base values, with a line chart of the video
 * series. The state lives in agora, the current value per key, and historia, the last 40 video
 * values; the timer changes both and pintar turns them into text and chart points. The first paint
 * happens even when semMovimento() stops the timer from being set up.
 */
import { semMovimento } from '../ui/movimento.ts';

/** O que um painel de transmissão mostraria. É um desenho: nada aqui é medido. */
const TELE = {
  video: { base: 18.42, min: 17.6, max: 19.3, passo: 0.35, casas: 2 },
  fps: { base: 119, min: 116, max: 120, passo: 1.4, casas: 0 },
  rtt: { base: 14, min: 11, max: 18, passo: 1.6, casas: 0 },
  perda: { base: 0, min: 0, max: 0.2, passo: 0.06, casas: 1 },
} as const;
type Chave = keyof typeof TELE;

const VEZES = 40;
const PASSO_MS = 900;

export function ligarTelemetria(): void {
  const agora = Object.fromEntries(Object.entries(TELE).map(([chave, { base }]) => [chave, base])) as Record<
    Chave,
    number
  >;
  const historia = Array.from({ length: VEZES }, () => TELE.video.base + (Math.random() - 0.5) * 0.9);
  const linha = document.querySelector('#linha-de-video');
  const mostrados = [...document.querySelectorAll<HTMLElement>('[data-tele]')].map((elemento) => {
    const chave = elemento.dataset.tele as Chave;
    const { casas } = TELE[chave];
    const escrever = new Intl.NumberFormat('pt-BR', { minimumFractionDigits: casas, maximumFractionDigits: casas });
    return { elemento, chave, escrever };
  });

  function pintar(): void {
    for (const { elemento, chave, escrever } of mostrados) elemento.textContent = escrever.format(agora[chave]);
    const pontos = historia.map((valor, vez) => {
      // x spreads the 40 points from 0 to 120. y is flipped, because larger values must sit
      // higher: 17.6 gives 25.6 and 19.3 gives 5.5.
      const [x, y] = [(vez * 120) / (VEZES - 1), 28 - ((valor - 17.4) / 2.2) * 26];
      return `${x.toFixed(1)},${y.toFixed(1)}`;
    });
    linha?.setAttribute('points', pontos.join(' '));
  }
  pintar();
  if (semMovimento()) return;
  setInterval(() => {
    if (document.visibilityState !== 'visible') return;
    for (const chave of Object.keys(TELE) as Chave[]) {
      const { base, min, max, passo } = TELE[chave];
      // Each tick moves a quarter of the way back to base, then adds up to passo either way: fps
      // at 116 goes to 116.75, give or take 1.4, before the clamp.
      const valor = agora[chave] + (base - agora[chave]) * 0.25 + (Math.random() - 0.5) * 2 * passo;
      agora[chave] = Math.min(max, Math.max(min, valor));
    }
    historia.shift();
    historia.push(agora.video);
    pintar();
  }, PASSO_MS);
}
