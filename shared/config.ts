/** A configuração do servidor: só variáveis de ambiente, e lê-la nunca falha. */

import { type Ambiente, conferirVariaveis } from './conferir-variaveis.ts';
import { lerChave } from './pix.ts';

export function parseList(texto: string | undefined): string[] {
  return (texto ?? '')
    .split(',')
    .map((item) => item.trim())
    .filter(Boolean);
}

/** Uma origem como o navegador a manda: sem barra no fim, em minúsculas e sem a porta de sempre. */
function parseOrigem(texto: string): string {
  const origem = URL.canParse(texto) ? new URL(texto).origin : 'null';
  return origem === 'null' ? texto : origem;
}

export function parseInteger(texto: string | undefined, padrao: number): number {
  const lido = Number.parseInt(texto ?? '', 10);
  return Number.isNaN(lido) ? padrao : lido;
}

export function parseBool(texto: string | undefined, padrao: boolean): boolean {
  return texto ? ['1', 'true', 'yes', 'on'].includes(texto.toLowerCase()) : padrao;
}

/** Uma taxa que não é número faria todo pedido falhar, e trancaria todo mundo para fora. */
function parseRate(texto: string | undefined, padrao: number): number {
  const lido = texto?.trim() ? Number(texto) : padrao;
  return Number.isFinite(lido) && lido >= 0 ? lido : padrao;
}

const semBarraFinal = (endereco: string): string => endereco.replace(/\/+$/, '');

const STUN_PADRAO = ['stun:stun.l.google.com:19302', 'stun:stun1.l.google.com:19302'];

export function loadConfig(env: Ambiente = process.env) {
  const texto = (nome: string, padrao = '') => env[nome] || padrao;
  const limpo = (nome: string) => texto(nome).trim();
  const avisos = conferirVariaveis(env);
  /** O que foi lido de uma variável. Quem a escreveu fica sabendo quando não é o que está nela. */
  function conferido<T>(nome: string, lido: T, forma: RegExp, oQue: string): T {
    if (limpo(nome) && !forma.test(limpo(nome))) avisos.push(`${nome} não é ${oQue}: fica valendo ${lido}`);
    return lido;
  }
  const inteiro = (nome: string, padrao: number) =>
    conferido(nome, parseInteger(env[nome], padrao), /^\d+$/, 'um número inteiro');
  const taxa = (nome: string, padrao: number) =>
    conferido(nome, parseRate(env[nome], padrao), /^(\d+\.?|\d*\.\d+)(e-?\d+)?$/i, 'um número, como 0.5');
  const sim = (nome: string, padrao: boolean) =>
    conferido(nome, Number(parseBool(env[nome], padrao)), /^([01]|true|false|yes|no|on|off)$/i, '1 nem 0') === 1;
  const stunUrls = parseList(env.STUN_URLS);
  const smtpPort = inteiro('SMTP_PORT', 587);

  return {
    /** O que está escrito e não serve, para dizer ao subir. */
    avisos,
    port: inteiro('PORT', 3000),
    host: texto('HOST', '0.0.0.0'),
    dbPath: texto('DB_PATH', './dados/quorbel.db'),
    /** O que os arquivos deixam livre no disco para o banco. */
    reservaBytes: inteiro('RESERVA_DISCO_MB', 512) * 1024 ** 2,
    /** Quanto uma pessoa pode ter no servidor: os arquivos do chat, e as fotos das publicações, que não expiram. */
    arquivosPorPessoa: inteiro('ARQUIVOS_POR_PESSOA_MB', 2048) * 1024 ** 2,
    fotosPorPessoa: inteiro('FOTOS_POR_PESSOA_MB', 2048) * 1024 ** 2,
    nodeEnv: texto('NODE_ENV', 'development'),
    socketPath: texto('SOCKET_PATH', '/socket.io'),
    trustProxy: sim('TRUST_PROXY', true),
    allowedOrigins: parseList(env.ALLOWED_ORIGINS).map(parseOrigem),
    publicUrl: semBarraFinal(limpo('PUBLIC_URL')),
    pushContato: limpo('PUSH_CONTATO'),
    contatoEmail: limpo('CONTATO_EMAIL'),
    responsavel: limpo('RESPONSAVEL'),
    fundadorEmail: limpo('FUNDADOR_EMAIL').toLowerCase(),
    redisUrl: texto('REDIS_URL'),
    version: texto('APP_VERSION', texto('npm_package_version', 'dev')),
    gitSha: texto('GIT_SHA'),
    rooms: { hostGraceMs: inteiro('ROOM_HOST_GRACE_MS', 45_000) },
    limits: {
      cadastroBurst: inteiro('CADASTRO_BURST', 5),
      cadastroPerSec: taxa('CADASTRO_PER_SEC', 0.05),
      loginBurst: inteiro('LOGIN_BURST', 10),
      loginPerSec: taxa('LOGIN_PER_SEC', 0.2),
      esqueciBurst: inteiro('ESQUECI_BURST', 5),
      esqueciPerSec: taxa('ESQUECI_PER_SEC', 1 / 60),
      escritaBurst: inteiro('ESCRITA_BURST', 60),
      escritaPerSec: taxa('ESCRITA_PER_SEC', 2),
      chatBurst: inteiro('CHAT_BURST', 12),
      chatPerSec: taxa('CHAT_PER_SEC', 1.5),
      eventosBurst: inteiro('EVENTOS_BURST', 300),
      eventosPerSec: taxa('EVENTOS_PER_SEC', 20),
      signalBurst: inteiro('SIGNAL_BURST', 400),
      signalPerSec: taxa('SIGNAL_PER_SEC', 100),
      maxSignalBytes: inteiro('MAX_SIGNAL_BYTES', 65_536),
    },
    ice: {
      stunUrls: stunUrls.length > 0 ? stunUrls : STUN_PADRAO,
      turnUrls: parseList(env.TURN_URLS),
      turnSecret: texto('TURN_SECRET'),
      turnTtlSeconds: inteiro('TURN_TTL_SECONDS', 43_200),
    },
    musica: {
      ativa: sim('MUSICA_ATIVA', true),
      ytdlp: texto('MUSICA_YTDLP', 'yt-dlp'),
      ffmpeg: texto('MUSICA_FFMPEG', 'ffmpeg'),
      cookies: texto('MUSICA_COOKIES'),
      maxSalas: inteiro('MUSICA_MAX_SALAS', 10),
      soRelay: sim('MUSICA_SO_RELAY', true),
    },
    smtp: {
      host: texto('SMTP_HOST'),
      port: smtpPort,
      secure: sim('SMTP_SECURE', smtpPort === 465),
      user: texto('SMTP_USER'),
      pass: texto('SMTP_PASS'),
      from: texto('SMTP_FROM'),
    },
    pix: { chave: lerChave(texto('PIX_CHAVE')), nome: texto('PIX_NOME'), cidade: texto('PIX_CIDADE', 'BRASIL') },
    mercadoPago: {
      accessToken: limpo('MP_ACCESS_TOKEN'),
      webhookSecret: limpo('MP_WEBHOOK_SECRET'),
      url: semBarraFinal(limpo('MP_API_URL') || 'https://api.mercadopago.com'),
    },
    steam: { apiKey: limpo('STEAM_API_KEY') },
  };
}

export type Configuracao = ReturnType<typeof loadConfig>;

/** Que origens de navegador podem ler a lista ICE. Quem não é navegador não manda origem. */
export function isAllowedOrigin(origin: string | null | undefined, allowed: readonly string[] = []): boolean {
  return !origin || allowed.length === 0 || allowed.includes('*') || allowed.includes(origin);
}
