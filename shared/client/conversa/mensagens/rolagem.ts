import { semMovimento } from '../../ui/index.ts';

/** A distância do fim que ainda conta como fim. Pequena, para que nada fora da vista passe por lido. */
const FOLGA = 80;
/** Perto assim do topo, as mensagens mais antigas já vêm. */
const PERTO_DO_TOPO = 400;
const SUAVE_MS = 450;

export interface OpcoesDaRolagem {
  /** Enquanto a conversa se monta, a posição não quer dizer nada. */
  montando: () => boolean;
  /** A pessoa foi para outro ponto, ou a conversa voltou ao fim. */
  aoMudar: () => void;
  aoChegarAoTopo: () => void;
}

/** O lugar da conversa em que se está: quem lê o fim continua nele, e quem lê o passado não sai do lugar. */
export function criarRolagem(chat: HTMLElement, { montando, aoMudar, aoChegarAoTopo }: OpcoesDaRolagem) {
  let noFim = true;
  /** Onde a própria página deixou a rolagem: estar ali é estar no fim, mesmo que algo tenha crescido depois. */
  let alvo = -1;
  let suaveAte = 0;
  let ultimoTopo = 0;
  let desceuEm = 0;
  /** A janela mudou de tamanho neste quadro. */
  let daJanela = false;

  /** O que falta à rolagem, que só para em pixels inteiros: somado a cada cartão que chega, tiraria a pessoa do lugar. */
  let resto = 0;

  const rolarPara = (topo: number) => chat.scrollTo({ top: topo, behavior: 'instant' });

  function descer(anima = false): void {
    noFim = true;
    const fim = chat.scrollHeight - chat.clientHeight;
    suaveAte = anima ? Date.now() + SUAVE_MS : 0;
    if (anima) chat.scrollTo({ top: fim, behavior: 'smooth' });
    else rolarPara(fim);
    // Lido de volta: com a tela ampliada, a posição alcançada não é a pedida.
    alvo = anima ? fim : chat.scrollTop;
    aoMudar();
  }

  const continuarNoFim = () => {
    if (noFim && !montando()) descer();
  };

  /** Muda a conversa em volta de uma mensagem, que continua no mesmo ponto da tela. */
  function mudarEmVolta(id: number | string | undefined, mudar: () => void): void {
    const topo = () => chat.querySelector(`[data-msg-id="${id}"]`)?.getBoundingClientRect().top;
    const antes = topo();
    mudar();
    const depois = topo();
    if (antes === undefined || depois === undefined) return;
    const certo = chat.scrollTop + depois - antes + resto;
    rolarPara(certo);
    resto = (certo - chat.scrollTop) % 1;
  }

  /** A primeira mensagem que começa dentro da tela. */
  function primeiraVisivel(): string | undefined {
    const { top } = chat.getBoundingClientRect();
    const mensagens = [...chat.querySelectorAll<HTMLElement>('[data-msg-id]')];
    return mensagens.find((mensagem) => mensagem.getBoundingClientRect().top >= top)?.dataset.msgId;
  }

  /** Muda o que está na tela. Quem lia o fim continua no fim, e quem lia o passado não sai do lugar. */
  function mudar(fazer: () => void): void {
    if (!noFim) {
      mudarEmVolta(primeiraVisivel(), fazer);
      return;
    }
    fazer();
    continuarNoFim();
  }

  const chegando: (() => void)[] = [];
  /** O que uma mensagem ganha depois de desenhada. O que chega junto acerta a tela uma vez só. */
  function crescer(fazer = () => {}): void {
    if (chegando.push(fazer) > 1) return;
    requestAnimationFrame(() =>
      mudar(() => {
        for (const um of chegando.splice(0)) um();
      }),
    );
  }

  chat.addEventListener(
    'scroll',
    () => {
      const { scrollTop, scrollHeight, clientHeight } = chat;
      const descendo = scrollTop >= ultimoTopo;
      ultimoTopo = scrollTop;
      if (montando() || daJanela) return;
      // A própria rolagem suave, que numa rajada ou numa máquina ocupada demora. Subir é da pessoa.
      if (Date.now() < suaveAte && descendo) {
        suaveAte = Date.now() + SUAVE_MS;
        return;
      }
      noFim = scrollTop === alvo || scrollHeight - scrollTop - clientHeight < FOLGA;
      aoMudar();
      if (scrollTop < PERTO_DO_TOPO) aoChegarAoTopo();
    },
    { passive: true },
  );
  // Imagens e selos crescem quando terminam de carregar, e a caixa de texto cresce com o que se escreve nela.
  for (const evento of ['load', 'loadedmetadata']) chat.addEventListener(evento, () => noFim && crescer(), true);
  new ResizeObserver(continuarNoFim).observe(chat);
  // O palco acompanha a janela: a conversa cresce e encolhe no mesmo quadro, e a rolagem se move sem ninguém mexer nela.
  window.addEventListener('resize', () => {
    if (!noFim || daJanela) return;
    daJanela = true;
    requestAnimationFrame(() => {
      daJanela = false;
      continuarNoFim();
    });
  });

  return {
    noFim: () => noFim,
    descer: () => descer(),
    /** Acompanha uma mensagem que chegou. Numa rajada, uma animação para cada uma nunca chegaria ao fim. */
    acompanhar(): void {
      const agora = Date.now();
      const rajada = agora - desceuEm < SUAVE_MS;
      desceuEm = agora;
      descer(!rajada && !semMovimento());
    },
    mudarEmVolta,
    mudar,
    crescer,
    /** Para num ponto do passado. */
    irPara(topo: number): void {
      noFim = false;
      alvo = -1;
      rolarPara(topo);
      aoMudar();
    },
  };
}
