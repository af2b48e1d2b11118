/*
 * Remembers the last game and song seen, so that the page is notified only when a check finds
 * something different. Both checks are pulled by the caller; nothing here runs on a timer.
 */
import type { DesktopStream, JogoAberto, MusicaDoSpotify } from '../../desktop/ponte.ts';
import type { Avisar, DetectorDeJogos, DetectorDeSpotify } from '../tipos.ts';

interface Opcoes {
  jogos: Pick<DetectorDeJogos, 'listar'>;
  spotify: Pick<DetectorDeSpotify, 'atual'>;
  avisar: Avisar<DesktopStream>;
}

const nomeDaMusica = ({ musica }: MusicaDoSpotify): string => (musica ? `${musica.artista}\n${musica.titulo}` : '');

/** O que a pessoa joga e ouve. Cada verificação avisa a página do que mudou e responde o de agora. */
export function criarAtividades({ jogos, spotify, avisar }: Opcoes) {
  let jogo: JogoAberto = { nome: '' };
  let tocando: MusicaDoSpotify = { musica: null };

  return {
    verJogo(): JogoAberto {
      const novo = { nome: jogos.listar()[0]?.nome ?? '' };
      if (novo.nome !== jogo.nome) {
        jogo = novo;
        avisar('jogo.aoMudar', jogo);
      }
      return jogo;
    },
    verMusica(): MusicaDoSpotify {
      const nova = { musica: spotify.atual() };
      // Every check builds a new object, so artist and title are compared as text. Going from a
      // song to none also counts as a change.
      if (nomeDaMusica(nova) !== nomeDaMusica(tocando)) {
        tocando = nova;
        avisar('spotify.aoMudar', tocando);
      }
      return tocando;
    },
  };
}
