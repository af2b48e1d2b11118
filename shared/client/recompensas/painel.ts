import type { ItemDaLoja } from '../../protocolo/registros.ts';
import type { ItemDoPainelDaLoja, RespostaDaRota } from '../../protocolo/rotas.ts';
import { numero } from '../../regras/niveis.ts';
import { textoDaFalha } from '../api.ts';
import { el, refazer } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { confirmar, modal } from '../ui/index.ts';
import { type DadosDoItem, editarItem } from './editor.ts';
import { provar } from './palco.ts';
import { mostrarPrompt } from './prompt.ts';

const PROMPT = '📋 Prompt do ChatGPT';
const NOVO = '➕ Novo item';
const PASSOS = [
  `Clique em "${PROMPT}", copie e cole no ChatGPT, trocando o tema, o efeito e a cor.`,
  'Baixe a imagem em PNG. O fundo precisa ser transparente (xadrez) e o buraco do meio, vazio.',
  `Aqui, clique em "${NOVO}", escolha a imagem e confira na prévia se a sua foto encaixa no buraco.`,
  'Dê nome, descrição, custo em pontos e cores, e salve. Já entra na vitrine de todo mundo.',
];

/** Por onde o fundador cuida da loja. */
export function abrirPainelDaLoja(nucleo: Nucleo, { aplicar }: { aplicar: (itens: ItemDaLoja[]) => void }): void {
  const { pagina, pedir, tentar, aviso } = nucleo;
  const lista = el('div', { class: 'painel-lista' }, el('p', { class: 'vazio' }, 'Carregando…'));

  function mudou({ itens, catalogo }: Omit<RespostaDaRota<'DELETE /admin/loja/itens/:id'>, 'ok'>): void {
    aplicar(catalogo);
    desenhar(itens);
  }
  /** Se deu certo. */
  async function salvar(dados: DadosDoItem): Promise<boolean> {
    const salvo = await tentar(pedir('POST', '/admin/loja/itens', dados));
    if (!salvo) return false;
    mudou(salvo);
    // Um item novo pode ter sido guardado fora da vitrine.
    if (dados.id) aviso('Item atualizado.');
    else aviso(dados.aVenda ? '🐉 Item novo na vitrine!' : 'Item novo guardado, fora da vitrine.');
    return true;
  }
  async function apagar(botao: HTMLButtonElement, { id, nome }: ItemDoPainelDaLoja): Promise<void> {
    const sim = await confirmar({
      titulo: `Apagar ${nome}?`,
      texto: `${nome} sai das Recompensas de vez, com a arte. Ninguém resgatou ainda.`,
      botao: 'Apagar',
      perigo: true,
    });
    if (!sim) return;
    botao.disabled = true;
    const apagado = await tentar(pedir('DELETE', `/admin/loja/itens/${encodeURIComponent(id)}`));
    botao.disabled = false;
    if (!apagado) return;
    mudou(apagado);
    aviso('Item apagado.');
  }
  async function trocarDeLugar(botao: HTMLButtonElement, item: ItemDoPainelDaLoja): Promise<void> {
    const { id, nome, descricao, cor, faisca, preco, aVenda } = item;
    botao.disabled = true;
    await salvar({ id, nome, descricao, cor, preco, aVenda: !aVenda, ...(faisca !== null && { faisca }) });
    botao.disabled = false;
  }

  function linha(item: ItemDoPainelDaLoja): HTMLElement {
    const { id, nome, preco, aVenda, embutido, donos, vendas } = item;
    const { eu } = pagina.estado;
    const botao = (texto: string, classe: string, aoClicar: (botao: HTMLButtonElement) => unknown) =>
      el(
        'button',
        {
          type: 'button',
          class: `btn ${classe}`,
          'data-id': `${id} ${classe} ${texto === 'Editar'}`,
          'aria-label': `${texto}: ${nome}`,
          onclick: ({ currentTarget }: MouseEvent) => aoClicar(currentTarget as HTMLButtonElement),
        },
        texto,
      );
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
        botao('Editar', 'btn-fantasma', () => editarItem(nucleo, item, salvar)),
        botao(aVenda ? 'Tirar da vitrine' : 'Pôr na vitrine', 'btn-fantasma', (este) => trocarDeLugar(este, item)),
        !embutido && donos === 0 && botao('Apagar', 'btn-perigo', (este) => apagar(este, item)),
      ),
    );
  }
  const desenhar = (itens: ItemDoPainelDaLoja[]) => refazer(lista, itens.map(linha));

  const corpo = el(
    'div',
    { class: 'form' },
    el(
      'div',
      { class: 'painel-botoes' },
      el(
        'button',
        { type: 'button', class: 'btn btn-primario', onclick: () => editarItem(nucleo, null, salvar) },
        NOVO,
      ),
      el('button', { type: 'button', class: 'btn btn-fantasma', onclick: () => mostrarPrompt(nucleo) }, PROMPT),
    ),
    el(
      'details',
      { class: 'loja-passos' },
      el('summary', {}, 'Como criar uma borda nova'),
      el('ol', {}, ...PASSOS.map((passo) => el('li', {}, passo))),
    ),
    lista,
  );
  modal({
    titulo: '⚙️ Gerenciar Recompensas',
    sub: 'Só você vê este painel. O que mudar aqui aparece na hora para todo mundo.',
    largo: true,
    conteudo: corpo,
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  pedir('GET', '/admin/loja').then(
    ({ itens }) => desenhar(itens),
    (falha) => corpo.replaceChildren(el('p', { class: 'vazio' }, textoDaFalha(falha))),
  );
}
