import type { Pagina } from '../shared/client/pagina.ts';
import type { PedidoEnviado } from '../shared/protocolo/tempo-real.ts';
import type { DesktopStream, JogoAberto, MusicaDoSpotify } from './ponte.ts';

const NOME_MAX = 48;

type Atividade = 'sala:atividade' | 'sala:ouvindo';

/** Conta às salas da pessoa o que ela faz. O que muda durante uma queda vai com a volta, também quando já acabou. */
function criarRelato<Nome extends Atividade>({ nucleo: { ligacao } }: Pagina, nome: Nome, nada: PedidoEnviado<Nome>) {
  let agora = nada;
  let contado = nada;
  function contar(): void {
    if (!ligacao.conectada()) return;
    ligacao.contar(nome, agora);
    contado = agora;
  }
  ligacao.aoConectar(() => {
    if (agora !== nada || contado !== nada) contar();
  });
  return (novo: PedidoEnviado<Nome>): void => {
    if (JSON.stringify(novo) === JSON.stringify(agora)) return;
    agora = novo;
    contar();
  };
}

/** O jogo aberto e a música que o Spotify toca, como a casca os vê. */
export function ligarAtividades(pagina: Pagina, { jogo, spotify }: Partial<DesktopStream>): void {
  if (jogo) {
    const relatar = criarRelato(pagina, 'sala:atividade', { jogo: '' });
    const aoMudar = ({ nome }: JogoAberto) => relatar({ jogo: nome.slice(0, NOME_MAX) });
    jogo.aoMudar(aoMudar);
    jogo.atual().then(aoMudar, () => {});
  }
  if (spotify) {
    const relatar = criarRelato(pagina, 'sala:ouvindo', {});
    const aoMudar = ({ musica }: MusicaDoSpotify) => relatar(musica ? { musica: { ...musica } } : {});
    spotify.aoMudar(aoMudar);
    spotify.atual().then(aoMudar, () => {});
  }
}
