/*
 * Returns the preview card of a link, counting requests per account and letting the browser keep
 * the answer for an hour.
 */
import { recusar } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

const ENDERECO_MAX = 2048;

/** O cartão de um link mandado numa conversa. */
export function ligarPrevias({ previas, quadro, limites }: Contexto): void {
  quadro.daConta.get('/previa', async ({ conta, dados: { url = '' }, res }) => {
    // Checked before the limit, so a malformed link costs nothing.
    if (!/^https?:\/\//i.test(url) || url.length > ENDERECO_MAX) return recusar(400, 'Link inválido.');
    const cheio = limites.previa(conta.id);
    if (cheio) return cheio;
    const previa = await previas.de(url, conta.id);
    res.setHeader('Cache-Control', 'private, max-age=3600');
    return { previa };
  });
}
