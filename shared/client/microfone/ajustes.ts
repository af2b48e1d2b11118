import { gravarLocal, lerLocal } from '../guardado.ts';

const CHAVE = 'quorbel.mic.v1';
/** A IA do Quorbel, o filtro do navegador, ou nada. */
export const MODOS_DE_RUIDO = ['ia', 'padrao', 'desligado'] as const;
export type ModoDeRuido = (typeof MODOS_DE_RUIDO)[number];

/** A voz neste aparelho, em todas as salas. */
export interface AjustesDoMicrofone {
  /** O id do aparelho, ou `default`. */
  entrada: string;
  saida: string;
  /** De 0 a 2. */
  volumeEntrada: number;
  /** De 0 a 1. */
  volumeSaida: number;
  /** A sensibilidade acompanha o barulho do lugar. */
  sensAuto: boolean;
  /** De -100 a 0: abaixo disto nada é enviado, quando não é automática. */
  sensDb: number;
  ruido: ModoDeRuido;
  eco: boolean;
  ganhoAuto: boolean;
}

export const PADRAO: Readonly<AjustesDoMicrofone> = Object.freeze({
  entrada: 'default',
  saida: 'default',
  volumeEntrada: 1,
  volumeSaida: 1,
  sensAuto: true,
  sensDb: -60,
  ruido: 'ia',
  eco: true,
  ganhoAuto: true,
});

function numero(valor: unknown, padrao: number, minimo: number, maximo: number): number {
  const lido = Number(valor);
  return Number.isFinite(lido) ? Math.min(maximo, Math.max(minimo, lido)) : padrao;
}
const aparelho = (valor: unknown): string => (typeof valor === 'string' && valor ? valor : 'default');
const chave = (valor: unknown, padrao: boolean): boolean => (typeof valor === 'boolean' ? valor : padrao);

/** Ajustes inteiros a partir de qualquer coisa: os de outra versão, alguns campos, ou nada. */
export function normalizar(lidos: unknown): AjustesDoMicrofone {
  const cru: Partial<Record<keyof AjustesDoMicrofone, unknown>> = Object(lidos);
  return {
    entrada: aparelho(cru.entrada),
    saida: aparelho(cru.saida),
    volumeEntrada: numero(cru.volumeEntrada, PADRAO.volumeEntrada, 0, 2),
    volumeSaida: numero(cru.volumeSaida, PADRAO.volumeSaida, 0, 1),
    sensAuto: chave(cru.sensAuto, PADRAO.sensAuto),
    sensDb: Math.round(numero(cru.sensDb, PADRAO.sensDb, -100, 0)),
    ruido: MODOS_DE_RUIDO.find((modo) => modo === cru.ruido) ?? PADRAO.ruido,
    eco: chave(cru.eco, PADRAO.eco),
    ganhoAuto: chave(cru.ganhoAuto, PADRAO.ganhoAuto),
  };
}

export const carregar = (): AjustesDoMicrofone => normalizar(lerLocal<unknown>(CHAVE, {}));

export function salvar(ajustes: AjustesDoMicrofone): AjustesDoMicrofone {
  const inteiros = normalizar(ajustes);
  gravarLocal(CHAVE, inteiros);
  return inteiros;
}

/** O que pedir ao navegador. Dois filtros de ruído juntos comem o começo das palavras: o dele só liga sem a IA. */
export function restricoes(ajustes: AjustesDoMicrofone, comIa: boolean): MediaTrackConstraints {
  const { entrada, ruido, eco, ganhoAuto } = ajustes;
  return {
    echoCancellation: eco,
    noiseSuppression: ruido === 'padrao' || (ruido === 'ia' && !comIa),
    autoGainControl: ganhoAuto,
    channelCount: 1,
    // Preferido, não exigido: se o aparelho sumiu, vale o do sistema.
    ...(entrada !== 'default' && { deviceId: entrada }),
  };
}

const FALHAS: Readonly<Record<string, string>> = {
  NotAllowedError: 'Você precisa permitir o microfone.',
  SecurityError: 'Você precisa permitir o microfone.',
  NotFoundError: 'Nenhum microfone encontrado.',
  OverconstrainedError: 'Nenhum microfone encontrado.',
  NotReadableError: 'O microfone está ocupado por outro programa (ou foi desconectado).',
};

/** Por que o microfone não abriu. */
export function mensagemDeErro(erro: unknown): string {
  const { name = '', message = String(erro) } = erro instanceof Error ? erro : {};
  return FALHAS[name] ?? `Não consegui abrir o microfone: ${message}`;
}
