import { expect, test } from 'vitest';
import type { StatusDePresenca } from '../../protocolo/registros.ts';
import type { CascaDaSala } from '../cache-salas.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ligarPresenca } from './presenca.ts';

test('a mudança de uma pessoa vale na sala da tela e na que ainda vem, só se ela é membro', () => {
  const ouvintes = new Map<string, (dados: object) => void>();
  const estado = { presencas: { ana: 'offline', bia: 'online' } as Record<string, StatusDePresenca> };
  const presenca = ligarPresenca({
    pagina: { estado, salaAtual: () => 'tela', mudar: (campos: object) => Object.assign(estado, campos) },
    ligacao: { ouvir: (nome: string, aoChegar: (dados: object) => void) => ouvintes.set(nome, aoChegar) },
  } as unknown as Nucleo);
  presenca.entrou('vem', {
    marca: '',
    presencas: { ana: 'offline', caio: 'offline' },
    online: [],
    atividades: {},
    ouvindo: {},
    transmissoes: [],
  });

  for (const usuarioId of ['ana', 'caio']) ouvintes.get('amigos:presenca')?.({ usuarioId, status: 'ocupado' });
  expect(estado.presencas).toEqual({ ana: 'ocupado', bia: 'online' });
  const casca = { sala: { id: 'vem' }, membros: [] } as unknown as CascaDaSala;
  expect(presenca.em(casca).presencas).toEqual({ ana: 'ocupado', caio: 'ocupado' });
});
