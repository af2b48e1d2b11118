import type { CriarBaixadorDeMusica, CriarUpdater } from './tipos.ts';

/**
 * As partes grandes que a abertura põe cada uma no seu lugar. Uma que ainda não existe é aqui a ausência dela, com que o
 * aplicativo abre e funciona; a que chega vira `export { criarX } from './x.ts'`.
 */

export { criarAudioLinux } from './audio-linux.ts';
export { criarDetectorDeJogos } from './jogos.ts';
export { criarSobreposicao } from './sobreposicao.ts';
export { criarDetectorDeSpotify } from './spotify.ts';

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
