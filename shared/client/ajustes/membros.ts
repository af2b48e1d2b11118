import type { Cargo, Papel } from '../../protocolo/registros.ts';
import type { MembroDaSala } from '../../protocolo/rotas.ts';
import { dobrar } from '../../regras/texto.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { pintarNome } from '../nomes.ts';
import { busca } from '../ui/index.ts';
import { darCargo } from './acoes-de-cargo.ts';
import { abrirApelido } from './apelido.ts';
import { expulsar } from './expulsar.ts';
import { criarListaLonga } from './lista-longa.ts';
import { abrirPop, cabeca, nomeDe, ponto } from './pecas.ts';
import type { Secao } from './secao.ts';

const PAPEIS: Record<Papel, string> = { dono: 'Dono', admin: 'Administrador', membro: 'Membro' };

/** Todos da sala, com os cargos de cada um. Tudo o que se faz aqui vale na hora. */
export const secaoMembros: Secao = (tela) => {
  const { nucleo, salaId, conteudo, detalhe, direitos } = tela;
  const { menu, avatar } = nucleo;
  const [titulo = '', quantos = ''] = cabeca('Membros', '');
  const tabela = el('div', { class: 'tabela tabela-membros' });
  let procurado = '';
  const procurar = busca('Procurar membros', (texto) => {
    procurado = dobrar(texto);
    mostrar(true);
  });
  conteudo.append(titulo, quantos, el('div', { class: 'aj-topo' }, procurar), tabela);

  function desenharQuem(membro: MembroDaSala): HTMLElement {
    const { usuario, apelido, nome_conta: conta, papel, cor_cargo: cor } = membro;
    const nome = el('b', {}, usuario);
    if (cor) pintarNome(nome, cor);
    return el(
      'span',
      { class: 'quem' },
      avatar(membro, 'avatar avatar-p'),
      el(
        'span',
        { class: 'pessoa-texto' },
        el('span', { class: 'pessoa-nome' }, nome, papel === 'dono' && el('span', { title: 'Dono da sala' }, ' 👑')),
        el('small', {}, apelido ? conta : PAPEIS[papel]),
      ),
    );
  }

  function desenharCargos(membro: MembroDaSala, cargos: readonly Cargo[]): HTMLElement {
    const { darCargosA, mexerNoCargo, podeDar } = direitos();
    const { id, usuario } = membro;
    const pode = darCargosA(membro);
    const chips = cargos
      .filter((cargo) => membro.cargos.includes(cargo.id))
      .map((cargo) => {
        const tirar = botaoDeIcone('Tirar o cargo', ICONES.fechar, () => darCargo(tela, id, cargo.id, false), {
          class: 'chip-x',
          'aria-label': `Tirar o cargo ${cargo.nome}`,
          'data-id': `${id} ${cargo.id}`,
        });
        return el('span', { class: 'chip' }, ponto(cargo.cor), cargo.nome, pode && mexerNoCargo(cargo) && tirar);
      });
    const falta = (cargo: Cargo) => mexerNoCargo(cargo) && podeDar(cargo) && !membro.cargos.includes(cargo.id);
    const escolher = () => {
      const itens = cargos.filter(falta).map(({ id: cargoId, nome, cor }) => ({
        texto: nome,
        cor,
        aoClicar: () => darCargo(tela, id, cargoId, true),
      }));
      abrirPop(menu, mais, [[{ cabecalho: 'Dar cargo' }, ...itens]]);
    };
    const mais = botao('+', escolher, {
      class: 'chip chip-mais',
      title: 'Dar um cargo',
      'aria-label': `Dar um cargo a ${usuario}`,
      'data-id': `dar ${id}`,
    });
    return el('span', { class: 'chips' }, ...chips, pode && cargos.some(falta) && mais);
  }

  function opcoesDe(membro: MembroDaSala) {
    const { souEu, mudarApelidoDe, expulsar: podeExpulsar } = direitos();
    const apelido = mudarApelidoDe(membro) && {
      texto: souEu(membro) ? 'Alterar meu apelido' : 'Alterar apelido',
      aoClicar: () => abrirApelido(nucleo, salaId, membro),
    };
    const expulsao = podeExpulsar(membro) && {
      texto: `Expulsar ${membro.usuario}`,
      classe: 'perigo',
      aoClicar: () => expulsar(nucleo, salaId, membro),
    };
    return [[apelido], [expulsao]];
  }
  function desenharOpcoes(membro: MembroDaSala): HTMLElement {
    // Escolhidas de novo ao abrir: um direito que acaba de sair ainda não refez a linha.
    const mais = botaoDeIcone('Mais opções', ICONES.mais, () => abrirPop(menu, mais, opcoesDe(membro)), {
      'aria-label': `Mais opções para ${membro.usuario}`,
      'data-id': `opções ${membro.id}`,
    });
    return el('span', { class: 'pessoa-acoes' }, opcoesDe(membro).flat().some(Boolean) && mais);
  }

  const mostrarLinhas = criarListaLonga(tabela, (membro: MembroDaSala) =>
    el(
      'div',
      { class: 'tabela-linha' },
      desenharQuem(membro),
      desenharCargos(membro, detalhe().cargos),
      desenharOpcoes(membro),
    ),
  );
  const colunas = el('div', { class: 'tabela-cabeca' }, ...['Nome', 'Cargos', ''].map((nome) => el('span', {}, nome)));
  const ninguem = el('p', { class: 'dica' }, 'Ninguém com esse nome.');
  function mostrar(deNovo = false): void {
    const achados = detalhe().membros.filter((membro) => nomeDe(membro).includes(procurado));
    mostrarLinhas(achados, { noAlto: achados.length > 0 ? [colunas] : [colunas, ninguem], deNovo });
  }
  let deQue: readonly unknown[] = [];
  /** A sala muda o tempo todo; a tabela, só com as pessoas, os cargos ou os direitos. */
  function acompanhar(): void {
    const { membros, cargos, eu, papel } = detalhe();
    const agora = [membros, cargos, eu.permissoes, eu.nivel, papel];
    if (agora.every((parte, qual) => parte === deQue[qual])) return;
    deQue = agora;
    if (quantos instanceof HTMLElement) {
      quantos.textContent = `${membros.length} ${membros.length === 1 ? 'pessoa está' : 'pessoas estão'} nesta sala.`;
    }
    const comFoco = tabela.querySelector<HTMLElement>('[data-id]:focus')?.dataset.id ?? '';
    const quem = comFoco && membros.find(({ id }) => comFoco.includes(id));
    mostrar();
    // O botão apertado pode ir embora com o cargo: o foco fica na mesma pessoa.
    if (!quem || tabela.querySelector(`[data-id="${CSS.escape(comFoco)}"]`)) return;
    const vizinho = `[data-id="dar ${quem.id}"], [data-id="opções ${quem.id}"]`;
    tabela.querySelector<HTMLElement>(vizinho)?.focus({ preventScroll: true });
  }
  acompanhar();
  return acompanhar;
};
