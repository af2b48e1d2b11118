/*
 * Runs the message search dialog. Typing, Enter and a change of scope all lead to procurar, which
 * numbers its runs so that a late answer cannot overwrite a newer one. The text, the timer and the
 * run number live in the closure of one opening, so a reopened dialog starts afresh. Picking a
 * result closes the dialog before going to the message.
 */
import type { ResultadoDaBusca } from '../../protocolo/rotas.ts';
import { textoDaFalha } from '../api.ts';
import type { Conversa } from '../conversa/index.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { busca, modal } from '../ui/index.ts';
import { cartaoDoAchado } from './achado.ts';

/**
 * Pause after the last keystroke before a search starts.
 */
const ESPERA_MS = 280;
/**
 * Shorter words are neither counted nor highlighted, though the request still carries the text as
 * typed.
 */
const LETRAS_MIN = 2;
const MAX_RESULTADOS = 50;
const COMECO = 'Digite pelo menos 2 letras. Todas as palavras precisam aparecer.';

function contagem(quantos: number): string {
  if (quantos === 0) return 'Nada encontrado.';
  // Reaching the limit may mean that more exist, so exactly 50 gets this text instead of a count.
  if (quantos >= MAX_RESULTADOS) return 'Mostrando os 50 mais recentes — use mais palavras para afinar.';
  return `${quantos} resultado${quantos > 1 ? 's' : ''}`;
}

/**
 * A room result with a channel reads like "Sala #geral"; the others show just the conversation
 * name.
 */
const lugarDe = ({ conversa, conversa_tipo: tipo, canal_nome: canal }: ResultadoDaBusca) =>
  tipo === 'sala' && canal ? `${conversa} #${canal}` : conversa;

/** O diálogo que procura palavras nas mensagens, na conversa aberta ou em todas. */
export function abrirBusca(
  { pedir, pagina, avatar }: Nucleo,
  { irParaMensagem }: Conversa,
  aoFechar: () => void,
): void {
  const { detalhe } = pagina.estado;
  let texto = '';
  let espera = 0;
  let vez = 0;

  const campo = busca('Palavras que estavam na mensagem…', (escrito) => {
    texto = escrito;
    clearTimeout(espera);
    espera = window.setTimeout(procurar, ESPERA_MS);
  });
  campo.addEventListener('keydown', ({ key, isComposing }) => {
    // While an input method is composing, Enter confirms the characters and must not start a
    // search.
    if (key === 'Enter' && !isComposing) procurar();
  });
  const nomeDaqui = detalhe?.dm ? `@${detalhe.dm.outro.usuario}` : detalhe?.sala.nome;
  const escopo = el(
    'select',
    { class: 'busca-escopo', 'aria-label': 'Onde', onchange: procurar },
    detalhe && el('option', { value: detalhe.sala.id }, `Nesta conversa: ${nomeDaqui}`),
    el('option', { value: '' }, 'Em todas as conversas'),
  );
  const info = el('div', { class: 'busca-info', role: 'status' }, COMECO);
  const lista = el('div', { class: 'busca-lista' });

  async function procurar(): Promise<void> {
    // Enter or a change of scope can come before the timer fires; clearing it avoids running the
    // same search twice.
    clearTimeout(espera);
    // Taken before the check for empty terms, so clearing the field also discards an answer still
    // on its way.
    const minha = ++vez;
    const termos = texto.split(/\s+/).filter(({ length }) => length >= LETRAS_MIN);
    if (termos.length === 0) {
      lista.replaceChildren();
      info.textContent = COMECO;
      return;
    }
    info.textContent = 'Procurando…';
    // The sala parameter is added only when the chosen option carries a value.
    const pergunta = new URLSearchParams({ q: texto, ...(escopo.value && { sala: escopo.value }) });
    try {
      const { resultados } = await pedir('GET', `/busca?${pergunta}`);
      if (minha !== vez) return;
      info.textContent = contagem(resultados.length);
      const desenhar = (achado: ResultadoDaBusca) =>
        cartaoDoAchado(achado, { avatar, termos, lugar: lugarDe(achado), aoAbrir: () => irAte(achado) });
      lista.replaceChildren(...resultados.map(desenhar));
    } catch (erro) {
      // A failure of an outdated search is dropped, like its results would be.
      if (minha === vez) info.textContent = textoDaFalha(erro);
    }
  }

  function irAte(achado: ResultadoDaBusca): void {
    fechar();
    irParaMensagem(achado);
  }

  const fechar = modal({
    titulo: '🔍 Buscar mensagens',
    largo: true,
    conteudo: el(
      'div',
      { class: 'busca' },
      el('div', { class: 'busca-linha' }, campo, el('span', { class: 'campo' }, escopo)),
      info,
      lista,
    ),
    acoes: [{ texto: 'Fechar', aoClicar: () => fechar() }],
    aoFechar() {
      // Cancels a search still waiting on the timer, so none starts after the dialog closes.
      clearTimeout(espera);
      aoFechar();
    },
  });
}
