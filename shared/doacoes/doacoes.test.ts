import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { aceita, contarConsultas } from '../../testes/cenario.ts';
import { criarPessoa } from '../../testes/tempo-real.ts';
import type { Banco } from '../db/banco.ts';
import { abrir } from '../db/index.ts';
import { Doacoes } from './index.ts';

let agora: number;
let db: Banco;
let doacoes: Doacoes;
const pix = { chave: '12345678909', nome: 'Ana', cidade: 'Recife' };
const ehFundador = (id: string) => id === 'chefe';

beforeEach(() => {
  agora = Date.UTC(2026, 4, 10);
  db = abrir(':memory:');
  for (const id of ['chefe', 'ana', 'bia', 'caio']) criarPessoa(db, id);
  doacoes = new Doacoes(db, { pix, ehFundador, now: () => agora });
});

function pedir(quem: string, valor: string): string {
  const pedida = doacoes.pedir(quem, valor);
  if (!pedida.ok) throw new Error(pedida.erro);
  return pedida.doacao.id;
}

function doar(quem: string, valor: string): void {
  expect(aceita(doacoes.confirmar(pedir(quem, valor), 'chefe'))).toBe(true);
  agora += 1000;
}

const conta = (id: string) =>
  db.prepare('SELECT doador_em, doador_centavos, doador_nivel, pontos FROM usuarios WHERE id = ?').get(id);

test('pedir confere o valor e quantas já esperam, e cada pedido tem um identificador que se lê num extrato', () => {
  const recusas = ['abc', '1.000,00', '4,99', '5000,01', undefined].map((valor) => aceita(doacoes.pedir('ana', valor)));
  expect(recusas).toEqual([
    'Digite um valor, por exemplo 10 ou 12,50.',
    'Digite um valor, por exemplo 10 ou 12,50.',
    'O valor mínimo é R$\u00a05,00.',
    'O valor máximo por doação é R$\u00a05.000,00.',
    'Digite um valor, por exemplo 10 ou 12,50.',
  ]);
  const ids = ['12,50', 'R$ 10', '5', '5000', '7,35'].map((valor) => pedir('ana', valor));
  expect(doacoes.minhas('ana').map(({ centavos }) => centavos)).toEqual([735, 500_000, 500, 1000, 1250]);
  for (const { txid } of doacoes.minhas('ana')) expect(txid).toMatch(/^QB[A-HJKMNP-Z2-9]{10}$/);

  expect(aceita(doacoes.pedir('ana', '5'))).toMatch(/^Você já tem doações esperando/);
  expect(aceita(doacoes.desistir(ids[0] ?? '', 'bia'))).toBe('Doação não encontrada.');
  expect(aceita(doacoes.desistir(ids[0] ?? '', 'ana'))).toBe(true);
  expect(aceita(doacoes.desistir(ids[0] ?? '', 'ana'))).toBe('Essa doação já foi resolvida.');
  expect(aceita(doacoes.pedir('ana', '5'))).toBe(true);
});

test('sem chave Pix só se doa por outro caminho, e uma recusa não deixa nada esperando', () => {
  const semChave = new Doacoes(db, { pix: { ...pix, chave: '' } });
  expect(aceita(semChave.pedir('ana', '5'))).toBe('As doações estão indisponíveis no momento.');
  expect(doacoes.minhas('ana')).toEqual([]);
  expect(semChave.pedir('ana', '5', { temOutroPix: true })).toMatchObject({ ok: true, pix: null });
});

test('confirmar soma tudo junto uma vez só, ou não muda nada', () => {
  const id = pedir('ana', '5');
  expect(doacoes.confirmar(id, 'chefe')).toMatchObject({
    doacao: { estado: 'confirmada', resolvido_em: agora, resolvido_por: 'chefe' },
    nivelAntes: 0,
    nivel: 1,
    pontos: 5000,
  });
  const primeira = { doador_em: agora, doador_centavos: 500, doador_nivel: 1, pontos: 5000 };
  expect(conta('ana')).toEqual(primeira);
  expect(aceita(doacoes.confirmar(id, 'chefe'))).toBe('Essa doação já foi resolvida.');
  expect(aceita(doacoes.cancelar(id, 'chefe'))).toBe('Essa doação já foi resolvida.');
  expect(aceita(doacoes.confirmar('nada', 'chefe'))).toBe('Doação não encontrada.');

  const outra = pedir('ana', '20');
  db.exec(`CREATE TRIGGER quebra BEFORE INSERT ON pontos_extrato BEGIN SELECT raise(ABORT, 'disco cheio'); END`);
  expect(aceita(doacoes.confirmar(outra, 'chefe'))).toBe('Não consegui confirmar agora.');
  expect([conta('ana'), doacoes.buscar(outra)?.estado]).toEqual([primeira, 'pendente']);
  db.exec('DROP TRIGGER quebra');
  agora += 1000;
  expect(aceita(doacoes.confirmar(outra, 'chefe'))).toBe(true);
  expect(conta('ana')).toEqual({ ...primeira, doador_centavos: 2500, doador_nivel: 5, pontos: 25_000 });
  expect(db.prepare('SELECT pontos, motivo, ref FROM pontos_extrato ORDER BY id').all()).toEqual([
    { pontos: 5000, motivo: 'doacao', ref: id },
    { pontos: 20_000, motivo: 'doacao', ref: outra },
  ]);
});

test('o obrigado espera por quem estava fora, e junta o que chegou nesse tempo', () => {
  expect(doacoes.porAgradecer('ana')).toBeNull();
  doar('ana', '5');
  doacoes.marcarAgradecida('ana');
  doar('ana', '5');
  doar('ana', '10');
  expect(doacoes.porAgradecer('ana')).toMatchObject({ centavos: 1500, nivelAntes: 1, nivel: 4, pontos: 15_000 });
  expect(doacoes.porAgradecer('bia')).toBeNull();
  doacoes.marcarAgradecida('ana');
  expect(doacoes.porAgradecer('ana')).toBeNull();
});

test('a doação paga hoje se acha no painel, por mais que outras nunca tenham sido pagas', () => {
  const pedidas = Array.from({ length: 205 }, (_, n) => {
    db.prepare("INSERT INTO doacoes (id, usuario_id, centavos, txid, criado_em) VALUES (?, 'ana', 500, ?, ?)").run(
      `d${n}`,
      `QB${n}`,
      Math.floor(n / 10),
    );
    return `d${n}`;
  });
  const primeiras = doacoes.listar('pendente').map(({ id }) => id);
  const resto = doacoes.listar('pendente', primeiras.at(-1)).map(({ id }) => id);
  expect([primeiras.length, [...primeiras, ...resto]]).toEqual([200, pedidas]);
  expect(doacoes.listar('pendente', 'sumiu')).toEqual([]);
});

test('um pagamento só vale para a doação dele, pelo valor dela', () => {
  const id = pedir('ana', '10');
  doacoes.vincularMp(id, '77', agora + 1);
  const certo = {
    id: 77,
    status: 'approved',
    transaction_amount: 10,
    currency_id: 'BRL',
    external_reference: id,
  };
  const aplicar = (mudanca: object) => {
    const { mudou, ...resto } = doacoes.aplicarPagamento({ ...certo, ...mudanca });
    return mudou ?? ('motivo' in resto && resto.motivo);
  };
  expect(aplicar({ id: 78 })).toBe('pagamento sem doação');
  expect(aplicar({ id: undefined })).toBe('pagamento sem doação');
  expect(aplicar({ external_reference: 'outra' })).toBe('referência não bate');
  expect(aplicar({ transaction_amount: 9.99 })).toBe('valor não bate');
  expect(aplicar({ transaction_amount: '' })).toBe('valor não bate');
  expect(aplicar({ currency_id: 'USD' })).toBe('valor não bate');
  expect(aplicar({ status: 'in_process' })).toBe('ainda in_process');
  expect(doacoes.pendentesMp()).toMatchObject([{ id }]);
  expect(aplicar({})).toBe('confirmada');
  expect(aplicar({})).toBe('já resolvida');
  expect([doacoes.buscar(id)?.resolvido_por, doacoes.pendentesMp()]).toEqual(['mercadopago', []]);

  const vencida = pedir('ana', '10');
  doacoes.vincularMp(vencida, '79', agora);
  expect(aplicar({ id: 79, external_reference: vencida, status: 'expired' })).toBe('cancelada');
  expect(conta('ana')).toMatchObject({ doador_centavos: 1000 });
});

test('o placar do mês vira à meia-noite de Brasília, onde quer que o servidor esteja', () => {
  for (const fuso of ['America/Sao_Paulo', 'Pacific/Kiritimati', 'Pacific/Pago_Pago']) {
    vi.stubEnv('TZ', fuso);
    db.exec('DELETE FROM doacoes');
    agora = Date.UTC(2026, 5, 1, 2, 59);
    doar('ana', '5');
    expect(doacoes.ranking('mes'), fuso).toHaveLength(1);
    agora = Date.UTC(2026, 5, 1, 3);
    expect([doacoes.ranking('mes'), doacoes.ranking('geral').length], fuso).toEqual([[], 1]);
  }
  vi.unstubAllEnvs();
});

test('o placar e o resumo contam onde cada um está, sem dizer quem prefere não aparecer', () => {
  doar('bia', '15');
  doar('ana', '5');
  doar('ana', '10');
  doar('caio', '24');
  expect(doacoes.ranking('mes').map(({ usuario, centavos, doacoes: quantas }) => [usuario, centavos, quantas])).toEqual(
    [
      ['caio', 2400, 1],
      ['bia', 1500, 1],
      ['ana', 1500, 2],
    ],
  );
  expect(doacoes.resumo('ana')).toEqual({
    centavos: 1500,
    nivel: 3,
    proximo: expect.objectContaining({ nivel: 4, faltam: 500 }),
    mes: { centavos: 1500, posicao: 3, paraPassar: { usuario: 'bia', faltam: 500 } },
  });
  expect(doacoes.resumo('caio')).toMatchObject({
    proximo: { nivel: 5, faltam: 500 },
    mes: { posicao: 1, paraPassar: null },
  });
  expect(doacoes.resumo('ninguém')).toMatchObject({ centavos: 0, nivel: 0, mes: { posicao: null, paraPassar: null } });

  expect(['chefe', 'nada', 'caio'].map((id) => aceita(doacoes.definirTag(id, false)))).toEqual([
    'A tag é para quem já doou.',
    'Conta não encontrada.',
    true,
  ]);
  expect(doacoes.ranking()[0]).toEqual({
    posicao: 1,
    usuario: 'Doador anônimo',
    cor: null,
    avatar: null,
    anonimo: true,
    nivel: 4,
    centavos: 2400,
    doacoes: 1,
  });
  expect(doacoes.resumo('bia').mes.paraPassar).toEqual({ usuario: 'Doador anônimo', faltam: 901 });
  expect(doacoes.doadores().map(({ usuario }) => usuario)).toEqual(['bia', 'ana', 'caio']);
  expect([doacoes.ehAdmin({ id: 'chefe' }), doacoes.ehAdmin({ id: 'ana' }), doacoes.ehAdmin(null)]).toEqual([
    true,
    false,
    false,
  ]);
});

test('o placar se soma uma vez para todos, e de novo quando algo nele muda', () => {
  const consultas = contarConsultas(db);
  doar('ana', '5');
  doar('bia', '10');
  const ler = () => [...doacoes.ranking('geral'), ...doacoes.ranking('mes'), ...doacoes.doadores()];
  const usuarios = () => {
    const antes = consultas();
    const nomes = ler().map(({ usuario }) => usuario);
    return [nomes.join(' '), consultas() - antes];
  };
  const tudo = 'bia ana bia ana ana bia';
  // Cada leitura pergunta só qual foi a última doação.
  expect([usuarios(), usuarios()]).toEqual([
    [tudo, 6],
    [tudo, 3],
  ]);
  const mudancas: [() => unknown, string][] = [
    [() => doar('caio', '20'), 'caio bia ana caio bia ana ana bia caio'],
    [() => doacoes.definirTag('caio', false), `Doador anônimo bia ana Doador anônimo bia ana ana bia caio`],
    [() => db.exec("DELETE FROM usuarios WHERE id = 'caio'"), tudo],
    [() => db.exec("UPDATE usuarios SET banido = 'comunidade' WHERE id = 'bia'"), tudo],
    [
      () => db.exec("UPDATE usuarios SET banido = 'conta' WHERE id = 'bia'"),
      'Doador anônimo ana Doador anônimo ana ana',
    ],
  ];
  for (const [mudar, depois] of mudancas) {
    mudar();
    expect([usuarios(), usuarios()]).toEqual([
      [depois, 6],
      [depois, 3],
    ]);
  }
  // Quem doa muda o que todos veem; quem só troca de status não faz ninguém somar de novo.
  for (const [sql, lidas] of [
    ["UPDATE usuarios SET status = 'ausente'", 3],
    ["UPDATE usuarios SET banido = 'conta' WHERE id = 'bia'", 6],
  ] as const) {
    db.exec(sql);
    expect(usuarios()[1], sql).toBe(lidas);
  }
  agora += 30_000;
  expect(usuarios()[1]).toBe(6);
});

test('o placar mostra na hora a doação que outro servidor confirmou', () => {
  const pasta = mkdtempSync(join(tmpdir(), 'quorbel-doacoes-'));
  const bancos = [abrir(join(pasta, 'q.db')), abrir(join(pasta, 'q.db'))] as const;
  onTestFinished(() => {
    for (const banco of bancos) banco.close();
    rmSync(pasta, { recursive: true });
  });
  criarPessoa(bancos[0], 'ana');
  const [um, outro] = bancos.map((banco) => new Doacoes(banco, { pix, now: () => agora }));
  expect(um?.ranking()).toEqual([]);
  const pedida = outro?.pedir('ana', '12,34');
  outro?.confirmar(pedida?.ok ? pedida.doacao.id : '', 'chefe');
  expect([um?.ranking(), um?.resumo('ana')]).toMatchObject([
    [{ usuario: 'ana', centavos: 1234 }],
    { mes: { centavos: 1234 } },
  ]);
});
