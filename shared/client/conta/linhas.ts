/*
 * Builds the rows of the account menu as plain data: texts, badges and the action behind each one.
 * Details such as the theme name or the cursor state are read while the list is built, so it is a
 * snapshot, and a later change shows only in a list built afterwards. Larger dialogs are imported
 * on click, while the rest call functions already at hand.
 */
import type { ContaPropria } from '../../protocolo/registros.ts';
import { alternarCursor, cursorLigado } from '../aparencia/cursor.ts';
import { nomeDoTema } from '../aparencia/tema.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { trocarImagemDaConta } from './imagens.ts';
import type { LinhaDaConta } from './menu.ts';
import type { RecursosDaConta } from './recursos.ts';

/**
 * Only a label: the row stays clickable for everyone, and the action behind it has to deal with
 * those who have not donated.
 */
const SO_DOADORES = '💜 Exclusivo para doadores';

/** O que se muda na própria conta, nos grupos e na ordem do menu. */
export function linhasDaConta(
  nucleo: Nucleo,
  eu: ContaPropria,
  { notificacoes, niveis, doar }: RecursosDaConta,
): LinhaDaConta[][] {
  const { aviso, trazer } = nucleo;
  // import() runs on click, not when the menu is built. If trazer yields no module, the ?. ends
  // the action there.
  const escolherTema = async () =>
    (await trazer(import('../aparencia/escolher-tema.ts')))?.abrirEscolhaDeTema(nucleo, doar);
  const trocarNome = async () => (await trazer(import('./nome.ts')))?.abrirTrocaDeNome(nucleo);
  const escreverBio = async () => (await trazer(import('./biografia.ts')))?.abrirBiografia(nucleo);
  const conectarSteam = async () => (await trazer(import('../steam/conectar.ts')))?.abrirConexaoComSteam(nucleo);
  const escolherSom = async () =>
    (await trazer(import('../sons-da-sala/som-de-entrada.ts')))?.abrirSomDeEntrada(nucleo, doar);
  const abrirPrivacidade = async () => (await trazer(import('./privacidade.ts')))?.abrirPrivacidade(nucleo);
  // alternarCursor switches first, and its result picks the notice: true means the custom cursor
  // is now on.
  const trocarCursor = () => aviso(alternarCursor() ? 'Cursor do Quorbel ligado.' : 'Voltou o cursor do sistema.');

  return [
    [
      { icone: 'editar', texto: 'Nome de usuário', detalhe: eu.usuario, aoClicar: trocarNome },
      { icone: 'editar', texto: 'Biografia', detalhe: eu.bio ? 'Editar' : 'Escrever', aoClicar: escreverBio },
      { icone: 'foto', texto: 'Foto de perfil', aoClicar: () => trocarImagemDaConta(nucleo, 'avatar', doar) },
      {
        icone: 'capa',
        texto: 'Capa do perfil',
        selo: SO_DOADORES,
        // trocarImagemDaConta checks eu.doou itself: someone who has not donated gets a notice and
        // is sent to doar, with no crop dialog.
        aoClicar: () => trocarImagemDaConta(nucleo, 'capa', doar),
      },
      { icone: 'som', texto: 'Som de entrada', selo: SO_DOADORES, aoClicar: escolherSom },
      { icone: 'nivel', texto: 'Nível e fundos animados', aoClicar: niveis.abrirNivel },
      { icone: 'steam', texto: 'Steam', detalhe: eu.steamConta ? 'Conectada' : 'Conectar', aoClicar: conectarSteam },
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
