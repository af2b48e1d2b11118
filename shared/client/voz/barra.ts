/*
 * Shows the call controls in two places, a bar in the side panel and a group in the conversation
 * header, and keeps both in step with the page state. The buttons only call the controls they were
 * given; what they look like changes when an observer redraws them from estado. The name and
 * buttons, the latency signal and the speaking mark are drawn by separate observers. Both places
 * start hidden and show only while there is a call or one is being entered.
 */
import { botaoDeIcone, dizerNoBotao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AcaoDaChamada } from '../nucleo/plataforma.ts';

/**
 * Both limits are inclusive: 149 ms gets no class, 150 to 299 is sinal-media and 300 is
 * sinal-ruim.
 */
const LATENCIA_MEDIA_MS = 150;
const LATENCIA_RUIM_MS = 300;

function controle(id: string, dica: string, desenho: string, aoClicar: () => void): HTMLButtonElement {
  return botaoDeIcone(dica, desenho, aoClicar, { id });
}

/** O desenho só muda com o estado: refeito a cada vez, ele piscaria enquanto a pessoa fala. */
function pintarBotao(alvo: HTMLElement, desligado: boolean, [ligadoSvg, desligadoSvg]: [string, string]): void {
  // Here on means that the device is switched off, which is the state the ativo-perigo class
  // marks.
  const situacao = desligado ? 'on' : 'off';
  if (alvo.dataset.st !== situacao) alvo.replaceChildren(icone(desligado ? desligadoSvg : ligadoSvg));
  alvo.dataset.st = situacao;
  alvo.classList.toggle('ativo-perigo', desligado);
  // The pressed state runs the other way: a live microphone is pressed, a muted one is not.
  alvo.ariaPressed = String(!desligado);
}

/** Os botões de outro recurso na chamada: os da barra e, com `-topo` no id, os da cabeça da conversa. */
export type BotoesDaChamada = (onde: '' | '-topo') => readonly HTMLElement[];

/** O que a própria pessoa faz na chamada, de onde quer que clique. */
export interface Controles {
  /** Falso quando não dá para ligá-lo, e já se disse por quê. */
  trocarMicrofone: () => Promise<boolean>;
  trocarSom: () => void;
  /** Sai da chamada, ou desiste de entrar nela. */
  sair: () => void;
}

interface OpcoesDaBarra {
  controles: Controles;
  /**
   * Asked again at each drawing, so a name that changes during the call is picked up.
   */
  nome: () => string;
}

/** A chamada no pé da lateral, com os mesmos controles na cabeça da conversa. */
export function ligarBarra({ plataforma, pagina, casca }: Nucleo, { controles, nome }: OpcoesDaBarra) {
  const { estado } = pagina;
  const canal = el('b', { id: 'voz-canal' });
  const ms = el('span', { class: 'voz-ms' });
  const sinal = el('span', { class: 'voz-sinal', id: 'voz-sinal' }, el('i'), el('i'), el('i'), ms);
  const conta = el('span', { id: 'voz-conta' });

  // The suffix keeps the ids of the two sets apart, and acrescentar finds each hang-up button by
  // its id.
  const botoes = (onde: string) => {
    const mudo = controle(`btn-mudo${onde}`, 'Microfone', ICONES.mic, controles.trocarMicrofone);
    const surdo = controle(`btn-surdo${onde}`, 'Som', ICONES.fone, controles.trocarSom);
    const desligar = controle(`btn-desligar${onde}`, 'Sair da voz', ICONES.sairVoz, controles.sair);
    desligar.classList.add('perigo');
    return { mudo, surdo, desligar, todos: [mudo, surdo, desligar] };
  };
  const [naBarra, noTopo] = [botoes(''), botoes('-topo')];
  const barra = el(
    'section',
    { class: 'barra-voz', id: 'barra-voz', 'aria-label': 'Chamada', hidden: true },
    el('div', { class: 'barra-voz-onde' }, canal, sinal, conta),
    el('div', { class: 'barra-voz-acoes' }, ...naBarra.todos),
  );
  const topo = el(
    'div',
    { class: 'voz-topo', id: 'voz-topo', role: 'group', 'aria-label': 'Chamada', hidden: true },
    ...noTopo.todos,
  );
  casca.lateral.append(barra);
  casca.cabecalho.append(topo);

  function dizer(alvo: HTMLElement, dica: string, acao: AcaoDaChamada): void {
    // Falls back to the plain hint when the platform has no comAtalho, or when it gives nothing
    // for this action.
    dizerNoBotao(alvo, plataforma.comAtalho?.(dica, acao) ?? dica);
  }
  function desenhar(): void {
    const { canalId, entrandoEm, mudo, surdo, pessoas } = estado.chamada;
    // With canalId null and entrandoEm set, the bar shows that it is connecting; with both null it
    // hides. Once canalId is set, it shows the number of people.
    const conectando = canalId === null && entrandoEm !== null;
    barra.hidden = canalId === null && !conectando;
    topo.hidden = barra.hidden;
    // The old texts stay in the hidden bar, and are rewritten by the drawing that shows it again.
    if (barra.hidden) return;
    barra.classList.toggle('conectando', conectando);
    canal.textContent = nome() || 'Voz';
    canal.title = canal.textContent;
    if (conectando) conta.textContent = 'Conectando…';
    else conta.textContent = pessoas === 1 ? 'só você' : `${pessoas} pessoas`;
    for (const lugar of [naBarra, noTopo]) {
      pintarBotao(lugar.mudo, mudo, [ICONES.mic, ICONES.micMudo]);
      pintarBotao(lugar.surdo, surdo, [ICONES.fone, ICONES.foneMudo]);
      dizer(lugar.mudo, 'Microfone', 'mic');
      dizer(lugar.surdo, 'Som', 'surdo');
      dizer(lugar.desligar, 'Sair da voz', 'sair-voz');
    }
  }
  function pintarSinal(): void {
    const { latenciaMs, chamada } = estado;
    // While reconnecting, the last latency is ignored, so an old number can't colour the signal.
    // The reconnecting case must also be tested before the null one below, since medida is null in
    // both.
    const medida = chamada.reconectando ? null : latenciaMs;
    sinal.classList.toggle('reconectando', chamada.reconectando);
    sinal.classList.toggle('medindo', !chamada.reconectando && medida === null);
    sinal.classList.toggle('sinal-ruim', medida !== null && medida >= LATENCIA_RUIM_MS);
    sinal.classList.toggle('sinal-media', medida !== null && medida >= LATENCIA_MEDIA_MS && medida < LATENCIA_RUIM_MS);
    if (chamada.reconectando) {
      sinal.title = 'Reconectando a chamada…';
      ms.textContent = '…';
    } else if (medida === null) {
      sinal.title = 'Medindo a latência da sala…';
      ms.textContent = '— ms';
    } else {
      sinal.title = `Latência da sala: ${medida} ms`;
      ms.textContent = `${medida} ms`;
    }
  }
  pagina.observar(['chamada', 'detalhe'], desenhar);
  pagina.observar(['chamada', 'latenciaMs'], pintarSinal);
  pagina.observar(['chamada', 'falando'], () => {
    const { chamada, falando } = estado;
    // The set holds socket ids, so the bar lights up for the person's own connection and not when
    // others speak.
    barra.classList.toggle('falando', falando.has(chamada.meuSocket ?? ''));
  });

  return {
    // Asks for the buttons once per place, and the callback must build new ones each time, because
    // an element can't sit in two parents. They go just before the hang-up button, which stays
    // last; buttons from a later call land after those from an earlier one.
    acrescentar(botoes: BotoesDaChamada): void {
      barra.querySelector('#btn-desligar')?.before(...botoes(''));
      topo.querySelector('#btn-desligar-topo')?.before(...botoes('-topo'));
    },
  };
}
