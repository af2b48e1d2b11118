import type { SalaNaTrilha } from '../../protocolo/rotas.ts';
import type { AvisoDoSistema } from '../notificacoes/mensagens.ts';
import type { MedidaDoPalco } from '../palco/altura.ts';
import type { DialogoDaTela } from '../transmissao/compartilhar.ts';

/** O que se faz numa chamada também com uma tecla, de fora da janela. */
export type AcaoDaChamada = 'mic' | 'surdo' | 'transmitir' | 'sair-voz';

/**
 * Tudo o que a página do navegador e a da janela do computador respondem de outro jeito. O resto é o mesmo código, e o
 * que só uma delas tem, ela mesma liga. Sem o que aqui é opcional, a página faz como num navegador.
 */
export interface Plataforma {
  /** O endereço do servidor, sem barra no fim. No navegador basta a raiz de onde a página veio. */
  servidor: string;
  /**
   * O token guardado por esta página; nada quando o cookie da sessão vai sozinho. Uma imagem, um vídeo ou um som se pede
   * pelo endereço, e aí quem o põe é o programa da janela.
   */
  token: () => string | null;
  /** A conversa a abrir quando a página começa; nada é o Início. */
  lugarInicial: () => string | null;
  /** Algo a abrir por cima da primeira tela, como `post` com o número de uma publicação. */
  pedidoInicial: (nome: string) => string | null;
  /** A conversa que passou para a tela; nada é o Início. */
  aoMudarDeLugar: (salaId: string | null, ehDm: boolean) => void;
  /** A sala que toma o lugar da aberta quando a pessoa a perde; nada é o Início. */
  lugarAoPerderSala: (restantes: readonly SalaNaTrilha[]) => string | null;
  mostrarNaoLidas: (total: number) => void;
  /** Onde está o código que recebe notificações com a página fechada. Só num navegador. */
  trabalhador?: string;
  /** Avisa pelo sistema, que não pergunta se pode. */
  notificar?: (aviso: AvisoDoSistema) => void;
  /** O que o "+" da trilha abre. */
  adicionarSala?: (portas: { criarSala: () => void; entrarPorConvite: () => void }, botao: HTMLElement) => void;
  /** Escolhe e captura uma tela. */
  dialogoDaTela?: () => Promise<DialogoDaTela>;
  medidaDoPalco?: MedidaDoPalco;
  /** De que programa é a janela da página, como a pessoa o conhece. */
  programa?: string;
  /** Onde espera o que se escreveu e ainda não foi; senão, na aba do navegador, que acaba com ela. */
  rascunhos?: () => Storage;
  /** O que um botão da chamada diz de si, com a tecla que faz o mesmo. */
  comAtalho?: (dica: string, acao: AcaoDaChamada) => string;
  /** Há quantos segundos ninguém mexe no computador. */
  ociosoDoSistema?: () => Promise<number>;
  /** O que se copia e se cola fora do alcance da página. */
  areaDeTransferencia?: {
    /** Falso quando o sistema não ficou com a imagem. */
    copiarImagem: (imagem: HTMLImageElement, png: Promise<Blob>) => Promise<boolean>;
    /** A imagem copiada noutro programa, quando o colar não a traz. */
    colarImagem: () => Promise<File[]>;
  };
  /** Pergunta por uma imagem do computador; nada quando a pessoa desiste. */
  escolherImagem?: () => Promise<File | null>;
  /** O servidor não reconhece mais a sessão. */
  aoPerderSessao: () => void;
  /** A pessoa saiu da conta, ou a conta acabou. */
  aoSair: () => void;
}
