/*
 * Shows who holds a role, with a search box, a button on a row to take the role away where rights
 * allow it, and a dialog that gives it to several people. The tab builds its elements once and
 * returns a redraw, which reads the room, the role and the rights anew through functions. Nothing
 * waits for a save bar: giving and taking both go through `darCargo`. The dialog works from a
 * candidate list taken when it opens, and from a set of chosen ids that outlives the rows drawn
 * for them.
 */
import type { MembroDaSala } from '../../protocolo/rotas.ts';
import { dobrar } from '../../regras/texto.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { ligarSetas } from '../membros/setas.ts';
import { busca } from '../ui/index.ts';
import { darCargo } from './acoes-de-cargo.ts';
import type { Aba, Edicao } from './edicao.ts';
import { abrirFormulario } from './formulario.ts';
import { criarListaLonga } from './lista-longa.ts';
import { nomeDe } from './pecas.ts';

const textoDe = ({ usuario, apelido, nome_conta: conta }: MembroDaSala, comConta = true): HTMLElement =>
  el(
    'span',
    { class: 'pessoa-texto' },
    el('span', { class: 'pessoa-nome' }, el('b', {}, usuario)),
    comConta && apelido && el('small', {}, conta),
  );

/** Quem tem o cargo. Dar e tirar vale na hora. */
export const abaQuemTem: Aba = (area, edicao) => {
  const { tela, cargo, pode } = edicao;
  let procurado = '';
  // The typed text is folded before it is matched against `nomeDe`. A search passes `true` for
  // `deNovo`, while a redraw caused by a change in the room leaves it false.
  const procurar = busca('Procurar membros', (texto) => {
    procurado = dobrar(texto);
    desenhar(true);
  });
  const abrir = () => adicionarMembros(edicao);
  const adicionar = botao('Adicionar membros', abrir, { class: 'btn btn-primario' });
  const lista = el('div');
  area.append(el('div', { class: 'aj-topo' }, procurar, adicionar), lista);

  function desenharLinha(membro: MembroDaSala): HTMLElement {
    const { id, usuario } = membro;
    // The role id is read at the click, while the member id stays the one the row was drawn with.
    const aoTirar = () => darCargo(tela, id, cargo().id, false);
    const tirar = botaoDeIcone(`Tirar o cargo de ${usuario}`, ICONES.fechar, aoTirar, {
      class: 'btn-icone nao',
      'data-id': id,
    });
    return el(
      'div',
      { class: 'pessoa' },
      tela.nucleo.avatar(membro, 'avatar avatar-p'),
      textoDe(membro),
      pode() && tela.direitos().darCargosA(membro) && el('span', { class: 'pessoa-acoes' }, tirar),
    );
  }
  const mostrar = criarListaLonga(lista, desenharLinha);
  function desenhar(deNovo = false): void {
    const podeDar = pode() && tela.direitos().podeDar(cargo());
    adicionar.hidden = !podeDar;
    // The hint depends on all the holders, not on those the search left: with three holders and a
    // search that matches none, the list stays empty and does not claim that nobody has the role.
    const comEle = tela.detalhe().membros.filter(({ cargos }) => cargos.includes(cargo().id));
    const ninguem = podeDar
      ? 'Ninguém tem este cargo ainda. Clique em "Adicionar membros".'
      : 'Ninguém tem este cargo.';
    mostrar(
      comEle.filter((membro) => nomeDe(membro).includes(procurado)),
      { noAlto: comEle.length > 0 ? [] : [el('p', { class: 'dica' }, ninguem)], deNovo },
    );
  }
  desenhar();
  return () => desenhar();
};

/** Dá o cargo a várias pessoas de uma vez. */
function adicionarMembros({ tela, cargo }: Edicao): void {
  // Read once, so the whole dialog keeps to the role it was opened for, even if `cargo()` later
  // answers another.
  const { id, nome } = cargo();
  const { darCargosA } = tela.direitos();
  const escolhidos = new Set<string>();
  // Leaves out those who already have the role and those whose roles this user may not change. It
  // is a snapshot: whoever joins the room while the dialog is open does not appear.
  let candidatos = tela.detalhe().membros.filter((membro) => !membro.cargos.includes(id) && darCargosA(membro));
  const lista = el('div', { class: 'lista-fixa', role: 'group', 'aria-label': 'Membros' });
  ligarSetas(lista, 'input');
  const mostrarLinhas = criarListaLonga(lista, (membro: MembroDaSala) => {
    // The tick comes from `escolhidos`, not from an earlier checkbox, so a person chosen before a
    // search is still ticked when their row is built again.
    const marca = el('input', { type: 'checkbox', tabindex: -1, checked: escolhidos.has(membro.id) });
    const linha = el(
      'label',
      { class: 'pessoa' },
      tela.nucleo.avatar(membro, 'avatar avatar-p'),
      textoDe(membro, false),
      marca,
    );
    const pintar = () => linha.classList.toggle('marcado', marca.checked);
    marca.addEventListener('change', () => {
      if (marca.checked) escolhidos.add(membro.id);
      else escolhidos.delete(membro.id);
      pintar();
    });
    // Setting `checked` from code fires no `change`, so the class has to be painted once by hand.
    pintar();
    return linha;
  });
  let procurado = '';
  function mostrar(): void {
    const achados = candidatos.filter((membro) => nomeDe(membro).includes(procurado));
    // Two reasons for an empty list: candidates exist but the search matches none, or there was
    // nobody left to give the role to.
    const ninguem =
      candidatos.length > 0 ? 'Ninguém com esse nome.' : 'Todo mundo que você pode mexer já tem este cargo.';
    mostrarLinhas(achados, {
      noAlto: achados.length > 0 ? [] : [el('p', { class: 'dica' }, ninguem)],
      deNovo: true,
    });
  }
  mostrar();
  const quantos = el('p', { class: 'dica', role: 'status' });
  abrirFormulario({
    titulo: 'Adicionar membros',
    sub: `Escolha quem vai ganhar o cargo ${nome}.`,
    campos: [
      busca('Procurar membros', (texto) => {
        procurado = dobrar(texto);
        mostrar();
      }),
      lista,
      quantos,
    ],
    botao: 'Adicionar',
    async aoSalvar() {
      const [todos, prontos] = [[...escolhidos], new Set<string>()];
      for (const membroId of todos) {
        // Uma turma inteira leva tempo, e quem fecha o diálogo desiste do resto.
        if (!lista.isConnected) break;
        // Looked up again for each person, since the requests run one after another and the room
        // can change in between. Someone who has left needs no request and counts as done, or the
        // final comparison could not come out true.
        const aindaEsta = tela.detalhe().membros.some((membro) => membro.id === membroId);
        // Uma recusa já foi dita, e não impede os seguintes.
        if (aindaEsta && !(await darCargo(tela, membroId, id, true))) continue;
        prontos.add(membroId);
        escolhidos.delete(membroId);
        quantos.textContent = `${prontos.size} de ${todos.length} já têm o cargo.`;
      }
      // Those done leave the candidates before the redraw, so what remains on screen is whoever
      // can still be tried again.
      candidatos = candidatos.filter((membro) => !prontos.has(membro.id));
      mostrar();
      // True only when nobody was refused and the loop was not cut short. With nothing chosen it
      // is also true, as 0 equals 0.
      return prontos.size === todos.length;
    },
  });
}
