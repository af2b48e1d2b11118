import { expectTypeOf, test } from 'vitest';
import type { Pedir } from './pedir.ts';
import type { SalaNaTrilha, TrechoDaConversa } from './rotas.ts';

/** Quem confere este arquivo é a checagem de tipos: nada aqui chega a um servidor. */
const pedir: Pedir = async () => ({}) as never;
const id: string = 'a1';

test('o método e o endereço dizem a resposta e o corpo', async () => {
  expectTypeOf(await pedir('GET', '/salas')).toEqualTypeOf<{ salas: SalaNaTrilha[]; marca: string }>();
  expectTypeOf(await pedir('POST', `/amigos/${id}/aceitar`))
    .toHaveProperty('estado')
    .toEqualTypeOf<'amigos'>();
  expectTypeOf(
    await pedir('GET', `/salas/${encodeURIComponent(id)}/mensagens?canal=${id}&aoRedor=${7}`),
  ).toEqualTypeOf<TrechoDaConversa>();
  expectTypeOf(await pedir('POST', '/salas', { nome: 'Estudos' })).toHaveProperty('sala');
  const imagem = 'capa' as 'avatar' | 'capa';
  expectTypeOf(await pedir('DELETE', `/perfil/${imagem}`)).toHaveProperty('usuario');
});

test('o que não está no contrato não passa', async () => {
  // @ts-expect-error o campo se chama `salas`
  (await pedir('GET', '/salas')).lista;
  // @ts-expect-error um caminho que não existe
  await pedir('GET', '/sala');
  // @ts-expect-error um pedaço a mais, que caberia no id
  await pedir('GET', `/salas/${id}/conversas`);
  // @ts-expect-error o método de outra rota
  await pedir('PATCH', `/salas/${id}/mensagens`);
  // @ts-expect-error a pergunta se chama `canal`
  await pedir('GET', `/salas/${id}/mensagens?canalId=${id}`);
  // @ts-expect-error o corpo tem um campo que ninguém lê
  await pedir('POST', '/salas', { titulo: 'Estudos' });
  // @ts-expect-error o campo é um texto
  await pedir('POST', '/salas', { nome: 7 });
  // @ts-expect-error a rota não lê corpo nenhum
  await pedir('POST', `/salas/${id}/sair`, { nome: 'Estudos' });
});
