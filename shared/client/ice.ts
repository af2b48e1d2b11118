const RENOVAR_ANTES_MS = 300_000;
/** Sem resposta, pergunta de novo daqui a pouco: sem a lista do servidor, há redes em que ninguém se ouve. */
const TENTAR_DE_NOVO_MS = 60_000;
const RESPOSTA_MAX_MS = 5000;

/** Os mesmos que o servidor usa quando ninguém lhe diz outros. */
const RESERVA: RTCConfiguration = {
  iceServers: [{ urls: ['stun:stun.l.google.com:19302', 'stun:stun1.l.google.com:19302'] }],
};

async function buscar(servidor: string): Promise<{ iceServers: RTCIceServer[]; expiresAt: number | null }> {
  const resposta = await fetch(`${servidor}/api/ice`, {
    cache: 'no-store',
    signal: AbortSignal.timeout(RESPOSTA_MAX_MS),
  });
  if (!resposta.ok) throw new Error(`HTTP ${resposta.status}`);
  const { iceServers, expiresAt = null } = await resposta.json();
  if (!Array.isArray(iceServers) || iceServers.length === 0) throw new Error('resposta sem iceServers');
  return { iceServers, expiresAt };
}

/**
 * Por onde duas pessoas se acham através dos roteadores. A lista do servidor vale até pouco antes de as senhas dela
 * vencerem, e todos recebem a mesma. Nunca rejeita.
 */
export function criarIce(servidor: string): () => Promise<RTCConfiguration> {
  let lista = RESERVA;
  let valeAte = 0;
  let pedido: Promise<RTCConfiguration> | null = null;

  async function renovar(): Promise<RTCConfiguration> {
    try {
      const { iceServers, expiresAt } = await buscar(servidor);
      lista = { iceServers };
      // O vencimento vem em segundos.
      valeAte = expiresAt === null ? Number.POSITIVE_INFINITY : expiresAt * 1000 - RENOVAR_ANTES_MS;
    } catch {
      valeAte = Date.now() + TENTAR_DE_NOVO_MS;
    }
    pedido = null;
    return lista;
  }

  return async () => {
    if (Date.now() < valeAte) return lista;
    pedido ??= renovar();
    return pedido;
  };
}

export type ObterIce = ReturnType<typeof criarIce>;
