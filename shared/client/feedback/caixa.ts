/*
 * Opens the founder's box of received feedback, filtered into new, read and liked. The chosen
 * filter is kept while the dialog is open, and each decision on an item loads that same filter
 * again, so the rows reflect what the server now holds. Each load also updates the count of new
 * items in the account.
 */
import folha from '../../../public/css/feedback.css?solto';
import type { Feedback } from '../../protocolo/comunidade.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { carregarFolha } from '../folha-solta.ts';
import { criarLista, decidir } from '../lista.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { seloParceiro } from '../selos.ts';
import { modal, segmentos } from '../ui/index.ts';
import { TIPOS } from './tipos.ts';

/**
 * The literal types kept by as const are what Filtro is built from, so a filter added here enters
 * the type by itself.
 */
const FILTROS = [
  ['novos', 'Novos'],
  ['lidos', 'Lidos'],
  ['gostei', 'Gostei 🤝'],
] as const;
type Filtro = (typeof FILTROS)[number][0];

const QUANDO = new Intl.DateTimeFormat('pt-BR', {
  day: '2-digit',
  month: '2-digit',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});

/** O que as pessoas mandaram. Só abre na conta de quem fundou o lugar. */
export async function abrirCaixa(nucleo: Nucleo): Promise<void> {
  const { pedir, pagina } = nucleo;
  // If the stylesheet fails to load, the box still opens, without its own styling.
  await carregarFolha(new URL(folha, import.meta.url).href).catch(() => {});
  let filtro: Filtro = 'novos';

  // Called with a filter, it switches to it; called with none, it reloads the current one. The
  // choice is stored before the request, so later reloads follow it.
  async function carregar(outro = filtro): Promise<void> {
    filtro = outro;
    const resposta = await lista.ler(pedir('GET', `/admin/feedbacks?filtro=${filtro}`));
    // Without an answer, both the count and the rows shown are left alone.
    if (!resposta) return;
    const { eu } = pagina.estado;
    // A new account object is made instead of changing the old one, and the count comes from the
    // server, not from the rows on screen.
    if (eu) pagina.mudar({ eu: { ...eu, feedbacksNovos: resposta.novos } });
    lista.mostrar(resposta.feedbacks);
  }
  const filtros = segmentos('Quais feedbacks', FILTROS, carregar);

  function botoesDe({ id, usuario, usuario_id: usuarioId, lido_em: lidoEm, parceiro }: Feedback): HTMLElement[] {
    const caminho = `/admin/feedbacks/${id}` as const;
    // Wrapped so that nothing passed by the caller reaches carregar, whose first parameter would
    // take it as a filter.
    const aplicar = () => carregar();
    const reler = aplicar;
    const lido = decidir(nucleo, { pedir: () => pedir('POST', `${caminho}/lido`), aplicar, reler });
    const gostei = decidir(nucleo, {
      pedir: () => pedir('POST', `${caminho}/gostei`),
      feito: `${usuario} agora é 🤝 Feedback Parceiro.`,
      aplicar,
      reler,
    });
    // Confirmed first, since the person loses a tag everyone can see.
    const tirar = decidir(nucleo, {
      pergunta: {
        titulo: 'Tirar a tag?',
        texto: `${usuario} deixa de ter a tag 🤝 Feedback Parceiro.`,
        botao: 'Tirar a tag',
        perigo: true,
        cancelar: 'Voltar',
      },
      // The tag belongs to the person, not to one message, so the path takes the user's id while
      // the other actions take the feedback's.
      pedir: () => pedir('DELETE', `/admin/feedbacks/parceiros/${encodeURIComponent(usuarioId)}`),
      feito: `${usuario} não tem mais a tag.`,
      aplicar,
      reler,
    });
    // Deletes the message alone; the tag is removed only by its own button.
    const apagar = decidir(nucleo, {
      pergunta: {
        titulo: 'Apagar feedback?',
        texto: `O feedback de ${usuario} some da caixa. A tag, se a pessoa tiver, continua.`,
        botao: 'Apagar',
        perigo: true,
        cancelar: 'Voltar',
      },
      pedir: () => pedir('DELETE', caminho),
      feito: 'Feedback apagado.',
      aplicar,
      reler,
    });
    // Marking as read is offered only while lido_em is null, and the tag button gives or removes
    // depending on whether the person already has it.
    return [
      ...(lidoEm === null ? [botao('Marcar como lido', lido, { title: 'Tira dos novos' })] : []),
      parceiro
        ? botao('Tirar a tag', tirar, { title: 'A pessoa perde a tag 🤝 Feedback Parceiro' })
        : botao('Gostei — dar a tag', gostei, {
            class: 'btn btn-primario',
            title: 'A pessoa ganha a tag 🤝 Feedback Parceiro',
          }),
      botao('Apagar', apagar, { class: 'btn-link perigo', title: 'Apaga este feedback' }),
    ];
  }

  function linha(item: Feedback): HTMLElement {
    // codigo may be empty, and then the name appears alone, without the #.
    const { tipo, texto, usuario, codigo, parceiro, criado_em: criadoEm } = item;
    return el(
      'article',
      { class: 'cartao feedback-item' },
      el(
        'header',
        {},
        el('span', { class: tipo === 'ideia' ? 'etiqueta espera' : 'etiqueta' }, TIPOS[tipo].nome),
        el('b', {}, codigo ? `${usuario}#${codigo}` : usuario),
        parceiro && seloParceiro(),
        el('time', { datetime: new Date(criadoEm).toISOString() }, QUANDO.format(criadoEm)),
      ),
      el('p', {}, texto),
      el('div', { class: 'decisoes' }, ...botoesDe(item)),
    );
  }

  // Created after linha and before the first load, which writes into it.
  const lista = criarLista({
    linha,
    nada: 'Nada aqui.',
    elemento: el('div', { class: 'feedback-itens', tabindex: 0, 'aria-label': 'Recebidos' }),
    frase: 'dica',
  });

  modal({
    titulo: 'Feedback e ideias recebidos',
    sub: 'Só você vê esta caixa. Gostou de um feedback? "Gostei" dá a quem mandou a tag 🤝 Feedback Parceiro, que aparece para todo mundo ao lado do nome.',
    conteudo: el('div', {}, filtros.faixa, lista.elemento),
    largo: true,
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  // Nothing has been requested up to here: the starting filter is chosen last, when the list and
  // the dialog are already in place.
  filtros.escolher(filtro);
}
