/** Tudo em que a página do navegador e a da janela do computador diferem. O resto é o mesmo código. */
export interface Plataforma {
  /** O endereço do servidor, sem barra no fim. No navegador basta a raiz de onde a página veio. */
  servidor: string;
  /** O token guardado por esta página; nada quando o cookie da sessão vai sozinho. */
  token: () => string | null;
  /** A conversa a abrir quando a página começa. */
  lugarInicial: () => string | null;
  /** Algo a abrir por cima da primeira tela, como `post` com o número de uma publicação. */
  pedidoInicial: (nome: string) => string | null;
  /** A conversa que passou para a tela; nada é o Início. */
  aoMudarDeLugar: (salaId: string | null, ehDm: boolean) => void;
  mostrarNaoLidas: (total: number) => void;
  /** Onde está o código que recebe notificações com a página fechada. Só num navegador. */
  trabalhador?: string;
  /** O servidor não reconhece mais a sessão. */
  aoPerderSessao: () => void;
  /** A pessoa saiu da conta, ou a conta acabou. */
  aoSair: () => void;
}
