import type { PedidoEnviado } from '../../protocolo/tempo-real.ts';
import type { RespostaDe } from '../nucleo/ligacao.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

/**
 * Manda algo ao canal para o qual foi feito. O servidor só aceita de quem está na sala, e a pessoa já pode ter ido para
 * outra: a página passa por ela de novo, sem que nada mude na tela.
 */
export async function enviarNaSala(
  { pagina, ligacao }: Pick<Nucleo, 'pagina' | 'ligacao'>,
  pedido: PedidoEnviado<'chat:enviar'> & { salaId: string },
): Promise<RespostaDe<'chat:enviar'>> {
  const { salaId } = pedido;
  const longe = () => pagina.estado.pedida !== salaId;
  const passou = longe();
  if (passou) ligacao.contar('sala:entrar', { salaId });
  const resposta = await ligacao.perguntar('chat:enviar', pedido);
  if (passou && longe()) ligacao.contar('sala:sair', { salaId });
  return resposta;
}
