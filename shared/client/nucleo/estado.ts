import type {
  ContaPropria,
  ItemDaLoja,
  MusicaOuvindo,
  ParticipanteNaLista,
  ProgressoDoEvento,
  StatusDePresenca,
  Transmissao,
} from '../../protocolo/registros.ts';
import type {
  ConversaDireta,
  ListaDeAmigos,
  PessoaComPresenca,
  ResumoDaComunidade,
  SalaNaTrilha,
} from '../../protocolo/rotas.ts';
import { type Permissao, tem } from '../../regras/permissoes.ts';
import type { CascaDaSala } from '../cache-salas.ts';

/** A chamada em que a pessoa está. Ela continua, qualquer que seja a tela. */
export interface Chamada {
  canalId: string | null;
  /** A sala desse canal, que pode não ser a da tela. */
  salaId: string | null;
  /** O canal em que ainda está entrando. */
  entrandoEm: string | null;
  /** A conexão caiu, e a volta é sozinha. */
  reconectando: boolean;
  mudo: boolean;
  surdo: boolean;
  /** O id desta conexão entre os participantes. */
  meuSocket: string | null;
  /** Quantas estão no canal, com ela. */
  pessoas: number;
}

export type AbaDoInicio = 'amigos' | 'comunidade';

/** O que a página mostra agora. Uma conversa direta é uma sala de duas pessoas. */
export interface Estado {
  eu: ContaPropria | null;
  salas: readonly SalaNaTrilha[];
  /** A sala que a pessoa pediu por último, na tela ou ainda a caminho. */
  pedida: string | null;
  /** A sala ou conversa aberta; nada no Início. */
  detalhe: CascaDaSala | null;
  canalAtual: string | null;
  presencas: Readonly<Record<string, StatusDePresenca>>;
  /** Pessoa → o jogo dela. */
  atividades: Readonly<Record<string, string>>;
  ouvindo: Readonly<Record<string, MusicaOuvindo>>;
  transmissoes: readonly Transmissao[];
  /** A loja, já junta ao catálogo de fundos: quem os mostra se desenha de novo quando ela muda. */
  itensDaLoja: readonly ItemDaLoja[];
  /** O evento de agora ou o próximo, e quanto a pessoa já fez nele. */
  evento: Readonly<ProgressoDoEvento>;
  /** O que a comunidade tem de novo para a pessoa, e o que ela pode lá. */
  comunidade: Readonly<ResumoDaComunidade>;
  /** A tela e a câmera desta pessoa, enquanto vão ao ar. */
  minhaTransmissao: Transmissao | null;
  minhaCamera: Transmissao | null;
  /** As transmissões abertas no palco, que continuam em qualquer tela. */
  assistindo: ReadonlySet<string>;
  /** Quem está em cada canal de voz da sala aberta. */
  vozes: Readonly<Record<string, readonly ParticipanteNaLista[]>>;
  chamada: Readonly<Chamada>;
  /** Quem está na chamada, com a pessoa. */
  naChamada: readonly ParticipanteNaLista[];
  /** As conexões que falam agora. Muda muitas vezes por segundo: nenhuma lista se refaz por isto. */
  falando: ReadonlySet<string>;
  /** A ida e volta da chamada; nada enquanto não se sabe. */
  latenciaMs: number | null;
  /** Mensagens por ler em todas as conversas que fazem barulho. */
  naoLidas: number;
  /** O que o Início mostra. */
  abaDoInicio: AbaDoInicio;
  /** Amigos, pedidos e bloqueios da pessoa; nada enquanto não se sabe. */
  amizades: Readonly<ListaDeAmigos<PessoaComPresenca>> | null;
  /** As conversas diretas que a pessoa não fechou, da mais nova à mais antiga, com o que há por ler em cada uma. */
  conversas: readonly ConversaDireta[] | null;
}

type Campo = keyof Estado;

/** O estado da página, as perguntas que todo mundo faz a ele, e quem se desenha quando ele muda. */
export function criarEstado() {
  const estado: Estado = {
    eu: null,
    salas: [],
    pedida: null,
    detalhe: null,
    canalAtual: null,
    presencas: {},
    atividades: {},
    ouvindo: {},
    transmissoes: [],
    itensDaLoja: [],
    evento: { evento: null, progresso: null, proximo: null, premiosNovos: [] },
    comunidade: { suspenso: false, moderador: false, denuncias: 0, avisos: 0 },
    minhaTransmissao: null,
    minhaCamera: null,
    assistindo: new Set(),
    vozes: {},
    chamada: {
      canalId: null,
      salaId: null,
      entrandoEm: null,
      reconectando: false,
      mudo: false,
      surdo: false,
      meuSocket: null,
      pessoas: 0,
    },
    naChamada: [],
    falando: new Set(),
    latenciaMs: null,
    naoLidas: 0,
    abaDoInicio: 'amigos',
    amizades: null,
    conversas: null,
  };
  const noQuadro: { campos: readonly Campo[]; desenhar: () => void }[] = [];
  const naHora: typeof noQuadro = [];
  const pendentes = new Set<() => void>();

  /** Presença e atividade chegam em rajadas, e cada uma redesenharia listas inteiras: um quadro as junta. */
  function agendar(desenhar: () => void): void {
    if (pendentes.size === 0) {
      requestAnimationFrame(() => {
        const deste = [...pendentes];
        // O que for pedido durante estes desenhos fica para o quadro seguinte.
        pendentes.clear();
        for (const pedido of deste) pedido();
      });
    }
    pendentes.add(desenhar);
  }

  function inscrever(lista: typeof noQuadro, observador: (typeof noQuadro)[number]): () => void {
    lista.push(observador);
    return () => {
      lista.splice(lista.indexOf(observador), 1);
      pendentes.delete(observador.desenhar);
    };
  }

  const canalAberto = () => estado.detalhe?.canais.find(({ id }) => id === estado.canalAtual) ?? null;

  return {
    estado: estado as Readonly<Estado>,
    /** O único lugar que muda o estado. */
    mudar(campos: Partial<Estado>): void {
      Object.assign(estado, campos);
      const toca = (observador: (typeof noQuadro)[number]) => observador.campos.some((campo) => campo in campos);
      for (const { desenhar } of naHora.filter(toca)) desenhar();
      for (const { desenhar } of noQuadro.filter(toca)) agendar(desenhar);
    },
    /** Quem mostra um destes campos se desenha uma vez no próximo quadro. Devolve como desistir. */
    observar: (campos: readonly Campo[], desenhar: () => void) => inscrever(noQuadro, { campos, desenhar }),
    /** Para o pouco que não espera: de uma aba ao fundo não vem quadro nenhum. */
    observarJa: (campos: readonly Campo[], fazer: () => void) => inscrever(naHora, { campos, desenhar: fazer }),

    euId: () => estado.eu?.id ?? null,
    salaAtual: () => estado.detalhe?.sala.id ?? null,
    /** O canal em que a pessoa está. Enquanto outra sala vem, o da tela já não é dela. */
    canalAtual: () => (estado.pedida === estado.detalhe?.sala.id ? estado.canalAtual : null),
    modo: () => (estado.detalhe === null ? 'inicio' : estado.detalhe.dm === null ? 'sala' : 'dm'),
    canalAberto,
    /** Se a pessoa pode escrever no que está aberto. */
    podeEscrever: () => (estado.detalhe?.dm ? !estado.detalhe.dm.bloqueada : canalAberto()?.podeEscrever !== false),
    statusDe: (usuarioId: string): StatusDePresenca => estado.presencas[usuarioId] ?? 'offline',
    estaMuda: (salaId: string) => estado.salas.some(({ id, silenciada }) => id === salaId && silenciada === 1),
    /** Só numa sala: numa conversa direta ninguém manda em nada. */
    posso: (permissao: Permissao) => estado.detalhe?.dm === null && tem(estado.detalhe.eu.permissoes, permissao),
  };
}

export type EstadoDaPagina = ReturnType<typeof criarEstado>;
