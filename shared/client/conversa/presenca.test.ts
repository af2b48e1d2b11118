/*
 * Runs ligarPresenca against a fake page and connection. Server events are delivered by name
 * through chegar, and the results are read from the page's estado or from presenca.em.
 */
import { expect, test } from 'vitest';
import type { StatusDePresenca } from '../../protocolo/registros.ts';
import type { CascaDaSala } from '../cache-salas.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ligarPresenca } from './presenca.ts';

/** Uma página com a sala `tela` aberta. */
function abrirPagina() {
  const ouvintes = new Map<string, (dados: object) => void>();
  const estado = { presencas: { ana: 'offline', bia: 'online' } as Record<string, StatusDePresenca> };
  // Object.assign has to change this same estado, because ligarPresenca keeps a reference to it
  // and reads the next event's starting point from there.
  const presenca = ligarPresenca({
    pagina: { estado, salaAtual: () => 'tela', mudar: (campos: object) => Object.assign(estado, campos) },
    ligacao: { ouvir: (nome: string, aoChegar: (dados: object) => void) => ouvintes.set(nome, aoChegar) },
  } as unknown as Nucleo);
  return { estado, presenca, chegar: (nome: string, dados: object) => ouvintes.get(nome)?.(dados) };
}

test('a mudança de uma pessoa vale na sala da tela e na que ainda vem, só se ela é membro', () => {
  const { estado, presenca, chegar } = abrirPagina();
  // Since 'vem' is not the room on screen, this answer is remembered without touching estado.
  presenca.entrou('vem', {
    marca: '',
    presencas: { ana: 'offline', caio: 'offline' },
    online: [],
    atividades: {},
    ouvindo: {},
    transmissoes: [],
  });

  for (const usuarioId of ['ana', 'caio']) chegar('amigos:presenca', { usuarioId, status: 'ocupado' });
  expect(estado.presencas).toEqual({ ana: 'ocupado', bia: 'online' });
  const casca = { sala: { id: 'vem' }, membros: [] } as unknown as CascaDaSala;
  // The casca has no members, so these statuses can come only from what entrou stored and the
  // events then updated.
  expect(presenca.em(casca).presencas).toEqual({ ana: 'ocupado', caio: 'ocupado' });
});

test('um apelido novo, contado pelo servidor em que a pessoa não está, não a mostra fora', () => {
  const { estado, chegar } = abrirPagina();
  const contar = (membros: object[], ...sairam: string[]) =>
    chegar('sala:membros-mudaram', { salaId: 'tela', membros, sairam });
  // Known statuses win over the ones sent: bia stays online despite 'offline', while dora, unknown
  // until now, enters as 'ocupado'.
  contar([
    { id: 'bia', status: 'offline' },
    { id: 'dora', status: 'ocupado' },
  ]);
  expect(estado.presencas).toEqual({ ana: 'offline', bia: 'online', dora: 'ocupado' });
  // Quem volta a ser membro é visto como está agora.
  contar([], 'bia');
  contar([{ id: 'bia', status: 'ausente' }]);
  expect(estado.presencas).toEqual({ ana: 'offline', bia: 'ausente', dora: 'ocupado' });
});
