import { createHmac, timingSafeEqual } from 'node:crypto';
import { ehRegistro, type Registro } from '../protocolo/campos.ts';
import { BRASILIA_MS } from '../regras/brasilia.ts';

/** O prazo para pagar. Depois dele o Mercado Pago cancela o pagamento sozinho. */
export const VALIDADE_MS = 30 * 60_000;

interface Opcoes {
  accessToken: string;
  /** Para onde avisar que um pagamento mudou; vazio, ninguém avisa. */
  urlNotificacao?: string;
  url: string;
  now?: () => number;
  timeoutMs?: number;
}

interface PixDinamico {
  mpId: string;
  copiaECola: string;
  /** O PNG do QR Code, em base64; vazio quando não veio. */
  qrBase64: string;
  expiraEm: number;
}

/** Um pagamento como o Mercado Pago o conta. */
export type Pagamento = Registro;

const DESCRICAO = 'Doação Quorbel';

/** Quem recebe pode vender outras coisas na mesma conta, e o serviço avisa de todas. */
export const ehDoacao = ({ description }: Pagamento): boolean => texto(description).startsWith(DESCRICAO);

/** O serviço respondeu que não tem este pagamento: é de outra conta, e ninguém mais o paga. */
export const ehDesconhecido = (falha: unknown): boolean =>
  falha instanceof Error && 'status' in falha && falha.status === 404;

const texto = (valor: unknown): string => (typeof valor === 'string' ? valor : '');

function lerJson(corpo: string): Registro {
  try {
    const lido: unknown = JSON.parse(corpo);
    return ehRegistro(lido) ? lido : {};
  } catch {
    return {};
  }
}

const dentro = (dados: Registro, campo: string): Registro => {
  const valor = dados[campo];
  return ehRegistro(valor) ? valor : {};
};

/** O mesmo instante, escrito no horário de Brasília. */
export const dataComFuso = (ms: number): string => `${new Date(ms + BRASILIA_MS).toISOString().slice(0, 23)}-03:00`;

/** Cria e consulta pagamentos Pix que se confirmam sozinhos. Toda falha é uma exceção, e quem chama decide. */
export class MercadoPago {
  private readonly opcoes: Required<Opcoes>;

  constructor(opcoes: Opcoes) {
    this.opcoes = { urlNotificacao: '', now: Date.now, timeoutMs: 10_000, ...opcoes };
  }

  private async chamar(
    method: 'GET' | 'POST',
    caminho: string,
    { corpo, cabecalhos }: { corpo?: object; cabecalhos?: Record<string, string> } = {},
  ): Promise<Registro> {
    const { url, accessToken, timeoutMs } = this.opcoes;
    const resposta = await fetch(url + caminho, {
      method,
      headers: {
        Authorization: `Bearer ${accessToken}`,
        ...(corpo && { 'Content-Type': 'application/json' }),
        ...cabecalhos,
      },
      ...(corpo && { body: JSON.stringify(corpo) }),
      redirect: 'error',
      signal: AbortSignal.timeout(timeoutMs),
    });
    const dados = lerJson(await resposta.text());
    if (resposta.ok) return dados;
    const motivo = texto(dados.message) || texto(dados.error) || `HTTP ${resposta.status}`;
    throw Object.assign(new Error(`Mercado Pago: ${motivo}`), { status: resposta.status });
  }

  async criarPix(doacao: { id: string; centavos: number; txid: string }, email: string): Promise<PixDinamico> {
    const { now, urlNotificacao } = this.opcoes;
    const expiraEm = now() + VALIDADE_MS;
    const corpo = {
      transaction_amount: doacao.centavos / 100,
      description: `${DESCRICAO} ${doacao.txid}`,
      payment_method_id: 'pix',
      payer: { email },
      external_reference: doacao.id,
      date_of_expiration: dataComFuso(expiraEm),
      ...(urlNotificacao && { notification_url: urlNotificacao }),
    };
    // Repetir o pedido da mesma doação não cria outro pagamento.
    const cabecalhos = { 'X-Idempotency-Key': doacao.id };
    const pagamento = await this.chamar('POST', '/v1/payments', { corpo, cabecalhos });
    const dados = dentro(dentro(pagamento, 'point_of_interaction'), 'transaction_data');
    const copiaECola = texto(dados.qr_code);
    if (!pagamento.id || !copiaECola) throw new Error('Mercado Pago: resposta sem o Pix');
    return { mpId: String(pagamento.id), copiaECola, qrBase64: texto(dados.qr_code_base64), expiraEm };
  }

  async buscar(mpId: string): Promise<Pagamento> {
    if (!/^\d+$/.test(mpId)) throw new Error('Mercado Pago: id de pagamento inválido');
    return this.chamar('GET', `/v1/payments/${mpId}`);
  }
}

interface Aviso {
  segredo: string;
  /** Os cabeçalhos `x-signature` e `x-request-id`. */
  assinatura?: string;
  requestId?: string;
  /** O pagamento de que o aviso fala. */
  dataId?: string;
}

/**
 * Se um aviso foi mesmo assinado pelo Mercado Pago. Sem segredo configurado todos passam: o pagamento é sempre
 * consultado de volta, e é essa resposta que vale.
 */
export function assinaturaValida({ segredo, assinatura = '', requestId, dataId }: Aviso): boolean {
  if (!segredo) return true;
  const partes = new Map(
    assinatura.split(',').flatMap((parte) => {
      const [chave, valor] = parte.split('=').map((pedaco) => pedaco.trim());
      return chave && valor ? [[chave, valor] as const] : [];
    }),
  );
  const [ts, v1] = [partes.get('ts'), partes.get('v1')];
  if (!ts || !v1) return false;
  const manifesto = [dataId && `id:${dataId.toLowerCase()};`, requestId && `request-id:${requestId};`, `ts:${ts};`];
  const certa = Buffer.from(createHmac('sha256', segredo).update(manifesto.join('')).digest('hex'));
  const dada = Buffer.from(v1);
  return dada.length === certa.length && timingSafeEqual(dada, certa);
}
