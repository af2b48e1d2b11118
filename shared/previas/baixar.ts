import { pedirGuardado, type Rede } from './conexao.ts';
import { urlPermitida } from './enderecos.ts';

const MAX_BYTES = 512 * 1024;
const MAX_REDIRECIONAMENTOS = 4;
const PRAZO_MS = 6000;
const FIM_DO_CABECALHO = /<\/head\s*>/i;

export interface Baixado {
  status: number;
  /** O `Content-Type`, em minúsculas. */
  tipo: string;
  corpo: Buffer;
  /** O endereço depois dos redirecionamentos. */
  url: string;
}

export type Baixar = (endereco: string, limites?: { timeoutMs?: number; maxBytes?: number }) => Promise<Baixado>;

function aberto(endereco: string, base: string | undefined, recusa: string): URL {
  if (!URL.canParse(endereco, base)) throw new Error(recusa);
  return new URL(endereco, base);
}

/** Só o começo interessa: para no fim do `head` da página, ou no limite. */
async function lerComeco(resposta: AsyncIterable<Buffer>, maxBytes: number): Promise<Buffer> {
  const partes: Buffer[] = [];
  let lidos = 0;
  for await (const parte of resposta) {
    partes.push(parte);
    lidos += parte.length;
    if (lidos >= maxBytes || FIM_DO_CABECALHO.test(parte.toString('latin1'))) break;
  }
  return Buffer.concat(partes);
}

/**
 * Baixa o começo de uma página que alguém citou. O endereço se confere a cada salto, e o nome, a cada conexão. `site`
 * diz quem busca a quem hospeda a página.
 */
export function criarBaixar({ site = '', ...rede }: Rede & { site?: string } = {}): Baixar {
  const cabecalhos = {
    'User-Agent': `Mozilla/5.0 (compatible; QuorbelBot/1.0${site && `; +${site}`}) facebookexternalhit/1.1`,
    Accept: 'text/html,application/xhtml+xml;q=0.9,*/*;q=0.5',
    'Accept-Language': 'pt-BR,pt;q=0.9,en;q=0.7',
    'Accept-Encoding': 'identity',
  };

  return async (endereco, { timeoutMs = PRAZO_MS, maxBytes = MAX_BYTES } = {}) => {
    // Um prazo só para a corrente inteira.
    const sinal = AbortSignal.timeout(timeoutMs);
    let atual = aberto(endereco, undefined, 'Endereço inválido');
    for (let saltos = 0; ; saltos++) {
      if (!urlPermitida(atual)) throw new Error('Endereço não permitido');
      const resposta = await pedirGuardado(atual, { cabecalhos, sinal }, rede);
      const { statusCode: status = 0, headers } = resposta;
      if (status >= 300 && status < 400 && headers.location) {
        resposta.destroy();
        if (saltos === MAX_REDIRECIONAMENTOS) throw new Error('Redirecionamentos demais');
        atual = aberto(headers.location, atual.href, 'Redirecionamento inválido');
        continue;
      }
      const tipo = (headers['content-type'] ?? '').toLowerCase();
      const lido = { status, tipo, corpo: Buffer.alloc(0), url: atual.href };
      if (!/html|xml|json/.test(tipo)) {
        resposta.destroy();
        return lido;
      }
      try {
        return { ...lido, corpo: await lerComeco(resposta, maxBytes) };
      } catch (falha) {
        throw sinal.aborted ? new Error('Tempo esgotado') : falha;
      }
    }
  };
}
