import { mensagemDe } from '../../shared/log.ts';
import type { Resultado } from '../../shared/protocolo/resultado.ts';
import type { PorCartao } from './cartoes.ts';
import type { Repeticao } from './comandos.ts';
import type { Downloads } from './downloads.ts';
import { descartar, type Faixa } from './faixas.ts';
import { type CasaDoLugar, Lugar } from './lugar.ts';
import { anunciarFaixa, descrever } from './mostrar.ts';
import type { Tocador } from './tocador.ts';

const VOLUME_PADRAO = 50;
const SAIDA_CANAL_VAZIO_MS = 10_000;
const SAIDA_FILA_ACABOU_MS = 180_000;
const SAIDA_PAUSADO_MS = 900_000;
/** Sem canal, a sessão ainda ocupa um lugar entre as salas que tocam. */
const SEM_CANAL_MS = 180_000;
const MAX_ERROS_SEGUIDOS = 3;
/** Uma faixa que acaba antes disto não se repete: duas assim encheriam o chat para sempre. */
const CURTA_MS = 5000;
const MOTIVO_VAZIO = '👋 Todo mundo saiu do canal, então eu saí também.';

/** O que as sessões de todas as salas usam. */
export interface Casa extends CasaDoLugar {
  downloads: Downloads;
  porCartao: PorCartao;
  criarTocador: () => Tocador;
  /** A sala já não tem esta sessão. */
  aoEncerrar: (sessao: SessaoDeMusica) => void;
}

type Chegada = Pick<SessaoDeMusica, 'salaId' | 'canalTexto' | 'chamadoPor'>;

interface Passo {
  pulou?: boolean;
  /** Uma faixa que não tocou não volta por repetição nenhuma. */
  repetir?: boolean;
  /** A sala está à espera desta música, e o cartão conta que ela vem. */
  esperada?: boolean;
}

/** O bot numa sala: o que toca, o que vem depois e quando ele vai embora. */
export class SessaoDeMusica {
  readonly salaId: string;
  readonly lugar: Lugar;
  private readonly casa: Casa;
  private readonly tocador: Tocador;
  /** Quem trouxe o bot à sala. */
  readonly chamadoPor: string;
  /** Onde o bot conta o que faz: onde lhe falaram por último. */
  canalTexto: string | null;
  fila: Faixa[] = [];
  atual: Faixa | null = null;
  pausado = false;
  volume = VOLUME_PADRAO;
  loop: Repeticao = 'desligado';
  /** As buscas de agora nesta sala, pelo que as larga quando o bot vai embora. */
  readonly buscas = new Set<() => void>();
  encerrada = false;
  /** Acabou por falta de gente, e não porque mandaram: quem ainda espera uma música chama o bot de volta. */
  acabouVazia = false;

  private saida: { relogio: NodeJS.Timeout; motivo: string | null } | null = null;
  /** Muda a cada escolha: o que se esperava para a anterior já não interessa. */
  private vez = 0;
  private errosSeguidos = 0;
  private comecouEm = 0;
  /** O segundo em que começa a faixa que ainda carrega. */
  private inicio = 0;
  private porAnunciar = false;
  private tirarCartao = () => {};

  constructor(casa: Casa, { salaId, canalTexto, chamadoPor }: Chegada) {
    this.casa = casa;
    this.salaId = salaId;
    this.canalTexto = canalTexto;
    this.chamadoPor = chamadoPor;
    this.lugar = new Lugar(casa, salaId);
    this.tocador = casa.criarTocador();
    this.tocador.on('rtp', (pacote) => this.lugar.enviar(pacote));
    this.tocador.on('fim', () => this.seguir({ repetir: casa.agora() - this.comecouEm >= CURTA_MS }));
    this.tocador.on('erro', (texto) => {
      if (this.atual) this.postar(`⚠️ ${texto} Pulando "${this.atual.titulo}".`);
      this.errosSeguidos++;
      this.seguir({ pulou: true, repetir: false });
    });
  }

  postar(texto: string): void {
    this.casa.avisos.postar(this.salaId, this.canalTexto, texto);
  }

  entrarNaVoz(canalId: string): Resultado {
    const entrada = this.lugar.entrar(canalId);
    this.aoChegarGente();
    return entrada;
  }

  aoChegarGente(): void {
    if (this.saida?.motivo === MOTIVO_VAZIO && this.lugar.temGente()) this.cancelarSaida();
  }

  aoSairGente(socketId: string): void {
    this.lugar.remover(socketId);
    if (!this.lugar.temGente()) this.agendarSaida(SAIDA_CANAL_VAZIO_MS, MOTIVO_VAZIO);
  }

  /** O que ninguém conta ao bot: um canal que já não há, um lugar tomado à toa, uma música que começou sem ninguém. */
  vigiar(): void {
    const { lugar } = this;
    const esquecida = lugar.canalId === null && this.casa.agora() - lugar.semCanalDesde >= SEM_CANAL_MS;
    if (lugar.perdido() || esquecida) this.encerrar();
    else if (lugar.canalId && !this.saida && !lugar.temGente()) this.agendarSaida(SAIDA_CANAL_VAZIO_MS, MOTIVO_VAZIO);
  }

  private agendarSaida(esperaMs: number, motivo: string | null): void {
    const sair = () => {
      this.acabouVazia = motivo === MOTIVO_VAZIO;
      // Quem acaba de pedir uma música ainda a espera, a não ser que tenha ido embora.
      if (this.buscas.size > 0 && !this.acabouVazia) this.agendarSaida(esperaMs, motivo);
      else this.encerrar(motivo);
    };
    this.cancelarSaida();
    this.saida = { relogio: setTimeout(sair, esperaMs).unref(), motivo };
  }

  private cancelarSaida(): void {
    clearTimeout(this.saida?.relogio);
    this.saida = null;
  }

  /** A despedida vem por último: quando ela se lê, nada do bot continua na sala. */
  encerrar(despedida?: string | null): void {
    if (this.encerrada) return;
    this.encerrada = true;
    this.casa.aoEncerrar(this);
    for (const largar of [this.tirarCartao, ...this.buscas]) largar();
    this.casa.log('info', 'bot de música saiu da voz', { salaId: this.salaId });
    this.vez++;
    this.cancelarSaida();
    this.tocador.fechar();
    this.esvaziar();
    this.lugar.sair();
    if (despedida) this.postar(despedida);
  }

  private esvaziar(): void {
    for (const faixa of [this.atual, ...this.fila]) descartar(faixa);
    this.atual = null;
    this.fila = [];
  }

  /** Uma busca que não deu em nada não deixa o bot parado num canal a que ele só veio por ela. */
  largarSeAToa(): void {
    if (this.vez === 0 && this.buscas.size === 0) this.encerrar();
  }

  /** Toca a próxima da fila, ou a mesma outra vez. */
  seguir(passo: Passo = {}): void {
    this.tocarProxima(passo).catch((erro) => {
      this.casa.log('error', 'bot de música: a fila parou', { err: mensagemDe(erro) });
    });
  }

  private async tocarProxima({ pulou = false, repetir = true, esperada = false }: Passo): Promise<void> {
    if (this.encerrada) return;
    // Até a faixa estar escolhida nada se espera: o fim de uma e um pulo no mesmo instante andam duas.
    const vez = ++this.vez;
    this.tirarCartao();
    this.cancelarSaida();
    this.tocador.parar();
    this.pausado = false;
    this.inicio = 0;
    const faixa = this.escolher(pulou, repetir);
    if (!faixa) return;
    if (esperada) {
      this.tirarCartao = this.casa.porCartao(this.salaId, this.canalTexto, `⏳ Carregando: ${descrever(faixa)}`);
    }

    let arquivo: string;
    try {
      arquivo = await this.casa.downloads.preparar(faixa, this.lugar.canalId);
    } catch (erro) {
      if (vez !== this.vez) return;
      this.tirarCartao();
      this.postar(`⚠️ Pulei "${faixa.titulo}": ${mensagemDe(erro)}`);
      this.errosSeguidos++;
      this.seguir({ pulou: true });
      return;
    }
    if (vez !== this.vez) return;
    this.tocador.segurar({ arquivo, inicio: this.inicio, volume: this.volume / 100 });
    this.comecouEm = this.casa.agora();
    if (!this.pausado) await this.tocador.retomar();
    if (vez !== this.vez) return;
    this.errosSeguidos = 0;
    this.preBaixar();
    this.tirarCartao();
    this.anunciar();
  }

  /** Passa à faixa da vez. Sem nenhuma, conta por quê e marca a saída. */
  private escolher(pulou: boolean, repetir: boolean): Faixa | null {
    const { atual: anterior, fila, loop } = this;
    if (this.errosSeguidos >= MAX_ERROS_SEGUIDOS) {
      this.errosSeguidos = 0;
      this.esvaziar();
      this.postar('⚠️ Várias músicas seguidas falharam. Limpei a fila — tente de novo daqui a pouco.');
      this.agendarSaida(SAIDA_FILA_ACABOU_MS, null);
      return null;
    }
    if (anterior && repetir && loop === 'musica' && !pulou) return anterior;

    if (anterior && repetir && loop === 'fila') fila.push(anterior);
    const faixa = fila.shift() ?? null;
    this.atual = faixa;
    if (anterior !== faixa && anterior && !fila.includes(anterior)) descartar(anterior);
    this.porAnunciar = pulou || anterior !== faixa;
    if (!faixa) {
      if (anterior) this.postar('✅ A fila acabou. Peça mais com /play!');
      this.agendarSaida(SAIDA_FILA_ACABOU_MS, '👋 Fiquei sem música para tocar e saí do canal.');
    }
    return faixa;
  }

  /** A que foi pausada enquanto carregava só se anuncia quando se ouve. */
  private anunciar(): void {
    if (!this.porAnunciar || this.pausado || !this.atual) return;
    this.porAnunciar = false;
    this.postar(anunciarFaixa(this.atual));
  }

  /** O som da próxima chega enquanto esta toca. */
  preBaixar(): void {
    const [proxima] = this.fila;
    // Uma falha se conta quando a vez dela chegar.
    if (this.atual && proxima) this.casa.downloads.preparar(proxima, this.lugar.canalId).catch(() => {});
  }

  posicao(): number {
    return this.tocador.atual ? this.tocador.posicao() : this.inicio;
  }

  pausar(): void {
    this.pausado = true;
    this.tocador.pausar();
    this.agendarSaida(SAIDA_PAUSADO_MS, '💤 Fiquei pausado tempo demais e saí do canal.');
  }

  retomar(): void {
    this.pausado = false;
    this.cancelarSaida();
    this.tocador.retomar();
    if (this.tocador.atual) this.anunciar();
  }

  mudarVolume(volume: number): void {
    this.volume = volume;
    this.tocador.definirVolume(volume / 100);
  }

  irPara(segundos: number): void {
    this.inicio = segundos;
    this.tocador.irPara(segundos);
  }
}
