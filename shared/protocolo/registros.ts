import type { NivelDeDoador } from '../regras/doadores.ts';

/**
 * Os registros que servidor e páginas trocam. Colunas do banco vêm em snake_case, campos calculados em
 * camelCase, e as duas formas fazem parte do protocolo. O que falta vai como `null`: `undefined` some do JSON.
 */

export type StatusDePresenca = 'online' | 'ocupado' | 'ausente' | 'offline';
export type StatusEscolhido = 'online' | 'ocupado' | 'ausente' | 'invisivel';
export type Papel = 'dono' | 'admin' | 'membro';
export type ZeroOuUm = 0 | 1;

/** O que qualquer outra pessoa pode saber de uma conta. */
export interface PessoaPublica {
  id: string;
  usuario: string;
  codigo: string | null;
  cor: string;
  avatar: string | null;
  capa: string | null;
  fundo: string | null;
  xp: number;
  doador: number;
  fundador: boolean;
  steam: boolean;
  steamTag: boolean;
  parceiro: boolean;
  bio: string | null;
}

/** O registro de uma conta como só ela mesma vê. */
export interface ContaPropria {
  id: string;
  usuario: string;
  codigo: string | null;
  cor: string;
  email: string;
  avatar: string | null;
  capa: string | null;
  somEntrada: string | null;
  status: StatusEscolhido;
  xp: number;
  vozSegundos: number;
  fundo: string | null;
  bio: string | null;
  atividadeVisivel: boolean;
  doou: boolean;
  doadorTag: boolean;
  doadorNivel: number;
  doadorCentavos: number;
  admin: boolean;
  fundador: boolean;
  nomeCompleto: string | null;
  nascimento: string | null;
  cadastroIncompleto: boolean;
  steam: boolean;
  steamConta: { id: string; nome: string | null } | null;
  steamTag: boolean;
  parceiro: boolean;
  feedbacksNovos: number;
  especiais: string[];
  presentesNovos: { fundo: string; de: string }[];
  lojaNovidades: string[];
  /** A doação que chegou, enquanto não se agradeceu por ela. */
  porAgradecer: DoacaoConfirmada | null;
  evento: ProgressoDoEvento | null;
  pontos: number;
}

export interface LinhaDaSala {
  id: string;
  nome: string;
  dono_id: string;
  cor: string;
  criado_em: number;
  icone: string | null;
  tipo: 'sala' | 'dm';
  publica: ZeroOuUm;
  descricao: string | null;
}

/** Uma sala na lista de quem participa dela. */
export interface Sala {
  id: string;
  nome: string;
  cor: string;
  icone: string | null;
  dono_id: string;
  criado_em: number;
  papel: Papel;
  membros: number;
  silenciada: ZeroOuUm;
}

export interface Membro {
  id: string;
  /** O apelido nesta sala, ou o nome da conta. */
  usuario: string;
  nome_conta: string;
  apelido: string | null;
  codigo: string | null;
  cor: string;
  avatar: string | null;
  capa: string | null;
  fundo: string | null;
  xp: number;
  vozSegundos: number;
  bio: string | null;
  doador: number;
  papel: Papel;
  entrou_em: number;
  cor_cargo: string | null;
  steam: boolean;
  steamTag: boolean;
  parceiro: boolean;
  cargos: string[];
  fundador: boolean;
  bot: boolean;
}

export interface LinhaDeCanal {
  id: string;
  sala_id: string;
  nome: string;
  tipo: 'texto' | 'voz';
  posicao: number;
  criado_em: number;
  categoria_id: string | null;
  criado_por: string | null;
  ver_restrito: ZeroOuUm;
  acesso_restrito: ZeroOuUm;
  escrita_restrita: ZeroOuUm;
  topico_de: string | null;
}

export interface AcessoAoCanal {
  ver: boolean;
  acessar: boolean;
  escrever: boolean;
  gerenciar: boolean;
}

export interface RegrasDoCanal {
  verRestrito: boolean;
  acessoRestrito: boolean;
  escritaRestrita: boolean;
  ver: string[];
  acessar: string[];
  escrever: string[];
}

/** Um canal como uma pessoa o vê. */
export interface Canal {
  id: string;
  sala_id: string;
  nome: string;
  tipo: 'texto' | 'voz';
  posicao: number;
  criado_em: number;
  categoria_id: string | null;
  privado: boolean;
  restrito: boolean;
  somenteLeitura: boolean;
  topico_de: string | null;
  bloqueado: boolean;
  podeEscrever: boolean;
  gerenciar: boolean;
  /** Só para quem gerencia o canal. */
  regras?: RegrasDoCanal;
}

export interface Categoria {
  id: string;
  sala_id: string;
  nome: string;
  posicao: number;
}

/** A categoria guardada, como a resposta de quem a cria ou renomeia. */
export interface LinhaDeCategoria extends Categoria {
  criado_em: number;
}

export interface Cargo {
  id: string;
  nome: string;
  cor: string | null;
  separar: ZeroOuUm;
  permissoes: number;
  posicao: number;
  membros: number;
}

/** O cargo guardado, como a resposta de quem o cria ou edita. */
export interface LinhaDeCargo extends Omit<Cargo, 'membros'> {
  sala_id: string;
  criado_em: number;
}

/** A recusa de uma mensagem cujo arquivo já saiu do servidor: quem ainda o tem manda de novo. */
export const ANEXO_SUMIU = 'Anexo não encontrado.';

/** Quanto do texto original uma resposta mostra. */
export const TRECHO_RESPOSTA = 140;

export interface ResumoDaResposta {
  id: number;
  usuario_id: string;
  usuario: string;
  cor: string;
  avatar: string | null;
  texto: string;
  anexo: boolean;
}

export interface GrupoDeReacao {
  emoji: string;
  usuarios: { id: string; usuario: string }[];
}

export interface Enquete {
  opcoes: { texto: string; votos: string[] }[];
  multipla: boolean;
  terminaEm: number;
}

/** Uma mensagem de chat; a única forma em que ela sai do servidor. */
export interface Mensagem {
  id: number;
  sala_id: string;
  canal_id: string;
  texto: string;
  criado_em: number;
  editado_em: number | null;
  resposta_id: number | null;
  fixada_em: number | null;
  encaminhada: boolean;
  usuario_id: string;
  usuario: string;
  cor: string;
  avatar: string | null;
  fundo: string | null;
  doador: number;
  /** Um número aqui; em `Membro` e `PessoaPublica` o campo de mesmo nome é booleano. */
  steamTag: ZeroOuUm;
  parceiro: boolean;
  cor_cargo: string | null;
  anexo_id: string | null;
  anexo_nome: string | null;
  anexo_tipo: string | null;
  anexo_tamanho: number | null;
  anexo_expirado: number | null;
  figurinha: { id: string; nome: string | null; tipo: string | null } | null;
  resposta: ResumoDaResposta | null;
  reacoes: GrupoDeReacao[];
  enquete: Enquete | null;
  fundador: boolean;
  bot: boolean;
}

export interface MusicaOuvindo {
  artista: string;
  titulo: string;
}

/** Alguém num canal de voz, por conexão. O id da conexão é para onde vai a sinalização. */
export interface Participante {
  socketId: string;
  usuarioId: string;
  usuario: string;
  cor: string;
  avatar: string | null;
  canalId: string;
  mudo: boolean;
  surdo: boolean;
  afk: boolean;
  bot: boolean;
  desde: number;
}

/** O participante como a lista de voz da sala o mostra. */
export interface ParticipanteNaLista extends Participante {
  /** Vê a tela de alguém agora; câmeras não contam. */
  assistindo: boolean;
}

/** A imagem de um jogo, e as que servem se ela faltar. */
export interface CapaDeJogo {
  /** A larga: a da loja, um ícone ou um logotipo. */
  url: string;
  /** A que fica em pé. Nem todo jogo tem a sua. */
  capa: string | null;
  alt: string | null;
  /** O nome oficial, quando não é o que se perguntou. */
  nome: string | null;
}

export interface JogoSteam {
  appid: number;
  nome: string;
  minutos: number;
  minutos2Semanas: number;
  ultimaVez: number | null;
  imagem: string;
  icone: string | null;
  /** Tem conquistas que se podem mostrar. */
  conquistas: boolean;
}

export interface InsigniaSteam {
  id: number | null;
  appid: number | null;
  nome: string;
  imagem: string | null;
  nivel: number;
  xp: number;
  laminada: boolean;
  em: number | null;
}

/** O que a Steam deixa ver de alguém; o que é privado lá vem como nada. */
export interface PerfilSteam {
  steamId: string;
  nome: string;
  avatar: string | null;
  url: string;
  pais: string | null;
  criadoEm: number | null;
  jogandoAgora: { nome: string; appid: number | null } | null;
  publico: boolean;
  nivel: number | null;
  insignias: { total: number; xp: number; xpProximoNivel: number; lista: InsigniaSteam[] } | null;
  jogos: { total: number; minutosTotal: number; lista: JogoSteam[] } | null;
  recentes: JogoSteam[];
  capturasUrl: string;
  insigniasUrl: string;
}

export interface ConquistaSteam {
  id: string;
  nome: string;
  descricao: string;
  icone: string | null;
  feita: boolean;
  em: number | null;
}

/** As conquistas de uma pessoa num jogo: primeiro as feitas, das mais novas às mais antigas. */
export interface ConquistasSteam {
  jogo: string;
  total: number;
  feitas: number;
  lista: ConquistaSteam[];
}

/** Um jogo da lista do perfil. */
export interface AtividadeRecente {
  jogo: string;
  ultimaVez: number;
  minutos: number;
}

export interface Transmissao {
  id: string;
  salaId: string;
  canalId: string | null;
  usuarioId: string;
  tipo: 'tela' | 'camera';
  titulo: string;
  fonte: string;
  espectadores: number;
  criadoEm: number;
}

export interface ResumoDeNotificacao {
  salaId: string;
  sala: { nome: string; tipo: 'sala' | 'dm'; icone: string | null };
  canal: { id: string; nome: string } | null;
  mensagem: { id: number; usuario_id: string; usuario: string; cor: string; avatar: string | null; texto: string };
}

export interface Figurinha {
  id: string;
  nome: string;
  tipo: string;
  animada: boolean;
}

/** Um som da sala, que qualquer pessoa num canal de voz dela toca para todas. */
export interface Som {
  id: string;
  nome: string;
  emoji: string;
  tipo: string;
  criadoEm: number;
}

/** O cartão de um link. */
export interface Previa {
  url: string;
  tipo: 'site' | 'imagem' | 'youtube';
  titulo: string | null;
  descricao: string | null;
  imagem: string | null;
  site: string;
  cor: string | null;
  /** A imagem vai embaixo do cartão, e não ao lado. */
  grande: boolean;
  /** O canal, só num vídeo. */
  autor?: string | null;
  videoId?: string;
}

/** Onde alguém está como doador. Cada `faltam` é em centavos, e nunca menor que a menor doação. */
export interface ResumoDoDoador {
  centavos: number;
  nivel: number;
  proximo: (NivelDeDoador & { faltam: number }) | null;
  mes: {
    centavos: number;
    /** A partir de 1; `null` para quem não doou neste mês. */
    posicao: number | null;
    /** Quem está logo acima. */
    paraPassar: { usuario: string; faltam: number } | null;
  };
}

/** Uma doação que chegou, ou várias de uma vez, e o que ela mudou. */
export interface DoacaoConfirmada {
  centavos: number;
  nivelAntes: number;
  nivel: number;
  pontos: number;
  resumo: ResumoDoDoador;
}

/** Um item da loja, ou o ajuste de um dragão de fábrica. As páginas o juntam ao catálogo com `registrarItensLoja`. */
export interface ItemDaLoja {
  id: string;
  nome: string;
  descricao: string;
  cor: string;
  faisca: string;
  preco: number;
  aVenda: boolean;
  /** Só o nome do arquivo; `null` num dragão de fábrica. */
  arte: string | null;
}

/** Um evento de temporada: quem fica `minutos` em voz entre o começo e o fim ganha a borda `premio`. */
export interface Evento {
  id: string;
  nome: string;
  descricao: string;
  inicio: number;
  fim: number;
  minutos: number;
  premio: string;
  ativo: boolean;
  icone: string;
  cor: string;
  cor2: string;
  enfeite: string;
}

export interface PremioDoEvento {
  /** O nome do evento. */
  evento: string;
  premio: string;
  icone: string;
}

/** O que uma conta sabe dos eventos. */
export interface ProgressoDoEvento {
  evento: Evento | null;
  progresso: { segundos: number; concluido: boolean } | null;
  /** O próximo a começar, só quando nenhum está rolando. */
  proximo: Evento | null;
  /** Os ganhos e ainda não vistos, na ordem em que vieram. */
  premiosNovos: PremioDoEvento[];
}

/** O começo de um intervalo, e quantas pessoas estiveram online ao mesmo tempo nele. */
export type PicoDoIntervalo = [inicio: number, online: number];

/** Os números públicos da página inicial: só totais, nunca um nome. */
export interface ResumoDeEstatisticas {
  online: number;
  emVoz: number;
  transmissoes: number;
  usuarios: number;
  contasUltimos30Dias: number;
  /** A mais antiga primeiro; a última é a de hoje. */
  contasPorDia: number[];
  downloads: number;
  mensagens24h: number;
  horasDeCall: number;
  picoOnline: number;
  picoOnlineEm: number | null;
  pico24h: number;
  ultimas24h: PicoDoIntervalo[];
  semana: PicoDoIntervalo[];
  atualizadoEm: number;
}
