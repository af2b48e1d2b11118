import type {
  AppComSom,
  Avisos,
  Bytes,
  EstadoDaSobreposicao,
  EventoDoBaixador,
  PedidoDeMusica,
  PedidoDeNotificacao,
} from '../desktop/ponte.ts';
import type { JanelaDeJogo } from '../native/procaudio/index.ts';
import type { MusicaOuvindo } from '../shared/protocolo/registros.ts';

/**
 * O que a abertura (`main.ts`) e as pontes esperam de cada parte do aplicativo. Só `main.ts` e `pontes/` carregam o
 * Electron: o resto recebe dele o que usa, e dos tipos dele basta um `Pick<…>`.
 */

/** Uma linha no registro do aplicativo. Objetos vão em JSON ou texto. */
export type Log = (...partes: unknown[]) => void;

/** Uma janela com página do disco: o arquivo dela e o programa que lhe põe a ponte. */
export interface Pagina {
  pagina: string;
  ponte: string;
}

/**
 * Fala com a página de uma ponte. O canal tem o nome do membro que ouve: para a janela por cima do jogo,
 * `webContents.send('aoEstado', estado)`.
 */
export type Avisar<Ponte> = <Nome extends keyof Avisos<Ponte>>(
  nome: Nome,
  ...dado: Avisos<Ponte>[Nome] extends void ? [] : [dado: Avisos<Ponte>[Nome]]
) => void;

/** `jogos.ts` */
export interface JogoNaTela extends JanelaDeJogo {
  nome: string;
}
export interface DetectorDeJogos {
  disponivel: boolean;
  /** O da frente primeiro. */
  listar(): JogoNaTela[];
}

/** `spotify.ts` */
export interface DetectorDeSpotify {
  disponivel: boolean;
  atual(): MusicaOuvindo | null;
}

/** `sobreposicao.ts` */
export interface Sobreposicao {
  /** `null` quando não há página que o diga: é como fora da voz. */
  definirEstado(estado: EstadoDaSobreposicao | null): void;
  alternarEdicao(): void;
  sairDaEdicao(): void;
  notificar(aviso: Pick<PedidoDeNotificacao, 'titulo' | 'corpo'>): void;
  visivel(): boolean;
  destruir(): void;
}

/** `audio-linux.ts` */
export interface AudioLinux {
  disponivel(): Promise<boolean>;
  listar(proprios?: number[]): Promise<AppComSom[]>;
  /** Devolve o que encerra a captura. Os processos do aplicativo mudam: pergunta-se a cada busca. */
  iniciar(
    app: Pick<AppComSom, 'chave' | 'nome' | 'pid'>,
    aoDados: (dados: Bytes) => void,
    proprios: () => number[],
  ): () => void;
}

/** `baixador-musica.ts` */
export interface BaixadorDeMusica {
  /** O que acontece chega por `aoEvento`; nunca rejeita. */
  baixar(pedido: PedidoDeMusica, aoEvento: (evento: EventoDoBaixador) => void): void;
  cancelar(pedido: string): void;
  /** O aplicativo está saindo, talvez já: nenhum processo fica para trás. */
  encerrar(): void;
}

/** `updater.ts` */
export interface Updater {
  /** `atualizando`: o aplicativo já está saindo para instalar, e nenhuma janela se abre. */
  verificarNoInicio(): Promise<'atualizando' | 'em-dia' | 'pulado'>;
  iniciarVerificacaoPeriodica(aoPronta: (versao: string) => void): Promise<void>;
  instalarAgora(): boolean;
  verificarManualmente(): Promise<void>;
}
