import type { Canal, Cargo, RegrasDoCanal } from '../../protocolo/registros.ts';
import { el } from '../dom.ts';
import { ponto } from './pecas.ts';

interface Passo {
  lista: 'ver' | 'acessar' | 'escrever';
  restrito: 'verRestrito' | 'acessoRestrito' | 'escritaRestrita';
  titulo: Record<Canal['tipo'], string>;
  dica: string;
}

const PASSOS: readonly Passo[] = [
  {
    lista: 'ver',
    restrito: 'verRestrito',
    titulo: { texto: 'Quem pode VER o canal', voz: 'Quem pode VER o canal' },
    dica: 'Quem não pode ver nem sabe que o canal existe.',
  },
  {
    lista: 'acessar',
    restrito: 'acessoRestrito',
    titulo: { texto: 'Quem pode ABRIR e ler', voz: 'Quem pode ENTRAR na voz' },
    dica: 'Quem vê mas não pode entrar enxerga o canal com cadeado.',
  },
  {
    lista: 'escrever',
    restrito: 'escritaRestrita',
    titulo: { texto: 'Quem pode ESCREVER', voz: '' },
    dica: 'Os outros leem, mas não mandam mensagem. Sem nenhum cargo marcado, só quem manda na sala escreve.',
  },
];

/** Num canal de voz ninguém escreve, e as regras dele nem falam disso. */
const passosDe = (tipo: Canal['tipo']) => PASSOS.filter(({ lista }) => tipo === 'texto' || lista !== 'escrever');

let grupos = 0;

function desenharPasso(
  { lista, restrito, titulo, dica }: Passo,
  { tipo, regras, cargos }: { tipo: Canal['tipo']; regras: Partial<RegrasDoCanal>; cargos: readonly Cargo[] },
) {
  const grupo = `quem-pode-${++grupos}`;
  const so = Boolean(regras[restrito]);
  const todos = el('input', { type: 'radio', name: grupo, value: 'todos', checked: !so });
  const alguns = el('input', { type: 'radio', name: grupo, value: 'cargos', checked: so });
  const caixas = cargos.map(({ id }) => {
    const aoMarcar = () => {
      if (caixa.checked) alguns.checked = true;
    };
    const marcada = regras[lista]?.includes(id);
    const caixa = el('input', { type: 'checkbox', value: id, checked: marcada, onchange: aoMarcar });
    return caixa;
  });
  const chips = cargos.map(({ nome, cor }, qual) => el('label', { class: 'chip' }, caixas[qual], ponto(cor), nome));
  return {
    elemento: el(
      'fieldset',
      { class: 'passo' },
      el('legend', {}, titulo[tipo]),
      el(
        'div',
        { class: 'passo-quem' },
        el('label', { class: 'marcar' }, todos, 'Todos os membros'),
        el('label', { class: 'marcar' }, alguns, 'Só estes cargos:'),
      ),
      chips.length > 0 ? el('div', { class: 'chips' }, ...chips) : el('p', { class: 'dica' }, 'Nenhum cargo na sala.'),
      el('p', { class: 'dica' }, dica),
    ),
    valor(): Partial<RegrasDoCanal> {
      const marcadas = alguns.checked ? caixas.filter(({ checked }) => checked) : [];
      return { [restrito]: alguns.checked, [lista]: marcadas.map(({ value }) => value) };
    },
  };
}

/** Quem vê, entra e escreve num canal. `regras` são as de agora; o que falta nelas está aberto a todos. */
export function editarPermissoes(tipo: Canal['tipo'], regras: Partial<RegrasDoCanal>, cargos: readonly Cargo[]) {
  const passos = passosDe(tipo).map((passo) => {
    const { elemento, valor } = desenharPasso(passo, { tipo, regras, cargos });
    return { passo, elemento, valor, antes: JSON.stringify(valor()) };
  });
  const semCargos = 'Esta sala ainda não tem cargos: crie em Configurações da sala › Cargos para restringir.';
  return {
    elemento: el(
      'div',
      { class: 'form permissoes-do-canal' },
      el('b', {}, '🔒 Permissões do canal'),
      el(
        'p',
        { class: 'dica' },
        'O dono da sala, quem tem "Gerenciar canais" e quem criou o canal sempre podem tudo.',
        cargos.length === 0 && ` ${semCargos}`,
      ),
      ...passos.map(({ elemento }) => elemento),
    ),
    valor: (): Partial<RegrasDoCanal> => Object.assign({}, ...passos.map(({ valor }) => valor())),
    /**
     * Os passos que a pessoa mudou, por cima das regras mais novas do canal; nada quando ela não mudou nenhum. As regras
     * vão sempre inteiras: o que faltasse ficaria aberto a todos.
     */
    mudancas(agora: RegrasDoCanal): Partial<RegrasDoCanal> | undefined {
      const mudados = passos.filter(({ valor, antes }) => JSON.stringify(valor()) !== antes);
      if (mudados.length === 0) return undefined;
      const deAgora = passos.map(({ passo: { lista, restrito } }) => ({
        [restrito]: agora[restrito],
        [lista]: agora[lista],
      }));
      return Object.assign({}, ...deAgora, ...mudados.map(({ valor }) => valor()));
    },
  };
}
