/*
 * Pins down who may see, enter, write in and manage a channel, against a real database schema
 * filled by hand. `montarTudo` builds the full grid of rules, types and cargos; the first tests
 * compare it with a written table, then use `acesso` as the reference for the room-wide lists, for
 * `quemNaoPode` and for the messages. The later tests cover the number of queries, the replacing
 * of a channel's rules, and a write that fails halfway. Each test starts from a new `cenario`, so
 * rows never carry over.
 */
import { beforeEach, expect, test } from 'vitest';
import { criarCenario } from '../../testes/cenario.ts';
import type { AcessoAoCanal, ZeroOuUm } from '../protocolo/registros.ts';

const BIT_GERENCIAR_CANAIS = 2;
const REGRAS = ['000', '001', '010', '011', '100', '101', '110', '111'] as const;
const TIPOS = ['texto', 'voz'] as const;

let cenario: ReturnType<typeof criarCenario>;
beforeEach(() => {
  cenario = criarCenario();
});

/**
 * Writes the row directly, skipping the service's own checks, so a test can set up any mix of
 * rules and any creator. The id doubles as the name.
 */
function inserirCanal(
  id: string,
  tipo: string,
  regras: string,
  criadoPor: string | null,
  topicoDe: string | null = null,
) {
  // Splits the digits into three flags: `110` becomes ver 1, acesso 1, escrita 0.
  const [ver = 0, acesso = 0, escrita = 0] = [...regras].map(Number);
  cenario.db
    .prepare(
      `INSERT INTO canais (id, sala_id, nome, tipo, criado_em, criado_por, ver_restrito, acesso_restrito,
         escrita_restrita, topico_de) VALUES (?, 's', ?, ?, 0, ?, ?, ?, ?, ?)`,
    )
    .run(id, id, tipo, criadoPor, ver, acesso, escrita, topicoDe);
}

function inserirCargo(id: string, permissoes = 0) {
  cenario.db
    .prepare(`INSERT INTO cargos (id, sala_id, nome, permissoes, criado_em) VALUES (?, 's', ?, ?, 0)`)
    .run(id, id, permissoes);
}

/**
 * The values go in by column order, with no column names, so the order of the parameters matters.
 * The three steps are stored separately: granting `escrever` does not set the other two.
 */
function conceder(canal: string, cargo: string, ver: ZeroOuUm, acessar: ZeroOuUm, escrever: ZeroOuUm) {
  cenario.db.prepare('INSERT INTO canais_cargos VALUES (?, ?, ?, ?, ?)').run(canal, cargo, ver, acessar, escrever);
}

const dar = (pessoa: string, cargo: string) =>
  cenario.db.prepare(`INSERT INTO membros_cargos VALUES ('s', ?, ?)`).run(pessoa, cargo);

/** Um canal para cada mistura de regras, com um cargo concedido em cada passo, e um tópico sob cada um de texto. */
function montarTudo(): string[] {
  // The first three cargos are named after the single step they get in every channel below; `nada`
  // gets no grant, so holding it must change nothing.
  for (const cargo of ['ve', 'acessa', 'escreve', 'nada']) inserirCargo(cargo);
  inserirCargo('gerente', BIT_GERENCIAR_CANAIS);
  inserirCargo('administra', 1);
  for (const tipo of TIPOS) {
    for (const regras of REGRAS) {
      // The id spells out type and rules, as in `texto-011`, so the tests can rebuild it from the
      // grid.
      const id = `${tipo}-${regras}`;
      inserirCanal(id, tipo, regras, 'criou');
      conceder(id, 've', 1, 0, 0);
      conceder(id, 'acessa', 0, 1, 0);
      conceder(id, 'escreve', 0, 0, 1);
      // As regras do próprio tópico não valem nada: se valessem, ninguém entraria nele.
      if (tipo === 'texto') inserirCanal(`topico-${regras}`, tipo, '111', 'acessa', id);
    }
  }
  // Each of these people has the same name as the one cargo they hold. `criou` holds none and
  // counts just as the creator of the channels.
  const comCargo = ['ve', 'acessa', 'escreve', 'nada', 'gerente', 'administra'];
  for (const pessoa of [...comCargo, 'sem cargo', 'dois', 'criou']) cenario.entrar('s', pessoa);
  for (const cargo of comCargo) dar(cargo, cargo);
  // Two cargos on one person: the grants of both must add up.
  dar('dois', 've');
  dar('dois', 'acessa');
  cenario.entrar('s', 'admin', 'admin');
  // `fora` is returned with the others but never enters the room, to stand for someone who is not
  // a member.
  return [...comCargo, 'sem cargo', 'dois', 'criou', 'admin', 'dona', 'fora'];
}

/** O passo mais alto que a pessoa alcança, e "+" para quem cuida do canal. */
const emLetra = ({ ver, acessar, escrever, gerenciar }: AcessoAoCanal) =>
  `${escrever ? 'e' : acessar ? 'a' : ver ? 'v' : '-'}${gerenciar ? '+' : ''}`;

test('cada passo concedido abre os de baixo, e cada passo fechado fecha os de cima', () => {
  montarTudo();
  const quem = ['sem cargo', 've', 'acessa', 'escreve'];
  // Worked row: with `011`, entering and writing are restricted. Someone without a cargo still
  // sees (`v`), and `ve` adds nothing to that. `acessa` enters but cannot write (`a`), and
  // `escreve` reaches the top (`e`), because its grant opens the lower steps too. With `010`
  // writing is open, so `acessa` gets `e` as soon as it can enter.
  const tabela = (tipo: string) =>
    Object.fromEntries(
      REGRAS.map((regras) => [
        regras,
        quem.map((pessoa) => emLetra(cenario.canais.acesso(`${tipo}-${regras}`, pessoa))).join(' '),
      ]),
    );
  // As regras são, na ordem, ver, acessar e escrever restritos.
  expect(tabela('texto')).toEqual({
    '000': 'e e e e',
    '001': 'a a a e',
    '010': 'v v e e',
    '011': 'v v a e',
    '100': '- e e e',
    '101': '- a a e',
    '110': '- v e e',
    '111': '- v a e',
  });
  // A voice channel has no writing step, so `a` is the highest anyone reaches there.
  expect(tabela('voz')).toMatchObject({ '000': 'a a a a', '011': 'v v a a', '111': '- v a a' });
  // No tópico valem as regras do canal, e quem o criou cuida dele enquanto entra no canal.
  expect(tabela('topico')).toMatchObject({ '001': 'a a a+ e', '010': 'v v e+ e', '111': '- v a+ e' });

  // Five ways to stand above the rules: the owner, the admin role, having created the channel, and
  // a cargo with either permission bit.
  const ignoram = ['dona', 'admin', 'criou', 'gerente', 'administra'];
  const comTudoFechado = (canal: string) => ignoram.map((pessoa) => emLetra(cenario.canais.acesso(canal, pessoa)));
  expect(comTudoFechado('texto-111')).toEqual(Array(5).fill('e+'));
  expect(comTudoFechado('voz-111')).toEqual(Array(5).fill('a+'));
  expect(['fora', ''].map((pessoa) => emLetra(cenario.canais.acesso('texto-000', pessoa)))).toEqual(['-', '-']);
});

test('a leitura da sala inteira responde o mesmo que a regra, pessoa a pessoa e canal a canal', () => {
  const pessoas = montarTudo();
  const { canais } = cenario;
  const deTodos = canais.listarParaTodos('s');
  // The map has one entry per member, so `fora` is missing from it and must get an empty list from
  // `listarPara`.
  expect([...deTodos.keys()].sort()).toEqual(pessoas.filter((pessoa) => pessoa !== 'fora').sort());
  for (const pessoa of pessoas) {
    const lista = canais.listarPara('s', pessoa);
    expect(lista, pessoa).toEqual(deTodos.get(pessoa) ?? []);
    const listados = new Map(lista.map((canal) => [canal.id, canal]));
    // `listar` ignores rights, so the loop also covers channels this person cannot see.
    for (const canal of canais.listar('s')) {
      const acesso = canais.acesso(canal, pessoa);
      const visto = listados.get(canal.id);
      // A hidden channel has no entry in the list, so `visto` is undefined and all four fields
      // turn false. `bloqueado` is compared with false for that reason: negating it would read a
      // hidden channel as open.
      const naLista = {
        ver: visto !== undefined,
        acessar: visto?.bloqueado === false,
        escrever: visto?.podeEscrever ?? false,
        gerenciar: visto?.gerenciar ?? false,
      };
      expect(naLista, `${pessoa} em ${canal.id}`).toEqual(acesso);
      expect(visto?.regras, `${pessoa} em ${canal.id}`).toEqual(acesso.gerenciar ? canais.regras(canal.id) : undefined);
      for (const passo of ['ver', 'acessar'] as const) {
        // `quemNaoPode` names members only. `fora` is denied everything by `acesso` and still must
        // not appear.
        const impedido = pessoa !== 'fora' && !acesso[passo];
        expect(canais.quemNaoPode(canal, passo).includes(pessoa), `${pessoa}: ${passo} ${canal.id}`).toBe(impedido);
      }
    }
  }
});

test('as mensagens de um canal seguem os mesmos direitos', () => {
  const pessoas = montarTudo();
  const { canais, salas } = cenario;
  for (const canal of canais.listar('s').filter(({ tipo }) => tipo === 'texto')) {
    // Puts one message in every text channel and topic, so an empty history can only mean that the
    // reader was refused.
    salas.mensagens.enviarMensagem('s', 'dona', 'oi', null, canal.id);
    for (const pessoa of pessoas) {
      const { acessar, escrever } = canais.acesso(canal, pessoa);
      const envio = salas.mensagens.enviarMensagem('s', pessoa, 'oi', null, canal.id);
      expect(
        [envio.ok, salas.leituras.historico('s', pessoa, { canalId: canal.id }).length > 0],
        `${pessoa} em ${canal.id}`,
      ).toEqual([escrever, acessar]);
    }
  }
});

test('as consultas são poucas e as mesmas, com qualquer número de membros, canais e cargos', () => {
  const { canais, consultas, entrar } = cenario;
  const contar = (fazer: () => unknown) => {
    const antes = consultas();
    fazer();
    return consultas() - antes;
  };
  // Each of these reads the channel or channels and then the room as a whole. A query per member
  // or per channel would raise the count as the room grows.
  const medir = () => [
    contar(() => canais.listarParaTodos('s')),
    contar(() => canais.listarPara('s', 'p0')),
    contar(() => canais.padraoDeTexto('s', 'p0')),
    contar(() => canais.quemNaoPode('c0')),
  ];
  const crescer = (de: number, ate: number) => {
    for (let numero = de; numero < ate; numero++) {
      // Growth stops at 30 cargos and 40 channels while members go on to 500, so cargos are
      // shared: `p45` holds `cargo15`.
      entrar('s', `p${numero}`);
      if (numero < 30) inserirCargo(`cargo${numero}`);
      dar(`p${numero}`, `cargo${numero % 30}`);
      if (numero < 40) {
        // The channel must be restricted. On an open one `quemNaoPode` returns before reading the
        // room, and its count would prove nothing.
        inserirCanal(`c${numero}`, 'texto', '110', null);
        conceder(`c${numero}`, `cargo${numero % 30}`, 1, 1, 1);
      }
    }
  };
  // One member, one cargo and one channel come first, because `medir` asks about `p0` and `c0`.
  crescer(0, 1);
  const pequena = medir();
  crescer(1, 500);
  expect(medir()).toEqual(pequena);
  expect(Math.max(...pequena)).toBeLessThanOrEqual(6);
  // A cada mensagem: um canal aberto custa uma leitura, e nenhuma quando já se tem o canal.
  expect([
    contar(() => canais.quemNaoPode('s-geral')),
    contar(() => canais.quemNaoPode(canais.listar('s')[0] ?? '')),
  ]).toEqual([1, 1]);
});

test('as regras se trocam inteiras, só com cargos da sala', () => {
  const { canais, db } = cenario;
  inserirCanal('texto', 'texto', '000', 'criou');
  inserirCanal('voz', 'voz', '000', null);
  for (const cargo of ['a', 'b']) inserirCargo(cargo);
  cenario.sala('outra');
  db.prepare(`INSERT INTO cargos (id, sala_id, nome, criado_em) VALUES ('alheio', 'outra', 'x', 0)`).run();
  // A messy request on purpose: a number for a flag, a repeated id, a cargo of another room, null,
  // an object whose `toString` cannot be called, and text where a list belongs. `ver` must shrink
  // to `b` alone, and `acessar` to nothing, although cargo `a` exists.
  const pedido = {
    verRestrito: 1,
    acessoRestrito: false,
    escritaRestrita: true,
    ver: ['b', 'b', 'alheio', null, { toString: 1 }],
    acessar: 'a',
    escrever: ['a'],
  };
  const fechado = {
    verRestrito: true,
    acessoRestrito: false,
    escritaRestrita: true,
    ver: ['b'],
    acessar: [],
    escrever: ['a'],
  };
  expect(canais.definirPermissoes('texto', 'dona', pedido)).toMatchObject({
    ok: true,
    canal: { id: 'texto', ver_restrito: 1, escrita_restrita: 1 },
    regras: fechado,
  });
  // The same request on a voice channel loses its writing rule and the grants that go with it.
  expect(canais.definirPermissoes('voz', 'dona', pedido)).toMatchObject({
    regras: { ...fechado, escritaRestrita: false, escrever: [] },
  });

  const recusa = { ok: false, erro: 'Só quem criou o canal (ou gerencia os canais) muda as permissões dele.' };
  // `criou` made the channel but is not in the room yet, so the request is refused and the rules
  // stay. After entering, the same person may change them.
  expect(canais.definirPermissoes('texto', 'criou', {})).toEqual(recusa);
  expect(canais.regras('texto')).toEqual(fechado);
  cenario.entrar('s', 'criou');
  // What the request leaves out is reset, not kept: the earlier `ver` grant and both other
  // restrictions disappear.
  expect(canais.definirPermissoes('texto', 'criou', { acessoRestrito: true })).toMatchObject({
    regras: { verRestrito: false, acessoRestrito: true, escritaRestrita: false, ver: [], acessar: [], escrever: [] },
  });
  expect(canais.definirPermissoes('nenhum', 'dona', {})).toEqual({ ok: false, erro: 'Canal não encontrado.' });
});

test('uma falha ao gravar deixa as regras de antes inteiras', () => {
  const { canais, db } = cenario;
  inserirCargo('a');
  canais.definirPermissoes('s-geral', 'dona', { verRestrito: true, ver: ['a'] });
  const antes = canais.regras('s-geral');
  // The trigger comes after the first save, which has to succeed. The next request would both
  // reopen the channel and swap its grants, so finding the old rules intact shows that the whole
  // change was undone.
  db.exec(`CREATE TRIGGER quebrar BEFORE INSERT ON canais_cargos BEGIN SELECT raise(ABORT, 'disco'); END`);
  expect(canais.definirPermissoes('s-geral', 'dona', { acessar: ['a'] })).toEqual({
    ok: false,
    erro: 'Não consegui salvar as permissões.',
  });
  expect(canais.regras('s-geral')).toEqual(antes);
});
