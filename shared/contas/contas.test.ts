/*
 * Exercises accounts from end to end: sign-up, renaming, passwords, sessions, reset links and
 * profile, through the Contas object and a real in-memory database. Time comes from a variable the
 * tests move by hand, so expiry is checked at the exact millisecond without waiting. Several tests
 * start password work and change the data before it ends, since hashing is asynchronous and the
 * world can move meanwhile. Others read the tables directly to see what was left behind.
 */
import { scryptSync } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { beforeEach, expect, test } from 'vitest';
import { consultasDe } from '../../testes/cenario.ts';
import type { Banco } from '../db/banco.ts';
import { abrir } from '../db/index.ts';
import { Contas, conferirSenha, emailValido, hashSenha, REDEFINICAO_MS, SESSAO_MS } from './index.ts';

let db: Banco;
let contas: Contas;
/**
 * The clock of the services under test, in milliseconds. They receive a function that reads it, so
 * adding to it takes effect on their next call.
 */
let agora: number;
beforeEach(() => {
  agora = 1_000_000;
  db = abrir(':memory:');
  contas = new Contas(db, { now: () => agora });
});

/**
 * The random part of the address lets two accounts share a name, as the two Josés do, without
 * clashing on e-mail. A refused sign-up throws, so a test never goes on with a missing account.
 */
async function criar(usuario: string, email = `${usuario.length}${Math.random()}@x.test`) {
  const resultado = await contas.registro.criarUsuario({ email, usuario, senha: 'segredo bom' });
  if (!resultado.ok) throw new Error(resultado.erro);
  return resultado.usuario;
}

test('um e-mail tem caixa, arroba e domínio, e um texto enorme não prende ninguém', async () => {
  const casos = {
    'a@b.co': true,
    ' Ana@X.Test ': true,
    'a@.b.co': true,
    'a@b.c': false,
    'a@b': false,
    'a b@x.co': false,
  };
  for (const [email, vale] of Object.entries({ ...casos, 'a@b@x.co': false, '@x.co': false, '': false })) {
    expect(emailValido(email), email).toBe(vale);
  }
  const { id } = await criar('Ana');
  const inicio = performance.now();
  expect(emailValido(`a@${'.a'.repeat(50_000)}`)).toBe(false);
  // Ten lines of 50,000 spaces and an x make half a million characters. A pattern that retries
  // from each space would take quadratic time and break the limit below.
  contas.perfil.definirBio(id, `${' '.repeat(50_000)}x\n`.repeat(10));
  expect(performance.now() - inicio).toBeLessThan(1500);
});

test('o cadastro junta as falhas na ordem dos campos e não repete e-mail', async () => {
  // erro repeats the first item of erros, so a screen with room for one message still has the one
  // for the first field.
  expect(await contas.registro.criarUsuario({ email: 'x', usuario: 'ab', senha: '1234567' })).toEqual({
    ok: false,
    erro: 'E-mail inválido.',
    erros: [
      'E-mail inválido.',
      'O nome de usuário precisa ter de 3 a 24 caracteres.',
      'A senha precisa ter pelo menos 8 caracteres.',
    ],
  });
  const ana = await criar('Ana  Lima', 'ana@x.test');
  expect(ana).toMatchObject({ usuario: 'Ana  Lima', status: 'online', xp: 0 });
  expect(ana.codigo).toMatch(/^[1-9]\d{4}$/);
  const repetida = await contas.registro.criarUsuario({ email: ' ANA@x.test', usuario: 'Bia', senha: '12345678' });
  expect(repetida).toEqual({ ok: false, erro: 'Já existe uma conta com esse e-mail.' });
  // Sign-up accepts a name that is already taken; the differing code is what tells the two
  // accounts apart.
  expect((await criar('Ana  Lima')).codigo).not.toBe(ana.codigo);
});

test('trocar de nome: o próprio, o de outro, e acentos em maiúsculas', async () => {
  const ana = await criar('Ana  Lima');
  const jose = await criar('José');
  const gemeo = await criar('José');
  const trocar = (id: string, nome: string) => {
    const resultado = contas.registro.trocarNome(id, nome);
    return resultado.ok ? resultado.usuario.usuario : resultado.erro;
  };
  // Sign-up kept the double space, but renaming collapses it. The result differs from the stored
  // name, so this counts as a real change and the next call does not.
  expect(trocar(ana.id, ' Ana   Lima ')).toBe('Ana Lima');
  expect(trocar(ana.id, 'Ana Lima')).toBe('Esse já é o seu nome.');
  // Changing only the capitals must pass, although the name compared without case is already taken
  // by this same account.
  expect(trocar(ana.id, 'ana lima')).toBe('ana lima');
  expect(trocar(ana.id, 'JOSÉ')).toBe('Esse nome já está em uso. Tente outro.');
  // This is an e followed by a separate combining accent. It looks like José but is a different
  // sequence, and it is refused for its characters instead of passing as a new name.
  expect(trocar(ana.id, 'Jose\u0301')).toBe('O nome de usuário só aceita letras, números, espaço, ponto, hífen e _.');
  // Both accounts hold the same name, so the test for one's own name has to win over the one for a
  // name in use.
  expect([trocar(jose.id, 'José'), trocar(gemeo.id, 'José')]).toEqual(Array(2).fill('Esse já é o seu nome.'));
  expect(trocar('ninguém', 'Bia')).toBe('Conta não encontrada.');

  // Cada pausa de quem escreve um nome pergunta por ele: nenhuma pode ler as contas todas.
  for (const consulta of consultasDe(db, () => contas.registro.nomeDisponivel('Não há'))) {
    // The plan must be one SEARCH through an index on nome_minusculo. A SCAN would mean reading
    // the whole table.
    const passos = db.prepare<{ detail: string }>(`EXPLAIN QUERY PLAN ${consulta}`).all();
    expect(passos.map(({ detail }) => detail).join()).toMatch(/^SEARCH usuarios USING .*\(nome_minusculo=\?\)$/);
  }
});

test('uma senha confere pelo que o texto guardado diz, e um texto estragado nunca confere', async () => {
  const sal = Buffer.from('0123456789abcdef');
  // With N 32768 and r 8, scrypt needs 128 × 32768 × 8 bytes, or 32 MiB, which already fills
  // Node's default ceiling. maxmem is raised to 1 << 27, 128 MiB, so the call does not throw.
  const cara = scryptSync('senha antiga', sal, 32, { N: 32_768, r: 8, p: 1, maxmem: 1 << 27 });
  // Full-width letters must match the plain ones, and a hash made with another cost must be
  // checked with the cost written in its own text. The damaged entries must give false, not an
  // exception.
  const guardadas: [string, string, boolean][] = [
    ['ｓｅｎｈａ boa', await hashSenha('senha boa'), true],
    ['senha ruim', await hashSenha('senha boa'), false],
    ['senha antiga', `scrypt$32768$8$1$${sal.toString('base64')}$${cara.toString('base64')}`, true],
    ['', '!', false],
    ['x', 'scrypt$16384$8$1$AAAA$', false],
    ['x', 'scrypt$nada$8$1$AAAA$AAAA', false],
  ];
  for (const [senha, guardada, confere] of guardadas)
    expect(await conferirSenha(senha, guardada), guardada).toBe(confere);
});

test('uma sessão vale até o prazo, e cada aparelho tem a sua', async () => {
  const ana = await criar('Ana', 'ana@x.test');
  expect(await contas.sessoes.autenticar(' ANA@X.test ', 'segredo bom')).toMatchObject({
    ok: true,
    usuario: { id: ana.id },
  });
  // A wrong password, a missing one, one that is not text and an unknown e-mail get the same
  // answer, so the reply does not reveal which addresses have accounts.
  const recusa = { ok: false, erro: 'E-mail ou senha incorretos.' };
  for (const senha of ['outra', undefined, {}])
    expect(await contas.sessoes.autenticar('ana@x.test', senha)).toEqual(recusa);
  expect(await contas.sessoes.autenticar('ninguem@x.test', 'segredo bom')).toEqual(recusa);

  const celular = contas.sessoes.criarSessao(ana.id, 'x'.repeat(500));
  const mesa = contas.sessoes.criarSessao(ana.id);
  contas.sessoes.encerrarSessao(celular.token);
  expect([contas.sessoes.usuarioPorToken(celular.token), contas.sessoes.usuarioPorToken(mesa.token)?.id]).toEqual([
    undefined,
    ana.id,
  ]);
  // Searching token_hash for the token itself finds nothing: the value handed to the device is not
  // what that column stores.
  expect(db.prepare('SELECT count(*) AS n FROM sessoes WHERE token_hash = ?').get(mesa.token)).toEqual({ n: 0 });
  // The limit is exclusive: at exactly SESSAO_MS the session is over. No cleaning is called here,
  // so the failed lookup itself must have removed the row.
  agora += SESSAO_MS;
  expect(contas.sessoes.usuarioPorToken(mesa.token)).toBeUndefined();
  expect(db.prepare('SELECT * FROM sessoes').all()).toEqual([]);
});

test('o link de senha vale uma vez, por uma hora, e derruba as sessões e as notificações delas', async () => {
  const ana = await criar('Ana', 'ana@x.test');
  const { token: sessao } = contas.sessoes.criarSessao(ana.id);
  db.prepare(
    "INSERT INTO push_inscricoes (endpoint, usuario_id, p256dh, auth, criado_em) VALUES ('x', ?, '', '', 0)",
  ).run(ana.id);
  const pedir = () => contas.redefinicao.pedirRedefinicao('ANA@x.test')?.token;
  const primeiro = pedir();
  // A repeated request at the same instant gives no token, just like an unknown address. After the
  // 60,000 ms added below, a new one is granted.
  expect([
    pedir(),
    contas.redefinicao.pedirRedefinicao('x'),
    contas.redefinicao.pedirRedefinicao('bia@x.test'),
  ]).toEqual(Array(3).fill(undefined));
  agora += 60_000;
  const segundo = pedir();
  const valem = () => [primeiro, segundo].map((token) => contas.redefinicao.tokenRedefinicaoValido(token));
  // Qualquer um pode ter pedido o segundo, enquanto a dona da conta abria o primeiro.
  expect(valem()).toEqual([true, true]);
  // A password that is too short must not spend the link, because the next call uses the same
  // token and succeeds.
  expect(await contas.redefinicao.redefinirSenha(segundo, 'curta')).toEqual({
    ok: false,
    erro: 'A senha precisa ter pelo menos 8 caracteres.',
  });
  expect(await contas.redefinicao.redefinirSenha(segundo, 'senha nova')).toMatchObject({ ok: true });
  // Using one link ends the other too, so an older message cannot change the password again.
  expect(valem()).toEqual([false, false]);
  const morto = { ok: false, erro: 'Esse link expirou ou já foi usado. Peça um novo.' };
  expect(await contas.redefinicao.redefinirSenha(segundo, 'senha nova')).toEqual(morto);
  expect(contas.sessoes.usuarioPorToken(sessao)).toBeUndefined();
  expect(db.prepare('SELECT * FROM push_inscricoes').all()).toEqual([]);
  expect([
    await contas.sessoes.senhaConfere(ana.id, 'segredo bom'),
    await contas.sessoes.senhaConfere(ana.id, 'senha nova'),
  ]).toEqual([false, true]);

  // Um link usado não segura o próximo pedido.
  const terceiro = pedir();
  agora += REDEFINICAO_MS;
  expect(await contas.redefinicao.redefinirSenha(terceiro, 'senha nova')).toEqual(morto);
  contas.sessoes.limparSessoesExpiradas();
  expect(db.prepare('SELECT * FROM tokens_email').all()).toEqual([]);
});

test('muitas senhas de uma vez não seguram nem as respostas nem os arquivos dos outros', async () => {
  const ordem: string[] = [];
  const tentar = async () => {
    await contas.sessoes.autenticar('ana@x.test', 'errada');
    ordem.push('senha');
  };
  // Node runs asynchronous scrypt and file access on the same thread pool, four threads by
  // default. Eight attempts filling it would leave stat waiting behind them.
  await Promise.all([...Array.from({ length: 8 }, tentar), stat('.').then(() => ordem.push('arquivo'))]);
  expect(ordem[0]).toBe('arquivo');
});

test('o que muda enquanto uma senha se calcula vale mais que ela', async () => {
  const recusa = { ok: false, erro: 'E-mail ou senha incorretos.' };
  const cadastrar = () => contas.registro.criarUsuario({ email: 'ana@x.test', usuario: 'Ana', senha: 'segredo bom' });
  // Both calls start before either hash is ready, so an e-mail check made only at the start would
  // let both through. Exactly one may fail.
  const cadastros = await Promise.all([cadastrar(), cadastrar()]);
  const recusados = cadastros.flatMap((feito) => (feito.ok ? [] : [feito.erro]));
  expect(recusados).toEqual(['Já existe uma conta com esse e-mail.']);

  const token = contas.redefinicao.pedirRedefinicao('ana@x.test')?.token;
  const senhas = ['senha do primeiro', 'senha do segundo'];
  // Two changes race with one token. The token has to be spent at the moment of writing, or both
  // would report success.
  const trocas = await Promise.all(senhas.map((senha) => contas.redefinicao.redefinirSenha(token, senha)));
  const entradas = await Promise.all(senhas.map((senha) => contas.sessoes.autenticar('ana@x.test', senha)));
  expect(trocas.filter(({ ok }) => ok)).toHaveLength(1);
  // The password that opens the account must belong to the change that reported success, not to
  // the one that was refused.
  expect(entradas.map(({ ok }) => ok)).toEqual(trocas.map(({ ok }) => ok));

  const senha = senhas[trocas.findIndex(({ ok }) => ok)];
  // The promise is left pending on purpose: the stored hash changes while the password is being
  // calculated. The password was right at the start, yet the answer must follow the row as it is
  // at the end.
  const trocadaNoMeio = contas.sessoes.autenticar('ana@x.test', senha);
  const { hash = '' } = db.prepare<{ hash: string }>('SELECT senha_hash AS hash FROM usuarios').get() ?? {};
  const trocar = db.prepare('UPDATE usuarios SET senha_hash = ?');
  trocar.run('!');
  expect(await trocadaNoMeio).toEqual(recusa);
  // Putting the hash back makes the next attempt start with a correct password again, so its
  // refusal can come only from the deletion.
  trocar.run(hash);
  const excluidaNoMeio = contas.sessoes.autenticar('ana@x.test', senha);
  db.prepare('DELETE FROM usuarios').run();
  expect(await excluidaNoMeio).toEqual(recusa);
});

test('a biografia se arruma antes de ser medida', async () => {
  const { id } = await criar('Ana');
  const dizer = (texto: unknown) => {
    const resultado = contas.perfil.definirBio(id, texto);
    return resultado.ok ? resultado.usuario.bio : resultado.erro;
  };
  // Five line breaks, mixing CRLF and lone CR, shrink to two, which leaves one blank line. Spaces
  // at the ends of lines and the control character go away.
  expect(dizer(' oi \t\r\n\r\n\r\n\r\rtchau\u0007 ')).toBe('oi\n\ntchau');
  // Each duck takes two UTF-16 units, so length would say 380. The limit has to count whole
  // characters for this to fit in 190.
  expect(dizer('🦆'.repeat(190))).toBe('🦆'.repeat(190));
  expect(dizer('a'.repeat(191))).toBe('A biografia pode ter até 190 caracteres.');
  expect(dizer(Array(9).fill('a').join('\n'))).toBe('No máximo 8 linhas.');
  expect(dizer(' \n ')).toBeNull();
});

test('fundos, presentes e experiência seguem o que a conta conquistou', async () => {
  const ana = await criar('Ana');
  const bia = await criar('Bia');
  const vestir = (fundo: string | null) => {
    const resultado = contas.perfil.definirFundo(ana.id, fundo);
    return resultado.ok ? resultado.usuario.fundo : resultado.erro;
  };
  expect(['x', 'dragao', 'doador', 'ferro'].map(vestir)).toEqual([
    'Esse fundo não existe.',
    'Esse fundo é das Recompensas Quorbel.',
    'Esse fundo é dos doadores oficiais do Quorbel.',
    'Esse fundo libera no nível 2.',
  ]);
  // Fractions are cut and negative amounts count as zero: 300.9 adds 300 and -5 seconds add
  // nothing. Infinity and text, below, also add nothing instead of spoiling the stored total.
  expect(contas.perfil.ganharXp(ana.id, 300.9, -5)).toEqual({ xpAntes: 0, xp: 300, vozSegundos: 0 });
  expect(contas.perfil.ganharXp(ana.id, Number.POSITIVE_INFINITY, 'x')).toEqual({
    xpAntes: 300,
    xp: 300,
    vozSegundos: 0,
  });
  expect(contas.perfil.ganharXp('ninguém', 1, 1)).toBeUndefined();
  expect(contas.perfil.darPresente(ana.id, 'dragao', bia.id)).toEqual({ ok: true });
  expect(contas.perfil.darPresente(ana.id, 'dragao')).toEqual({ ok: false, erro: 'Essa pessoa já tem esse fundo.' });
  expect(contas.perfil.darPresente(ana.id, 'ouro')).toEqual({ ok: false, erro: 'Esse presente não existe.' });
  // ferro was refused earlier for its level and passes now thanks to the 300 points; dragao passes
  // because it was given. null takes the background off.
  expect(['ferro', 'dragao', null].map(vestir)).toEqual(['ferro', 'dragao', null]);
  // Deleting the giver must not take the present away. It stays, with the sender shown as 'O
  // Quorbel'.
  db.prepare('DELETE FROM usuarios WHERE id = ?').run(bia.id);
  expect(contas.perfil.presentesNaoVistos(ana.id)).toEqual([{ fundo: 'dragao', de: 'O Quorbel' }]);
  contas.perfil.marcarPresentesVistos(ana.id);
  // Marking as seen clears the notice but keeps ownership, so the background is still among the
  // special ones.
  expect([contas.perfil.presentesNaoVistos(ana.id), contas.perfil.especiaisDe(ana.id)]).toEqual([[], ['dragao']]);
});

test('status e Steam só aceitam o que existe', async () => {
  const { id } = await criar('Ana');
  expect(contas.perfil.definirStatus(id, 'Online')).toEqual({ ok: false, erro: 'Status inválido.' });
  expect(contas.perfil.definirStatus('x', 'online')).toEqual({ ok: false, erro: 'Conta não encontrada.' });
  expect([contas.perfil.definirStatus(id, 'invisivel').ok, contas.perfil.statusEscolhido(id)]).toEqual([
    true,
    'invisivel',
  ]);
  expect(contas.perfil.definirTagSteam(id, true)).toEqual({ ok: false, erro: 'Conecte a sua Steam primeiro.' });
  contas.perfil.definirSteam(id, '765', 'n'.repeat(80));
  // The call takes 1,201 ids at once, and the map holds just the account with a linked Steam;
  // unknown ids are left out instead of appearing empty.
  expect(contas.perfil.steamIdsDe([id, ...Array.from({ length: 1200 }, String)])).toEqual(new Map([[id, '765']]));
  expect(contas.perfil.definirSteam(id, null)).toMatchObject({ steamId: null, steamNome: null });
});
