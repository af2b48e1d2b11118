/*
 * Runs one yt-dlp job and exposes it as two promises, one for the track's data and one for the
 * finished file. Constructing it starts the work: it waits for a place in the shared Espaco, runs
 * yt-dlp once or twice, and then decides whether the promises must fail. Callbacks fulfil them
 * while the process is still running. cancelar may come at any stage, so the steps after a wait
 * look at the cancelado flag.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type Log, mensagemDe } from '../../shared/log.ts';
import { idDoYoutube } from '../../shared/previas/youtube.ts';
import { cortar } from '../../shared/regras/texto.ts';
import { BUSCA, baixar, enderecoDoVideo, type Fim } from '../../shared/yt-dlp.ts';
import { BLOQUEADO, mensagemDeErro, SEM_LUGAR, SEM_YTDLP } from './erros.ts';
import type { Espaco } from './espaco.ts';
import { CANCELADO, type DownloadDaFaixa, type Faixa, faixaDe, prometer } from './faixas.ts';
import type { Ytdlp } from './programa.ts';

const PRAZO_DADOS_MS = 30_000;
const PRAZO_DOWNLOAD_MS = 300_000;
/** De quanto em quanto se olha se o que chega ainda cabe no disco. */
const CONFERIR_MS = 1000;

interface Meios {
  ytdlp: Ytdlp;
  pasta: string;
  espaco: Espaco;
  log: Log;
}

/** Um vídeo que o servidor baixa por si. `soDados` acaba quando se sabe qual é. */
export class Download implements DownloadDaFaixa {
  /**
   * Begins the name of each file this job writes; apagar finds them by it in a folder shared with
   * other downloads.
   */
  readonly prefixo = randomBytes(8).toString('hex');
  private readonly meios: Meios;
  private readonly consulta: string;
  private readonly soDados: boolean;
  private readonly achada = prometer<Faixa>();
  private readonly pronto = prometer<string>();
  /**
   * Does nothing until a process exists, so cancelling while still queued is harmless.
   */
  private matar: () => void = () => {};
  private temDados = false;
  private temArquivo = false;
  private cancelado = false;

  constructor(meios: Meios, { consulta, soDados }: { consulta: string; soDados: boolean }) {
    this.meios = meios;
    this.consulta = consulta;
    this.soDados = soDados;
    // Whatever correr throws, including a refused place in Espaco, ends as a rejection of both
    // promises.
    this.correr().catch((erro) => this.falhar(mensagemDe(erro)));
  }

  get dados(): Promise<Faixa> {
    return this.achada.promessa;
  }

  get arquivo(): Promise<string> {
    return this.pronto.promessa;
  }

  cancelar(): void {
    // Set before the kill, so that tentar and acabar see it when they resume. Giving the place
    // back here lets the next in line start at once; the later sair in correr then finds nothing
    // to release.
    this.cancelado = true;
    this.matar();
    this.meios.espaco.sair(this);
    this.falhar(CANCELADO);
  }

  private async correr(): Promise<void> {
    const { ytdlp, espaco, log } = this.meios;
    // Outside the try on purpose: when this rejects, no place was taken and there is none to
    // return.
    await espaco.entrar(this);
    try {
      const video = this.umVideo();
      const comCookies = ytdlp.temCookies() && video !== null;
      let fim = await this.tentar(comCookies, video ?? this.consulta);
      // O YouTube às vezes só desconfia de quem mostra a conta.
      if (comCookies && mensagemDeErro(fim.erro) === BLOQUEADO) {
        log('info', 'YouTube recusou com cookies; tentando sem', { tentativa: 1 });
        // The second attempt uses the same prefix, so leftovers of the first must go before it
        // starts.
        this.apagar();
        fim = await this.tentar(false, this.consulta);
      }
      this.acabar(fim);
    } finally {
      espaco.sair(this);
    }
  }

  /**
   * O que se busca, quando é um vídeo só. Uma lista, ou uma página como a do histórico, mostraria a qualquer um o que é da
   * conta dos cookies: com eles só vai um endereço feito aqui.
   */
  private umVideo(): string | null {
    if (this.consulta.startsWith(BUSCA)) return this.consulta;
    const id = idDoYoutube(this.consulta);
    // Without an id the result is not an address, and correr sends the original query without
    // cookies.
    return id && enderecoDoVideo(id);
  }

  private async tentar(comCookies: boolean, consulta: string): Promise<Fim> {
    const { ytdlp, espaco, pasta } = this.meios;
    const base = await ytdlp.argumentos(comCookies);
    // A cancel during the wait above had no process to kill, so this stops one from being
    // launched.
    if (this.cancelado) throw new Error(CANCELADO);
    const { prefixo: nome, soDados } = this;
    const { fim, matar } = baixar(
      ytdlp.binario,
      base,
      { consulta, pasta, nome, soDados },
      {
        ...ytdlp,
        aoDados: (dados) => {
          // prazoDosDados is declared further down, so this callback must not run before baixar
          // has returned.
          clearTimeout(prazoDosDados);
          this.temDados = true;
          this.achada.cumprir(faixaDe(dados, String(dados.webpage_url || enderecoDoVideo(String(dados.id)))));
        },
        aoArquivo: (caminho) => {
          this.temArquivo = true;
          this.pronto.cumprir(caminho);
        },
      },
    );
    this.matar = matar;
    let naoCabe = false;
    // Kills a process that has told nothing about the video in 30 seconds; the other timer limits
    // the whole run to five minutes.
    const prazoDosDados = setTimeout(matar, PRAZO_DADOS_MS).unref();
    const prazo = setTimeout(matar, PRAZO_DOWNLOAD_MS).unref();
    const conferir = () => {
      // cabe may free room by discarding tracks that are far from playing, and this download can
      // belong to one of them.
      if (espaco.cabe()) return;
      naoCabe = true;
      matar();
    };
    conferir();
    const conferencia = setInterval(conferir, CONFERIR_MS).unref();
    const acabou = await fim;
    // Node's clearTimeout also clears intervals, so one loop serves all three.
    for (const relogio of [prazoDosDados, prazo, conferencia]) clearTimeout(relogio);
    // A kill for lack of room would otherwise be reported by whatever yt-dlp last said; SEM_LUGAR
    // makes mensagemDeErro choose the full-disk message.
    return { ...acabou, erro: naoCabe ? SEM_LUGAR : acabou.erro };
  }

  private acabar({ status, erro, ultima, naoAbriu }: Fim): void {
    // The process may have written more between the cleanup in cancelar and its end, so the files
    // are removed again.
    if (this.cancelado) this.apagar();
    // A delivered file counts as success whatever the exit status. With soDados the data is
    // enough, and arquivo may stay pending.
    if (this.cancelado || this.temArquivo || (this.soDados && this.temDados)) return;
    const { log } = this.meios;
    const oQueDisse = { status, erro: cortar(ultima, 300) };
    if (naoAbriu) this.falhar(SEM_YTDLP);
    else if (this.temDados) {
      log('warn', 'yt-dlp não baixou', oQueDisse);
      this.falhar(mensagemDeErro(erro));
    } else {
      // Status 0 with no error text means the search found nothing. Status 0 with an error text is
      // told to the requester but not logged.
      const quebrou = Boolean(erro || status);
      // Uma transmissão ao vivo recusada não é defeito que quem cuida do servidor conserte.
      if (quebrou && status !== 0) log('warn', 'yt-dlp falhou', oQueDisse);
      this.falhar(quebrou ? mensagemDeErro(erro) : 'Não achei nada com esse nome.');
    }
  }

  private falhar(texto: string): void {
    // Rejecting a settled promise has no effect, so after the data has arrived only arquivo fails.
    this.achada.falhar(texto);
    this.pronto.falhar(texto);
    this.apagar();
  }

  /** O arquivo pronto e os pedaços dele. */
  private apagar(): void {
    const { pasta } = this.meios;
    for (const nome of existsSync(pasta) ? readdirSync(pasta) : []) {
      if (nome.startsWith(this.prefixo)) rmSync(join(pasta, nome), { force: true });
    }
  }
}
