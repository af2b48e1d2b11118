import { semMovimento } from '../../ui/index.ts';

/** A distância do fim que ainda conta como fim. Pequena, para que nada fora da vista passe por lido. */
const FOLGA = 80;
/** Perto assim do topo, as mensagens mais antigas já vêm. */
const PERTO_DO_TOPO = 400;
/** Uma rolagem que não anda por este tempo não anda mais. */
const SUAVE_MS = 450;

/** Uma mensagem, e a que distância do alto da conversa ela tem de ficar. */
interface Ancora {
  id: string;
  y: number;
}

export interface OpcoesDaRolagem {
  /** A pessoa foi para outro ponto, ou a conversa voltou ao fim. */
  aoMudar: () => void;
  /** O começo do que está carregado se vê, ou quase. `mexeu` é de quem o procura; sem isso, ele só apareceu. */
  aoChegarAoTopo: (mexeu: boolean) => void;
}

/**
 * O lugar da conversa em que se está: o fim dela, ou uma mensagem num ponto da tela. Mude o que mudar, é ele que fica.
 * Só a pessoa o troca: rolando, ou pedindo para ir a outro.
 */
export function criarRolagem(chat: HTMLElement, { aoMudar, aoChegarAoTopo }: OpcoesDaRolagem) {
  /** Nula é o fim da conversa, ou perto dele. */
  let ancora: Ancora | null = null;
  /** Quanto a pessoa deixou entre a tela e o fim, quando está perto dele. */
  let falta = 0;
  let subiuEm = 0;
  let noFim = true;
  /** A pessoa saiu do lugar em que a conversa se abriu. */
  let escolhido = false;
  /** Como a página deixou a rolagem: o que se move depois é da pessoa, a não ser que a tela tenha mudado de tamanho. */
  let [topo, largura, altura] = [0, 0, 0];
  /** O relógio da rolagem suave a caminho do lugar, e aonde ela vai dar; zero quando não há nenhuma. */
  let viagem = 0;
  let destino = 0;
  /** Quando acabou o último salto a uma mensagem: num computador ocupado, um resto dele ainda anda depois do fim. */
  let chegouEm = 0;

  const elementoDe = (id: string) => chat.querySelector<HTMLElement>(`[data-msg-id="${id}"]`);
  const yDe = (elemento: HTMLElement) => elemento.getBoundingClientRect().top - chat.getBoundingClientRect().top;
  const fim = () => Math.max(chat.scrollHeight - chat.clientHeight, 0);
  const ateOFim = () => Math.max(fim() - chat.scrollTop, 0);
  const pertoDoFim = () => ateOFim() < FOLGA;

  /** Onde a rolagem tem de estar para o lugar se ver. */
  function certo(): number {
    if (!ancora) return Math.max(fim() - falta, 0);
    const elemento = elementoDe(ancora.id);
    if (!elemento) return chat.scrollTop;
    // Numa tela que encolheu, ela ficaria de fora.
    const y = ancora.y < chat.clientHeight ? ancora.y : chat.clientHeight / 2;
    return Math.min(Math.max(chat.scrollTop + yDe(elemento) - y, 0), fim());
  }

  function assentar(mexeu = false): void {
    clearTimeout(viagem);
    viagem = 0;
    [topo, largura, altura] = [chat.scrollTop, chat.clientWidth, chat.clientHeight];
    aoMudar();
    // Escondida, a conversa não tem medidas.
    if (altura > 0 && topo < PERTO_DO_TOPO) aoChegarAoTopo(mexeu);
  }

  /** Uma rolagem suave só muda de rumo quando o lugar a que ela vai mudou mesmo: pedida de novo, pararia no meio. */
  function viajar(): void {
    const novo = certo();
    if (viagem === 0 || Math.abs(novo - destino) >= 1) chat.scrollTo({ top: novo, behavior: 'smooth' });
    destino = novo;
    clearTimeout(viagem);
    viagem = window.setTimeout(chegar, SUAVE_MS);
  }

  function rolar(): void {
    const novo = certo();
    // Uma rolagem suave a caminho só para quando outra a substitui.
    if (viagem !== 0 || Math.abs(novo - chat.scrollTop) >= 1) chat.scrollTo({ top: novo, behavior: 'instant' });
  }

  function chegar(): void {
    if (viagem !== 0 && ancora) chegouEm = Date.now();
    rolar();
    noFim = pertoDoFim();
    assentar();
  }

  /** Põe de novo na tela o lugar em que se está. */
  function acertar(): void {
    if (chat.clientHeight === 0) return;
    // Quem abriu a conversa e já a via até o fim continua a vê-lo quando o teclado, ou o palco, encolhe a tela.
    if (noFim && !escolhido && chat.clientHeight !== altura && fim() - certo() >= 1) ancora = null;
    if (viagem !== 0) viajar();
    else {
      rolar();
      if (ancora) noFim &&= pertoDoFim();
      assentar();
    }
  }

  function ir(nova: Ancora | null, suave = false): void {
    ancora = nova;
    falta = 0;
    noFim = nova === null;
    if (suave && !semMovimento() && Math.abs(certo() - chat.scrollTop) >= 1) {
      viajar();
      aoMudar();
    } else chegar();
  }

  /** A que fica parada quando a pessoa para aqui: a primeira que começa dentro da tela ou, se nenhuma começa, a que a enche. */
  function primeiraVisivel(): HTMLElement | undefined {
    const mensagens = [...chat.querySelectorAll<HTMLElement>('[data-msg-id]')];
    // A mais antiga muda de tamanho se passa a continuar a fala de outra, que ainda vem.
    let [de, ate] = [Math.min(1, mensagens.length), mensagens.length];
    while (de < ate) {
      const meio = (de + ate) >> 1;
      if (yDe(mensagens[meio] as HTMLElement) < 0) de = meio + 1;
      else ate = meio;
    }
    const primeira = mensagens[de];
    return primeira && yDe(primeira) < chat.clientHeight ? primeira : mensagens[de - 1];
  }

  function ancorar(em: HTMLElement | undefined): void {
    ancora = em ? { id: em.dataset.msgId ?? '', y: yDe(em) } : null;
    noFim = ancora === null;
    escolhido = !noFim;
  }

  /** A pessoa está aqui porque quis. */
  function ficar(): void {
    // Uma rolagem suave a caminho levaria a pessoa embora.
    if (viagem !== 0) chat.scrollTo({ top: chat.scrollTop, behavior: 'instant' });
    ancorar(pertoDoFim() ? undefined : primeiraVisivel());
    falta = ancora ? 0 : ateOFim();
    assentar(true);
  }

  function mudar(fazer: () => void): void {
    fazer();
    if (ancora && !elementoDe(ancora.id)) ficar();
    else acertar();
  }

  const chegando: (() => void)[] = [];
  /** O que uma mensagem ganha depois de desenhada. O que chega junto acerta a tela uma vez só. */
  function crescer(fazer: () => void): void {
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
      const outraTela = chat.clientWidth !== largura || chat.clientHeight !== altura;
      const andou = chat.scrollTop - topo;
      if (andou < 0 && !outraTela) subiuEm = Date.now();
      if (viagem === 0) {
        if (outraTela || Date.now() - chegouEm < SUAVE_MS) acertar();
        else if (andou !== 0) ficar();
        return;
      }
      topo = chat.scrollTop;
      // Enquanto a conversa desce para acompanhar o que chega, subir é da pessoa.
      if (!ancora && andou < 0 && !outraTela) ficar();
      else if (Math.abs(topo - destino) < 1) chegar();
      else viajar();
    },
    { passive: true },
  );
  /** No topo, e numa conversa que cabe na tela, o gesto não rola nada; e no meio de uma rolagem da página é ele que vale. */
  function sentir(gesto: Event): void {
    const sobe = gesto instanceof WheelEvent ? gesto.deltaY < 0 : gesto.type === 'touchmove';
    if (sobe) subiuEm = Date.now();
    chegouEm = 0;
    // O que cresceu neste quadro ainda não foi acertado, e não foi a pessoa que saiu do lugar.
    if (viagem === 0 && chat.scrollTop === topo) acertar();
    // A conversa que desce para acompanhar o que chega só para para quem sobe.
    if (sobe || viagem === 0 || ancora) ficar();
  }
  for (const gesto of ['wheel', 'touchmove', 'keydown']) chat.addEventListener(gesto, sentir, { passive: true });
  // A barra de rolagem é da própria conversa.
  chat.addEventListener('pointerdown', (gesto) => gesto.target === chat && sentir(gesto));

  // A tela muda de tamanho, e cada mensagem também: uma imagem ou uma letra que chega, um vídeo que diz a que veio.
  const medidas = new ResizeObserver(acertar);
  medidas.observe(chat);
  new MutationObserver((mudancas) => {
    for (const { addedNodes, removedNodes } of mudancas) {
      for (const no of removedNodes) if (no instanceof Element) medidas.unobserve(no);
      for (const no of addedNodes) if (no instanceof Element && no.isConnected) medidas.observe(no);
    }
  }).observe(chat, { childList: true });
  // O palco acompanha a janela: a conversa cresce e encolhe no mesmo quadro, e a rolagem se move com o tamanho de antes.
  window.addEventListener('resize', () => {
    altura = 0;
    requestAnimationFrame(acertar);
  });

  let desceuEm = 0;
  return {
    noFim: () => noFim,
    /** Se a conversa desce com uma mensagem que chega. Quem está saindo do fim não é puxado de volta a ele. */
    acompanha(): boolean {
      if (noFim && falta >= 1 && Date.now() - subiuEm < SUAVE_MS) ancorar(primeiraVisivel());
      return noFim;
    },
    /** A pessoa lê acima do fim, num ponto em que ela mesma se pôs. */
    lendoAcima: () => escolhido && !noFim,
    descer(): void {
      escolhido = false;
      ir(null);
    },
    /** Acompanha uma mensagem que chegou. Numa rajada, uma animação para cada uma nunca chegaria ao fim. */
    acompanhar(): void {
      const rajada = Date.now() - desceuEm < SUAVE_MS;
      desceuEm = Date.now();
      escolhido = false;
      ir(null, !rajada);
    },
    /** Abre a conversa com uma mensagem a esta distância do alto. */
    abrirEm(mensagem: HTMLElement, y: number): void {
      escolhido = false;
      ir({ id: mensagem.dataset.msgId ?? '', y });
    },
    /** Leva a pessoa até uma mensagem, que fica no meio da tela. */
    levarA(mensagem: HTMLElement, { suave }: { suave: boolean }): void {
      escolhido = true;
      const y = Math.max((chat.clientHeight - mensagem.offsetHeight) / 2, 0);
      ir({ id: mensagem.dataset.msgId ?? '', y }, suave);
    },
    /** A conversa se abre de novo: o lugar em que a pessoa estava só vale se ela o escolher outra vez. */
    largar(): void {
      escolhido = false;
    },
    /** Continua no lugar que a pessoa escolheu; falso quando ele não é nenhum, ou não está mais na conversa. */
    manter(): boolean {
      if (!escolhido || !ancora || !elementoDe(ancora.id)) return false;
      acertar();
      return true;
    },
    mudar,
    crescer,
  };
}
