/*
 * Builds the forms that create and edit a channel, sharing the category picker and the permissions
 * editor. Creation sends a full set of fields, then adds the new channel to the page state if it
 * is still missing and opens it when it is a text channel. Editing compares the form with what it
 * opened with and sends only the differences. Both read the open room from `pagina.estado` and
 * give up if it is not the expected one.
 */
import type { Canal, Categoria, LinhaDeCanal } from '../../protocolo/registros.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { campoTexto } from '../ui/index.ts';
import { abrirFormulario } from './formulario.ts';
import { editarPermissoes } from './permissoes-do-canal.ts';

const NOME_MAX = 40;

const TIPOS = {
  texto: {
    nome: 'Texto',
    descricao: 'Mande mensagens, imagens, GIFs, emojis, opiniões e piadas',
    exemplo: 'novo-canal',
  },
  voz: { nome: 'Voz', descricao: 'Converse por voz, ligue a câmera e compartilhe a tela', exemplo: 'Sala de Jogo' },
} as const;

const simbolo = (tipo: Canal['tipo']) =>
  el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, tipo === 'voz' ? icone(ICONES.volume) : '#');

/**
 * Returns the field to place in the form and a reader of the current choice, so callers never
 * touch the `select` itself.
 */
function escolherCategoria(categorias: readonly Categoria[], atual: string | null) {
  const opcoes = categorias.map(({ id, nome }) => el('option', { value: id, selected: id === atual }, nome));
  const lista = el('select', {}, el('option', { value: '' }, 'Sem categoria (no topo)'), ...opcoes);
  return {
    campo: el('label', { class: 'campo' }, el('span', {}, 'Categoria'), lista),
    // The "no category" option has an empty value, which becomes `null` here.
    escolhida: () => lista.value || null,
  };
}

/** Como o criador vê o canal novo. A lista de canais vem por outro caminho, e pode chegar depois. */
const recemCriado = ({ ver_restrito, acesso_restrito, escrita_restrita, criado_por: _, ...canal }: LinhaDeCanal) => ({
  ...canal,
  privado: ver_restrito === 1,
  restrito: acesso_restrito === 1,
  somenteLeitura: escrita_restrita === 1,
  bloqueado: false,
  podeEscrever: true,
  gerenciar: true,
});

export interface CanalNovo {
  salaId: string | null;
  tipo?: Canal['tipo'];
  categoriaId?: string | null;
  /** Vai para o canal de texto que se criou. */
  abrirCanal: (canalId: string) => unknown;
}

export function abrirCriarCanal(
  nucleo: Nucleo,
  { salaId, tipo = 'texto', categoriaId = null, abrirCanal }: CanalNovo,
): void {
  const { pedir, tentar, pagina } = nucleo;
  const { detalhe } = pagina.estado;
  // Entre o clique e este código chegar, a pessoa pode ter ido a outra sala.
  if (detalhe?.dm !== null || detalhe.sala.id !== salaId) return;
  // From here on the room is loaded and is not a direct conversation: the `!== null` test also
  // returns when `detalhe` is missing, because `undefined` differs from `null`.
  const { sala, categorias, cargos } = detalhe;

  // This and `permissoes` are reassigned when the type changes; `aoSalvar` reads them at saving
  // time, so it sees the latest choice.
  let escolhido = tipo;
  let permissoes = editarPermissoes(tipo, {}, cargos);
  const nome = el('input', { maxlength: NOME_MAX });
  const comSimbolo = el('span', { class: 'campo-simbolo' }, simbolo(tipo), nome);
  function pintar(): void {
    // The same `nome` input is put back beside the new symbol, so text already typed survives a
    // change of type.
    comSimbolo.replaceChildren(simbolo(escolhido), nome);
    nome.placeholder = TIPOS[escolhido].exemplo;
  }
  pintar();
  function escolher(novo: Canal['tipo']): void {
    escolhido = novo;
    pintar();
    // Quem vê e quem entra valem para os dois tipos.
    const antes = permissoes;
    // The new editor starts from the values of the old one, so choices made before switching type
    // are carried over.
    permissoes = editarPermissoes(novo, antes.valor(), cargos);
    // The form already holds the old element, so it has to be swapped in place; reassigning the
    // variable alone would leave the old editor on screen.
    antes.elemento.replaceWith(permissoes.elemento);
  }
  const cartoes = (['texto', 'voz'] as const).map((um) =>
    el(
      'label',
      { class: 'escolha comprida canal-tipo' },
      simbolo(um),
      el('span', { class: 'ajuste-texto' }, el('b', {}, TIPOS[um].nome), el('small', {}, TIPOS[um].descricao)),
      el('input', { type: 'radio', name: 'tipo-do-canal', checked: um === tipo, onchange: () => escolher(um) }),
    ),
  );
  const { campo: categoria, escolhida } = escolherCategoria(categorias, categoriaId);
  // With no categories the picker is hidden but still present, and `escolhida` answers `null`.
  categoria.hidden = categorias.length === 0;

  const dentroDe = categorias.find(({ id }) => id === categoriaId);
  abrirFormulario({
    titulo: 'Criar canal',
    sub: dentroDe && `em ${dentroDe.nome}`,
    campos: [
      el(
        'div',
        { class: 'form tipos-de-canal', role: 'radiogroup', 'aria-label': 'Tipo de canal' },
        el('span', { class: 'campo', 'aria-hidden': 'true' }, 'Tipo de canal'),
        ...cartoes,
      ),
      el('label', { class: 'campo' }, el('span', {}, 'Nome do canal'), comSimbolo),
      categoria,
      el(
        'details',
        { class: 'permissoes' },
        el('summary', {}, 'Permissões (opcional) — quem vê, entra e escreve'),
        permissoes.elemento,
      ),
    ],
    botao: 'Criar canal',
    async aoSalvar() {
      const dados = {
        nome: nome.value,
        tipo: escolhido,
        categoriaId: escolhida() ?? undefined,
        permissoes: { ...permissoes.valor() },
      };
      const resposta = await tentar(pedir('POST', `/salas/${sala.id}/canais`, dados));
      if (!resposta) return false;
      const { canal } = resposta;
      // The state is read again because the person may have changed rooms while the request was
      // pending; the `detalhe` from opening time could be stale.
      const { detalhe: agora } = pagina.estado;
      // The channel exists by now, so this still reports success; a voice channel or a room left
      // behind just skips the navigation.
      if (canal.tipo !== 'texto' || agora?.sala.id !== sala.id) return true;
      // The server's announcement may have arrived first, and adding the channel again would list
      // it twice.
      if (!agora.canais.some(({ id }) => id === canal.id)) {
        pagina.mudar({ detalhe: { ...agora, canais: [...agora.canais, recemCriado(canal)] } });
      }
      abrirCanal(canal.id);
      return true;
    },
  });
}

/**
 * Muda um canal. Só vai o que a pessoa mudou: o resto pode ter mudado por outras mãos enquanto ela olhava. Quem o criou
 * e já não organiza os canais só mexe em quem entra nele.
 */
export function abrirEditarCanal({ pedir, tentar, pagina }: Nucleo, canal: Canal): void {
  const { detalhe } = pagina.estado;
  if (detalhe?.sala.id !== canal.sala_id) return;
  const { id, nome, tipo, regras, categoria_id: categoriaId } = canal;
  // Decides whether the name, the category and the delete button are offered; without it only the
  // permissions editor can appear.
  const organiza = pagina.posso('gerenciar_canais');
  const { campo, input } = campoTexto('Nome do canal', nome, undefined, NOME_MAX);
  const { campo: categoria, escolhida } = escolherCategoria(detalhe.categorias, categoriaId);
  // Read back from the picker, not taken from `categoriaId`: if that category is no longer listed,
  // the `select` falls back to its first option, and comparing with the old id would look like a
  // change nobody made.
  const categoriaAntes = escolhida();
  const permissoes = regras && editarPermissoes(tipo, regras, detalhe.cargos);

  /** As regras mudam por outras mãos, e o anúncio pode estar a caminho: só o servidor sabe as de agora. */
  async function lerRegras() {
    // If the channel is gone from the fresh list or comes without rules, the ones the form opened
    // with are used.
    const { canais } = await pedir('GET', `/salas/${canal.sala_id}/canais`);
    return canais.find((um) => um.id === id)?.regras ?? regras;
  }
  async function salvar(): Promise<void> {
    // This first comparison only decides whether the rules were touched, which spares a read of
    // the channel list when they were not. The permissions actually sent are computed again below,
    // against the fresh rules.
    const mudaram = regras && permissoes?.mudancas(regras);
    const agora = mudaram && (await lerRegras());
    const mudancas = {
      ...(input.value !== nome && { nome: input.value }),
      ...(escolhida() !== categoriaAntes && { categoriaId: escolhida() }),
      ...(agora && { permissoes: { ...permissoes?.mudancas(agora) } }),
    };
    // Renaming alone sends just `nome`; with nothing changed no request is made and saving still
    // succeeds.
    if (Object.keys(mudancas).length > 0) await pedir('PATCH', `/canais/${id}`, mudancas);
  }

  abrirFormulario({
    titulo: tipo === 'voz' ? `🔊 ${nome}` : `#${nome}`,
    sub: tipo === 'voz' ? 'Canal de voz' : 'Canal de texto',
    largo: true,
    campos: [...(organiza ? [campo, categoria] : []), ...(permissoes ? [permissoes.elemento] : [])],
    botao: 'Salvar',
    // `salvar` resolves to `undefined` on success, so the result must be compared with `null`; a
    // truthiness test would take success for failure.
    aoSalvar: async () => (await tentar(salvar())) !== null,
    excluir: organiza
      ? {
          pergunta: {
            titulo: `Excluir o canal "${nome}"?`,
            texto: 'As mensagens vão junto. Não tem como desfazer.',
            botao: 'Excluir canal',
            perigo: true,
          },
          pedir: async () => (await tentar(pedir('DELETE', `/canais/${id}`))) !== null,
        }
      : undefined,
  });
}
