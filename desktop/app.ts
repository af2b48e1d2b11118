/*
 * Starts the desktop page: it connects the window, hands the session token to the bridge and only
 * then builds the page with what the desktop adds. abrir creates the shortcuts, links and screen
 * dialog first because ligarPagina takes them as options, and the page it returns goes to the
 * remaining modules. The bridge can be an empty object, so its members count as optional
 * throughout.
 */
import { ErroApi } from '../shared/client/api.ts';
import { ligarPagina } from '../shared/client/pagina.ts';
import { abrirConfiguracoes } from './ajustes.ts';
import { ligarAcoes } from './atalhos/acoes.ts';
import { criarAtalhos } from './atalhos/index.ts';
import { ligarAtividades } from './atividades.ts';
import { ligarBarra } from './barra.ts';
import { ligarCodificador } from './captura/codificador.ts';
import { criarDialogoDaTela } from './captura/index.ts';
import { ligarJanela } from './janela.ts';
import { abrirNoNavegador, ligarLinks } from './links.ts';
import { ligarMusica } from './musica.ts';
import { criarNotificar, ligarNotificacoes } from './notificacoes.ts';
import { criarPlataforma } from './plataforma.ts';
import { ligarSaida } from './saida.ts';
import { esquecerConta, token } from './sessao.ts';
import { ligarSituacao } from './situacao.ts';
import { ligarSobreposicao } from './sobreposicao/index.ts';
import { ligarVersao } from './versao.ts';

const ponte = window.desktopStream ?? {};

function abrir(): void {
  const atalhos = criarAtalhos(ponte);
  const links = ligarLinks(ponte);
  const dialogoDaTela = criarDialogoDaTela(ponte);
  const pagina = ligarPagina({
    ...criarPlataforma(ponte),
    notificar: criarNotificar(ponte),
    comAtalho: atalhos.comAtalho,
    dialogoDaTela: async () => dialogoDaTela,
    // This reads pagina when it is called, not when it is defined: run before ligarPagina returns,
    // it would throw, as pagina has no value yet.
    aoMudarDeLugar: () => links.aceitarCom(pagina),
    adicionarSala: ({ criarSala, entrarPorConvite }, botao) =>
      menu.abrir(
        [
          [
            { simbolo: '➕', texto: 'Criar uma sala', aoClicar: criarSala },
            { simbolo: '🔗', texto: 'Entrar com um convite', aoClicar: entrarPorConvite },
            { simbolo: '🌐', texto: 'Abrir no navegador', aoClicar: () => abrirNoNavegador(ponte, aviso) },
          ],
        ],
        botao,
        undefined,
        { lado: 'direita', folga: 8 },
      ),
    // De uma conta banida a conexão só diz que não a conhece; o porquê vem com a resposta que a página espera.
    aoPerderSessao: () => pagina.aberta.catch(() => {}).then(() => sair()),
    aoSair: () => sair(),
  });
  const { casca, menu, aviso } = pagina.nucleo;
  const { estado, mudar } = pagina.nucleo.pagina;

  /** Tudo o que é da sessão acaba antes: a página pode ainda demorar a sair. */
  function sair(porque?: string): void {
    pagina.encerrar();
    ponte.notificacoes?.naoLidas(0);
    esquecerConta(porque);
  }
  // Only an API error with the code banida ends the session here, with its message as the reason.
  // Other failures stop at this catch without ending it.
  pagina.aberta.catch((falha) => {
    if (falha instanceof ErroApi && falha.corpo?.codigo === 'banida') sair(falha.message);
  });

  const sobreposicao = ligarSobreposicao(pagina, ponte);
  const configurar = () =>
    abrirConfiguracoes(ponte, {
      atalhos,
      sobreposicao,
      // Passes back the values estado already holds: nothing changes in them, but what depends on
      // these two keys hears of the new combinations.
      aoMudarAtalhos: () => mudar({ chamada: estado.chamada, minhaTransmissao: estado.minhaTransmissao }),
    });
  // ligarBarra runs first, and the version element it returns goes to ligarSituacao.
  ligarSituacao(pagina, ligarBarra(casca.topo, ponte, configurar));
  ligarNotificacoes(pagina, ponte);
  ligarAtividades(pagina, ponte);
  ligarMusica(pagina, ponte);
  ligarCodificador(pagina);
  ligarAcoes(pagina, ponte, atalhos);
  ligarVersao(ponte, { recados: casca.recados, aviso }, pagina);
  ligarSaida(ponte, pagina);
}

ligarJanela(ponte);
if (token()) {
  // A primeira imagem já precisa dele.
  await ponte.usarToken?.(token()).catch(() => {});
  // Also reached when the bridge has no usarToken or rejects the token, since that failure is
  // swallowed above.
  abrir();
} else esquecerConta();
