/*
 * Mounts the shared login and page code the way a desktop window would, bringing its own token
 * storage, screen capture, clipboard and idle time. Most callbacks only add a row to one shared
 * list, the name first and the arguments after it, and both entry functions put that list on
 * window for the test to read. The login stores its token under the same key the page later reads,
 * so one can follow the other.
 */
import { criarApi } from '../shared/client/api.ts';
import { el } from '../shared/client/dom.ts';
import { gravarTextoLocal, lerTextoLocal } from '../shared/client/guardado.ts';
import { ligarLogin } from '../shared/client/login/index.ts';
import { ligarPagina } from '../shared/client/pagina.ts';

/**
 * Uma janela do computador de mentira, para correr numa página de outra origem: tem o próprio token e responde por tudo
 * o que não é do navegador. O teste lê em `feito` o que a página lhe pediu.
 */
const feito: unknown[][] = [];
const anotar =
  (nome: string) =>
  (...dados: unknown[]) =>
    void feito.push([nome, ...dados]);

const TOKEN = 'janela.token';

export function abrirLogin(servidor: string): void {
  const troca = ['', 'Não tenho conta ainda', 'cadastrar'] as const;
  const comum = { subtitulo: 'Use a mesma conta do site.', troca };
  ligarLogin({
    api: criarApi({ servidor, guardarToken: (token) => gravarTextoLocal(TOKEN, token) }),
    textos: {
      entrar: { titulo: 'Entrar no Quorbel', botao: 'Entrar', ...comum },
      cadastrar: { titulo: 'Criar conta', botao: 'Criar conta', ...comum },
      esqueci: { titulo: 'Esqueceu a senha?', botao: 'Enviar link', ...comum },
    },
    caminhos: { entrar: '#', cadastrar: '#', esqueci: '#' },
    aoEntrar: anotar('entrou'),
  })('entrar');
  Object.assign(window, { feito });
}

/** Uma tela destas linhas, que nunca fica parada: sem quadros novos, quem assiste não recebe nenhum. */
function capturar(linhas: number): MediaStream {
  // The width follows from the height at 16:9: 270 lines give 480 columns.
  const tela = el('canvas', { width: (linhas * 16) / 9, height: linhas });
  const pincel = tela.getContext('2d');
  const fluxo = tela.captureStream(30);
  // The timer stops itself at the first tick after the stream goes inactive, so no painting
  // outlives the capture.
  const relogio = setInterval(() => {
    pincel?.fillRect(Math.random() * tela.width, Math.random() * linhas, 8, 8);
    if (!fluxo.active) clearInterval(relogio);
  }, 33);
  return fluxo;
}

async function png(): Promise<File> {
  // What follows the comma in the data URL is base64; atob gives one character for each byte, and
  // charCodeAt turns it back into a number.
  const [, dados = ''] = el('canvas').toDataURL().split(',');
  return new File([Uint8Array.from(atob(dados), (letra) => letra.charCodeAt(0))], 'print.png', { type: 'image/png' });
}

export function abrirJanela(servidor: string): void {
  const pagina = ligarPagina({
    servidor,
    token: () => lerTextoLocal(TOKEN),
    lugarInicial: () => null,
    pedidoInicial: () => null,
    aoMudarDeLugar: anotar('lugar'),
    lugarAoPerderSala: () => null,
    mostrarNaoLidas: anotar('por ler'),
    notificar: anotar('aviso'),
    // This closes over pagina, which has no value until ligarPagina returns, so calling it during
    // the setup would throw.
    adicionarSala: ({ criarSala, entrarPorConvite }, botao) =>
      pagina.nucleo.menu.abrir(
        [
          [
            { texto: 'Criar uma sala', aoClicar: criarSala },
            { texto: 'Entrar com um convite', aoClicar: entrarPorConvite },
            { texto: 'Abrir no navegador', aoClicar: anotar('site') },
          ],
        ],
        botao,
      ),
    dialogoDaTela: async () => ({
      abrirDialogoDaTela(ajustes, { aoEscolher, aoFechar }) {
        // Nobody is asked anything: the dialog reports itself closed and hands over a source at
        // once. A request for 1080 lines is drawn with 270.
        aoFechar();
        aoEscolher({
          fonte: 'Xadrez',
          captura: Promise.resolve(capturar(ajustes.outputHeight / 4)),
          completarSom: async () => null,
          capturarDeNovo: async () => capturar(ajustes.outputHeight / 4).getVideoTracks()[0] ?? null,
          aoAcabar: anotar('tela acabou'),
        });
      },
    }),
    medidaDoPalco: {
      chave: 'janela.palco',
      // With a clientHeight of 800, the default is 400 and the maximum 630.
      medir: ({ clientHeight }) => ({ padrao: clientHeight / 2, maximo: clientHeight - 170 }),
    },
    async ociosoDoSistema() {
      anotar('ocioso')();
      return 0;
    },
    areaDeTransferencia: {
      async copiarImagem({ alt }, png) {
        // The picture comes as a promise, so the row is written only once it resolves; a rejected
        // one leaves no row.
        feito.push(['copiou', alt, (await png).type]);
        return true;
      },
      colarImagem: async () => [await png()],
    },
    escolherImagem: png,
    aoPerderSessao() {
      pagina.encerrar();
      anotar('sem sessão')();
    },
    aoSair: anotar('saiu'),
  });
  pagina.nucleo.ligacao.aoMudar(anotar('conexão'));
  Object.assign(window, { feito, pagina });
}
