/*
 * Shows the room's roles as a searchable table, or hands over to the editor when the given id
 * matches a role. Each redraw starts from the room's current state, and the same `desenhar` is
 * returned for the settings screen to call on changes. Dragging and the options menu both end in
 * `mover`, which queues the order changes. While a row is being dragged, redrawing is held back
 * until the drag ends.
 */
import type { Cargo } from '../../protocolo/registros.ts';
import { dobrar } from '../../regras/texto.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el, refazer } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { busca } from '../ui/index.ts';
import { criarCargo, type Destino, excluirCargo, moverCargo } from './acoes-de-cargo.ts';
import { editorDeCargo } from './cargo.ts';
import { ALCA, abrirPop, cabeca, ESCUDO, PESSOA, vazio } from './pecas.ts';
import type { Secao, Tela } from './secao.ts';

const TIPO_ARRASTADO = 'text/x-quorbel-cargo';

/** A lista dos cargos, do mais alto ao mais baixo, ou o editor de um deles. */
export const secaoCargos: Secao = (tela, cargoId) => {
  // No id, or the id of a role that is gone, leads to the list.
  const cargo = tela.detalhe().cargos.find(({ id }) => id === cargoId);
  return cargo ? editorDeCargo(tela, cargo) : listaDeCargos(tela);
};

function listaDeCargos(tela: Tela): () => void {
  const { nucleo, conteudo, detalhe, direitos, irPara } = tela;
  let procurado = '';
  // Kept in a variable because browsers do not let `dragover` read the dragged data, only its
  // types. While set, it also stops `desenhar`.
  let arrastado: string | null = null;
  let mudanca: Promise<void> = Promise.resolve();

  async function aoCriar(): Promise<void> {
    // Disabled while the request runs, so a second click does not create another role.
    criar.disabled = true;
    await criarCargo(tela);
    criar.disabled = false;
  }
  const criar = botao('Criar cargo', aoCriar, { class: 'btn btn-primario' });
  const dica = el(
    'p',
    { class: 'dica cargos-dica' },
    'Arraste um cargo pela alça (à esquerda do nome) para mudar a ordem. Os membros usam a cor do cargo mais alto que tiverem.',
  );
  const tabela = el('div', { class: 'tabela' });
  const procurar = busca('Procurar cargos', (texto) => {
    // Folded in the same way as the names it is compared with in `desenhar`. An empty search is
    // contained in every name and so shows them all.
    procurado = dobrar(texto);
    desenhar();
  });
  conteudo.append(
    ...cabeca(
      'Cargos',
      'Use cargos para organizar os membros e dar permissões. Quem tem um cargo mais alto manda em quem está abaixo.',
    ),
    el('div', { class: 'aj-topo' }, procurar, criar),
    dica,
    tabela,
  );

  /** Uma mudança de cada vez: a seguinte conta com a ordem em que a anterior deixou a lista. */
  function mover(cargoId: string, destino: Destino): void {
    mudanca = mudanca.then(() => moverCargo(tela, cargoId, destino));
  }
  function abrirOpcoes(cargo: Cargo, botao: HTMLElement): void {
    const { cargos } = detalhe();
    const { mexerNoCargo } = direitos();
    const lugar = cargos.findIndex(({ id }) => id === cargo.id);
    // The first role has no neighbour above and the last has none below; the missing one is
    // undefined and its menu item drops out. Moving up also needs the right to edit the role
    // above, since the two change places. Below, the roles are lower still, so no check is needed.
    const [acima, abaixo] = [cargos[lugar - 1], cargos[lugar + 1]];
    abrirPop(nucleo.menu, botao, [
      [
        acima &&
          mexerNoCargo(acima) && { texto: 'Subir', aoClicar: () => mover(cargo.id, { alvo: acima.id, lado: 'acima' }) },
        abaixo && { texto: 'Descer', aoClicar: () => mover(cargo.id, { alvo: abaixo.id, lado: 'abaixo' }) },
      ],
      [{ texto: 'Excluir cargo', classe: 'perigo', aoClicar: () => excluirCargo(tela, cargo) }],
    ]);
  }

  function ligarArrasto(linha: HTMLElement, { id }: Cargo): void {
    // Sets both marks in one go, so a row shows at most one of them, and null clears both.
    const soltar = (lado: Destino['lado'] | null) => {
      linha.classList.toggle('solta-acima', lado === 'acima');
      linha.classList.toggle('solta-abaixo', lado === 'abaixo');
    };
    const ladoDe = ({ clientY }: DragEvent): Destino['lado'] => {
      const { top, height } = linha.getBoundingClientRect();
      // For a row with top 100 and height 40, a pointer at 120 gives "acima" and one at 121 gives
      // "abaixo".
      return clientY <= top + height / 2 ? 'acima' : 'abaixo';
    };
    linha.draggable = true;
    linha.addEventListener('dragstart', ({ dataTransfer }) => {
      dataTransfer?.setData(TIPO_ARRASTADO, id);
      if (dataTransfer) dataTransfer.effectAllowed = 'move';
      arrastado = id;
      linha.classList.add('arrastando');
    });
    linha.addEventListener('dragover', (evento) => {
      // Drags that did not start in this list are left alone, so the row does not accept them.
      if (!arrastado) return;
      // Without this the browser refuses the drop and the `drop` event does not come.
      evento.preventDefault();
      soltar(ladoDe(evento));
    });
    linha.addEventListener('dragleave', () => soltar(null));
    linha.addEventListener('drop', (evento) => {
      evento.preventDefault();
      soltar(null);
      // `drop` comes before `dragend`, so the id is still set here.
      if (arrastado) mover(arrastado, { alvo: id, lado: ladoDe(evento) });
    });
    // Also fires when the drag is cancelled. The id has to be cleared before `desenhar`, which
    // would otherwise return at once; this redraw also brings in whatever changed in the room
    // during the drag.
    linha.addEventListener('dragend', () => {
      arrastado = null;
      desenhar();
    });
  }

  function desenharLinha(cargo: Cargo, pode: boolean): HTMLElement {
    const { id, nome, cor } = cargo;
    // Quem sai da sala não muda os cargos dela: a conta que vem com eles seria de antes.
    const quantos = detalhe().membros.filter(({ cargos }) => cargos.includes(id)).length;
    const abrir = () => irPara('cargos', id);
    const ver = pode ? 'Editar cargo' : 'Ver cargo';
    // Under a search the rows on screen may not be neighbours in the real order: with A, B, C and
    // B hidden, dropping something "below A" would not land next to C. So dragging works with the
    // full list alone.
    const arrasta = pode && procurado === '';
    const linha = el(
      'div',
      { class: 'tabela-linha', tabindex: 0, 'data-id': id },
      el(
        'span',
        { class: 'cargo-nome', style: cor && `--cor:${cor}` },
        el('span', { class: arrasta ? 'cargo-alca' : 'cargo-alca sem' }, icone(ALCA)),
        icone(ESCUDO),
        nome,
      ),
      el('span', { class: 'quantos' }, String(quantos), ' ', icone(PESSOA)),
      el(
        'span',
        { class: 'pessoa-acoes' },
        botaoDeIcone(ver, ICONES.editar, abrir, { 'aria-label': `${ver} ${nome}`, 'data-id': `abrir ${id}` }),
        pode &&
          botaoDeIcone(
            'Mais opções',
            ICONES.mais,
            ({ currentTarget }) => {
              if (currentTarget instanceof HTMLElement) abrirOpcoes(cargo, currentTarget);
            },
            { 'aria-label': `Mais opções para o cargo ${nome}`, 'data-id': `opções ${id}` },
          ),
      ),
    );
    // The action buttons sit inside the row and their clicks bubble up to it; without this test,
    // opening the options would also open the role.
    linha.addEventListener('click', ({ target }) => {
      if (target instanceof Element && !target.closest('.pessoa-acoes')) abrir();
    });
    linha.addEventListener('keydown', ({ key, target }) => {
      // Enter on an inner button bubbles here too, and must not open the role besides doing that
      // button's work.
      if (key === 'Enter' && target === linha) abrir();
    });
    if (arrasta) ligarArrasto(linha, cargo);
    return linha;
  }

  function desenhar(): void {
    // Refeita agora, a linha que se arrasta sumiria debaixo do ponteiro.
    if (arrastado) return;
    const { cargos } = detalhe();
    const { posso, mexerNoCargo } = direitos();
    const gerencia = posso('gerenciar_cargos');
    criar.hidden = !gerencia;
    dica.hidden = !gerencia;
    if (cargos.length === 0) {
      const convite = 'Crie o primeiro — por exemplo "Moderador" — e escolha o que ele pode fazer.';
      refazer(tabela, [vazio(ESCUDO, 'Nenhum cargo ainda', gerencia ? convite : 'Esta sala não tem cargos.')]);
      return;
    }
    const achados = cargos.filter(({ nome }) => dobrar(nome).includes(procurado));
    // The header counts all the roles of the room, not just those found.
    refazer(tabela, [
      el(
        'div',
        { class: 'tabela-cabeca' },
        el('span', {}, `Cargos — ${cargos.length}`),
        el('span', {}, 'Membros'),
        el('span'),
      ),
      ...achados.map((cargo) => desenharLinha(cargo, mexerNoCargo(cargo))),
    ]);
  }
  desenhar();
  return desenhar;
}
