import { type Log, mensagemDe } from '../../shared/log.ts';
import { ehRegistro } from '../../shared/protocolo/campos.ts';
import { lerSinal, respondeA, type SinalDeVoz } from '../../shared/protocolo/sinais-de-voz.ts';
import { juntarPorChave } from '../juntar.ts';
import { type ConfiguracaoIce, type Ligacao, type Ligar, SSRC } from './webrtc.ts';

/** Uma conexão nova tem este tempo para se ligar. */
const PRAZO_CONECTAR_MS = 15_000;
const MAX_TENTATIVAS = 8;
/** Uma linha que caiu pode voltar sozinha. */
const QUEDA_MS = 4000;
/** A oferta de uma conexão mais nova do que isto ainda está a caminho de quem pede outra. */
const RECENTE_MS = 5000;
/** Cada conexão toma um lugar no TURN: uma página que oferta sem parar tomaria o de todos. */
const ENTRE_OFERTAS_MS = 1000;

const esperaTentativa = (n: number): number => Math.min(30_000, 3000 * n);

interface Opcoes {
  /** A pilha WebRTC, de `carregarWebrtc`. */
  ligar: Ligar;
  enviarSinal: (para: string, sinal: SinalDeVoz) => void;
  /** Chamada a cada conexão: cada uma tem a sua senha. */
  configIce: () => ConfiguracaoIce;
  log: Log;
  agora?: () => number;
}

interface Par {
  /** Nada quando nem se pôde começar. */
  ligacao: Ligacao | null;
  oferta: string;
  respondida: boolean;
  ligado: boolean;
  tentativas: number;
  relogio: NodeJS.Timeout | undefined;
  criadoEm: number;
}

/**
 * As conexões do bot com quem está no canal dele, que só mandam som. Quem oferta é sempre o bot, e cada oferta dele
 * manda largar a conexão de antes: a qualquer oferta ou pedido de alguém, ele devolve outra oferta.
 */
export class ConexoesDoBot {
  private readonly opcoes: Opcoes;
  private readonly agora: () => number;
  private readonly pares = new Map<string, Par>();
  /** Quem ofertou e ainda espera a conexão. */
  private readonly pedintes = new Set<string>();
  private readonly atender: (de: string) => void;
  private fechado = false;

  constructor(opcoes: Opcoes) {
    this.opcoes = opcoes;
    this.agora = opcoes.agora ?? Date.now;
    this.atender = juntarPorChave(
      { onde: 'oferta ao bot de música', log: opcoes.log, intervalo: ENTRE_OFERTAS_MS },
      (de) => {
        if (this.pedintes.delete(de)) this.conectar(de, this.pares.get(de)?.tentativas);
      },
    );
  }

  /** Abre uma conexão nova com alguém, no lugar da que houver. */
  conectar(outro: string, tentativas = 0): void {
    if (this.fechado) return;
    this.fecharPar(outro);
    const par: Par = {
      ligacao: null,
      oferta: '',
      respondida: false,
      ligado: false,
      tentativas,
      relogio: undefined,
      criadoEm: this.agora(),
    };
    this.pares.set(outro, par);
    this.agendar(outro, par, PRAZO_CONECTAR_MS);
    const { ligar, configIce, enviarSinal, log } = this.opcoes;
    try {
      par.ligacao = ligar(configIce(), {
        // Nenhum sai antes da oferta: eles só chegam numa volta seguinte do laço.
        aoCandidato: (candidate) => {
          if (this.eDeAgora(outro, par)) enviarSinal(outro, { tipo: 'ice', candidate });
        },
        aoEstado: (estado) => this.vigiar(outro, par, estado),
      });
      par.oferta = par.ligacao.ofertar();
      enviarSinal(outro, { tipo: 'oferta', sdp: { type: 'offer', sdp: par.oferta }, recriar: true });
    } catch (erro) {
      log('warn', 'bot de música: falha ao oferecer', { err: mensagemDe(erro) });
    }
  }

  /** Um sinal de alguém do canal. */
  sinal(de: string, dados: unknown): void {
    if (this.fechado || !ehRegistro(dados)) return;
    const par = this.pares.get(de);
    // O que a oferta de alguém diz não importa: a que vale é a do bot.
    if (dados.tipo === 'oferta') {
      this.pedintes.add(de);
      this.atender(de);
    } else if (dados.tipo === 'reconectar') {
      if (!par || this.agora() - par.criadoEm >= RECENTE_MS) this.conectar(de, par?.tentativas);
    } else if (par) this.tratar(par, lerSinal(dados));
  }

  /** Um pacote de som para todos os que estão ligados. */
  enviar(rtp: Buffer): void {
    rtp.writeUInt32BE(SSRC, 8);
    for (const { ligado, ligacao } of this.pares.values()) {
      if (!ligado) continue;
      try {
        ligacao?.enviar(rtp);
      } catch {
        // A conexão caiu neste instante; o aviso dela já vem.
      }
    }
  }

  /** Alguém saiu do canal. */
  remover(outro: string): void {
    this.pedintes.delete(outro);
    this.fecharPar(outro);
  }

  /** O bot saiu do canal. */
  fechar(): void {
    this.fechado = true;
    for (const outro of [...this.pares.keys()]) this.remover(outro);
  }

  private eDeAgora(outro: string, par: Par): boolean {
    return this.pares.get(outro) === par;
  }

  private tratar(par: Par, sinal: SinalDeVoz | null): void {
    if (sinal?.tipo === 'resposta') {
      // A resposta a uma oferta anterior deixaria a conexão nova muda.
      if (par.respondida || !respondeA({ type: 'offer', sdp: par.oferta }, sinal)) return;
      par.respondida = true;
      try {
        par.ligacao?.responder(sinal.sdp.sdp ?? '');
      } catch (erro) {
        this.opcoes.log('warn', 'bot de música: sinal', { err: mensagemDe(erro) });
      }
    } else if (sinal?.tipo === 'ice' && par.respondida) {
      try {
        par.ligacao?.candidato(sinal.candidate);
      } catch {
        // Era para uma conexão que já se refez.
      }
    }
  }

  private vigiar(outro: string, par: Par, estado: string): void {
    if (!this.eDeAgora(outro, par)) return;
    par.ligado = estado === 'connected';
    if (par.ligado) {
      par.tentativas = 0;
      clearTimeout(par.relogio);
    } else if (estado === 'failed') this.agendar(outro, par, 0);
    else if (estado === 'disconnected') this.agendar(outro, par, QUEDA_MS);
  }

  private agendar(outro: string, par: Par, esperaMs: number): void {
    clearTimeout(par.relogio);
    par.relogio = setTimeout(() => this.recuperar(outro, par), esperaMs).unref();
  }

  private recuperar(outro: string, par: Par): void {
    if (!this.eDeAgora(outro, par) || par.ligado) return;
    const n = par.tentativas + 1;
    if (n > MAX_TENTATIVAS) {
      this.opcoes.log('warn', 'bot de música: desisti de uma conexão', { outro });
      this.fecharPar(outro);
      return;
    }
    setTimeout(
      () => {
        if (this.eDeAgora(outro, par)) this.conectar(outro, n);
      },
      esperaTentativa(n - 1),
    ).unref();
  }

  private fecharPar(outro: string): void {
    const par = this.pares.get(outro);
    if (!par) return;
    this.pares.delete(outro);
    clearTimeout(par.relogio);
    try {
      par.ligacao?.fechar();
    } catch {
      // Já estava fechada.
    }
  }
}
