import type { Cargo } from '../../protocolo/registros.ts';
import { comCalma } from '../nucleo/insistir.ts';
import { confirmar } from '../ui/index.ts';
import type { Tela } from './secao.ts';

/** Cria um cargo sem nada e vai a ele. */
export async function criarCargo({ nucleo, salaId, detalhe, mudarSala, irPara }: Tela): Promise<void> {
  const { pedir, tentar } = nucleo;
  const novo = { nome: 'novo cargo', cor: null, separar: false, permissoes: 0 };
  const resposta = await tentar(pedir('POST', `/salas/${salaId}/cargos`, novo));
  if (!resposta) return;
  const { cargo } = resposta;
  const { cargos, eu } = detalhe();
  // A lista nova e a altura de quem criou vêm por outro caminho, e podem chegar depois. O cargo nasce embaixo dela.
  const conhecido = cargos.some(({ id }) => id === cargo.id);
  mudarSala({
    cargos: conhecido ? cargos : [...cargos, { ...cargo, membros: 0 }],
    eu: { ...eu, nivel: Math.max(eu.nivel, cargo.posicao + 1) },
  });
  irPara('cargos', cargo.id);
}

export async function excluirCargo({ nucleo, detalhe, mudarSala }: Tela, { id, nome }: Cargo): Promise<void> {
  const { pedir, tentar, aviso } = nucleo;
  const sim = await confirmar({
    titulo: `Excluir o cargo "${nome}"?`,
    texto: 'Quem tem o cargo perde as permissões e a cor dele. Não tem como desfazer.',
    botao: 'Excluir cargo',
    perigo: true,
  });
  if (!sim || !(await tentar(pedir('DELETE', `/cargos/${id}`)))) return;
  aviso('Cargo excluído.');
  mudarSala({ cargos: detalhe().cargos.filter((cargo) => cargo.id !== id) });
}

/** Dá ou tira um cargo de alguém. As telas se refazem com o anúncio do servidor. */
export const darCargo = (
  { nucleo: { pedir, tentar }, salaId }: Pick<Tela, 'nucleo' | 'salaId'>,
  membroId: string,
  cargoId: string,
  sim: boolean,
): Promise<unknown> =>
  tentar(comCalma(() => pedir('POST', `/salas/${salaId}/membros/${membroId}/cargos`, { cargoId, sim })));

export interface Destino {
  alvo: string;
  lado: 'acima' | 'abaixo';
}

/**
 * Leva um cargo para junto de outro, um degrau por vez. Cada degrau olha a lista de novo: ela muda também por outras
 * mãos, e um cargo no lugar errado dá a alguém o que não é dele.
 */
export async function moverCargo(tela: Tela, cargoId: string, { alvo, lado }: Destino): Promise<void> {
  const { pedir, tentar } = tela.nucleo;
  for (let restam = tela.detalhe().cargos.length; restam > 0; restam--) {
    const ids = tela.detalhe().cargos.map(({ id }) => id);
    const [de, junto] = [ids.indexOf(cargoId), ids.indexOf(alvo)];
    const vao = junto + (lado === 'abaixo' ? 1 : 0);
    const para = vao - (de < vao ? 1 : 0);
    if (de < 0 || junto < 0 || de === para) return;
    const sobe = para < de;
    const pulado = ids[sobe ? de - 1 : de + 1];
    const direcao = sobe ? 'cima' : 'baixo';
    // Arrumar uma lista comprida são centenas de degraus.
    if (!(await tentar(comCalma(() => pedir('POST', `/cargos/${cargoId}/mover`, { direcao }))))) return;
    trocarLugares(tela, cargoId, pulado, sobe);
  }
}

/** O que a resposta já contou, se o anúncio ainda não chegou. */
function trocarLugares({ detalhe, mudarSala }: Tela, movido: string, pulado: string | undefined, subiu: boolean): void {
  const cargos = [...detalhe().cargos];
  const [um, outro] = [movido, pulado].map((id) => cargos.findIndex((cargo) => cargo.id === id));
  if (um === undefined || outro === undefined || um < outro === subiu) return;
  const [cargo, vizinho] = [cargos[um], cargos[outro]];
  if (!cargo || !vizinho) return;
  cargos[um] = { ...vizinho, posicao: cargo.posicao };
  cargos[outro] = { ...cargo, posicao: vizinho.posicao };
  mudarSala({ cargos });
}
