import type { CriarAudioLinux, CriarDetectorDeJogos, CriarDetectorDeSpotify, CriarSobreposicao } from './tipos.ts';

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

export { criarBaixadorDeMusica } from './baixador-musica.ts';
export { criarUpdater } from './updater.ts';
