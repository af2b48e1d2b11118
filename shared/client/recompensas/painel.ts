/*
 * Opens the modal where shop items are created, edited, shelved and deleted, and keeps its rows in
 * step with the server. Each row is built by linha from an item the server sent, and the rows are
 * not edited in place: a change goes out as a request, and the lists in its answer pass through
 * mudou to the caller and to the panel. The modal opens before the first list is fetched, so
 * creating an item doesn't wait for it.
 */
import type { ItemDaLoja } from '../../protocolo/registros.ts';
import type { ItemDoPainelDaLoja, RespostaDaRota } from '../../protocolo/rotas.ts';
import { numero } from '../../regras/niveis.ts';
import { provar } from '../bordas.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { criarLista, decidir } from '../lista.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';
import { type DadosDoItem, editarItem } from './editor.ts';
import { mostrarPrompt } from './prompt.ts';

/**
 * These labels name the buttons and are also quoted in the steps below, so a rename reaches both.
 */
const PROMPT = '📋 Prompt do ChatGPT';
const NOVO = '➕ Novo item';
const ATUALIZADO = 'Item atualizado.';
const PASSOS = [
  `Clique em "${PROMPT}", copie e cole no ChatGPT, trocando o tema, o efeito e a cor.`,
  'Baixe a imagem em PNG. O fundo precisa ser transparente (xadrez) e o buraco do meio, vazio.',
  `Aqui, clique em "${NOVO}", escolha a imagem e confira na prévia se a sua foto encaixa no buraco.`,
  'Dê nome, descrição, custo em pontos e cores, e salve. Já entra na vitrine de todo mundo.',
];

/** Por onde o fundador cuida da loja. */
export async function abrirPainelDaLoja(
  nucleo: Nucleo,
  { aplicar }: { aplicar: (itens: ItemDaLoja[]) => void },
): Promise<void> {
  const { pagina, pedir, tentar, aviso } = nucleo;

  // One answer carries two lists: catalogo goes to the caller's shop and itens to the rows here.
  // It uses lista, which is declared further down, so it must not run before the panel is built.
  function mudou({ itens, catalogo }: Omit<RespostaDaRota<'DELETE /admin/loja/itens/:id'>, 'ok'>): void {
    aplicar(catalogo);
    lista.mostrar(itens);
  }
  const gravar = (dados: DadosDoItem) => pedir('POST', '/admin/loja/itens', dados);
  /** Se deu certo. */
  async function salvar(dados: DadosDoItem): Promise<boolean> {
    // A falsy result ends here with false, before either list is touched, and that tells the
    // editor the save didn't go through.
    const salvo = await tentar(gravar(dados));
    if (!salvo) return false;
    mudou(salvo);
    // Um item novo pode ter sido guardado fora da vitrine.
    if (dados.id) aviso(ATUALIZADO);
    else aviso(dados.aVenda ? '🐉 Item novo na vitrine!' : 'Item novo guardado, fora da vitrine.');
    return true;
  }
  async function reler(): Promise<void> {
    const lidos = await lista.lerMais(pedir('GET', '/admin/loja'));
    if (lidos) lista.mostrar(lidos.itens);
  }

  function linha(item: ItemDoPainelDaLoja): HTMLElement {
    const { id, nome, descricao, cor, faisca, preco, aVenda, embutido, donos, vendas } = item;
    const { eu } = pagina.estado;
    // The whole item is sent back even to change one field. A null faisca is left out rather than
    // sent as null, and aVenda is left for trocarDeLugar to add.
    const dados = { id, nome, descricao, cor, preco, ...(faisca !== null && { faisca }) };
    // The action is part of data-id because the buttons of one row share the item's id. The label
    // adds the name, since the same texts repeat from row to row.
    const fazer = (oQue: string, texto: string, aoClicar: (evento: MouseEvent) => unknown, classe = 'btn-fantasma') =>
      botao(texto, aoClicar, { class: `btn ${classe}`, 'data-id': `${oQue} ${id}`, 'aria-label': `${texto}: ${nome}` });
    // Inverts the aVenda this row was built with, so the request matches the text on its button.
    const trocarDeLugar = decidir(nucleo, {
      pedir: () => gravar({ ...dados, aVenda: !aVenda }),
      feito: ATUALIZADO,
      aplicar: mudou,
      reler,
    });
    const apagar = decidir(nucleo, {
      pergunta: {
        titulo: `Apagar ${nome}?`,
        texto: `${nome} sai das Recompensas de vez, com a arte. Ninguém resgatou ainda.`,
        botao: 'Apagar',
        perigo: true,
      },
      // An id holding a slash must stay one path segment: "a/b" goes out as "a%2Fb".
      pedir: () => pedir('DELETE', `/admin/loja/itens/${encodeURIComponent(id)}`),
      feito: 'Item apagado.',
      aplicar: mudou,
      reler,
    });
    // The delete button is made only for an item that is not embutido and has no owners; a single
    // owner is enough to leave it out.
    return el(
      'div',
      { class: `pessoa painel-linha${aVenda ? '' : ' fora'}` },
      eu && provar(nucleo, eu, id),
      el(
        'span',
        { class: 'pessoa-texto' },
        el(
          'span',
          { class: 'pessoa-nome' },
          el('b', {}, nome),
          ...(embutido ? [' ', el('span', { class: 'etiqueta' }, 'vem com o Quorbel')] : []),
        ),
        el(
          'small',
          {},
          `🪙 ${numero(preco)} · ${aVenda ? 'na vitrine' : 'fora da vitrine'} · ${numero(vendas)} resgatado(s) · ${numero(donos)} com o item`,
        ),
      ),
      el(
        'span',
        { class: 'pessoa-acoes' },
        fazer('editar', 'Editar', () => editarItem(nucleo, item, salvar)),
        fazer('trocar', aVenda ? 'Tirar da vitrine' : 'Pôr na vitrine', trocarDeLugar),
        !embutido && donos === 0 && fazer('apagar', 'Apagar', apagar, 'btn-perigo'),
      ),
    );
  }
  const lista = criarLista({ linha, nada: 'Nada aqui.' });

  const corpo = el(
    'div',
    { class: 'form' },
    el(
      'div',
      { class: 'painel-botoes' },
      botao(NOVO, () => editarItem(nucleo, null, salvar), { class: 'btn btn-primario' }),
      botao(PROMPT, () => mostrarPrompt(nucleo)),
    ),
    el(
      'details',
      { class: 'loja-passos' },
      el('summary', {}, 'Como criar uma borda nova'),
      el('ol', {}, ...PASSOS.map((passo) => el('li', {}, passo))),
    ),
    lista.elemento,
  );
  modal({
    titulo: '⚙️ Gerenciar Recompensas',
    sub: 'Só você vê este painel. O que mudar aqui aparece na hora para todo mundo.',
    largo: true,
    conteudo: corpo,
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  const resposta = await lista.ler(pedir('GET', '/admin/loja'));
  // The nodes are spread into arguments first because childNodes is live and shrinks as they move.
  // Only null replaces the body; another falsy result leaves the panel as it is.
  if (resposta) lista.mostrar(resposta.itens);
  // Sem a lista não há do que cuidar: fica só o que deu errado.
  else if (resposta === null) corpo.replaceChildren(...lista.elemento.childNodes);
}
