import type { Enquete, Mensagem } from '../../protocolo/registros.ts';
import type { AcoesDoChat } from '../conversa/mensagens/acoes.ts';
import { el } from '../dom.ts';

const MINUTO_MS = 60_000;

/** Quanto falta, cada vez mais por alto: as horas saem dos minutos já arredondados, e os dias, das horas. */
export function prazoDaEnquete(terminaEm: number, agora = Date.now()): string {
  if (terminaEm <= agora) return 'Enquete encerrada';
  const minutos = Math.ceil((terminaEm - agora) / MINUTO_MS);
  if (minutos < 60) return `Termina em ${minutos} min`;
  const horas = Math.round(minutos / 60);
  return horas < 48 ? `Termina em ${horas} h` : `Termina em ${Math.round(horas / 24)} dias`;
}

/** As respostas de uma enquete com o que cada uma tem agora. Numa múltipla, a soma das partes passa de 100. */
export function apurar({ opcoes, terminaEm }: Enquete, eu: string | null, agora = Date.now()) {
  const encerrada = terminaEm <= agora;
  const pessoas = new Set(opcoes.flatMap(({ votos }) => votos)).size;
  const maior = Math.max(...opcoes.map(({ votos }) => votos.length));
  const respostas = opcoes.map(({ texto, votos }) => ({
    texto,
    votos: votos.length,
    pct: pessoas === 0 ? 0 : Math.round((votos.length / pessoas) * 100),
    minha: eu !== null && votos.includes(eu),
    venceu: encerrada && maior > 0 && votos.length === maior,
  }));
  return { encerrada, pessoas, respostas };
}

/** O cartão no lugar do texto da mensagem. Um voto só aparece quando o servidor conta a todos. */
export function cartaoDaEnquete(m: Mensagem, enquete: Enquete, { euId, votar }: AcoesDoChat): HTMLElement {
  const { encerrada, pessoas, respostas } = apurar(enquete, euId());
  const pedido = enquete.multipla ? 'Escolha uma ou mais respostas' : 'Escolha uma resposta';
  const botoes = respostas.map(({ texto, votos, pct, minha, venceu }, posicao) => {
    const classes = ['enquete-opcao', minha && 'minha', venceu && 'venceu'];
    const botao = el(
      'button',
      {
        type: 'button',
        class: classes.filter(Boolean).join(' '),
        disabled: encerrada,
        title: minha ? 'Clique para tirar seu voto' : `Votar em "${texto}"`,
        'aria-pressed': String(minha),
        onclick: () => votar(m, posicao),
      },
      el('span', { class: enquete.multipla ? 'enquete-marca quadrada' : 'enquete-marca', 'aria-hidden': 'true' }),
      el('span', { class: 'enquete-texto' }, texto),
      el('span', { class: 'enquete-conta' }, `${votos} · ${pct}%`),
    );
    botao.style.setProperty('--pct', `${pct}%`);
    return botao;
  });
  return el(
    'div',
    { class: encerrada ? 'enquete encerrada' : 'enquete' },
    el('b', { class: 'enquete-pergunta' }, m.texto),
    el('span', { class: 'enquete-dica' }, encerrada ? 'Resultado final' : pedido),
    el('div', { class: 'enquete-opcoes' }, ...botoes),
    el(
      'span',
      { class: 'enquete-rodape' },
      `${pessoas} voto${pessoas === 1 ? '' : 's'} · ${prazoDaEnquete(enquete.terminaEm)}`,
    ),
  );
}
