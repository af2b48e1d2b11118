/*
 * Keeps in memory what each person plays and listens to, and tells the rooms when what they can
 * see of it changes. Reports from the person's app and answers from Steam land in three maps, and
 * every write to them goes through `mudar`, which compares the visible values before and after and
 * announces only the difference. Reads pass through `seVisivel`, so a hidden person looks idle
 * while the maps keep their values. `sabem` remembers which rooms were told, so that they can also
 * be told of the end.
 */
import { ehRegistro } from '../../shared/protocolo/campos.ts';
import type { MusicaOuvindo, StatusEscolhido } from '../../shared/protocolo/registros.ts';
import { cortar } from '../../shared/regras/texto.ts';
import { juntarNaSala } from '../sala-cheia.ts';
import type { Base } from './contexto.ts';
import type { Presenca } from './presenca.ts';

const JOGO_MAX = 48;
const ARTISTA_MAX = 64;
const TITULO_MAX = 96;

/**
 * Trims twice because the cut can leave a space at the new end. Anything but a string becomes '',
 * which `guardar` and `lerMusica` take as nothing.
 */
const limpo = (valor: unknown, limite: number): string =>
  typeof valor === 'string' ? cortar(valor.trim(), limite).trim() : '';

function lerMusica(valor: unknown): MusicaOuvindo | null {
  if (!ehRegistro(valor)) return null;
  const musica = { artista: limpo(valor.artista, ARTISTA_MAX), titulo: limpo(valor.titulo, TITULO_MAX) };
  // A song needs both fields: with only a title the answer is null, and that clears the song kept
  // before.
  return musica.artista && musica.titulo ? musica : null;
}

/** O que cada pessoa joga e ouve, contado pelo aplicativo dela; o jogo, também pela Steam. */
export function criarAtividades(base: Base, { presenca }: { presenca: Presenca }) {
  const { conexoes, contas, salas, steam, atividades: historico, ouvir, aoMudarSala } = base;
  const { estaOnline, verAgora, avisarPresencaDeTodoJeito, lembrarStatus } = presenca;
  const jogos = new Map<string, string>();
  const jogosNaSteam = new Map<string, string>();
  const musicas = new Map<string, MusicaOuvindo>();

  // Quem se esconde não joga nem ouve nada: de fora, não se distingue de quem saiu.
  const seVisivel = <T>(usuarioId: string, valor: T | undefined) =>
    valor !== undefined && estaOnline(usuarioId) ? valor : null;
  // The app's report wins; Steam's game shows only while the app reports none.
  const jogoDe = (usuarioId: string) => seVisivel(usuarioId, jogos.get(usuarioId) ?? jogosNaSteam.get(usuarioId));
  const musicaDe = (usuarioId: string) => seVisivel(usuarioId, musicas.get(usuarioId));

  interface OQueMostrar {
    jogo: boolean;
    musica: boolean;
  }

  /** As salas que viram alguém jogar ou ouvir algo: com outra na tela da pessoa, elas ainda precisam ver que acabou. */
  const sabem = new Map<string, Set<string>>();
  // Rooms told before, if the person is still a member, plus the ones open now. Someone who played
  // in A and then opened B leaves both in the result when the game ends: the entry is deleted, but
  // the returned set still carries the ending to A and B.
  function quemSabe(usuarioId: string): Set<string> {
    const antes = [...(sabem.get(usuarioId) ?? [])].filter((salaId) => salas.ehMembro(salaId, usuarioId));
    const todas = new Set([...antes, ...conexoes.salasCom(usuarioId)]);
    if (jogoDe(usuarioId) || musicaDe(usuarioId)) sabem.set(usuarioId, todas);
    else sabem.delete(usuarioId);
    return todas;
  }

  const mostrarJogo = juntarNaSala(base, 'jogo de alguém', (salaId, usuarioId) =>
    aoMudarSala(salaId, 'sala:atividade', { usuarioId, jogo: jogoDe(usuarioId) }),
  );
  const mostrarMusica = juntarNaSala(base, 'música de alguém', (salaId, usuarioId) =>
    aoMudarSala(salaId, 'sala:ouvindo', { usuarioId, musica: musicaDe(usuarioId) }),
  );
  function mostrar(usuarioId: string, aQuem: Iterable<string>, oQue: OQueMostrar): void {
    for (const salaId of aQuem) {
      if (oQue.jogo) mostrarJogo(salaId, usuarioId);
      if (oQue.musica) mostrarMusica(salaId, usuarioId);
    }
  }

  /** Só uma mudança no que os outros veem vira aviso. */
  function mudar(usuarioId: string, fazer: () => void): void {
    const [jogo, musica] = [jogoDe(usuarioId), musicaDe(usuarioId)];
    fazer();
    const agora = musicaDe(usuarioId);
    // Each report builds a new song object, so songs are compared by field; comparing references
    // would announce the same song again.
    const mudou = {
      jogo: jogoDe(usuarioId) !== jogo,
      musica: agora?.artista !== musica?.artista || agora?.titulo !== musica?.titulo,
    };
    if (mudou.jogo || mudou.musica) mostrar(usuarioId, quemSabe(usuarioId), mudou);
    if (mudou.jogo) historico.registrar(usuarioId, jogoDe(usuarioId));
  }

  function guardar<T>(mapa: Map<string, T>, usuarioId: string, valor: T | null): void {
    if (valor) mapa.set(usuarioId, valor);
    else mapa.delete(usuarioId);
  }

  /** Depois de uma queda todos perguntam juntos, e quase ninguém faz algo: só se olha quem faz. */
  function naSala<T>(salaId: string, ler: (usuarioId: string) => T | null): Record<string, T> {
    const achados: Record<string, T> = {};
    for (const [usuarioId, delas] of sabem) {
      // Having been told is not enough: the person must also have this room open now.
      const valor = delas.has(salaId) && conexoes.salasCom(usuarioId).has(salaId) ? ler(usuarioId) : null;
      if (valor) achados[usuarioId] = valor;
    }
    return achados;
  }

  /** A Steam responde por todos de uma vez. Enquanto isso gente sai, e quem saiu não joga. */
  async function conferirSteam(): Promise<void> {
    if (!steam.configurado) return;
    const ver = verAgora();
    const ligadas = contas.perfil.steamIdsDe(conexoes.contas().filter((id) => ver(id) !== 'offline'));
    // Two accounts may be linked to the same Steam id, so the ids are asked for without repeats.
    const jogando = await steam.jogandoAgora([...new Set(ligadas.values())]);
    const novos = new Map<string, string>();
    for (const [usuarioId, steamId] of ligadas) {
      const jogo = jogando.get(steamId);
      if (jogo && conexoes.tem(usuarioId)) novos.set(usuarioId, jogo);
    }
    // Old and new keys together: someone in `jogosNaSteam` but not in `novos` has stopped playing,
    // and gets null here.
    for (const id of new Set([...jogosNaSteam.keys(), ...novos.keys()])) {
      mudar(id, () => guardar(jogosNaSteam, id, novos.get(id) ?? null));
    }
  }

  ouvir('sala:atividade', ({ data: { conta } }, { jogo }) =>
    mudar(conta.id, () => guardar(jogos, conta.id, limpo(jogo, JOGO_MAX))),
  );
  ouvir('sala:ouvindo', ({ data: { conta } }, { musica }) =>
    mudar(conta.id, () => guardar(musicas, conta.id, lerMusica(musica))),
  );

  return {
    conferirSteam,
    atividadesDaSala: (salaId: string) => naSala(salaId, jogoDe),
    ouvindoNaSala: (salaId: string) => naSala(salaId, musicaDe),

    /** Quem abre uma sala mostra a ela o que está jogando e ouvindo. */
    mostrarDeNovo(usuarioId: string): void {
      const tem = { jogo: jogoDe(usuarioId) !== null, musica: musicaDe(usuarioId) !== null };
      if (!tem.jogo && !tem.musica) return;
      // Called for what it records: without it `naSala` would skip the newly opened room, and the
      // end of the game might not reach it.
      quemSabe(usuarioId);
      mostrar(usuarioId, conexoes.salasCom(usuarioId), tem);
    },

    esquecerAtividades: (usuarioId: string): void =>
      mudar(usuarioId, () => {
        jogos.delete(usuarioId);
        jogosNaSteam.delete(usuarioId);
        musicas.delete(usuarioId);
      }),

    aoTrocarStatus(usuarioId: string, status: StatusEscolhido): void {
      // The status is the change itself: hiding turns visible values into null without touching
      // the maps, so coming back shows them again.
      mudar(usuarioId, () => lembrarStatus(usuarioId, status));
      avisarPresencaDeTodoJeito(usuarioId);
    },
  };
}

export type Atividades = ReturnType<typeof criarAtividades>;
