import { el } from '../dom.ts';
import type { GrupoDeReacao, Mensagem } from '../protocolo/registros.ts';
import { entrar, semMovimento } from '../ui/index.ts';
import { apagaram, chegou, type Mudanca, mudou, reagiram } from './mudancas.ts';

/** Falas seguidas da mesma pessoa dentro deste tempo ficam juntas. */
const CINCO_MIN = 300_000;
/** A distância do fim que ainda conta como fim. Pequena, para que nada fora da vista passe por lido. */
const FOLGA = 80;
/** Perto assim do topo, as mensagens mais antigas já vêm. */
const PERTO_DO_TOPO = 400;
/** O que se vê da conversa já lida acima da barra de novas. */
const ACIMA_DA_BARRA = 48;
const PAGINAS_ATE_A_PRIMEIRA_NOVA = 4;
const ROLAGEM_SUAVE_MS = 450;
const DESTAQUE_MS = 1800;
/** As larguras das linhas cinzentas, em porcentagem, enquanto a conversa não chega. */
const ESQUELETO = [
  [38, 72],
  [24, 55],
  [46, 64, 30],
  [30, 80],
  [20, 45],
];

export interface OpcoesDaLista {
  /** O elemento que rola. Tudo dentro dele é da lista. */
  chat: HTMLElement;
  criarMensagem: (m: Mensagem, agrupada: boolean) => HTMLElement;
  /** A página anterior à mensagem mais antiga; vazia quando não há mais nada antes. */
  carregarAntes: (maisAntiga: Mensagem) => Promise<Mensagem[]>;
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
  m.criado_em - anterior.criado_em < CINCO_MIN;

function desenharEsqueleto(): HTMLElement {
  const linhas = ESQUELETO.map((larguras) => {
    const barras = larguras.map((largura) => {
      const barra = el('span');
      barra.style.width = `${largura}%`;
      return barra;
    });
    return el(
      'div',
      { class: 'chat-esqueleto-msg' },
      el('span', { class: 'chat-esqueleto-foto' }),
      el('div', { class: 'chat-esqueleto-textos' }, ...barras),
    );
  });
  return el('div', { class: 'chat-esqueleto', 'aria-hidden': 'true' }, ...linhas);
}

/**
 * A conversa na tela: a ordem, os grupos, a rolagem, o passado que vem aos poucos, a barra de novas mensagens e a
 * marca de leitura. Uma por página, reaberta a cada canal. Cada abertura é uma geração, e o que uma geração
 * antiga ainda esperava não vale mais.
 */
export function controleChat(opcoes: OpcoesDaLista) {
  const { chat, criarMensagem, carregarAntes, marcarLida, vazio, aoVoltarAoPresente } = opcoes;
  let lista: Mensagem[] = [];
  let geracao = 0;
  let montando = false;
  let comEsqueleto = false;
  let noPassado = false;
  let carregando = false;
  let acabou = false;

  let grudado = true;
  /** Onde a própria lista deixou a rolagem: estar ali é estar no fim, mesmo que algo tenha crescido depois. */
  let alvo = -1;
  let suaveAte = 0;
  let ultimoTopo = 0;
  let chegouEm = 0;
  let novasFora = 0;
  let lidaEnviada = 0;

  const botaoDescer = el('button', { type: 'button', class: 'chat-descer', hidden: true, onclick: aoPedirParaDescer });
  const pe = el('div', { class: 'chat-pe' }, botaoDescer);

  const elementoDe = (id: number | undefined) =>
    id === undefined ? null : chat.querySelector<HTMLElement>(`[data-msg-id="${id}"]`);
  const ehMensagem = (elemento: Element | null | undefined) =>
    elemento instanceof HTMLElement && 'msgId' in elemento.dataset;
  const barraDeNovas = () => chat.querySelector('.chat-novas');

  function desenhar(m: Mensagem, anterior?: Mensagem, classe?: string): HTMLElement {
    const elemento = criarMensagem(m, continua(m, anterior));
    elemento.dataset.msgId = String(m.id);
    if (classe) elemento.classList.add(classe);
    return elemento;
  }

  const rolarPara = (topo: number) => chat.scrollTo({ top: topo, behavior: 'instant' });

  function descer(suave = false): void {
    const fim = chat.scrollHeight - chat.clientHeight;
    const anima = suave && !semMovimento();
    suaveAte = anima ? Date.now() + ROLAGEM_SUAVE_MS : 0;
    if (anima) chat.scrollTo({ top: fim, behavior: 'smooth' });
    else rolarPara(fim);
    // Lido de volta: com a tela ampliada, a posição alcançada não é a pedida.
    alvo = anima ? fim : chat.scrollTop;
    refrescar();
  }

  function grudar(suave = false): void {
    grudado = true;
    descer(suave);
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
    if (grudado) {
      novasFora = 0;
      lerAteOFim();
    }
    botaoDescer.hidden = grudado && !noPassado;
    botaoDescer.classList.toggle('com-novas', novasFora > 0);
    const texto = textoDoBotao();
    if (botaoDescer.textContent !== texto) botaoDescer.textContent = texto;
  }

  /** Uma janela escondida ou sem foco não está sendo lida. */
  function lerAteOFim(): void {
    const ultima = lista.at(-1);
    if (!ultima || ultima.id <= lidaEnviada || document.hidden || !document.hasFocus()) return;
    lidaEnviada = ultima.id;
    marcarLida(ultima);
  }

  function aoPedirParaDescer(): void {
    if (noPassado) aoVoltarAoPresente();
    else grudar();
  }

  /** Uma cópia mais nova da mesma conversa não é outra conversa. */
  function ehOutraConversa(pagina: readonly Mensagem[]): boolean {
    if (comEsqueleto || lista.length === 0 || pagina.length === 0) return true;
    const conhecidas = new Set(lista.map(({ id }) => id));
    return !pagina.some(({ id }) => conhecidas.has(id));
  }

  /** Começa outra geração com uma página, ainda sem desenhá-la. */
  function recomecar(pagina: readonly Mensagem[]): number {
    lista = [...pagina];
    montando = false;
    comEsqueleto = false;
    noPassado = false;
    carregando = false;
    acabou = false;
    novasFora = 0;
    return ++geracao;
  }

  function desenharTudo(ultimaLida: number | null): void {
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
    const topoDaBarra = barra
      ? barra.getBoundingClientRect().top - chat.getBoundingClientRect().top + chat.scrollTop
      : Number.POSITIVE_INFINITY;
    // Sem nada novo, ou com tudo o que é novo cabendo na tela, a pessoa já está no fim.
    if (topoDaBarra >= chat.scrollHeight - chat.clientHeight) {
      grudar();
      return;
    }
    grudado = false;
    alvo = -1;
    rolarPara(Math.max(topoDaBarra - ACIMA_DA_BARRA, 0));
    refrescar();
  }

  /** Abre um canal na primeira mensagem não lida; `ultimaLida` nula é de um canal que a pessoa nunca abriu. */
  async function abrir(mensagens: readonly Mensagem[], ultimaLida: number | null = null): Promise<void> {
    const outra = ehOutraConversa(mensagens);
    const vez = recomecar(mensagens);
    montando = true;
    lidaEnviada = ultimaLida ?? 0;
    botaoDescer.hidden = true;
    chat.replaceChildren(pe);

    for (let busca = 0; ultimaLida !== null && busca < PAGINAS_ATE_A_PRIMEIRA_NOVA; busca++) {
      const primeira = lista[0];
      if (!primeira || primeira.id <= ultimaLida) break;
      const pagina = await carregarAntes(primeira).catch(() => null);
      if (vez !== geracao) return;
      if (!pagina) break;
      acabou = pagina.length === 0;
      if (acabou) break;
      lista = [...pagina, ...lista];
    }
    montando = false;
    desenharTudo(ultimaLida);
    if (outra) entrar(chat);
  }

  /** Abre o canal num trecho antigo, com uma mensagem destacada. */
  function abrirEm(mensagens: readonly Mensagem[], alvoId: number): void {
    const outra = ehOutraConversa(mensagens);
    recomecar(mensagens);
    noPassado = true;
    if (outra) entrar(chat);
    desenharTudo(null);
    grudado = false;
    destacar(alvoId);
    refrescar();
  }

  function esqueleto(): void {
    if (!comEsqueleto) entrar(chat);
    recomecar([]);
    comEsqueleto = true;
    botaoDescer.hidden = true;
    chat.replaceChildren(desenharEsqueleto(), pe);
  }

  /** Põe o passado acima do que está na tela, sem que nada na tela saia do lugar. */
  async function carregarMais(): Promise<void> {
    const primeira = lista[0];
    if (!primeira || carregando || acabou || montando) return;
    const vez = geracao;
    carregando = true;
    const pagina = await carregarAntes(primeira).catch(() => null);
    if (vez !== geracao) return;
    carregando = false;
    if (!pagina) return;
    acabou = pagina.length === 0;
    if (acabou) return;

    const referencia = elementoDe((lista[1] ?? lista[0])?.id);
    const antes = referencia?.getBoundingClientRect().top ?? 0;
    const topo = lista[0];
    const elementoDoTopo = elementoDe(topo?.id);
    if (topo && elementoDoTopo && elementoDoTopo !== referencia && !elementoDoTopo.previousElementSibling) {
      elementoDoTopo.replaceWith(desenhar(topo, pagina.at(-1)));
    }
    chat.querySelector('.chat-vazio')?.remove();
    chat.prepend(...pagina.map((m, posicao) => desenhar(m, pagina[posicao - 1])));
    lista = [...pagina, ...lista];
    if (referencia) rolarPara(chat.scrollTop + referencia.getBoundingClientRect().top - antes);
  }

  /** Redesenha a mensagem de uma posição, agrupada com o que está logo acima dela na tela. */
  function redesenhar(posicao: number): void {
    const m = lista[posicao];
    const elemento = elementoDe(m?.id);
    if (!m || !elemento) return;
    const anterior = ehMensagem(elemento.previousElementSibling) ? lista[posicao - 1] : undefined;
    const comFoco = [...elemento.querySelectorAll<Element>('button')].indexOf(document.activeElement ?? chat);
    const novo = desenhar(m, anterior, 'estatica');
    elemento.replaceWith(novo);
    // Quem reage pelo teclado continua no mesmo botão.
    novo.querySelectorAll('button')[comFoco]?.focus({ preventScroll: true });
  }

  /** Muda o que está na tela; quem lia o fim continua lendo o fim. */
  function mantendoOFim(mudar: () => void): void {
    const estava = grudado;
    mudar();
    if (estava && !montando) descer();
  }

  function aplicar(mudanca: Mudanca): void {
    const antes = lista;
    lista = mudanca(antes);
    const mudadas = lista.flatMap((m, posicao) => (m === antes[posicao] ? [] : [posicao]));
    if (mudadas.length > 0) mantendoOFim(() => mudadas.forEach(redesenhar));
  }

  function adicionar(m: Mensagem, { minha = false } = {}): void {
    if (lista.some(({ id }) => id === m.id)) return;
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
    lista = chegou(m)(lista);
    if (montando) return;
    // Antes da primeira só havia o vazio ou o esqueleto.
    if (lista.length === 1) chat.replaceChildren(pe);
    comEsqueleto = false;
    const posicao = lista.indexOf(m);
    const seguinte = elementoDe(lista[posicao + 1]?.id);
    (seguinte ?? pe).before(desenhar(m, lista[posicao - 1], 'msg-nova'));
    if (seguinte) redesenhar(posicao + 1);
    const agora = Date.now();
    // Numa rajada, uma animação por mensagem nunca chegaria ao fim.
    const rajada = agora - chegouEm < ROLAGEM_SUAVE_MS;
    chegouEm = agora;
    if (minha || grudado) grudar(!rajada);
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
    mantendoOFim(() => {
      const elemento = elementoDe(id);
      const [acima, abaixo] = [elemento?.previousElementSibling, elemento?.nextElementSibling];
      elemento?.remove();
      if (acima?.matches('.chat-novas') && !ehMensagem(abaixo)) acima.remove();
      redesenhar(posicao);
      for (const resposta of respostas) redesenhar(lista.findIndex((m) => m.id === resposta));
      if (lista.length === 0 && !montando) pe.before(vazio());
    });
  }

  function destacar(id: number): boolean {
    const elemento = elementoDe(id);
    if (!elemento) return false;
    elemento.scrollIntoView({ block: 'center', behavior: semMovimento() ? 'instant' : 'smooth' });
    elemento.classList.remove('destaque');
    // Ler uma medida aplica a troca de classe, e um segundo clique pisca de novo.
    void elemento.offsetWidth;
    elemento.classList.add('destaque');
    setTimeout(() => elemento.classList.remove('destaque'), DESTAQUE_MS);
    return true;
  }

  chat.addEventListener(
    'scroll',
    () => {
      const { scrollTop, scrollHeight, clientHeight } = chat;
      const descendo = scrollTop >= ultimoTopo;
      ultimoTopo = scrollTop;
      if (montando) return;
      // A própria rolagem suave, que numa rajada ou numa máquina ocupada demora. Subir é da pessoa.
      if (Date.now() < suaveAte && descendo) {
        suaveAte = Date.now() + ROLAGEM_SUAVE_MS;
        return;
      }
      grudado = scrollTop === alvo || scrollHeight - scrollTop - clientHeight < FOLGA;
      refrescar();
      if (scrollTop < PERTO_DO_TOPO) carregarMais();
    },
    { passive: true },
  );
  const aoVoltarParaAJanela = () => {
    if (grudado && !montando) lerAteOFim();
  };
  window.addEventListener('focus', aoVoltarParaAJanela);
  document.addEventListener('visibilitychange', aoVoltarParaAJanela);
  // Imagens e selos que terminam de carregar crescem; quem lia o fim continua no fim.
  for (const evento of ['load', 'loadedmetadata']) {
    chat.addEventListener(evento, () => mantendoOFim(() => {}), true);
  }

  return {
    abrir,
    abrirEm,
    esqueleto,
    adicionar,
    atualizar: (m: Mensagem) => aplicar(mudou(m)),
    reagiram: (id: number, reacoes: GrupoDeReacao[]) => aplicar(reagiram(id, reacoes)),
    remover,
    destacar,
    /** Tira a barra de novas e vai ao fim; falso quando não havia nada a fazer. */
    esc(): boolean {
      const barra = barraDeNovas();
      if (!barra && grudado && !noPassado) return false;
      barra?.remove();
      aoPedirParaDescer();
      return true;
    },
    mensagem: (id: number) => lista.find((m) => m.id === id) ?? null,
    /** As últimas mensagens na tela; nada num trecho antigo ou enquanto a conversa abre. */
    ultimas: (quantas: number) => (noPassado || montando || comEsqueleto ? null : lista.slice(-quantas)),
    ultimaDe: (usuarioId: string) => lista.findLast((m) => m.usuario_id === usuarioId) ?? null,
  };
}

export type ControleDoChat = ReturnType<typeof controleChat>;
