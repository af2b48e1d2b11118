/*
 * Keeps a person's own donations in one element, lugar, whose content is swapped between a hint
 * phrase and a list. carregar fetches the donations, redraws them and hands the summary to
 * aoCarregar. Pending rows carry a button that goes through decidir; once a donation is dropped,
 * its row leaves the page and aoDesistir gets its id. Creating the list fetches nothing, so the
 * caller has to run carregar.
 */
import type { ResumoDoDoador } from '../../protocolo/registros.ts';
import type { MinhaDoacao } from '../../protocolo/rotas.ts';
import { dataHora, ESTADOS, reais } from '../../regras/doadores.ts';
import { botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { decidir } from '../lista.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

const NENHUMA = 'Nenhuma ainda.';

interface Opcoes {
  /** Onde a pessoa está agora; nada quando a lista não veio. */
  aoCarregar: (resumo: ResumoDoDoador | null) => void;
  aoDesistir: (id: string) => void;
}

/** As próprias doações, com um jeito de desistir das que não foram pagas. */
export function criarMinhas(nucleo: Nucleo, { aoCarregar, aoDesistir }: Opcoes) {
  const { pedir } = nucleo;
  const lugar = el('div', {}, frase('Carregando…'));
  let vez = 0;

  function frase(texto: string): HTMLElement {
    return el('p', { class: 'dica' }, texto);
  }

  function linha({ id, centavos, estado, criado_em: criadoEm }: MinhaDoacao): HTMLElement {
    // aplicar uses item, which is declared further down, so it must not run while linha is still
    // building the row.
    const largar = decidir(nucleo, {
      pergunta: {
        titulo: 'Desistir desta doação?',
        texto: `Se você já pagou os ${reais(centavos)}, deixe como está: a confirmação ainda vem.`,
        botao: 'Desistir',
        perigo: true,
        cancelar: 'Voltar',
      },
      pedir: () => pedir('DELETE', `/doacoes/${encodeURIComponent(id)}`),
      aplicar() {
        item.remove();
        // Removing the last row would leave an empty ul, so the phrase takes the place of the
        // whole list.
        if (!lugar.querySelector('li')) lugar.replaceChildren(frase(NENHUMA));
        aoDesistir(id);
      },
      reler: carregar,
    });
    const desistir = botaoDeIcone('Desistir (não paguei)', ICONES.fechar, largar, { class: 'icone-btn' });
    const item = el(
      'li',
      { class: `lancamento doacao-minha estado-${estado}` },
      el('b', {}, reais(centavos)),
      el('span', {}, dataHora(criadoEm)),
      el('span', { class: 'doacao-minha-estado' }, ESTADOS[estado]),
      estado === 'pendente' && desistir,
    );
    return item;
  }

  async function carregar(): Promise<void> {
    const minha = ++vez;
    const resposta = await pedir('GET', '/doacoes/minhas').catch(() => null);
    // If carregar runs again during the wait, vez is already 2 when answer 1 arrives, and the
    // older answer neither draws nor reaches aoCarregar.
    if (minha !== vez) return;
    const doacoes = resposta?.doacoes ?? [];
    if (!resposta) lugar.replaceChildren(frase('Não consegui carregar agora.'));
    else if (doacoes.length === 0) lugar.replaceChildren(frase(NENHUMA));
    else lugar.replaceChildren(el('ul', { class: 'lancamentos' }, ...doacoes.map(linha)));
    // A failed request reports null here, while an empty list still brings its summary.
    aoCarregar(resposta?.resumo ?? null);
  }

  return { lugar, carregar };
}
