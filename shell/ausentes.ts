/*
 * Supplies factories whose objects do almost nothing, so callers can use them without testing for
 * absence: questions get `false`, `null` or an empty list, and most actions simply return.
 * Starting a capture still hands back a function to stop it.
 */
import type {
  CriarAudioLinux,
  CriarBaixadorDeMusica,
  CriarDetectorDeJogos,
  CriarDetectorDeSpotify,
  CriarSobreposicao,
  CriarUpdater,
} from './tipos.ts';

/** O lugar das partes que ainda não chegaram: o aplicativo abre e funciona sem elas. Cada uma que chega sai daqui. */

export const criarDetectorDeJogos: CriarDetectorDeJogos = () => ({ disponivel: false, listar: () => [] });

export const criarDetectorDeSpotify: CriarDetectorDeSpotify = () => ({ disponivel: false, atual: () => null });

export const criarSobreposicao: CriarSobreposicao = () => ({
  definirEstado() {},
  alternarEdicao() {},
  sairDaEdicao() {},
  notificar() {},
  visivel: () => false,
  destruir() {},
});

export const criarAudioLinux: CriarAudioLinux = () => ({
  disponivel: async () => false,
  listar: async () => [],
  iniciar: () => () => {},
});

export const criarBaixadorDeMusica: CriarBaixadorDeMusica = () => ({
  baixar({ pedido }, aoEvento) {
    // The error comes within the call itself. Staying silent would leave whoever waits for a
    // closing event waiting for good.
    aoEvento({ pedido, tipo: 'erro', erro: 'O app não conseguiu baixar a música: ainda não sei fazer isso.' });
  },
  cancelar() {},
  encerrar() {},
});

export const criarUpdater: CriarUpdater = () => ({
  verificarNoInicio: async () => 'pulado',
  iniciarVerificacaoPeriodica() {},
  instalarAgora: () => false,
  verificarManualmente: async () => {},
});
