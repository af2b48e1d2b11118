import type { EventoNoPainel } from '../../protocolo/rotas.ts';
import { especialPorId } from '../../regras/fundos.ts';
import { numero } from '../../regras/niveis.ts';
import { textoDaFalha } from '../api.ts';
import { el, refazer } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { provar } from '../recompensas/palco.ts';
import { confirmar, modal } from '../ui/index.ts';
import { type DadosDoEvento, editarEvento } from './editor.ts';
import { meta, quando } from './textos.ts';

function situacao({ ativo, inicio, fim }: EventoNoPainel, agora: number): string {
  if (!ativo) return 'desligado';
  if (fim <= agora) return 'terminou';
  return inicio > agora ? 'agendado' : '🔴 rolando agora';
}

/** Por onde o fundador planeja os eventos. */
export function abrirPainelDeEventos(nucleo: Nucleo, { recarregar }: { recarregar: () => Promise<void> }): void {
  const { pagina, pedir, tentar, aviso } = nucleo;
  const lista = el('div', { class: 'painel-lista' });
  const dizer = (texto: string) => lista.replaceChildren(el('p', { class: 'vazio' }, texto));

  /** Se deu certo. */
  async function salvar(dados: DadosDoEvento): Promise<boolean> {
    const salvo = await tentar(pedir('POST', '/admin/eventos', dados));
    if (!salvo) return false;
    const { nome, icone, ativo } = salvo.evento;
    aviso(ativo ? `Evento ${nome} salvo e ligado. ${icone}` : `Evento ${nome} salvo (desligado).`);
    desenhar(salvo.eventos);
    recarregar();
    return true;
  }
  async function ligarOuDesligar(botao: HTMLButtonElement, evento: EventoNoPainel): Promise<void> {
    const { participantes, premiados, ...dados } = evento;
    botao.disabled = true;
    await salvar({ ...dados, ativo: !evento.ativo });
    botao.disabled = false;
  }
  async function apagar(botao: HTMLButtonElement, { id, nome }: EventoNoPainel): Promise<void> {
    const sim = await confirmar({
      titulo: `Apagar o evento ${nome}?`,
      texto: 'O progresso de todo mundo nele some. Quem já ganhou a borda continua com ela.',
      botao: 'Apagar',
      perigo: true,
    });
    if (!sim) return;
    botao.disabled = true;
    const apagado = await tentar(pedir('DELETE', `/admin/eventos/${encodeURIComponent(id)}`));
    botao.disabled = false;
    if (!apagado) return;
    desenhar(apagado.eventos);
    recarregar();
  }

  function linha(evento: EventoNoPainel, agora: number): HTMLElement {
    const { id, nome, icone, inicio, fim, minutos, ativo, participantes, premiados } = evento;
    const { eu } = pagina.estado;
    const borda = especialPorId(evento.premio);
    const botao = (
      oQue: string,
      texto: string,
      aoClicar: (botao: HTMLButtonElement) => unknown,
      classe = 'btn-fantasma',
    ) =>
      el(
        'button',
        {
          type: 'button',
          class: `btn ${classe}`,
          'data-id': `${oQue} ${id}`,
          'aria-label': `${texto}: ${nome}`,
          onclick: ({ currentTarget }: MouseEvent) => aoClicar(currentTarget as HTMLButtonElement),
        },
        texto,
      );
    return el(
      'div',
      { class: `pessoa painel-linha${ativo ? '' : ' fora'}` },
      eu && borda && provar(nucleo, eu, borda.id),
      el(
        'span',
        { class: 'pessoa-texto' },
        el('span', { class: 'pessoa-nome' }, el('b', {}, `${icone} ${nome}`)),
        el('small', {}, `${quando(inicio)} até ${quando(fim)} · ${situacao(evento, agora)}`),
        el(
          'small',
          {},
          `Meta: ${meta(minutos)} de voz · Prêmio: ${borda?.nome ?? evento.premio} · ${numero(participantes)} participando, ${numero(premiados)} ganharam`,
        ),
      ),
      el(
        'span',
        { class: 'pessoa-acoes' },
        botao('editar', 'Editar', () => editarEvento(nucleo, evento, salvar)),
        botao('ligar', ativo ? 'Desligar' : 'Ligar', (este) => ligarOuDesligar(este, evento)),
        botao('apagar', 'Apagar', (este) => apagar(este, evento), 'btn-perigo'),
      ),
    );
  }
  function desenhar(eventos: EventoNoPainel[]): void {
    const agora = Date.now();
    if (eventos.length === 0) dizer('Nenhum evento ainda.');
    else
      refazer(
        lista,
        eventos.map((evento) => linha(evento, agora)),
      );
  }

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
      el(
        'button',
        { type: 'button', class: 'btn btn-primario', onclick: () => editarEvento(nucleo, null, salvar) },
        '➕ Novo evento',
      ),
    ),
    lista,
  );
  dizer('Carregando…');
  modal({
    titulo: '📅 Gerenciar eventos',
    largo: true,
    conteudo: corpo,
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  pedir('GET', '/admin/eventos').then(
    ({ eventos }) => desenhar(eventos),
    (falha) => corpo.replaceChildren(el('p', { class: 'vazio' }, textoDaFalha(falha))),
  );
}
