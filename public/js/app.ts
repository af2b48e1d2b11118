import { porId } from '../../shared/client/dom.ts';
import { ligarPagina } from '../../shared/client/nucleo/index.ts';

const botao = (id: string) => porId(id, HTMLButtonElement);

ligarPagina({
  app: porId('app'),
  conexao: porId('conexao'),
  torradas: porId('torradas'),

  bolhaInicio: botao('bolha-inicio'),
  listaSalas: porId('lista-salas'),
  botaoNovaSala: botao('btn-nova-sala'),

  lateral: porId('lateral'),
  cabecaDaLateral: porId('cabeca-lateral'),
  corpoDaLateral: porId('corpo-lateral'),
  tituloSala: botao('titulo-sala'),
  botaoMenuSala: botao('btn-menu-sala'),
  listaTexto: porId('lista-texto'),
  euAvatar: porId('eu-avatar'),
  euNome: porId('eu-nome'),
  euCodigo: botao('eu-codigo'),
  botaoSair: botao('btn-sair'),

  inicio: porId('inicio'),
  botaoCriarSala: botao('btn-criar-sala'),
  botaoTenhoConvite: botao('btn-tenho-convite'),
  conversa: porId('conversa'),
  canalSimbolo: porId('canal-simbolo'),
  canalNome: porId('canal-nome'),
  botaoConvidar: botao('btn-convidar'),
  chat: porId('chat'),
  formulario: porId('formulario', HTMLFormElement),
  linhaDaEntrada: porId('linha-entrada'),
  entrada: porId('entrada', HTMLTextAreaElement),
  botaoEnviar: botao('btn-enviar'),

  membros: porId('membros'),
  totalMembros: porId('total-membros'),
  listaMembros: porId('lista-membros'),

  botoesLateral: [botao('btn-abrir-lateral'), botao('btn-abrir-lateral-inicio')],
  botaoMembros: botao('btn-abrir-membros'),
  veu: porId('veu'),
});
