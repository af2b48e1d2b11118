import type { Mensagem } from '../../../protocolo/registros.ts';
import { MENSAGENS_POR_CANAL } from '../../cache-salas.ts';
import { aoSoltar, el, naFrente } from '../../dom.ts';
import { insistir } from '../../nucleo/insistir.ts';
import { entrar } from '../../ui/index.ts';
import { ligarApontada } from './apontada.ts';
import { desenharEsqueleto } from './esqueleto.ts';
import { apagaram, chegou, type Mudanca, mudou } from './mudancas.ts';
import { criarRolagem } from './rolagem.ts';
import { ligarTeclado } from './teclado.ts';

/** Falas seguidas da mesma pessoa dentro deste tempo ficam juntas. */
const CINCO_MIN = 300_000;
/** O que se vê da conversa já lida acima da barra de novas. */
const ACIMA_DA_BARRA = 48;
/** Até a primeira não lida, poucas páginas grandes: cada uma é uma espera. */
const PAGINAS_ATE_A_PRIMEIRA_NOVA = 2;
const MENSAGENS_NA_BUSCA = 100;
/** O que já foi lido, acima da primeira não lida ou do fim da conversa, até a pessoa rolar. */
const LIDAS_ACIMA = 50;
/** Quem acompanha o fim e junta tantas mensagens na tela fica só com as últimas. */
const MUITAS = 400;
const FICAM = 150;
const DESTAQUE_MS = 1800;
/** O tempo de um leitor de tela notar o que mudou. */
const SILENCIO_MS = 500;

export interface OpcoesDaLista {
  /** O elemento que rola. Tudo dentro dele é da lista. */
  chat: HTMLElement;
  criarMensagem: (m: Mensagem, agrupada: boolean) => HTMLElement;
  /** Mostra uma versão nova da mensagem no elemento que já está na tela. */
  pintarMensagem: (elemento: HTMLElement, m: Mensagem, agrupada: boolean) => void;
  /** O que se faz com uma mensagem. Sem isto, elas só se leem. */
  criarBarra?: (m: Mensagem) => HTMLElement;
  /** A página anterior à mensagem mais antiga; vazia quando não há mais nada antes. */
  carregarAntes: (maisAntiga: Mensagem, quantas?: number) => Promise<Mensagem[]>;
  marcarLida: (ultima: Mensagem) => void;
  /** O que um canal vazio mostra, com a classe `chat-vazio`. */
  vazio: () => HTMLElement;
  /** Deixa um trecho antigo e volta às mensagens recentes do canal. */
  aoVoltarAoPresente: () => void;
}

const continua = (m: Mensagem, anterior: Mensagem | undefined): boolean =>
  anterior !== undefined &&
  m.resposta_id === null &&
  m.usuario_id === anterior.usuario_id &&
  // Com um nome novo ela continuaria debaixo do antigo.
  m.usuario === anterior.usuario &&
  m.criado_em - anterior.criado_em < CINCO_MIN;

/**
 * A conversa na tela: a ordem, os grupos, o passado que vem aos poucos, a barra de novas mensagens e a marca de
 * leitura. Uma por página, reaberta a cada canal. Cada abertura é uma geração, e o que uma geração antiga ainda
 * esperava não vale mais.
 */
export function controleChat(opcoes: OpcoesDaLista) {
  const { chat, criarMensagem, pintarMensagem, criarBarra, carregarAntes, marcarLida, vazio, aoVoltarAoPresente } =
    opcoes;
  let lista: Mensagem[] = [];
  let geracao = 0;
  let montando = false;
  let comEsqueleto = false;
  let noPassado = false;
  let carregando = false;
  let acabou = false;
  let novasFora = 0;
  let lidaEnviada = 0;
  /** O canal em que a pessoa veio ver uma mensagem só. Até ela mexer na conversa, nada dele está lido. */
  let visitado: string | null = null;
  /** Depois de uma queda falta o que se disse nela, até a conversa se acertar: o fim que se vê não é o de tudo. */
  let faltando = false;
  /** O que se guardou da conversa, ou acaba de chegar nela, aparece antes do que o servidor tem dela. */
  let guardada = false;
  let relogioDoSilencio = 0;

  const botaoDescer = el('button', { type: 'button', class: 'chat-descer', hidden: true, onclick: aoPedirParaDescer });
  const pe = el('div', { class: 'chat-pe' }, botaoDescer);
  const rolagem = criarRolagem(chat, { aoMudar: refrescar, aoChegarAoTopo: carregarMais });

  const apontada = ligarApontada(chat, ({ dataset }) => {
    const m = lista.find(({ id }) => String(id) === dataset.msgId);
    return (m && criarBarra?.(m)) ?? null;
  });
  ligarTeclado(chat);

  const elementoDe = (id: number | undefined) =>
    id === undefined ? null : chat.querySelector<HTMLElement>(`[data-msg-id="${id}"]`);
  const ehMensagem = (elemento: Element | null | undefined) =>
    elemento instanceof HTMLElement && 'msgId' in elemento.dataset;

  function desenhar(m: Mensagem, anterior?: Mensagem, classe?: string): HTMLElement {
    const elemento = criarMensagem(m, continua(m, anterior));
    elemento.dataset.msgId = String(m.id);
    elemento.tabIndex = -1;
    if (classe) elemento.classList.add(classe);
    return elemento;
  }

  /** Quem ouve a tela ouve cada mensagem que chega, e não a conversa inteira sempre que ela é desenhada. */
  function calar(): void {
    chat.ariaLive = 'off';
    clearTimeout(relogioDoSilencio);
    relogioDoSilencio = window.setTimeout(() => {
      chat.ariaLive = 'polite';
    }, SILENCIO_MS);
  }

  function textoDoBotao(): string {
    if (noPassado) {
      const contagem = novasFora > 0 ? ` (${novasFora} nova${novasFora > 1 ? 's' : ''})` : '';
      return `↓ Ir para as mensagens mais recentes${contagem}`;
    }
    if (novasFora === 0) return '↓ Descer até a última mensagem';
    return novasFora === 1 ? '↓ 1 nova mensagem' : `↓ ${novasFora} novas mensagens`;
  }

  function refrescar(): void {
    if (rolagem.noFim()) {
      novasFora = 0;
      lerAteOFim();
    }
    botaoDescer.hidden = rolagem.noFim() && !noPassado;
    botaoDescer.classList.toggle('com-novas', novasFora > 0);
    const texto = textoDoBotao();
    if (botaoDescer.textContent !== texto) botaoDescer.textContent = texto;
  }

  /** Uma janela escondida ou sem foco não está sendo lida, nem a conversa que ficou atrás de outra coisa. */
  const aVista = () => naFrente() && !document.fullscreenElement && !chat.closest('[inert]');
  /** Na tela ainda está o que era de antes, ou só o esqueleto e o que chegou depois dele. */
  const abrindo = () => montando || comEsqueleto;
  const inteira = () => !montando && !noPassado && !faltando && !guardada;
  const deVisita = () => visitado !== null && lista.at(-1)?.canal_id === visitado;
  /** O que chega agora já está lido. */
  const lendo = () => inteira() && rolagem.noFim() && aVista() && !deVisita();

  function lerAteOFim(): void {
    const ultima = lista.at(-1);
    if (!ultima || ultima.id <= lidaEnviada || !lendo()) return;
    lidaEnviada = ultima.id;
    marcarLida(ultima);
  }

  function aoPedirParaDescer(): void {
    if (noPassado) aoVoltarAoPresente();
    else rolagem.descer();
  }

  /** Uma cópia mais nova da mesma conversa não é outra conversa. */
  const ehOutraConversa = (pagina: readonly Mensagem[]) => !pagina.some(({ id }) => lista.some((m) => m.id === id));

  /** Começa outra geração com uma página, ainda sem desenhá-la. */
  function recomecar(pagina: readonly Mensagem[]): number {
    lista = [...pagina];
    montando = false;
    comEsqueleto = false;
    guardada = false;
    noPassado = false;
    carregando = false;
    acabou = false;
    novasFora = 0;
    return ++geracao;
  }

  function mostrarEsqueleto(): void {
    chat.replaceChildren(desenharEsqueleto(), pe);
    rolagem.descer();
  }

  function desenharTudo(ultimaLida: number | null): void {
    calar();
    const partes: HTMLElement[] = lista.length === 0 ? [vazio()] : [];
    let barra: HTMLElement | null = null;
    let anterior: Mensagem | undefined;
    for (const m of lista) {
      if (!barra && ultimaLida !== null && m.id > ultimaLida) {
        barra = el('div', { class: 'chat-novas' }, el('span', {}, 'Novas mensagens'));
        partes.push(barra);
        anterior = undefined;
      }
      partes.push(desenhar(m, anterior));
      anterior = m;
    }
    chat.replaceChildren(...partes, pe);
    if (rolagem.manter()) return;
    const primeiraNova = elementoDe(lista.find(({ id }) => id > (ultimaLida ?? 0))?.id);
    if (!barra || !primeiraNova) {
      rolagem.descer();
      return;
    }
    const topoDe = (elemento: HTMLElement) => elemento.getBoundingClientRect().top;
    const aberto = chat.scrollTop + topoDe(barra) - topoDe(chat);
    // Com tudo o que é novo cabendo na tela, a pessoa já está no fim.
    const acima = aberto + chat.clientHeight >= chat.scrollHeight ? 0 : ACIMA_DA_BARRA;
    rolagem.abrirEm(primeiraNova, acima + topoDe(primeiraNova) - topoDe(barra));
  }

  /** As mais antigas voltam quando a pessoa rolar até elas. */
  function esquecerAntes(quantas: number): void {
    lista = lista.slice(quantas);
    acabou = false;
  }

  function largarOQueFicouLonge(): void {
    // Uma página a caminho é a de antes da primeira: sem ela, ficaria um buraco.
    if (lista.length < MUITAS || !rolagem.noFim() || carregando) return;
    esquecerAntes(lista.length - FICAM);
    rolagem.mudar(() => {
      const primeira = elementoDe(lista[0]?.id);
      while (primeira?.previousElementSibling instanceof HTMLElement) apontada.tirar(primeira.previousElementSibling);
      redesenhar(0);
    });
  }

  /** Abre um canal na primeira mensagem não lida; `ultimaLida` nula é de um canal que a pessoa nunca abriu. */
  async function abrir(
    mensagens: readonly Mensagem[],
    ultimaLida: number | null = null,
    deAntes = false,
  ): Promise<void> {
    const outra = ehOutraConversa(mensagens);
    const vez = recomecar(mensagens);
    rolagem.largar();
    guardada = deAntes;
    montando = true;
    lidaEnviada = ultimaLida ?? 0;
    botaoDescer.hidden = true;

    for (let busca = 0; ultimaLida !== null && busca < PAGINAS_ATE_A_PRIMEIRA_NOVA; busca++) {
      const primeira = lista[0];
      if (!primeira || primeira.id <= ultimaLida) break;
      // A mesma conversa, mais nova, só troca quando estiver pronta.
      if (outra && busca === 0) mostrarEsqueleto();
      const pagina = await carregarAntes(primeira, MENSAGENS_NA_BUSCA).catch(() => null);
      if (vez !== geracao) return;
      if (!pagina) break;
      acabou = pagina.length === 0;
      if (acabou) break;
      lista = [...pagina, ...lista];
    }
    montando = false;
    const lidas = lista.findIndex(({ id }) => id > (ultimaLida ?? 0));
    if (lidas > LIDAS_ACIMA) esquecerAntes(lidas - LIDAS_ACIMA);
    desenharTudo(ultimaLida);
    if (outra) entrar(chat);
  }

  /** Abre o canal num trecho antigo, com uma mensagem destacada. */
  function abrirEm(mensagens: readonly Mensagem[], alvoId: number): void {
    const outra = ehOutraConversa(mensagens);
    recomecar(mensagens);
    noPassado = true;
    if (outra) entrar(chat);
    rolagem.largar();
    desenharTudo(null);
    // De um trecho que acabou de chegar não há de onde vir rolando.
    destacar(alvoId, { suave: false });
  }

  function esqueleto(): void {
    if (!comEsqueleto) entrar(chat);
    recomecar([]);
    comEsqueleto = true;
    guardada = true;
    mostrarEsqueleto();
  }

  /**
   * Põe o passado acima do que está na tela, sem que nada na tela saia do lugar. Menos do que uma página cheia costuma
   * ser a conversa inteira: aí só quem mexe nela faz perguntar.
   */
  async function carregarMais(mexeu: boolean): Promise<void> {
    const primeira = lista[0];
    if (!primeira || carregando || acabou || montando) return;
    if (!mexeu && lista.length < MENSAGENS_POR_CANAL) return;
    const vez = geracao;
    carregando = true;
    const pagina = await insistir(
      () => carregarAntes(primeira),
      () => vez === geracao,
    ).catch(() => null);
    if (vez !== geracao) return;
    carregando = false;
    if (!pagina) return;
    acabou = pagina.length === 0;
    if (acabou) return;

    const topo = lista[0];
    lista = [...pagina, ...lista];
    rolagem.mudar(() => {
      const elementoDoTopo = elementoDe(topo?.id);
      if (topo && elementoDoTopo && !elementoDoTopo.previousElementSibling) pintar(elementoDoTopo, topo, pagina.at(-1));
      chat.querySelector('.chat-vazio')?.remove();
      calar();
      chat.prepend(...pagina.map((m, posicao) => desenhar(m, pagina[posicao - 1])));
    });
  }

  const pintar = (elemento: HTMLElement, m: Mensagem, anterior?: Mensagem) =>
    apontada.mudar(elemento, () => pintarMensagem(elemento, m, continua(m, anterior)));

  /** Redesenha a mensagem de uma posição, agrupada com o que está logo acima dela na tela. */
  function redesenhar(posicao: number): void {
    const m = lista[posicao];
    const elemento = elementoDe(m?.id);
    if (!m || !elemento) return;
    calar();
    pintar(elemento, m, ehMensagem(elemento.previousElementSibling) ? lista[posicao - 1] : undefined);
  }

  const mudadas = new Set<number>();

  /** Cem votos num instante são um desenho só. */
  function redesenharMudadas(): void {
    const ids = [...mudadas];
    mudadas.clear();
    rolagem.mudar(() => {
      for (const id of ids) redesenhar(lista.findIndex((m) => m.id === id));
    });
  }

  function aplicar(mudanca: Mudanca): void {
    const antes = lista;
    lista = mudanca(antes);
    const esperando = mudadas.size > 0;
    for (const [posicao, { id }] of lista.entries()) if (lista[posicao] !== antes[posicao]) mudadas.add(id);
    if (!esperando && mudadas.size > 0) requestAnimationFrame(() => aoSoltar(chat, redesenharMudadas));
  }

  function adicionar(m: Mensagem, { minha = false } = {}): void {
    if (lista.some(({ id }) => id === m.id)) return;
    // Uma visita guarda o que já estava por ler. Sem nada disso, o que chega se lê como sempre.
    if (minha || (lista.at(-1)?.id ?? 0) <= lidaEnviada) visitado = null;
    if (noPassado && minha) {
      // Quem escreve quer ver o que escreveu.
      aoVoltarAoPresente();
      return;
    }
    if (noPassado) {
      novasFora++;
      refrescar();
      return;
    }
    if (!montando) largarOQueFicouLonge();
    lista = chegou(m)(lista);
    if (montando) return;
    const acompanha = minha || rolagem.acompanha();
    // Antes da primeira só havia o vazio ou o esqueleto.
    if (lista.length === 1) chat.replaceChildren(pe);
    const posicao = lista.indexOf(m);
    const seguinte = elementoDe(lista[posicao + 1]?.id);
    (seguinte ?? pe).before(desenhar(m, lista[posicao - 1], 'msg-nova'));
    if (seguinte) redesenhar(posicao + 1);
    if (acompanha) rolagem.acompanhar();
    else {
      novasFora++;
      refrescar();
    }
  }

  function remover(id: number): void {
    const posicao = lista.findIndex((m) => m.id === id);
    if (posicao < 0) return;
    const respostas = lista.filter((m) => m.resposta_id === id).map((m) => m.id);
    lista = apagaram(id)(lista);
    rolagem.mudar(() => {
      const elemento = elementoDe(id);
      const [acima, abaixo] = [elemento?.previousElementSibling, elemento?.nextElementSibling];
      if (elemento) apontada.tirar(elemento);
      if (acima?.matches('.chat-novas') && !ehMensagem(abaixo)) acima.remove();
      redesenhar(posicao);
      for (const resposta of respostas) redesenhar(lista.findIndex((m) => m.id === resposta));
      if (lista.length === 0 && !montando) pe.before(vazio());
    });
  }

  function destacar(id: number, { suave = true } = {}): boolean {
    const elemento = elementoDe(id);
    if (!elemento) return false;
    rolagem.levarA(elemento, { suave });
    elemento.classList.remove('destaque');
    // Ler uma medida aplica a troca de classe, e um segundo clique pisca de novo.
    void elemento.offsetWidth;
    elemento.classList.add('destaque');
    setTimeout(() => elemento.classList.remove('destaque'), DESTAQUE_MS);
    return true;
  }

  // Desde já: a primeira mudança pode chegar com um botão apertado.
  aoSoltar(chat, () => {});
  // Um clique num botão da conversa não tira o foco de quem está escrevendo.
  chat.addEventListener('mousedown', (evento) => {
    if (evento.target instanceof Element && evento.target.closest('button')) evento.preventDefault();
  });
  for (const gesto of ['pointerdown', 'wheel', 'touchmove', 'keydown']) {
    chat.addEventListener(
      gesto,
      () => {
        if (visitado === null) return;
        visitado = null;
        lerAteOFim();
      },
      { passive: true },
    );
  }
  window.addEventListener('focus', lerAteOFim);
  for (const mudanca of ['visibilitychange', 'fullscreenchange']) document.addEventListener(mudanca, lerAteOFim);
  // O que estava por cima da conversa saiu dela.
  const emVolta = { attributeFilter: ['inert'], subtree: true };
  new MutationObserver(lerAteOFim).observe(document.body, emVolta);

  return {
    abrir,
    abrirEm,
    esqueleto,
    adicionar,
    aplicar,
    atualizar: (m: Mensagem) => aplicar(mudou(m)),
    remover,
    destacar: (id: number) => destacar(id),
    /** Tira a barra de novas e vai ao fim; falso quando não havia nada a fazer. */
    esc(): boolean {
      const barra = chat.querySelector('.chat-novas');
      if (!barra && rolagem.noFim() && !noPassado) return false;
      barra?.remove();
      aoPedirParaDescer();
      return true;
    },
    irAoFim: aoPedirParaDescer,
    noPassado: () => noPassado,
    /**
     * A pessoa lê acima do fim, ou num trecho antigo: o que muda na conversa não a tira dali. Enquanto ela se monta, o
     * que está na tela ainda é de antes.
     */
    lendoAcima: () => noPassado || (!abrindo() && rolagem.lendoAcima()),
    /** A pessoa está no fim da conversa, e acima dele não falta nenhuma destas. */
    vendo: (novas: readonly Mensagem[]) =>
      !abrindo() && rolagem.noFim() && novas.length > 0 && novas.every(({ id }) => elementoDe(id)),
    /** Depois de `ultima` falta um pedaço da conversa. Quem lê antes dele fica, e o botão leva às mais recentes. */
    pararEm(ultima: number): void {
      for (const { id } of lista.filter((m) => m.id > ultima)) remover(id);
      noPassado = true;
      novasFora = 0;
      refrescar();
    },
    lendo,
    /** O servidor ainda conta por ler o que aqui já está lido. */
    lerDeNovo(): void {
      const ultima = lista.at(-1);
      if (ultima && lendo()) marcarLida(ultima);
    },
    lidaAte: () => lidaEnviada || null,
    /** O servidor ainda não disse o que tem desta conversa. */
    guardada: () => guardada,
    /** O servidor tem a conversa como ela já estava na tela. */
    confirmar(): void {
      guardada = false;
      lerAteOFim();
    },
    faltar(sim: boolean): void {
      faltando = sim;
      lerAteOFim();
    },
    visitar(canalId: string): void {
      visitado = canalId;
    },
    largarVisita(canalId: string | null): void {
      if (visitado === canalId) visitado = null;
    },
    refazerBarra: apontada.refazer,
    crescer: rolagem.crescer,
    /** O servidor diz até onde sabe que a pessoa leu; o que se perdeu numa queda é contado de novo. */
    conferirLeitura(ultimaLida: number | null): void {
      lidaEnviada = ultimaLida ?? 0;
      refrescar();
    },
    mensagem: (id: number) => lista.find((m) => m.id === id) ?? null,
    /** As últimas mensagens na tela; nada num trecho antigo ou enquanto a conversa abre. */
    ultimas: (quantas: number) => (noPassado || abrindo() ? null : lista.slice(-quantas)),
    ultimaDe: (usuarioId: string) => lista.findLast((m) => m.usuario_id === usuarioId) ?? null,
  };
}

export type ControleDoChat = ReturnType<typeof controleChat>;
