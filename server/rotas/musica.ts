import { PARTE_MAX } from '../arquivos/receber.ts';
import { Resposta, recusar } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** O som que o aplicativo de alguém baixa para o bot de música, em partes. */
export function ligarMusica({ quadro: { daConta }, recebimento, musica }: Contexto): void {
  daConta.postEmPartes('/musica/pedidos/:pedido', async ({ conta, de, req, res }) => {
    const pedaco = await recebimento.lerCorpo(conta.id, req, res, PARTE_MAX);
    if (pedaco instanceof Resposta) return pedaco;
    if (!musica) return recusar(404, 'Bot de Música desligado.');
    const parte = { posicao: req.get('x-posicao'), final: req.get('x-final') === '1', pedaco };
    return musica.remoto.receberParte(conta.id, de.pedido, parte);
  });
}
