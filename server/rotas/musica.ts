import type { Contexto } from './contexto.ts';
import { recusar } from './resposta.ts';

/** O áudio que o aplicativo de alguém baixa para o Bot de Música; sem o bot, ninguém o espera. */
export function ligarMusica({ quadro: { daConta } }: Contexto): void {
  daConta.postEmPartes('/musica/pedidos/:pedido', () => recusar(404, 'Bot de Música desligado.'));
}
