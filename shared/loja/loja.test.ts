/*
 * Exercises the shop over an in-memory database: what an item must look like to be saved, how it
 * is announced, how it is bought and when it may be deleted. Each test starts with a fresh
 * database holding ana and bia, and a Loja that reads its time from `agora`, which the tests move
 * by hand. Items come from criar and points from creditar. Shop edits also show up in fundoPorId,
 * a module-level map that outlives the database of a single test.
 */
import { beforeEach, expect, test } from 'vitest';
import { aceita } from '../../testes/cenario.ts';
import { criarPessoa } from '../../testes/tempo-real.ts';
import { Contas } from '../contas/index.ts';
import type { Banco } from '../db/banco.ts';
import { abrir } from '../db/index.ts';
import { Eventos } from '../eventos/index.ts';
import { fundoPorId } from '../regras/fundos.ts';
import { pontosDaDoacao } from '../regras/pontos.ts';
import { Loja } from './index.ts';
import { lancarPontos } from './pontos.ts';

let agora: number;
let db: Banco;
let loja: Loja;

beforeEach(() => {
  agora = 1000;
  db = abrir(':memory:');
  for (const id of ['ana', 'bia']) criarPessoa(db, id);
  loja = new Loja(db, { now: () => agora });
});

/**
 * Saving collapses the double space in the name, but keeps the mixed-case colour as written.
 */
const fenix = { nome: 'Fênix  Dourada', cor: '#ffAA00', preco: 3000, arte: 'loja/fenix_1.webp' };

/**
 * Throws on a refusal, so a broken setup stops the test here instead of failing later on a missing
 * id.
 */
function criar(mudanca: object = {}): string {
  const salvo = loja.salvarItem({ ...fenix, ...mudanca });
  if (!salvo.ok) throw new Error(salvo.erro);
  return salvo.id;
}

const creditar = (id: string, pontos: number) => lancarPontos(db, id, pontos, 'doacao', 'd', agora);

test('um item só entra na loja com tudo em ordem, e vale na hora no catálogo', () => {
  // Each case changes one field of a valid item, and the lengths sit just past the edge: ' x ' has
  // one letter once trimmed, 41 passes 40, and 161 passes 160.
  for (const [errado, motivo] of [
    [{ nome: ' x ' }, 'O nome precisa ter de 2 a 40 letras.'],
    [{ nome: 'x'.repeat(41) }, 'O nome precisa ter de 2 a 40 letras.'],
    [{ descricao: 'x'.repeat(161) }, 'A descrição passa de 160 letras.'],
    ...[undefined, 0, 1.5, Number.NaN, 100_000_001].map(
      (preco) => [{ preco }, 'O custo precisa ser um número inteiro de pontos, maior que zero.'] as const,
    ),
    [{ cor: undefined }, 'Cor inválida.'],
    [{ cor: '#fff' }, 'Cor inválida.'],
    [{ faisca: 'red' }, 'Cor inválida.'],
    [{ arte: 'perfil/x.png' }, 'Arte inválida. Envie a imagem de novo.'],
    [{ arte: 'loja/../x.png' }, 'Arte inválida. Envie a imagem de novo.'],
    [{ arte: 'loja/x.svg' }, 'Arte inválida. Envie a imagem de novo.'],
    [{ arte: undefined }, 'Envie a arte do item.'],
    [{ id: 'loja-0' }, 'Esse item não existe mais.'],
    [{ id: 'dragao' }, 'A arte dos dragões que vêm com o Quorbel não muda.'],
  ] as const) {
    // The JSON text only labels a failing case. It drops undefined and turns NaN into null, so
    // those two labels differ from the case itself.
    expect(aceita(loja.salvarItem({ ...fenix, ...errado })), JSON.stringify(errado)).toBe(motivo);
  }
  expect(loja.itens()).toEqual([]);

  const id = criar();
  expect(id).toMatch(/^loja-[\da-f]{10}$/);
  expect(loja.itens()).toEqual([
    { ...fenix, id, nome: 'Fênix Dourada', descricao: '', faisca: '#ffffff', aVenda: true, arte: 'fenix_1.webp' },
  ]);
  expect(fundoPorId.get(id)).toMatchObject({ especial: true, arte: '/api/loja/arte/fenix_1.webp' });

  // O ajuste de um dragão não muda a arte, e outra loja no mesmo processo não o toma por criação do fundador.
  const { arte: _, ...semArte } = fenix;
  expect(loja.salvarItem({ ...semArte, id: 'dragao', aVenda: false })).toMatchObject({ novidade: null });
  const painel = new Loja(db).painel();
  expect(painel.find((item) => item.id === 'dragao')).toMatchObject({ embutido: true, aVenda: false, faisca: null });
  expect(painel.at(-1)).toMatchObject({ id, embutido: false, donos: 0, vendas: 0 });
  expect(aceita(loja.removerItem('dragao'))).toMatch(/^Os dragões que vêm com o Quorbel não podem/);
});

test('cada item é anunciado uma vez, a quem já estava aqui', () => {
  const guardado = criar({ aVenda: false });
  expect(loja.novidadesPara('ana')).toEqual([]);
  agora++;
  const { arte: _, ...semArte } = fenix;
  const salvar = (id: string, aVenda: boolean) => loja.salvarItem({ ...semArte, id, aVenda });
  // Going on sale for the first time makes the news, not being created. No arte was sent, so no
  // image is reported as replaced.
  expect(salvar(guardado, true)).toMatchObject({ novidade: { id: guardado, nome: 'Fênix Dourada' }, arteAntiga: null });
  agora++;
  const segundo = criar({ arte: 'loja/b.png' });
  expect(loja.novidadesPara('ana')).toEqual([guardado, segundo]);
  expect(salvar(guardado, false)).toMatchObject({ novidade: null });
  expect(loja.novidadesPara('ana')).toEqual([segundo]);
  // Back on sale after a withdrawal, the item was already announced, so it makes no second
  // announcement.
  expect(salvar(guardado, true)).toMatchObject({ novidade: null });
  loja.marcarNovidadesVistas('ana');
  // Bia's account now dates from 1002, the very instant the second item was announced, and an
  // equal time does not count as having been here before.
  db.prepare(`UPDATE usuarios SET criado_em = ? WHERE id = 'bia'`).run(agora);
  expect([loja.novidadesPara('ana'), loja.novidadesPara('bia')]).toEqual([[], []]);

  const trocada = loja.salvarItem({ ...fenix, id: segundo, arte: 'loja/c.gif' });
  expect(trocada).toMatchObject({ arteAntiga: 'loja/b.png' });
  // Saving the same path again must not report it as old, since the item still uses that file.
  expect(loja.salvarItem({ ...fenix, id: segundo, arte: 'loja/c.gif' })).toMatchObject({ arteAntiga: null });
});

test('comprar custa o preço uma vez, e o saldo é sempre a soma do extrato', () => {
  const id = criar();
  // The ledger below records 3000 points for 299.9, not 2999: the result fits rounding to 300
  // before multiplying by ten.
  creditar('ana', pontosDaDoacao(299.9));
  // The third argument is the price the buyer saw. It differs from the current 3000, so the
  // purchase is refused and nothing is charged.
  expect(aceita(loja.comprar('ana', id, 2000))).toBe('O preço do Fênix Dourada mudou para 3.000 pontos.');
  expect(loja.comprar('ana', id)).toMatchObject({ ok: true, saldo: 0, item: { id } });
  expect(aceita(loja.comprar('ana', id))).toBe('Você já tem o Fênix Dourada.');
  expect(new Contas(db).perfil.presentesNaoVistos('ana')).toEqual([]);

  creditar('bia', 2999);
  expect(loja.comprar('bia', id)).toEqual({ ok: false, erro: 'Faltam 1 pontos.', faltam: 1 });
  creditar('bia', 1);
  new Contas(db).perfil.darPresente('bia', 'dragao', 'ana');
  expect(aceita(loja.comprar('bia', 'dragao'))).toBe('Você já tem o Dragão Vermelho.');
  // The trigger makes the ledger insert fail in the middle of a purchase. Bia has exactly 3000
  // points, so only a full rollback leaves her with the balance intact and without the item.
  db.exec(`CREATE TRIGGER quebra BEFORE INSERT ON pontos_extrato BEGIN SELECT raise(ABORT, 'disco cheio'); END`);
  expect(aceita(loja.comprar('bia', id))).toBe('Não consegui concluir o resgate agora.');
  expect([loja.saldo('bia'), new Contas(db).perfil.especiaisDe('bia')]).toEqual([3000, ['dragao']]);
  expect(['ouro', 'nada', undefined].map((item) => aceita(loja.comprar('bia', item)))).toEqual(
    Array(3).fill('Esse item não está disponível.'),
  );

  // Both rows carry the same time, so the newest-first order can't rest on criado_em alone.
  expect(loja.extrato('ana')).toEqual([
    { pontos: -3000, motivo: 'compra', ref: id, criado_em: agora },
    { pontos: 3000, motivo: 'doacao', ref: 'd', criado_em: agora },
  ]);
  expect([loja.saldo('ana'), loja.saldo('ninguém'), pontosDaDoacao(Number.NaN)]).toEqual([0, 0, 0]);
  expect(loja.painel().at(-1)).toMatchObject({ donos: 1, vendas: 1 });
});

test('não se apaga o que alguém tem, nem o prêmio de um evento que ainda não acabou', () => {
  const id = criar();
  // The event is inactive, yet it still protects its prize because its end, 5000, lies ahead of
  // the clock at 1000.
  const evento = new Eventos(db).salvar({ nome: 'Natal', inicio: 0, fim: 5000, minutos: 1, premio: id, ativo: false });
  expect(aceita(evento)).toBe(true);
  expect(aceita(loja.removerItem(id))).toBe('Esse item é o prêmio de um evento: tire da vitrine em vez de apagar.');
  // At exactly fim the event counts as over, so the next refusal comes from ana owning the item.
  agora = 5000;
  new Contas(db).perfil.darPresente('ana', id);
  expect(aceita(loja.removerItem(id))).toBe('Alguém já tem esse item: tire da vitrine em vez de apagar.');
  db.exec('DELETE FROM presentes');
  expect(loja.removerItem(id)).toEqual({ ok: true, arte: fenix.arte });
  expect([aceita(loja.removerItem(id)), fundoPorId.has(id)]).toEqual(['Esse item não existe mais.', false]);
});
