/*
 * Edits one role as a draft that stays on the screen until it is saved. The tabs read and change
 * the draft through `edicao`, while `posto` keeps the room's values that the draft was last merged
 * with. When the room changes, the returned `acompanhar` merges the new values under what the
 * person wrote and repaints. Saving sends the changed fields alone, then goes through the same
 * merge.
 */
import type { Cargo } from '../../protocolo/registros.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el, refazer } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import { marcarUm } from '../ui/index.ts';
import { criarCargo, excluirCargo } from './acoes-de-cargo.ts';
import { type Aba, CAMPOS, dadosDe, type Edicao, juntar, so } from './edicao.ts';
import { abaExibicao } from './exibicao.ts';
import { abrirPop, ponto, VOLTAR } from './pecas.ts';
import { abaPermissoes } from './permissoes.ts';
import { abaQuemTem } from './quem-tem.ts';
import type { Tela } from './secao.ts';

/**
 * The position here is the index kept in `aba`. `desenharAbas` compares the name "Membros" to add
 * the count, so renaming that tab must be done in both places.
 */
const ABAS: readonly { nome: string; desenhar: Aba }[] = [
  { nome: 'Exibição', desenhar: abaExibicao },
  { nome: 'Permissões', desenhar: abaPermissoes },
  { nome: 'Membros', desenhar: abaQuemTem },
];

/** Um cargo: como aparece, o que pode e quem o tem. Quem não manda nele só olha. */
export function editorDeCargo(tela: Tela, aberto: Cargo): () => void {
  const { nucleo, salaId, conteudo, detalhe, direitos, irPara, mostrar, segurar, pintarBarra } = tela;
  const { id } = aberto;
  // Gives undefined once the role has left the room; `cargo` then falls back to the copy received
  // on opening, so drawing still has a name and a colour.
  const achar = () => detalhe().cargos.find((cargo) => cargo.id === id);
  const cargo = () => achar() ?? aberto;
  const pode = () => achar() !== undefined && direitos().mexerNoCargo(cargo());

  let posto = dadosDe(aberto);
  let escrito = posto;
  // Compares with the room's current role, not with `posto`: a field changed and then put back by
  // hand no longer counts.
  const mudados = () => {
    const salvo = dadosDe(cargo());
    return CAMPOS.filter((campo) => escrito[campo] !== salvo[campo]);
  };

  const coluna = el('nav', { class: 'cargo-coluna', 'aria-label': 'Cargos' });
  const titulo = el('h1');
  const opcoes = botaoDeIcone('Mais opções', ICONES.mais, () =>
    abrirPop(nucleo.menu, opcoes, [
      [{ texto: 'Excluir cargo', classe: 'perigo', aoClicar: () => excluirCargo(tela, cargo()) }],
    ]),
  );
  const soOlhar = el('p', { class: 'caixa-aviso' });
  const abas = el('nav', { class: 'abas', 'aria-label': 'Partes do cargo' });
  const area = el('div');
  conteudo.append(
    el(
      'div',
      { class: 'cargo-editor' },
      coluna,
      el('div', { class: 'cargo-corpo' }, el('div', { class: 'cargo-titulo' }, titulo, opcoes), abas, soOlhar, area),
    ),
  );

  // An emptied name field shows the saved name in the title and the column, but the draft itself
  // stays empty.
  const nomeNaTela = () => escrito.nome || cargo().nome;
  function desenharColuna(): void {
    const voltar = botao([icone(VOLTAR), 'Voltar'], () => irPara('cargos'), { class: 'linha', 'data-id': 'voltar' });
    // O editor do cargo novo tem o mesmo botão no mesmo lugar: um clique duplo criaria dois.
    const aoCriar = ({ detail }: MouseEvent) => detail > 1 || segurar() || criarCargo(tela);
    const criar = botaoDeIcone('Criar cargo', ICONES.novo, aoCriar, { 'data-id': 'criar' });
    const { cargos } = detalhe();
    const linhas = cargos.map((outro) => {
      const este = outro.id === id;
      return el(
        'button',
        {
          type: 'button',
          class: 'linha',
          'data-id': outro.id,
          onclick: () => este || irPara('cargos', outro.id),
        },
        ponto(este ? escrito.cor : outro.cor),
        el('span', {}, este ? nomeNaTela() : outro.nome),
      );
    });
    refazer(coluna, [el('div', {}, voltar, direitos().posso('gerenciar_cargos') && criar), ...linhas]);
    marcarUm(coluna, linhas[cargos.findIndex((outro) => outro.id === id)]);
  }

  let aba = 0;
  let acompanharAba: () => void;
  function desenharAbas(): void {
    const quantos = detalhe().membros.filter(({ cargos }) => cargos.includes(id)).length;
    const botoes = ABAS.map(({ nome }, qual) =>
      botao(nome === 'Membros' ? `Membros (${quantos})` : nome, () => abrirAba(qual), {
        class: 'aba',
        'data-id': nome,
      }),
    );
    refazer(abas, botoes);
    marcarUm(abas, botoes[aba]);
  }
  // The draft lives outside the tab, so emptying the area on a tab change loses nothing that was
  // written.
  function abrirAba(qual: number): void {
    aba = qual;
    desenharAbas();
    area.replaceChildren();
    acompanharAba = ABAS[qual]?.desenhar(area, edicao) ?? (() => {});
  }

  function pintar(): void {
    titulo.textContent = `Editar cargo — ${nomeNaTela()}`;
    opcoes.hidden = !pode();
    soOlhar.hidden = pode();
    soOlhar.textContent = direitos().posso('gerenciar_cargos')
      ? 'Este cargo está no seu nível ou acima: você só pode olhar.'
      : 'Você não tem permissão para editar cargos: só pode olhar.';
    desenharColuna();
    pintarBarra();
  }
  const edicao: Edicao = {
    tela,
    cargo,
    pode,
    escrito: () => escrito,
    mudar(campos) {
      // A new object each time, because `salvar` holds on to the draft it sent while the person
      // goes on typing.
      escrito = { ...escrito, ...campos };
      pintar();
    },
  };

  function acompanhar(): void {
    if (!achar()) {
      if (mudados().length > 0) nucleo.aviso('O cargo que você editava foi excluído.', true);
      mostrar('cargos');
      return;
    }
    const novo = dadosDe(cargo());
    // With permissions 3 in `posto`, 7 in the draft and 1 in the room, only bit 4 was touched
    // here, so the result is 5. Someone who may no longer edit gets the room's values instead.
    escrito = pode() ? juntar(escrito, posto, novo) : novo;
    // Moves only after the merge, which needs the old values to tell what the person touched.
    posto = novo;
    pintar();
    desenharAbas();
    acompanharAba();
  }
  tela.usarRascunho({
    sujo: () => pode() && mudados().length > 0,
    redefinir() {
      // With the draft equal to `posto`, the merge finds nothing touched and takes the room's
      // current values.
      escrito = posto;
      acompanhar();
    },
    async salvar() {
      const { pedir, tentar, aviso, api, ligacao } = nucleo;
      // As permissões vão todas juntas: com a conexão caída, as que a pessoa não mexeu podem ter mudado sem aviso.
      if (!ligacao.conectada()) {
        const lido = await tentar(api.abrirSala(salaId));
        if (!lido) return;
        tela.mudarSala({ cargos: lido.cargos });
        acompanhar();
        // The fresh list may lack this role; `acompanhar` has then already gone back to the list,
        // and there is nothing to send.
        if (!achar()) return;
      }
      // Both are fixed before the wait, so that later typing is not taken as already sent.
      const [campos, enviado] = [mudados(), escrito];
      const resposta = await tentar(pedir('PATCH', `/cargos/${id}`, so(campos, enviado)));
      if (!resposta) return;
      aviso('Cargo salvo.');
      // O que foi aceito deixa de ser mudança; o que se escreveu depois de enviar continua por salvar.
      posto = { ...posto, ...so(campos, enviado) };
      // If " Mod " was sent and "Mod" comes back, `posto` holds " Mod ": an untouched draft takes
      // "Mod", while one since changed to "Mods" stays and is still unsaved.
      const aceito = so(campos, resposta.cargo);
      tela.mudarSala({ cargos: detalhe().cargos.map((um) => (um.id === id ? { ...um, ...aceito } : um)) });
      if (achar()) acompanhar();
    },
  });

  // Must come after `edicao` is built, and it sets `acompanharAba` before anyone can call
  // `acompanhar`.
  abrirAba(0);
  pintar();
  return acompanhar;
}
