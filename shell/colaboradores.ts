import type {
  CriarAudioLinux,
  CriarBaixadorDeMusica,
  CriarDetectorDeJogos,
  CriarDetectorDeSpotify,
  CriarSobreposicao,
  CriarUpdater,
} from './tipos.ts';

/**
 * As partes grandes que a abertura põe cada uma no seu lugar. Uma que ainda não existe é aqui a ausência dela, com que o
 * aplicativo abre e funciona; a que chega vira `export { criarX } from './x.ts'`.
 */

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
