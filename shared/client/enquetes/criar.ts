/*
 * Opens a dialog in which a person writes a poll and publishes it to the channel. The answer rows
 * live only in the page and are read out when publishing. The form is checked, then sent; if the
 * connection drops before an answer, the channel is fetched to see whether the poll is there. The
 * dialog closes on success, and otherwise stays open with what was written.
 */
import { botao, botaoDeIcone } from '../botoes.ts';
import { enviarNaSala } from '../conversa/enviar-na-sala.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { insistir } from '../nucleo/insistir.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { campoTexto, modal } from '../ui/index.ts';

/** As horas que uma enquete pode durar. */
export const PRAZOS_ENQUETE = [
  [1, '1 hora'],
  [4, '4 horas'],
  [8, '8 horas'],
  [24, '24 horas'],
  [72, '3 dias'],
  [168, '1 semana'],
] as const;
const PRAZO_COMUM = 24;
const PERGUNTA_MAX = 300;
const RESPOSTA_MAX = 55;
const MIN_RESPOSTAS = 2;
const MAX_RESPOSTAS = 10;

/** As linhas das respostas: de duas a dez. */
function camposDasRespostas() {
  const lista = el('div', { class: 'criar-enquete-opcoes' });
  const mais = botao('+ Adicionar outra resposta', () => acrescentar().focus(), {
    class: 'btn btn-fantasma criar-enquete-mais',
  });
  // Returns the field so the add button can focus it. The tenth row hides that button, and
  // removing a row shows it again.
  function acrescentar(): HTMLInputElement {
    const dica = 'Digite uma resposta';
    const input = el('input', { maxlength: RESPOSTA_MAX, placeholder: dica, 'aria-label': dica });
    const tirar = () => {
      if (lista.childElementCount <= MIN_RESPOSTAS) return;
      // O botão se vai com a linha, e quem usa o teclado continua na lista.
      (linha.nextElementSibling ?? linha.previousElementSibling)?.querySelector('input')?.focus();
      // Only after the focus has moved: a detached row no longer has siblings.
      linha.remove();
      mais.hidden = false;
    };
    const linha = el(
      'div',
      { class: 'criar-enquete-linha' },
      input,
      botaoDeIcone('Tirar esta resposta', ICONES.fechar, tirar),
    );
    lista.append(linha);
    mais.hidden = lista.childElementCount >= MAX_RESPOSTAS;
    return input;
  }
  for (let linhas = 0; linhas < MIN_RESPOSTAS; linhas++) acrescentar();
  // Blank rows are skipped, so four rows with two filled in give two answers.
  const escritas = () => [...lista.querySelectorAll('input')].map(({ value }) => value.trim()).filter(Boolean);
  return { lista, mais, escritas };
}

/** O diálogo que publica uma enquete no canal em que foi aberto. */
export function abrirCriarEnquete(nucleo: Nucleo): void {
  const { api, pagina, aviso } = nucleo;
  // Fixed on opening, so changing channel with the dialog open does not change where the poll
  // goes.
  const [salaId, canalId] = [pagina.salaAtual() ?? '', pagina.canalAtual() ?? ''];
  const pergunta = campoTexto('Pergunta', '', 'Qual é a pergunta?', PERGUNTA_MAX);
  const { lista, mais, escritas } = camposDasRespostas();
  const prazo = el(
    'select',
    {},
    ...PRAZOS_ENQUETE.map(([horas, nome]) => el('option', { value: horas, selected: horas === PRAZO_COMUM }, nome)),
  );
  const multipla = el('input', { type: 'checkbox' });
  let esperando = false;

  /** A linha caiu antes da resposta: o canal diz se a enquete chegou, e publicar de novo não faz duas. */
  async function chegou(texto: string, opcoes: readonly string[]): Promise<boolean> {
    const canal = await insistir(
      () => api.canal(salaId, canalId),
      () => lista.isConnected,
    ).catch(() => null);
    // Only the person's latest message counts. The answers are compared joined by line breaks,
    // which a one-line field cannot hold, so their number and order must match too.
    const minha = canal?.mensagens.findLast(({ usuario_id: autor }) => autor === pagina.euId());
    return (
      minha?.texto === texto.trim() &&
      minha.enquete?.opcoes.map((opcao) => opcao.texto).join('\n') === opcoes.join('\n')
    );
  }

  async function publicar(fechar: () => void): Promise<void> {
    if (esperando) return;
    const texto = pergunta.input.value;
    const opcoes = escritas();
    if (!texto.trim()) return aviso('Escreva a pergunta.', true);
    if (opcoes.length < MIN_RESPOSTAS) return aviso('Escreva pelo menos 2 respostas.', true);
    // Set after the checks, so that a refused form can be corrected and sent again; until it
    // clears, further clicks do nothing.
    esperando = true;
    const enquete = { pergunta: texto, opcoes, multipla: multipla.checked, horas: Number(prazo.value) };
    const resposta = await enviarNaSala(nucleo, { salaId, canalId, texto, enquete });
    // The channel is asked only if the line dropped; a plain refusal goes straight to the warning.
    if (resposta.ok || ('caiu' in resposta && (await chegou(texto, opcoes)))) fechar();
    else aviso(resposta.erro || 'Não consegui criar a enquete.', true);
    esperando = false;
  }

  modal({
    titulo: 'Criar enquete',
    sub: 'Todo mundo do canal vota e vê o resultado na hora.',
    conteudo: el(
      'div',
      { class: 'criar-enquete form' },
      pergunta.campo,
      el('div', { class: 'campo', role: 'group', 'aria-label': 'Respostas' }, el('span', {}, 'Respostas'), lista, mais),
      el('label', { class: 'campo' }, el('span', {}, 'Duração'), prazo),
      el('label', { class: 'marcar criar-enquete-multipla' }, multipla, 'Permitir mais de uma resposta'),
    ),
    acoes: [
      { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
      { texto: 'Publicar', classe: 'btn-primario', aoClicar: publicar },
    ],
  });
}
