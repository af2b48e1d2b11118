/*
 * Lists, for each of the three bridges, the channels its page may use. `montarPonte` turns every
 * entry into a function at run time, and the types tie the entries to the bridge interfaces, so
 * the lists and the interfaces cannot drift apart unnoticed.
 */
import type { Avisos, DesktopStream, Pedidos, PonteDaAtualizacao, PonteDaSobreposicao } from '../../desktop/ponte.ts';

/** `false`: a página só diz, e não espera resposta. */
type TemResposta<Membro> = Membro extends (...dados: never[]) => Promise<unknown> ? true : false;

/** O que passa entre uma página e o aplicativo, pelo caminho do membro da ponte: o canal tem o mesmo nome. */
export interface Canais<Ponte> {
  /**
   * The flag is computed from the member's return type, so a wrong one does not compile.
   * `janela.maximizada` returns a promise and must be `true`, which makes it an `invoke`;
   * `janela.minimizar` must be `false`, a plain `send`.
   */
  pedidos: { [Nome in keyof Pedidos<Ponte>]: TemResposta<Pedidos<Ponte>[Nome]> };
  /**
   * Only the keys matter here; `true` is a filler that lets the compiler demand every notice.
   */
  avisos: Record<keyof Avisos<Ponte>, true>;
}

/**
 * A dot puts the member in a group: `janela.fechar` becomes `ponte.janela.fechar`. One level is
 * all `montarPonte` reads.
 */
export const DA_PRINCIPAL: Canais<DesktopStream> = {
  pedidos: {
    getAppVersion: true,
    ociosoSegundos: true,
    listSources: true,
    listDisplays: true,
    checkForUpdates: true,
    abrirExterno: true,
    escolherImagem: true,
    instalarAtualizacao: true,
    usarToken: true,
    'link.pendente': true,
    'janela.minimizar': false,
    'janela.maximizar': false,
    'janela.fechar': false,
    'janela.mostrar': false,
    'janela.maximizada': true,
    'saida.sair': false,
    'saida.ficar': false,
    'notificacoes.mostrar': false,
    'notificacoes.naoLidas': false,
    'notificacoes.naFrente': true,
    'atalhos.aplicar': true,
    'atalhos.pausar': true,
    'areaDeTransferencia.imagem': true,
    'areaDeTransferencia.copiarImagem': true,
    'areaDeTransferencia.copiarImagemNaTela': true,
    'musica.baixar': true,
    'musica.cancelar': true,
    'sobreposicao.estado': false,
    'spotify.atual': true,
    'jogo.atual': true,
    'inicio.obter': true,
    'inicio.definir': true,
    'audioLinux.disponivel': true,
    'audioLinux.listar': true,
    'audioLinux.iniciar': true,
    'audioLinux.parar': true,
  },
  avisos: {
    aoAtualizacaoPronta: true,
    'link.aoReceber': true,
    'janela.aoMudarEstado': true,
    'saida.aoPedir': true,
    'notificacoes.aoClicar': true,
    'notificacoes.aoMudarFoco': true,
    'atalhos.aoAcionar': true,
    'musica.aoEvento': true,
    'spotify.aoMudar': true,
    'jogo.aoMudar': true,
    'audioLinux.aoDados': true,
  },
};

export const DA_SOBREPOSICAO: Canais<PonteDaSobreposicao> = {
  pedidos: { concluir: false },
  avisos: { aoEstado: true, aoModo: true, aoNotificacao: true, aoBoasVindas: true },
};

/**
 * With no requests, this page gets nothing it could call to act on the application.
 */
export const DA_ATUALIZACAO: Canais<PonteDaAtualizacao> = {
  pedidos: {},
  avisos: { aoProgresso: true, aoVersao: true, aoInstalar: true },
};

/** A ponte principal conta uma vez, ao começar, se o módulo do Windows carregou nela. */
export const RELATO_DO_SOM = 'procAudio';
