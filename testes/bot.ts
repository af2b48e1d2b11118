/*
 * Drives the music bot over real rooms and voice state, with search, download, playback and
 * connections replaced by objects the test controls. A command sent through `escrever` leaves an
 * entry in `buscas`; once `achou` settles it, the bot can ask for a file, which waits in
 * `arquivos` until `baixou`. `acabou` then ends the track on the newest player. What the bot says,
 * shows or logs piles up in plain arrays for the test to read. The helpers that settle something
 * also call `assentar`, so the bot has reacted by the time they return.
 */
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { ConexoesDoBot } from '../server/musica/conexoes.ts';
import { Espaco } from '../server/musica/espaco.ts';
import { descartar, type Faixa, prometer } from '../server/musica/faixas.ts';
import { Musica } from '../server/musica/index.ts';
import type { Tocador } from '../server/musica/tocador.ts';
import type { Achado, Youtube } from '../server/musica/youtube.ts';
import * as bot from '../shared/bot-musica.ts';
import { Voz } from '../shared/voz.ts';
import { criarCenario } from './cenario.ts';

/** No lugar do ffmpeg: guarda o que tocaria, e o teste diz quando a música acaba. */
class TocadorDeMentira extends EventEmitter {
  /**
   * Null means nothing is loaded, and then `retomar`, `definirVolume` and `irPara` change nothing.
   */
  atual: { arquivo: string; volume: number } | null = null;
  tocando = false;
  segundos = 0;

  /**
   * Loading a track leaves it paused at `inicio`; `tocando` turns true only after `retomar`.
   */
  segurar({ arquivo, inicio = 0, volume = 1 }: { arquivo: string; inicio?: number; volume?: number }): void {
    Object.assign(this, { atual: { arquivo, volume }, segundos: inicio, tocando: false });
  }
  async retomar(): Promise<void> {
    this.tocando = this.atual !== null;
  }
  pausar(): void {
    this.tocando = false;
  }
  async definirVolume(volume: number): Promise<void> {
    if (this.atual) this.atual.volume = volume;
  }
  async irPara(segundos: number): Promise<void> {
    if (this.atual) this.segundos = segundos;
  }
  /**
   * The position does not advance with the clock: it moves only through `segurar`, `irPara` and
   * `parar`.
   */
  posicao(): number {
    return this.segundos;
  }
  parar(): void {
    Object.assign(this, { atual: null, segundos: 0, tocando: false });
  }
  fechar(): void {
    this.parar();
    this.removeAllListeners();
  }
}

/** Uma busca ou um download que o teste resolve quando quiser. */
type Pendente<T> = ReturnType<typeof prometer<T>> & { oQue: string };

/**
 * O bot sobre salas e voz de verdade, num relógio do teste. Nada se baixa nem toca: cada busca e cada arquivo esperam
 * que o teste os entregue.
 */
export function criarBot({ maxSessoes = 10 } = {}) {
  // The fake clock goes in before `Voz` and `Musica` exist, so that timers they set are already
  // under the test's control.
  vi.useFakeTimers();
  const temporaria = mkdtempSync(join(tmpdir(), 'quorbel-bot-'));
  const { db, salas, canais, entrar, sala } = criarCenario();
  const voz = new Voz({ canalDoMembro: (canalId, usuarioId) => canais.doMembro(canalId, usuarioId) });
  const espaco = new Espaco();

  const buscas: Pendente<Achado>[] = [];
  const arquivos: Pendente<string>[] = [];
  const cancelados: string[] = [];
  // Each entry carries its own `cumprir` and `falhar` next to the label `oQue`, by which `achar`
  // later finds it.
  const esperar = <T>(lista: Pendente<T>[], oQue: string): Promise<T> => {
    const pendente = { ...prometer<T>(), oQue };
    lista.push(pendente);
    return pendente.promessa;
  };
  function baixar({ titulo, url }: Pick<Faixa, 'titulo' | 'url'>) {
    const arquivo = esperar(arquivos, titulo);
    // Cancelling only records the title; the file promise stays pending in `arquivos`.
    const cancelar = () => void cancelados.push(titulo);
    return { dados: Promise.reject(url), arquivo, cancelar };
  }
  const youtube: Youtube = {
    buscar(texto, desistencia) {
      const achado = esperar(buscas, texto);
      // Taken right after `esperar` pushed it, while it is still the last one. Looking it up
      // inside the abort listener could reject a later search instead.
      const busca = buscas.at(-1);
      desistencia?.addEventListener('abort', () => busca?.falhar('cancelado'));
      return achado;
    },
    async preparar(faixa) {
      // The download is kept on the track, so preparing the same track twice shares one promise
      // and adds a single entry to `arquivos`.
      if (!faixa.download) {
        faixa.download = baixar(faixa);
        // `dados` is born rejected, and without this handler it would surface as an unhandled
        // rejection.
        faixa.download.dados.catch(() => {});
      }
      return faixa.download.arquivo;
    },
    descartar,
  };

  const tocadores: TocadorDeMentira[] = [];
  const conectados: string[] = [];
  const criarConexoes = () =>
    ({
      conectar: (outro: string) => conectados.push(outro),
      remover: (outro: string) => conectados.splice(conectados.indexOf(outro), 1),
      fechar: () => conectados.splice(0),
      enviar() {},
      sinal() {},
    }) as unknown as ConexoesDoBot;
  const linhas: string[] = [];
  const musica = new Musica({
    voz,
    salas,
    youtube,
    espaco,
    pastaRemoto: join(temporaria, 'apps'),
    maxSessoes,
    criarTocador() {
      const tocador = new TocadorDeMentira();
      tocadores.push(tocador);
      return tocador as unknown as Tocador;
    },
    criarConexoes,
    log: (nivel, msg) => void linhas.push(`${nivel} ${msg}`),
  });

  const dito: string[] = [];
  const cartoes: (string | null)[] = [];
  const pedidosAoApp: [socketId: string, evento: string, dados: { pedido: string; consulta?: string }][] = [];
  musica.ligar({
    avisarEntrada() {},
    avisarVoz() {},
    // A departure that the bot itself causes returns to `Musica` by the same method that
    // `saiDaVoz` uses for people.
    avisarSaidaDaVoz: (saiu) => musica.aoSairDaVoz(saiu),
    enviarSinal() {},
    emitirPara: (...pedido) => void pedidosAoApp.push(pedido),
    // Only the main channel goes unmarked: "oi" in `t-geral` is stored as "[t-geral] oi".
    postar: (_sala, canalId, texto) => void dito.push(canalId === 's-geral' ? texto : `[${canalId}] ${texto}`),
    carregando: (_sala, _canal, texto) => void cartoes.push(texto),
  });
  // The bot shuts down first, while the fake clock that holds its timers is still installed and
  // its folder still exists.
  onTestFinished(() => {
    musica.encerrarTudo();
    vi.useRealTimers();
    rmSync(temporaria, { recursive: true });
  });

  const abrirSala = (salaId: string) => {
    // Ids come out as `s-voz` or `t-outra`. `naVoz` takes the room from what precedes the first
    // hyphen, so a room id must not contain one.
    for (const nome of ['voz', 'outra']) {
      db.prepare(`INSERT INTO canais (id, sala_id, nome, tipo, criado_em) VALUES (?, ?, ?, 'voz', 0)`).run(
        `${salaId}-${nome}`,
        salaId,
        nome,
      );
    }
    entrar(salaId, bot.ID);
  };
  for (const salaId of ['t', 'u']) sala(salaId);
  for (const salaId of ['s', 't', 'u']) abrirSala(salaId);
  for (const pessoa of ['ana', 'bia', 'caio']) entrar('s', pessoa);

  /** As promessas que já se resolveram correm até o fim. */
  const assentar = () => vi.advanceTimersByTimeAsync(0);
  // Removes the first match, so two requests with the same label are settled in the order they
  // arrived. With no match it throws and lists what is pending.
  const achar = <T>(lista: Pendente<T>[], oQue: string): Pendente<T> => {
    const indice = lista.findIndex((pendente) => pendente.oQue === oQue);
    const [achado] = indice < 0 ? [] : lista.splice(indice, 1);
    if (!achado) throw new Error(`ninguém espera "${oQue}": ${lista.map((pendente) => pendente.oQue)}`);
    return achado;
  };

  const escrever = async (quem: string, texto: string, canalId: string | null = 's-geral', salaId = 's') => {
    const resposta = await musica.comando({ usuario: { id: quem, usuario: quem }, salaId, canalId, texto });
    // Gives true on success, the error text on refusal, and the empty answer itself when the
    // command returned none.
    return resposta && (resposta.ok || resposta.erro);
  };

  return {
    db,
    salas,
    voz,
    musica,
    espaco,
    dito,
    cartoes,
    conectados,
    cancelados,
    pedidosAoApp,
    linhas,
    arquivos,
    buscas,
    entrar,
    assentar,
    // Before the bot has created a player, this returns a blank one that is not kept, so a test
    // can check `atual` without a null guard.
    get tocador(): TocadorDeMentira {
      return tocadores.at(-1) ?? new TocadorDeMentira();
    },
    naVoz(pessoa: string, canalId = 's-voz') {
      voz.entrar(pessoa, { canalId, usuario: { id: pessoa, usuario: pessoa, cor: '', avatar: null } });
      musica.aoEntrarNaVoz(canalId, canalId.split('-')[0] ?? '');
    },
    saiDaVoz(pessoa: string) {
      const saiu = voz.sair(pessoa);
      if (saiu) musica.aoSairDaVoz(saiu);
    },
    escrever,
    /** A busca de alguém dá nesta música. */
    async achou(oQue: string, ...duracoes: number[]) {
      // `achou('x', 60, 90)` yields tracks "x 1" and "x 2" in a playlist called "x"; `achou('x')`
      // yields a single 180-second track called "x" and no playlist.
      const faixas = (duracoes.length > 0 ? duracoes : [180]).map((duracao, i, { length }) => {
        const titulo = length > 1 ? `${oQue} ${i + 1}` : oQue;
        return { titulo, autor: '', url: `https://youtu.be/${titulo}`, duracao, download: null };
      });
      achar(buscas, oQue).cumprir({ faixas, ...(duracoes.length > 1 && { playlist: oQue }) });
      await assentar();
    },
    async naoAchou(oQue: string, erro: string) {
      achar(buscas, oQue).falhar(erro);
      await assentar();
    },
    // Success delivers the path `/titulo`, with no file written to disk; passing `erro` rejects
    // the download instead.
    async baixou(titulo: string, erro?: string) {
      const arquivo = achar(arquivos, titulo);
      if (erro) arquivo.falhar(erro);
      else arquivo.cumprir(`/${titulo}`);
      await assentar();
    },
    async acabou() {
      this.tocador.emit('fim');
      await assentar();
    },
    /** Uma música a tocar, pedida por alguém que já está na voz. */
    async tocar(quem: string, oQue: string, duracao = 180) {
      // Not awaited yet, because the search it starts is answered only on the next line. `achou`
      // looks for that search at once, so it must be registered by the time `escrever` returns its
      // promise.
      const resposta = escrever(quem, `/play ${oQue}`);
      await this.achou(oQue, duracao);
      await resposta;
      // A track whose file the bot has not requested has no entry here, and calling `baixou` for
      // it would throw.
      const espera = arquivos.some((pendente) => pendente.oQue === oQue);
      if (espera) await this.baixou(oQue);
    },
  };
}
