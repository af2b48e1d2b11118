import { el } from '../dom.ts';

const PASSOS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/** As setas só andam: quem escolhe é o clique ou o espaço, porque uma escolha pode ser um pedido ao servidor. */
function andar(evento: KeyboardEvent): void {
  const passo = PASSOS[evento.key];
  const opcoes = [...(evento.currentTarget as HTMLElement).querySelectorAll<HTMLButtonElement>('button:enabled')];
  const lugar = opcoes.indexOf(evento.target as HTMLButtonElement);
  if (!passo || lugar < 0) return;
  evento.preventDefault();
  opcoes.at((lugar + passo) % opcoes.length)?.focus();
}

/**
 * Diz qual dos botões de um grupo vale agora, a quem vê e a quem ouve a tela. Num `nav` eles levam a partes da tela, e um é
 * o atual; nos outros grupos são valores, e um está apertado. Num `radiogroup`, de muitas opções, o Tab para numa só e as
 * setas andam entre elas: um botão que acaba de ser feito, ligado ou desligado só tem lugar nele depois de se marcar de novo.
 */
export function marcarUm(grupo: HTMLElement, escolhido: HTMLButtonElement | null | undefined): void {
  const botoes = [...grupo.querySelectorAll('button')];
  if (grupo.localName === 'nav') {
    for (const botao of botoes) {
      botao.classList.toggle('ativa', botao === escolhido);
      botao.ariaCurrent = botao === escolhido ? 'true' : null;
    }
    return;
  }
  const deRadio = grupo.role === 'radiogroup';
  for (const botao of botoes) {
    botao.classList.toggle('ativo', botao === escolhido);
    botao[deRadio ? 'ariaChecked' : 'ariaPressed'] = String(botao === escolhido);
  }
  if (!deRadio) {
    grupo.role = 'group';
    return;
  }
  grupo.onkeydown = andar;
  const parada = escolhido?.disabled === false ? escolhido : botoes.find(({ disabled }) => !disabled);
  for (const botao of botoes) {
    botao.role = 'radio';
    botao.tabIndex = botao === parada ? 0 : -1;
  }
}

/** Umas poucas opções curtas, numa faixa só. `escolher` faz o mesmo que um clique; clicar na que já vale a pede de novo. */
export function segmentos<Id>(
  nome: string,
  opcoes: readonly (readonly [id: Id, texto: string])[],
  aoEscolher: (id: Id) => unknown,
) {
  const botoes = new Map(
    opcoes.map(([id, texto]) => [id, el('button', { type: 'button', onclick: () => escolher(id) }, texto)]),
  );
  const faixa = el('div', { class: 'segmentos', 'aria-label': nome }, ...botoes.values());
  const marcar = (id: Id) => marcarUm(faixa, botoes.get(id));
  function escolher(id: Id): void {
    marcar(id);
    aoEscolher(id);
  }
  return { faixa, marcar, escolher };
}
