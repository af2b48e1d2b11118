/** Um Pix para pagar pelo app de qualquer banco, que o lê do texto ou do QR Code. */
export interface PedidoDePix {
  /** A chave de quem recebe. */
  chave: string;
  nome: string;
  cidade: string;
  centavos: number;
  /** O que identifica o pagamento no extrato. */
  txid: string;
  /** Alguns bancos a mostram a quem paga. Fica de fora quando não cabe ao lado da chave. */
  mensagem?: string;
}

/** A maior que o padrão prevê, de um e-mail. */
const CHAVE_MAX = 77;

/** Os dois últimos dígitos de um CPF se calculam dos que vêm antes de cada um. */
const ehCpf = (digitos: string): boolean =>
  digitos.length === 11 &&
  [9, 10].every((lugar) => {
    const soma = [...digitos.slice(0, lugar)].reduce((total, digito, n) => total + Number(digito) * (lugar + 1 - n), 0);
    return ((soma * 10) % 11) % 10 === Number(digitos[lugar]);
  });

/** Com o DDD, e com ou sem o 55 do país, ou o zero de uma ligação interurbana. */
const TELEFONE = /^(?:55|0)?([1-9]{2}(?:9\d{8}|[2-5]\d{7}))$/;

/**
 * A chave como os bancos a conhecem, escrita como as pessoas a escrevem. De um documento ficam os dígitos; um telefone
 * leva o `+55`, sem o qual seria um CPF; um e-mail e uma chave aleatória não mudam.
 */
export function lerChave(texto: string): string {
  const limpa = texto.trim();
  if (limpa.length > CHAVE_MAX) return '';
  if (!/^\+?[\d.\-/()\s]+$/.test(limpa)) return limpa;
  const digitos = limpa.replace(/\D/g, '');
  if (limpa.startsWith('+')) return `+${digitos}`;
  // Um em cem celulares também seria um CPF; com o DDD entre parênteses, é mesmo um celular.
  return ehCpf(digitos) && !limpa.includes('(') ? digitos : digitos.replace(TELEFONE, '+55$1');
}

/** Um telefone com o país, um CNPJ, uma chave aleatória e um e-mail. */
const CHAVES = [
  /^\+\d{10,15}$/,
  /^[A-Z\d]{12}\d{2}$/i,
  /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i,
  /^[^\s@]+@[^\s@]+$/,
];

/** Se algum banco pode conhecer esta chave, já lida. */
export const ehChave = (chave: string): boolean => ehCpf(chave) || CHAVES.some((forma) => forma.test(chave));

/** O que o padrão aceita num nome, numa cidade ou numa mensagem. */
export const semAcento = (texto: string | null | undefined, limite: number): string =>
  (texto ?? '')
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^A-Za-z0-9 ]/g, '')
    .trim()
    .toUpperCase()
    .slice(0, limite);

/** CRC-16/CCITT-FALSE. */
export function crc16(texto: string): string {
  let crc = 0xffff;
  for (const byte of new TextEncoder().encode(texto)) {
    crc ^= byte << 8;
    for (let bit = 0; bit < 8; bit++) crc = ((crc << 1) ^ (crc & 0x8000 ? 0x1021 : 0)) & 0xffff;
  }
  return crc.toString(16).toUpperCase().padStart(4, '0');
}

/** Dois dígitos dizem o tamanho de cada campo. */
const CAMPO_MAX = 99;

function campo(id: string, valor: string): string {
  if (valor.length > CAMPO_MAX) throw new Error(`campo ${id} grande demais`);
  return id + String(valor.length).padStart(2, '0') + valor;
}

/** O texto "copia e cola", no padrão BR Code do Banco Central. */
export function brCode({ chave, nome, cidade, centavos, txid, mensagem }: PedidoDePix): string {
  if (!chave) throw new Error('chave Pix não configurada');
  if (!/^[A-Za-z0-9]{1,25}$/.test(txid)) throw new Error('txid inválido');
  const quem = campo('00', 'br.gov.bcb.pix') + campo('01', chave);
  const recado = semAcento(mensagem, 40);
  const comRecado = recado ? quem + campo('02', recado) : quem;
  const semCrc = [
    campo('00', '01'),
    campo('26', comRecado.length <= CAMPO_MAX ? comRecado : quem),
    campo('52', '0000'),
    campo('53', '986'),
    campo('54', (centavos / 100).toFixed(2)),
    campo('58', 'BR'),
    campo('59', semAcento(nome, 25) || 'RECEBEDOR'),
    campo('60', semAcento(cidade, 15) || 'BRASIL'),
    campo('62', campo('05', txid)),
    '6304',
  ].join('');
  return semCrc + crc16(semCrc);
}
