import { DISCO_CHEIO } from '../../shared/arquivos.ts';

export const SEM_YTDLP = 'O buscador de músicas não está instalado no servidor.';
export const BLOQUEADO = 'O YouTube bloqueou o servidor por um tempo. Tente de novo daqui a pouco.';

/** As palavras do sistema, que o yt-dlp repete. */
export const SEM_LUGAR = 'No space left on device';

/** O que o yt-dlp diz, e o que se conta a quem pediu. Vale a primeira linha: há erros com as palavras de duas. */
const ERROS: readonly (readonly [RegExp, string])[] = [
  [/age-restricted|confirm your age|inappropriate/i, 'Esse vídeo tem restrição de idade e não posso tocar.'],
  [/sign in to confirm|not a bot/i, BLOQUEADO],
  [/does not pass filter/i, 'Não toco transmissões ao vivo nem vídeos com mais de 3 horas.'],
  [/private video/i, 'Esse vídeo é privado.'],
  [/larger than max-filesize|file is larger/i, 'Esse vídeo é grande demais.'],
  [new RegExp(SEM_LUGAR, 'i'), DISCO_CHEIO],
  [/copyright/i, 'Esse vídeo foi bloqueado por direitos autorais.'],
  [/unavailable|not available|removed|terminated/i, 'Esse vídeo não está disponível.'],
];

export const mensagemDeErro = (erro: string): string =>
  ERROS.find(([sinal]) => sinal.test(erro))?.[1] ?? 'Não consegui buscar essa música agora.';
