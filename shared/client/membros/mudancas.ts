import type { MembroDaSala } from '../../protocolo/rotas.ts';
import type { Anuncios } from '../../protocolo/tempo-real.ts';

const PAPEIS = ['dono', 'admin', 'membro'];

/** A ordem em que o servidor manda a lista inteira: pelo papel, e depois pelo nome da conta. */
function emOrdem(uma: MembroDaSala, outra: MembroDaSala): number {
  if (uma.papel !== outra.papel) return PAPEIS.indexOf(uma.papel) - PAPEIS.indexOf(outra.papel);
  const [dela, daOutra] = [uma.nome_conta.toLowerCase(), outra.nome_conta.toLowerCase()];
  return Number(dela > daOutra) - Number(dela < daOutra);
}

/** A lista de antes com quem entrou ou mudou, e sem quem saiu. */
export function juntarMudancas(
  antes: readonly MembroDaSala[],
  { membros, sairam }: Omit<Anuncios['sala:membros-mudaram'], 'salaId'>,
): MembroDaSala[] {
  const fora = new Set([...sairam, ...membros.map(({ id }) => id)]);
  return [...antes.filter(({ id }) => !fora.has(id)), ...membros].sort(emOrdem);
}
