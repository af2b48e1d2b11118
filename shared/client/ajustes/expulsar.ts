/*
 * Removes a member from the room after a confirmation. Cancelling sends nothing, and the notice
 * that the person left appears only when the request succeeds.
 */
import type { MembroDaSala } from '../../protocolo/rotas.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { confirmar } from '../ui/index.ts';

export async function expulsar(
  { pedir, tentar, aviso }: Nucleo,
  salaId: string,
  { id, usuario }: MembroDaSala,
): Promise<void> {
  const sim = await confirmar({
    titulo: `Expulsar ${usuario}?`,
    texto: 'A pessoa sai da sala e só volta com um convite novo.',
    botao: 'Expulsar',
    perigo: true,
  });
  if (sim && (await tentar(pedir('DELETE', `/salas/${salaId}/membros/${id}`)))) aviso(`${usuario} saiu da sala.`);
}
