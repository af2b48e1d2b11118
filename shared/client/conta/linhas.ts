import { alternarCursor, cursorLigado } from '../aparencia/cursor.ts';
import { nomeDoTema } from '../aparencia/tema.ts';
import type { Notificacoes } from '../notificacoes/index.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { trocarImagemDaConta } from './imagens.ts';
import type { LinhaDaConta } from './menu.ts';

const SO_DOADORES = '💜 Exclusivo para doadores';

/** O que se muda na própria conta, nos grupos e na ordem do menu. */
export function linhasDaConta(nucleo: Nucleo, notificacoes: Notificacoes): LinhaDaConta[][] {
  const { aviso, tentar } = nucleo;
  const escolherTema = async () => (await tentar(import('../aparencia/escolher-tema.ts')))?.abrirEscolhaDeTema(nucleo);
  const abrirPrivacidade = async () => (await tentar(import('./privacidade.ts')))?.abrirPrivacidade(nucleo);
  const trocarCursor = () => aviso(alternarCursor() ? 'Cursor do Quorbel ligado.' : 'Voltou o cursor do sistema.');

  return [
    [
      { icone: 'foto', texto: 'Foto de perfil', aoClicar: () => trocarImagemDaConta(nucleo, 'avatar') },
      {
        icone: 'capa',
        texto: 'Capa do perfil',
        selo: SO_DOADORES,
        aoClicar: () => trocarImagemDaConta(nucleo, 'capa'),
      },
    ],
    [
      { icone: 'sino', texto: 'Notificações e sons', aoClicar: notificacoes.abrirAjustes },
      { icone: 'tema', texto: 'Tema', detalhe: nomeDoTema(), aoClicar: escolherTema },
      {
        icone: 'cursor',
        texto: 'Cursor do Quorbel',
        detalhe: cursorLigado() ? 'Ligado' : 'Desligado',
        aoClicar: trocarCursor,
      },
      { icone: 'escudo', texto: 'Privacidade e dados', aoClicar: abrirPrivacidade },
    ],
  ];
}
