/** Um Pix para pagar pelo app de qualquer banco, que o lê do texto ou do QR Code. */
export interface PedidoDePix {
  /** A chave de quem recebe. */
  chave: string;
  nome: string;
  cidade: string;
  centavos: number;
  /** O que identifica o pagamento no extrato. */
  txid: string;
  /** Alguns bancos a mostram a quem paga. */
  mensagem?: string;
}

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

function campo(id: string, valor: string): string {
  if (valor.length > 99) throw new Error(`campo ${id} grande demais`);
  return id + String(valor.length).padStart(2, '0') + valor;
}

/** O texto "copia e cola", no padrão BR Code do Banco Central. */
export function brCode({ chave, nome, cidade, centavos, txid, mensagem }: PedidoDePix): string {
  if (!chave) throw new Error('chave Pix não configurada');
  if (!/^[A-Za-z0-9]{1,25}$/.test(txid)) throw new Error('txid inválido');
  const recado = semAcento(mensagem, 40);
  const semCrc = [
    campo('00', '01'),
    campo('26', campo('00', 'br.gov.bcb.pix') + campo('01', chave) + (recado && campo('02', recado))),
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
