/*
 * Opens the founder's panel, where events are listed, created, edited, switched on or off and
 * deleted. Every successful change brings back the full list from the server, which redraws the
 * rows and makes the page's own event state reload. Creating and editing go through the editor,
 * while the other two actions act straight from the row.
 */
import type { EventoNoPainel, RespostaDaRota } from '../../protocolo/rotas.ts';
import { especialPorId } from '../../regras/fundos.ts';
import { numero } from '../../regras/niveis.ts';
import { provar } from '../bordas.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { criarLista, decidir } from '../lista.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal } from '../ui/index.ts';
import { type DadosDoEvento, editarEvento } from './editor.ts';
import { meta, quando } from './textos.ts';

/**
 * Being off wins over the dates, so an event in the middle of its period still reads "desligado".
 * The end counts as over, matching the button at the top.
 */
function situacao({ ativo, inicio, fim }: EventoNoPainel): string {
  const agora = Date.now();
  if (!ativo) return 'desligado';
  if (fim <= agora) return 'terminou';
  return inicio > agora ? 'agendado' : '🔴 rolando agora';
}

/** Por onde o fundador planeja os eventos. */
export async function abrirPainelDeEventos(
  nucleo: Nucleo,
  { recarregar }: { recarregar: () => Promise<void> },
): Promise<void> {
  const { pagina, pedir, tentar, aviso } = nucleo;

  // The reload is not awaited: the list already shows the new data while the top button catches
  // up.
  function mudou({ eventos }: { eventos: EventoNoPainel[] }): void {
    lista.mostrar(eventos);
    recarregar();
  }
  // The same request creates, edits and switches; what tells them apart is the data, with an id
  // when the event already exists.
  const gravar = (dados: DadosDoEvento) => pedir('POST', '/admin/eventos', dados);
  // Shared by the editor and the on/off button, so both give the same notice and refresh the same
  // things.
  function gravou(salvo: RespostaDaRota<'POST /admin/eventos'>): void {
    const { nome, icone, ativo } = salvo.evento;
    aviso(ativo ? `Evento ${nome} salvo e ligado. ${icone}` : `Evento ${nome} salvo (desligado).`);
    mudou(salvo);
  }
  /** Se deu certo. */
  async function salvar(dados: DadosDoEvento): Promise<boolean> {
    const salvo = await tentar(gravar(dados));
    if (salvo) gravou(salvo);
    // null means the request failed, and the resulting false keeps the editor open.
    return salvo !== null;
  }
  async function reler(): Promise<void> {
    const lidos = await lista.lerMais(pedir('GET', '/admin/eventos'));
    // Without an answer the rows already on screen stay.
    if (lidos) lista.mostrar(lidos.eventos);
  }

  function linha(evento: EventoNoPainel): HTMLElement {
    // The two counts belong to the panel and are kept out of dados, which is sent back to the
    // server when switching.
    const { participantes, premiados, ...dados } = evento;
    const { id, nome, icone, inicio, fim, minutos, ativo } = dados;
    const { eu } = pagina.estado;
    const borda = especialPorId(evento.premio);
    // The visible text repeats on each row, so the accessible label adds the event's name, and
    // data-id joins action and id to tell the buttons apart.
    const fazer = (oQue: string, texto: string, aoClicar: (evento: MouseEvent) => unknown, classe = 'btn-fantasma') =>
      botao(texto, aoClicar, { class: `btn ${classe}`, 'data-id': `${oQue} ${id}`, 'aria-label': `${texto}: ${nome}` });
    const ligarOuDesligar = decidir(nucleo, {
      // Sends the whole event as this row knows it, with just ativo inverted: one that is on goes
      // with false.
      pedir: () => gravar({ ...dados, ativo: !ativo }),
      aplicar: gravou,
      reler,
    });
    // Only deleting asks for confirmation; switching off is undone with the same button.
    const apagar = decidir(nucleo, {
      pergunta: {
        titulo: `Apagar o evento ${nome}?`,
        texto: 'O progresso de todo mundo nele some. Quem já ganhou a borda continua com ela.',
        botao: 'Apagar',
        perigo: true,
      },
      // Encoding keeps the id as a single piece of the path, whatever characters it has.
      pedir: () => pedir('DELETE', `/admin/eventos/${encodeURIComponent(id)}`),
      aplicar: mudou,
      reler,
    });
    // The border preview needs both an account and a border still in the catalogue. Without the
    // border, the row shows the prize's raw id in place of its name.
    return el(
      'div',
      { class: `pessoa painel-linha${ativo ? '' : ' fora'}` },
      eu && borda && provar(nucleo, eu, borda.id),
      el(
        'span',
        { class: 'pessoa-texto' },
        el('span', { class: 'pessoa-nome' }, el('b', {}, `${icone} ${nome}`)),
        el('small', {}, `${quando(inicio)} até ${quando(fim)} · ${situacao(evento)}`),
        el(
          'small',
          {},
          `Meta: ${meta(minutos)} de voz · Prêmio: ${borda?.nome ?? evento.premio} · ${numero(participantes)} participando, ${numero(premiados)} ganharam`,
        ),
      ),
      el(
        'span',
        { class: 'pessoa-acoes' },
        fazer('editar', 'Editar', () => editarEvento(nucleo, evento, salvar)),
        fazer('ligar', ativo ? 'Desligar' : 'Ligar', ligarOuDesligar),
        fazer('apagar', 'Apagar', apagar, 'btn-perigo'),
      ),
    );
  }
  // The functions above use lista, but only run after a click or an answer, when it already
  // exists.
  const lista = criarLista({ linha, nada: 'Nenhum evento ainda.' });

  const corpo = el(
    'div',
    { class: 'form' },
    el(
      'p',
      { class: 'dica' },
      'Durante o evento, todo mundo que ficar o tempo da meta em qualquer canal de voz ganha a borda de prêmio. O botão do evento, com o ícone e as cores que você escolher, aparece para todos enquanto ele estiver rolando.',
    ),
    el(
      'div',
      {},
      botao('➕ Novo evento', () => editarEvento(nucleo, null, salvar), { class: 'btn btn-primario' }),
    ),
    lista.elemento,
  );
  // Opened before the list is requested, so the dialog does not wait for the server.
  modal({
    titulo: '📅 Gerenciar eventos',
    largo: true,
    conteudo: corpo,
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  const resposta = await lista.ler(pedir('GET', '/admin/eventos'));
  // Only null replaces the body, removing the hint and the creation button. The spread copies the
  // list's child nodes first, since moving them would change the live collection.
  if (resposta) lista.mostrar(resposta.eventos);
  // Sem a lista não há do que cuidar: fica só o que deu errado.
  else if (resposta === null) corpo.replaceChildren(...lista.elemento.childNodes);
}
