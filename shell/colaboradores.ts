/** As partes grandes do aplicativo, que a abertura põe cada uma no seu lugar. */
export { criarAudioLinux } from './audio-linux.ts';
export { criarBaixadorDeMusica } from './baixador-musica.ts';
export { criarDetectorDeJogos } from './jogos.ts';
export { criarSobreposicao } from './sobreposicao.ts';
export { criarDetectorDeSpotify } from './spotify.ts';
export { criarUpdater } from './updater.ts';
