import folha from '../../../public/css/feedback.css?solto';
import type { Feedback } from '../../protocolo/comunidade.ts';
import { textoDaFalha } from '../api.ts';
import { el } from '../dom.ts';
import { carregarFolha } from '../folha-solta.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { seloParceiro } from '../selos.ts';
import { confirmar, modal, type OpcoesDeConfirmar } from '../ui/index.ts';
import { segmentos } from './segmentos.ts';
import { TIPOS } from './tipos.ts';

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

interface Acao {
  texto: string;
  dica: string;
  classe?: string;
  pergunta?: OpcoesDeConfirmar;
  pedir: () => Promise<unknown>;
  feito?: string;
}

/** O que as pessoas mandaram. Só abre na conta de quem fundou o lugar. */
export async function abrirCaixa({ pedir, tentar, aviso, pagina }: Nucleo): Promise<void> {
  await carregarFolha(new URL(folha, import.meta.url).href).catch(() => {});
  let filtro: Filtro = 'novos';
  let atual: Promise<unknown> | null = null;
  const lista = el('div', { class: 'feedback-itens', tabindex: 0, 'aria-label': 'Recebidos' });
  const dizer = (texto: string) => lista.replaceChildren(el('p', { class: 'dica', role: 'status' }, texto));

  /** Vale o último pedido: quem troca de aba depressa não vê a lista da anterior. */
  async function carregar(outro = filtro): Promise<void> {
    filtro = outro;
    abas.marcar(filtro);
    dizer('Carregando…');
    const pedido = pedir('GET', `/admin/feedbacks?filtro=${filtro}`);
    atual = pedido;
    try {
      const { feedbacks, novos } = await pedido;
      if (pedido !== atual) return;
      const { eu } = pagina.estado;
      if (eu) pagina.mudar({ eu: { ...eu, feedbacksNovos: novos } });
      if (feedbacks.length > 0) lista.replaceChildren(...feedbacks.map(desenhar));
      else dizer('Nada aqui.');
    } catch (erro) {
      if (pedido === atual) dizer(textoDaFalha(erro));
    }
  }
  const abas = segmentos(FILTROS, carregar);

  function acoesDe(item: Feedback): Acao[] {
    const { id, usuario, usuario_id: usuarioId, lido_em: lidoEm, parceiro } = item;
    const caminho = `/admin/feedbacks/${id}` as const;
    const lido: Acao = {
      texto: 'Marcar como lido',
      dica: 'Tira dos novos',
      pedir: () => pedir('POST', `${caminho}/lido`),
    };
    const gostei: Acao = {
      texto: 'Gostei — dar a tag',
      dica: 'A pessoa ganha a tag 🤝 Feedback Parceiro',
      classe: 'btn btn-primario',
      pedir: () => pedir('POST', `${caminho}/gostei`),
      feito: `${usuario} agora é 🤝 Feedback Parceiro.`,
    };
    const tirar: Acao = {
      texto: 'Tirar a tag',
      dica: 'A pessoa perde a tag 🤝 Feedback Parceiro',
      pergunta: {
        titulo: 'Tirar a tag?',
        texto: `${usuario} deixa de ter a tag 🤝 Feedback Parceiro.`,
        botao: 'Tirar a tag',
      },
      pedir: () => pedir('DELETE', `/admin/feedbacks/parceiros/${encodeURIComponent(usuarioId)}`),
      feito: `${usuario} não tem mais a tag.`,
    };
    const apagar: Acao = {
      texto: 'Apagar',
      dica: 'Apaga este feedback',
      classe: 'btn-link perigo',
      pergunta: {
        titulo: 'Apagar feedback?',
        texto: `O feedback de ${usuario} some da caixa. A tag, se a pessoa tiver, continua.`,
        botao: 'Apagar',
      },
      pedir: () => pedir('DELETE', caminho),
      feito: 'Feedback apagado.',
    };
    return [...(lidoEm === null ? [lido] : []), parceiro ? tirar : gostei, apagar];
  }

  async function agir({ pergunta, pedir: fazer, feito }: Acao, botao: HTMLButtonElement): Promise<void> {
    if (pergunta && !(await confirmar({ ...pergunta, perigo: true, cancelar: 'Voltar' }))) return;
    botao.disabled = true;
    const foi = await tentar(fazer());
    botao.disabled = false;
    if (!foi) return;
    if (feito) aviso(feito);
    await carregar();
  }

  function desenhar(item: Feedback): HTMLElement {
    const { tipo, texto, usuario, codigo, parceiro, criado_em: criadoEm } = item;
    const botoes = acoesDe(item).map((acao) => {
      const { texto: escrito, dica, classe = 'btn btn-fantasma' } = acao;
      const botao = el(
        'button',
        { type: 'button', class: classe, title: dica, onclick: () => agir(acao, botao) },
        escrito,
      );
      return botao;
    });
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
      el('div', { class: 'decisoes' }, ...botoes),
    );
  }

  modal({
    titulo: 'Feedback e ideias recebidos',
    sub: 'Só você vê esta caixa. Gostou de um feedback? "Gostei" dá a quem mandou a tag 🤝 Feedback Parceiro, que aparece para todo mundo ao lado do nome.',
    conteudo: el('div', {}, abas.linha, lista),
    largo: true,
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  carregar();
}
