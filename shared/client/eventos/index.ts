/*
 * Keeps the page's current event up to date and shows it: a button at the top, a dialog that opens
 * by itself once, and a queue of won prizes. Server answers go into the shared state, from which
 * the button is painted and the next question is timed for the end of this event or the start of
 * the next. Live messages bring progress, prizes and changes in between. iniciar must be called
 * once the account is known; before that, reconnections are ignored.
 */
import type { Evento, PremioDoEvento, ProgressoDoEvento } from '../../protocolo/registros.ts';
import { especialPorId } from '../../regras/fundos.ts';
import { el } from '../dom.ts';
import { gravarTextoLocal, lerTextoLocal } from '../guardado.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { abridor, comFolha } from '../tela-a-pedido.ts';
import { anunciar, criarFila } from '../ui/index.ts';
import { colorir } from './cores.ts';
import { criarEspera, MAX_ESPERA } from './espera.ts';
import { quando } from './textos.ts';

/** Todas as páginas abertas sabem a mesma hora: perguntando juntas, calariam o servidor para todo mundo. */
const ESPALHAR_MS = 2000;
const DEPOIS_DE_FALHAR_MS = 60_000;

/**
 * One key per event id, so a new event shows itself even where an earlier one was already seen.
 */
const chaveVisto = ({ id }: Evento) => `quorbel.evento.visto.${id}`;

/** O evento da temporada: o botão dele, a hora de ele começar e acabar, e os prêmios de quem o completou. */
export function ligarEventos(nucleo: Nucleo) {
  const { pagina, ligacao, casca, pedir, aviso } = nucleo;
  const { estado, mudar } = pagina;
  const botao = el('button', { type: 'button', id: 'btn-evento', hidden: true, onclick: abrir });
  casca.acoesDoTopo.append(botao);

  // The start is included and the end is not: at exactly fim there is no event. The state may
  // still hold one that is over, so the clock is checked at each call.
  function rolando(): Evento | null {
    const { evento } = estado.evento;
    const agora = Date.now();
    return evento && evento.inicio <= agora && agora < evento.fim ? evento : null;
  }

  function pintar(): void {
    const evento = rolando();
    const nome = evento?.nome ?? 'Eventos';
    // Everyone sees the button during an event; outside it only the founder does, as the way into
    // management.
    botao.hidden = !evento && !estado.eu?.fundador;
    botao.className = `topo-acao btn-evento${evento ? ' rolando' : ''}`;
    botao.title = evento ? `${nome} — até ${quando(evento.fim)}` : 'Gerenciar eventos';
    botao.ariaLabel = nome;
    botao.replaceChildren(evento?.icone ?? '📅', el('span', { class: 'rotulo' }, nome));
    colorir(botao, evento);
  }

  const esperaAte = criarEspera();
  let relogio: ReturnType<typeof setTimeout> | undefined;
  // There is a single timer, and a new request replaces the one pending. The cap is applied again
  // because the random part could push a wait already at the maximum over it.
  function perguntarEm(ms: number): void {
    clearTimeout(relogio);
    relogio = setTimeout(recarregar, Math.min(MAX_ESPERA, ms + Math.random() * ESPALHAR_MS));
  }
  function aplicar(novo: ProgressoDoEvento | null): void {
    mudar({ evento: novo ?? { evento: null, progresso: null, proximo: null, premiosNovos: [] } });
    pintar();
    // Needed even when nothing new is scheduled: without a target, the old timer would still fire.
    clearTimeout(relogio);
    // With neither a current nor a next event no timer is set, and a server message or a
    // reconnection brings the next question. A target beyond the maximum wait simply leads to an
    // early question that schedules another.
    const alvo = novo?.evento?.fim ?? novo?.proximo?.inicio;
    if (alvo !== undefined) perguntarEm(esperaAte(alvo, Date.now()));
  }
  async function recarregar(): Promise<void> {
    // Kept to be compared by identity after the wait: if the account object was replaced
    // meanwhile, the answer is dropped and asked for again.
    const antes = estado.eu;
    const resposta = await pedir('GET', '/eventos/atual').catch(() => null);
    if (!resposta) return perguntarEm(DEPOIS_DE_FALHAR_MS);
    // A conta mudou com a resposta a caminho, que pode ser de antes.
    if (estado.eu !== antes) return recarregar();
    const { usuario, ...novo } = resposta;
    // Goes before aplicar, because painting the button reads the account to know whether this is
    // the founder.
    mudar({ eu: usuario });
    aplicar(novo);
  }

  const gerenciar = abridor(
    nucleo,
    () => import('./painel.ts'),
    ({ abrirPainelDeEventos }) => abrirPainelDeEventos(nucleo, { recarregar }),
  );
  const buscarTela = () => import('./evento.ts');
  // Marked as seen before opening, and also when opened by the button, so the event does not show
  // itself again afterwards.
  function mostrarCom({ abrirEvento }: Awaited<ReturnType<typeof buscarTela>>, evento: Evento, aoFechar?: () => void) {
    gravarTextoLocal(chaveVisto(evento), '1');
    abrirEvento(nucleo, evento, { gerenciar, aoFechar });
  }
  const mostrar = abridor(nucleo, buscarTela, (tela) => {
    // Checked again because the event may have ended while the screen was loading.
    const evento = rolando();
    if (evento) mostrarCom(tela, evento);
  });
  async function abrir(): Promise<void> {
    if (rolando()) await mostrar();
    else if (estado.eu?.fundador) await gerenciar();
    else aviso('Nenhum evento rolando agora.');
  }

  const premios = criarFila({
    async preparar(ganho: PremioDoEvento) {
      const { premio } = await comFolha(import('./premio.ts'));
      // A prize whose border is no longer in the catalogue gives null, with nothing to present.
      const borda = especialPorId(ganho.premio);
      return borda ? premio(nucleo, ganho, borda) : null;
    },
    aoVerTodos: () => pedir('POST', '/eventos/premios/vistos').catch(() => {}),
  });
  /** O evento se mostra sozinho uma vez por aparelho. */
  const porVer = () => {
    const evento = rolando();
    return evento && lerTextoLocal(chaveVisto(evento)) === null ? evento : null;
  };

  let iniciado = false;
  // Durante uma queda não se ouve nada.
  ligacao.aoVoltarAOuvir(async () => {
    // Before iniciar the account is not known yet. After it, the state is fetched again to make up
    // for messages lost in the outage.
    if (!iniciado) return;
    await recarregar();
    premios.porGuardados(estado.evento.premiosNovos);
  });
  ligacao.ouvir('evento:mudou', () => perguntarEm(0));
  ligacao.ouvir('evento:progresso', ({ eventoId, segundos, concluido }) => {
    if (estado.evento.evento?.id !== eventoId) return;
    // Only the progress changes. The button does not show it, so there is no repainting here; an
    // open dialog observes the state by itself.
    mudar({ evento: { ...estado.evento, progresso: { segundos, concluido } } });
  });
  ligacao.ouvir('evento:premio', async (ganho) => {
    // A conta precisa já ter a borda quando se oferece vesti-la.
    await recarregar();
    premios.por(ganho);
  });

  return {
    /** Com a conta já conhecida. O que se ganhou fora vem antes do que há para ver. */
    iniciar(): void {
      iniciado = true;
      aplicar(estado.eu?.evento ?? null);
      premios.porGuardados(estado.evento.premiosNovos);
      if (!porVer()) return;
      anunciar(async () => {
        const tela = await comFolha(buscarTela());
        // Asked a second time after loading: by then the event may have ended or been opened by
        // the button.
        const evento = porVer();
        return evento && ((aoFechar) => mostrarCom(tela, evento, aoFechar));
      });
    },
  };
}
