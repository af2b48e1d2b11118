/** Os elementos fixos de uma página do aplicativo. Um elemento com `data-modos` só aparece neles. */
export interface Pagina {
  app: HTMLElement;
  conexao: HTMLElement;
  torradas: HTMLElement;

  bolhaInicio: HTMLButtonElement;
  listaSalas: HTMLElement;
  botaoNovaSala: HTMLButtonElement;

  lateral: HTMLElement;
  /** A linha do topo da lateral, de onde desce o menu da sala. */
  cabecaDaLateral: HTMLElement;
  corpoDaLateral: HTMLElement;
  tituloSala: HTMLButtonElement;
  botaoMenuSala: HTMLButtonElement;
  listaTexto: HTMLElement;
  euAvatar: HTMLElement;
  euNome: HTMLElement;
  euCodigo: HTMLButtonElement;
  botaoSair: HTMLButtonElement;

  inicio: HTMLElement;
  botaoCriarSala: HTMLButtonElement;
  botaoTenhoConvite: HTMLButtonElement;
  conversa: HTMLElement;
  canalSimbolo: HTMLElement;
  canalNome: HTMLElement;
  botaoConvidar: HTMLButtonElement;
  chat: HTMLElement;
  formulario: HTMLFormElement;
  /** A linha da caixa de texto com os seus botões. */
  linhaDaEntrada: HTMLElement;
  entrada: HTMLTextAreaElement;
  botaoEnviar: HTMLButtonElement;

  membros: HTMLElement;
  totalMembros: HTMLElement;
  listaMembros: HTMLElement;

  botoesLateral: readonly HTMLButtonElement[];
  botaoMembros: HTMLButtonElement;
  veu: HTMLElement;
}
