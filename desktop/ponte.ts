import type { MusicaOuvindo } from '../shared/protocolo/registros.ts';
import type { ConfigDaSobreposicao } from '../shared/regras/sobreposicao.ts';

/**
 * O que a casca do aplicativo oferece às páginas, e nada mais do computador: um objeto para cada janela, posto antes
 * dos programas dela. A casca o cumpre inteiro; a página pergunta por cada parte antes de usá-la.
 *
 * Um membro `aoX` inscreve um ouvinte para sempre: uma vez por página, nunca por conexão. Os outros perguntam à casca,
 * ou só lhe dizem algo, quando nada devolvem.
 */

/** A janela principal. */
export interface DesktopStream {
  plataforma: { linux: boolean; wayland: boolean };
  getAppVersion(): Promise<string>;
  /** Desde o último toque em qualquer programa; 0 quando o sistema não diz. */
  ociosoSegundos(): Promise<number>;
  /** Sem tipos, telas e janelas; cada miniatura custa uma captura. Recusa quando o sistema não as lista. */
  listSources(opcoes?: { tipos?: TipoDeFonte[]; miniaturas?: boolean }): Promise<FonteDeCaptura[]>;
  listDisplays(): Promise<Monitor[]>;
  /** Procura uma versão nova e conta o resultado numa janela do sistema. */
  checkForUpdates(): Promise<void>;
  /** Só `http` e `https`; `false` é um endereço recusado. */
  abrirExterno(url: string): Promise<boolean>;
  /** Recusa quando o arquivo escolhido não se deixa ler. */
  escolherImagem(): Promise<(Imagem & { nome: string }) | null>;
  aoAtualizacaoPronta: Ouvir<{ versao: string }>;
  /** `false` quando não há o que instalar; senão o aplicativo fecha e volta sozinho. */
  instalarAtualizacao(): Promise<boolean>;
  /**
   * O token de quem entrou. A casca o põe nas imagens, nos vídeos e nos sons que esta página pede ao site, e o esquece
   * quando ela acaba.
   */
  usarToken(token: string | null): Promise<void>;

  link: {
    /** O link que abriu o aplicativo: quem pergunta fica com ele. */
    pendente(): Promise<AlvoDeLink | null>;
    aoReceber: Ouvir<AlvoDeLink>;
  };
  janela: {
    minimizar(): void;
    /** Vai e volta. */
    maximizar(): void;
    /** Esconde na bandeja: o aplicativo continua. */
    fechar(): void;
    mostrar(): void;
    maximizada(): Promise<boolean>;
    aoMudarEstado: Ouvir<boolean>;
  };
  /** A cada `aoPedir` a página responde `sair` ou `ficar`; calada por um minuto, o aplicativo sai. */
  saida: {
    aoPedir: Ouvir;
    sair(): void;
    ficar(): void;
  };
  notificacoes: {
    mostrar(pedido: PedidoDeNotificacao): void;
    aoClicar: Ouvir<AlvoDaConversa | null>;
    /** O total que a bandeja mostra. */
    naoLidas(total: number): void;
    naFrente(): Promise<boolean>;
    aoMudarFoco: Ouvir<boolean>;
  };
  atalhos: {
    /** O mapa inteiro, sempre: o que falta nele se solta. */
    aplicar(mapa: MapaDeAtalhos): Promise<ResultadoDosAtalhos>;
    /** Solta todos enquanto a pessoa grava uma combinação, e os toma de volta. */
    pausar(pausado: boolean): Promise<ResultadoDosAtalhos>;
    aoAcionar: Ouvir<{ acao: Exclude<AcaoDeAtalho, 'janela'> }>;
  };
  areaDeTransferencia: {
    /** Sempre um PNG. O texto copiado não passa por aqui. */
    imagem(): Promise<Imagem | null>;
    copiarImagem(dados: Bytes): Promise<boolean>;
    /** A imagem desenhada nesse ponto da página, em pixels de CSS. */
    copiarImagemNaTela(x: number, y: number): Promise<boolean>;
  };
  musica: {
    /** Responde logo; o que acontece com o pedido chega por `aoEvento`. */
    baixar(pedido: PedidoDeMusica): Promise<true>;
    cancelar(pedido: string): Promise<void>;
    aoEvento: Ouvir<EventoDoBaixador>;
  };
  sobreposicao: {
    estado(estado: EstadoDaSobreposicao): void;
  };
  spotify: {
    atual(): Promise<MusicaDoSpotify>;
    aoMudar: Ouvir<MusicaDoSpotify>;
  };
  jogo: {
    atual(): Promise<JogoAberto>;
    aoMudar: Ouvir<JogoAberto>;
  };
  inicio: {
    obter(): Promise<EstadoDoInicio>;
    definir(escolha: { ligado: boolean; minimizado: boolean }): Promise<EstadoDoInicio>;
  };
  /** O som de um programa só, no Linux. */
  audioLinux: {
    disponivel(): Promise<boolean>;
    listar(): Promise<AppComSom[]>;
    /** O número da captura; ela termina com a página, ou em `parar`. */
    iniciar(app: AppComSom): Promise<number | null>;
    parar(captura: number): Promise<void>;
    /** As amostras de `BlocoPcm` em bytes, partidas em qualquer lugar, até no meio de uma amostra. */
    aoDados: Ouvir<{ id: number; dados: Bytes }>;
  };
  /** O som de um programa só, no Windows. Responde na hora: o módulo mora no processo da página. */
  procAudio: {
    available: boolean;
    /** Por que o módulo não carregou. */
    error: string | null;
    /** 0 quando não se sabe. */
    pidForWindowId(fonte: string): number;
    fullscreenApps(): ProgramaEmTelaCheia[];
    /** O som do processo e dos que ele abriu. Sem o módulo, ou quando o sistema recusa, lança. */
    start(pid: number, opcoes: Partial<OpcoesDeSom>, onData: (bloco: BlocoPcm) => void): number;
    stop(captura: number): void;
  };
}

/** A janela por cima do jogo. */
export interface PonteDaSobreposicao {
  aoEstado: Ouvir<EstadoDaSobreposicao>;
  aoModo: Ouvir<{ editando: boolean; atalho: string }>;
  aoNotificacao: Ouvir<{ titulo: string; corpo: string }>;
  aoBoasVindas: Ouvir<{ atalho: string }>;
  /** Trava de novo, e o jogo volta a receber o mouse. */
  concluir(): void;
}

/** A janela que espera uma atualização. */
export interface PonteDaAtualizacao {
  aoProgresso: Ouvir<ProgressoDaAtualizacao>;
  /** Vazia quando não se sabe. */
  aoVersao: Ouvir<string>;
  aoInstalar: Ouvir;
}

declare global {
  /** Fora do aplicativo nenhuma existe, e um mais antigo pode não ter tudo. */
  interface Window {
    desktopStream?: Partial<DesktopStream>;
    sobreposicao?: PonteDaSobreposicao;
    atualizacao?: PonteDaAtualizacao;
  }
}

/** Inscreve quem ouve; o dado chega sozinho, sem o evento da casca. */
export type Ouvir<Dado = void> = (fazer: (dado: Dado) => void) => void;

/** Cada membro de uma ponte pelo caminho dele, como `janela.minimizar`. */
type Caminhos<Ponte> = {
  [Parte in keyof Ponte & string]: Ponte[Parte] extends (...dados: never[]) => unknown
    ? Parte
    : `${Parte}.${keyof Ponte[Parte] & string}`;
}[keyof Ponte & string];
type Membro<Ponte, Caminho> = Caminho extends `${infer Parte extends keyof Ponte & string}.${infer Nome}`
  ? Ponte[Parte][Nome & keyof Ponte[Parte]]
  : Ponte[Caminho & keyof Ponte];
type DeOuvir = `ao${string}` | `${string}.ao${string}`;
/** O que a ponte responde na própria página, sem perguntar à casca. */
type Diretos = `plataforma.${string}` | `procAudio.${string}`;

/** O que a casca avisa, pelo caminho de quem ouve: `{ 'jogo.aoMudar': JogoAberto, … }`. */
export type Avisos<Ponte> = {
  [Caminho in Extract<Caminhos<Ponte>, DeOuvir>]: Membro<Ponte, Caminho> extends Ouvir<infer Dado> ? Dado : never;
};

/** O que a página pede, pelo caminho do membro: `{ 'janela.minimizar': () => void, … }`. */
export type Pedidos<Ponte> = {
  [Caminho in Exclude<Caminhos<Ponte>, DeOuvir | Diretos>]: Membro<Ponte, Caminho>;
};

export type Bytes = Uint8Array<ArrayBuffer>;

export interface Imagem {
  /** Como `image/png`. */
  tipo: string;
  dados: Bytes;
}

export type TipoDeFonte = 'screen' | 'window';

export interface FonteDeCaptura {
  /** `screen:` e o número do monitor, ou `window:` e o da janela, com mais um `:` e número no fim. */
  id: string;
  name: string;
  isScreen: boolean;
  /** Uma imagem em `data:`, de até 320 × 180. */
  thumbnail: string | null;
  appIcon: string | null;
}

export interface Monitor {
  id: number;
  /** Em pixels lógicos, como `size`; vezes `scaleFactor`, os da tela. */
  bounds: { x: number; y: number; width: number; height: number };
  size: { width: number; height: number };
  scaleFactor: number;
}

/** Em pixels da tela. */
export interface Retangulo {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface ProgramaEmTelaCheia {
  pid: number;
  title: string;
  monitor: Retangulo;
}

export interface OpcoesDeSom {
  includeTree: boolean;
  sampleRate: number;
  channels: number;
}

/** Amostras de 16 bits a 48 kHz, esquerda e direita alternadas. De quem recebe, que pode passá-las adiante. */
export type BlocoPcm = Int16Array<ArrayBuffer>;

export interface AppComSom {
  /** O mesmo programa noutra lista: `pid:` e o processo, ou `nome:` e o nome. */
  chave: string;
  nome: string;
  /** 0 quando não se sabe. */
  pid: number;
  serials: number[];
}

export interface AlvoDeLink {
  tipo: 'convite';
  codigo: string;
}

export interface AlvoDaConversa {
  salaId: string;
  canalId: string | null;
}

export interface PedidoDeNotificacao {
  titulo: string;
  corpo: string;
  /** Volta em `aoClicar`. */
  alvo: AlvoDaConversa | null;
  /** Um PNG em `data:`; sem ele vai o ícone do aplicativo. */
  icone: string | null;
}

export type AcaoDeAtalho = 'mic' | 'surdo' | 'transmitir' | 'sair-voz' | 'janela';

/** Cada combinação como `Ctrl+Shift+M`. */
export type MapaDeAtalhos = Partial<Record<AcaoDeAtalho, string>>;

export interface ResultadoDosAtalhos {
  registrados: MapaDeAtalhos;
  /** Por que uma combinação foi recusada, no texto que a pessoa lê. */
  erros: Partial<Record<AcaoDeAtalho, string>>;
}

export interface EstadoDoInicio {
  suportado: boolean;
  /** Por que não, ou por que a última mudança falhou; vazio quando está tudo bem. */
  motivo: string;
  ligado: boolean;
  minimizado: boolean;
}

/** Sem jogo o nome é vazio. */
export interface JogoAberto {
  nome: string;
}

export interface MusicaDoSpotify {
  musica: MusicaOuvindo | null;
}

export interface PedidoDeMusica {
  pedido: string;
  consulta: string;
  /** A API e o token desta página, nunca os que vierem com o pedido. */
  apiUrl: string;
  token: string;
}

export type EventoDoBaixador =
  | { pedido: string; tipo: 'dados'; dados: MetadadosDaMusica }
  | { pedido: string; tipo: 'enviado' }
  | { pedido: string; tipo: 'erro'; erro: string };

/** Como o yt-dlp os conta: o que ele não sabe falta ou é nulo. O servidor os confere. */
export interface MetadadosDaMusica {
  id?: string | null;
  title?: string | null;
  /** Em segundos. */
  duration?: number | null;
  webpage_url?: string | null;
  uploader?: string | null;
  channel?: string | null;
  is_live?: boolean | null;
}

export interface EstadoDaSobreposicao {
  emVoz: boolean;
  canal: string;
  pessoas: PessoaNaSobreposicao[];
  aparencia: {
    avatar: 'grande' | 'pequeno';
    nomes: 'sempre' | 'falando' | 'nunca';
    pessoas: 'sempre' | 'falando';
  };
  config: ConfigDaSobreposicao;
}

export interface PessoaNaSobreposicao {
  sid: string;
  nome: string;
  cor: string;
  /** Uma imagem em `data:`: a janela por cima do jogo não fala com o servidor. */
  avatar: string | null;
  falando: boolean;
  mudo: boolean;
  surdo: boolean;
}

export interface ProgressoDaAtualizacao {
  percent: number;
  bytesPerSecond: number;
  transferred: number;
  total: number;
}
