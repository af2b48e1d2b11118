/*
 * Exercises sign-up, login, logout, password reset, bans and attempt limits through the real
 * routes. Most tests share one server whose per-address limits are raised to 100, and those that
 * need tight limits or a public https address start their own. `pedir` uses plain `fetch` and
 * hands back the cookie, so a test can choose between cookie and token. Reset tokens are taken
 * from the service, because the route does not return them.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { subirApi } from '../../testes/api.ts';
import { abrirSocket, entrar as entrarAoVivo } from '../../testes/tempo-real.ts';

let api: Awaited<ReturnType<typeof subirApi>>;
beforeAll(async () => {
  api = await subirApi({ CADASTRO_BURST: '100', LOGIN_BURST: '100' });
});
afterAll(() => api.fechar());

const SENHA = 'segredo bom';
/** Conferir uma senha custa de propósito, e aqui são mais de cem. Em um minuto volta uma tentativa. */
const MUITAS_SENHAS = { timeout: 60_000 };
/**
 * January 1 has already passed on any day of the year, so the resulting age is exactly `anos`.
 */
const haAnos = (anos: number) => `${new Date().getFullYear() - anos}-01-01`;

async function pedir(metodo: string, caminho: string, corpo?: object, cabecalhos: Record<string, string> = {}) {
  const resposta = await fetch(`${api.url}/api${caminho}`, {
    method: metodo,
    headers: { 'x-quorbel': '1', 'content-type': 'application/json', ...cabecalhos },
    body: corpo && JSON.stringify(corpo),
  });
  // Keeps only `name=value` of the first cookie set, ready to be sent back, or an empty string
  // when the response sets none.
  const cookie = resposta.headers.getSetCookie()[0]?.split(';')[0] ?? '';
  return { status: resposta.status, corpo: await resposta.json(), cookie };
}

/**
 * A complete, valid form; `dados` is spread last so that a test can spoil a single field.
 */
const cadastrar = (usuario: string, dados: object = {}) =>
  pedir('POST', '/auth/cadastrar', {
    usuario,
    email: `${usuario}@x.test`,
    senha: SENHA,
    nomeCompleto: 'Ana Lima',
    nascimento: haAnos(30),
    aceite: true,
    ...dados,
  });
const entrar = (usuario: string, senha = SENHA) => pedir('POST', '/auth/entrar', { email: `${usuario}@x.test`, senha });
const eu = (cabecalhos: Record<string, string>) => pedir('GET', '/auth/eu', undefined, cabecalhos);
const portador = (token: string) => ({ authorization: `Bearer ${token}` });

test('uma conta nova já entra, e um cadastro recusado diz tudo o que falta', async () => {
  const ana = await cadastrar('ana');
  expect(ana).toMatchObject({ status: 201, corpo: { usuario: { usuario: 'ana', cadastroIncompleto: false } } });
  // The cookie alone identifies the account, without the token from the body.
  expect((await eu({ cookie: ana.cookie })).corpo.usuario.id).toBe(ana.corpo.usuario.id);

  const menor = await cadastrar('bia', { nascimento: haAnos(10) });
  expect([menor.status, menor.corpo.menor]).toEqual([400, true]);
  const repetida = await cadastrar('ana');
  expect([repetida.status, repetida.corpo]).toEqual([400, { erro: 'Já existe uma conta com esse e-mail.' }]);
  const curtos = await cadastrar('x', { senha: 'x' });
  // When several fields fail, `erros` lists them all and `erro` repeats the first. Here there are
  // two.
  expect([curtos.status, curtos.corpo.erros.length, curtos.corpo.erros[0]]).toEqual([400, 2, curtos.corpo.erro]);
});

test('o token do cabeçalho decide sozinho; sem ele vale o cookie', async () => {
  const { cookie, corpo } = await cadastrar('caio');
  // A wrong `Bearer` token is not rescued by a good cookie. In lowercase the scheme is not
  // recognised, so the cookie decides and the answer is 200. `%E0%A4%A` is a broken percent escape
  // that cannot be decoded, and it must end in 401 rather than a server error.
  const casos: [Record<string, string>, number][] = [
    [{ cookie }, 200],
    [{ cookie: `outro=1; ${cookie}` }, 200],
    [portador(corpo.token), 200],
    [{ cookie, ...portador('errado') }, 401],
    [{ cookie, authorization: 'bearer errado' }, 200],
    [{ cookie: 'quorbel_sessao=%E0%A4%A' }, 401],
    [{}, 401],
  ];
  for (const [cabecalhos, status] of casos) {
    expect((await eu(cabecalhos)).status, JSON.stringify(cabecalhos)).toBe(status);
  }
});

test('num site com https os cookies só valem para ele, também sob um prefixo, e o da sessão sai como entrou', async () => {
  const noAr = await subirApi({ NODE_ENV: 'production', PUBLIC_URL: 'https://x.test/quorbel' });
  const token = noAr.pessoa('ana').token;
  const pedirCookie = async (caminho: string, cookie: string, corpo?: object) => {
    const opcoes = { method: 'POST', body: JSON.stringify(corpo) };
    const headers = { cookie, 'x-quorbel': '1', 'content-type': 'application/json' };
    const resposta = await fetch(`${noAr.url}/api${caminho}`, { headers, ...(corpo && opcoes) });
    return [resposta.status, resposta.headers.getSetCookie()];
  };
  // Browsers accept a `__Host-` cookie only with `Secure`, `Path=/` and no `Domain`. That is why
  // the path stays `/` although the site lives under `/quorbel`.
  const [nome, atributos] = ['__Host-quorbel_sessao', 'Path=/;.* HttpOnly; Secure; SameSite=Lax$'];
  const senha = noAr.contas.redefinicao.pedirRedefinicao('ana@x.test')?.token;
  // Under https the name without the prefix is not read at all, even with a valid token in it.
  expect(await pedirCookie('/auth/eu', `quorbel_sessao=${token}`)).toEqual([401, []]);
  expect(await pedirCookie('/auth/eu', `${nome}=${token}`)).toEqual([200, []]);
  const sinais = { cookie: `${nome}=${token}`, origin: 'https://x.test' };
  (await entrarAoVivo(abrirSocket(noAr.url, {}, sinais))).socket.close();
  // Logging out comes first and ends the session, so the reset that follows succeeds through its
  // own token and not through the cookie still being sent. The first sets an empty value, and the
  // second sets a new session and a new proof.
  for (const [caminho, corpo, dados] of [
    ['/auth/sair', {}, [`${nome}=`]],
    ['/auth/redefinir', { token: senha, senha: SENHA }, [`${nome}=.+`, '__Host-quorbel_provas=.+']],
  ] as const) {
    const cookies = dados.map((dado) => expect.stringMatching(`^${dado}; .*${atributos}`));
    expect(await pedirCookie(caminho, `${nome}=${token}`, corpo), caminho).toEqual([200, cookies]);
  }
  await noAr.fechar();
});

test('sair fecha só este aparelho; uma senha nova fecha todos, e o link dela vale uma vez', async () => {
  for (const nome of ['dora', 'duda']) await cadastrar(nome);
  const [um, outro] = [(await entrar('duda')).corpo.token, (await entrar('duda')).corpo.token];
  // Uma saída repetida é de uma sessão: a de quem entrou depois fica, e o cookie dela também.
  const { sessao } = (await eu(portador(um))).corpo;
  // The body names one session while the header belongs to another. They differ, so nothing is
  // closed: `outro` stays valid, `um` still opens a socket below, and no cookie is cleared.
  expect(await pedir('POST', '/auth/sair', { sessao }, portador(outro))).toMatchObject({ status: 200, cookie: '' });
  expect((await eu(portador(outro))).status).toBe(200);
  const aoVivo = [abrirSocket(api.url, { token: um }), abrirSocket(api.url, { token: outro })];
  for (const socket of aoVivo) await entrarAoVivo(socket);
  await pedir('POST', '/auth/sair', {}, portador(um));
  // Polled because the disconnection reaches the client on its own, after the logout has been
  // answered.
  await expect.poll(() => aoVivo.map(({ connected }) => connected)).toEqual([false, true]);
  for (const socket of aoVivo) socket.close();
  expect([(await eu(portador(um))).status, (await eu(portador(outro))).status]).toEqual([401, 200]);

  const esqueci = (email: string) => pedir('POST', '/auth/esqueci', { email });
  // Status, body and cookie are equal for an unknown address and a registered one, so the answer
  // does not tell which accounts exist.
  expect(await esqueci('ninguem@x.test')).toEqual(await esqueci('dora@x.test'));
  const token = api.contas.redefinicao.pedirRedefinicao('duda@x.test')?.token;
  const redefinir = (senha: string) => pedir('POST', '/auth/redefinir', { token, senha });
  const conferir = async () => (await pedir('POST', '/auth/redefinir/conferir', { token })).corpo.valido;
  // A password that is refused for being too short must not use up the link.
  expect([(await redefinir('curta')).status, await conferir()]).toEqual([400, true]);
  const nova = await redefinir('outra senha boa');
  // The array is evaluated in order: the reset works, the link then stops being valid, and a
  // second use gets 400.
  expect([nova.status, await conferir(), (await redefinir('mais uma senha')).status]).toEqual([200, false, 400]);
  // The new password closes the older session, and the token in its response is the one that now
  // works.
  expect([(await eu(portador(outro))).status, (await eu(portador(nova.corpo.token))).status]).toEqual([401, 200]);
  const errada = await entrar('duda');
  // The old password on a real account and any password on a missing one get the same 401 and the
  // same body.
  expect([errada.status, errada.corpo]).toEqual([401, (await entrar('ninguem')).corpo]);
});

test('sem os dados cadastrais, a conta só os completa, leva o que é dela ou vai embora', async () => {
  const { corpo } = await cadastrar('eva');
  // Clearing the birth date turns a complete account into one with missing data, while its session
  // stays valid.
  api.db.prepare('UPDATE usuarios SET nascimento = NULL WHERE id = ?').run(corpo.usuario.id);
  const como = portador(corpo.token);
  const salas = await pedir('GET', '/salas', undefined, como);
  expect([salas.status, salas.corpo.codigo]).toEqual([403, 'cadastro']);
  for (const caminho of ['/auth/eu', '/conta/dados']) {
    expect((await pedir('GET', caminho, undefined, como)).status, caminho).toBe(200);
  }
  const completar = (nascimento: string) =>
    pedir('POST', '/conta/cadastro', { nomeCompleto: 'Eva Lima', nascimento, aceite: true }, como);
  const menor = await completar(haAnos(10));
  // Here a minor gets 403, while the same age at sign-up gives 400; both carry `menor`.
  expect([menor.status, menor.corpo.menor]).toEqual([403, true]);
  expect((await completar(haAnos(20))).corpo.usuario.cadastroIncompleto).toBe(false);
  expect((await pedir('GET', '/salas', undefined, como)).status).toBe(200);
});

test('uma conta banida não entra, nem com a sessão que já tinha; suspensa só da comunidade, entra', async () => {
  const { corpo } = await cadastrar('fabio');
  // Sets the kind of ban and then tries both ways in, a new login and the session from sign-up.
  // Each result is the refusal code when there is one, or else the status.
  const situacao = async (banido: string) => {
    api.db.prepare('UPDATE usuarios SET banido = ? WHERE id = ?').run(banido, corpo.usuario.id);
    return [await entrar('fabio'), await eu(portador(corpo.token))].map((r) => r.corpo.codigo ?? r.status);
  };
  expect(await situacao('comunidade')).toEqual([200, 200]);
  // Quem é banido enquanto a senha se confere não leva a conta embora, o que deixaria o e-mail livre.
  const { sessoes } = api.contas;
  const { token } = (await entrar('fabio')).corpo;
  // Ends the session during the password check and still reports the password as right. The 401
  // can therefore only come from confirming the session again after that wait, before anything is
  // deleted.
  vi.spyOn(sessoes, 'senhaConfere').mockImplementationOnce(async () => {
    sessoes.encerrarSessao(token);
    return true;
  });
  expect((await pedir('DELETE', '/conta', { senha: SENHA }, portador(token))).status).toBe(401);
  expect(await situacao('conta')).toEqual(['banida', 'banida']);
  await expect(entrarAoVivo(abrirSocket(api.url, { token: corpo.token }))).rejects.toThrow('não autenticado');
  // Sair vale para todos: sem isso a sessão e o cookie ficariam no navegador.
  expect(await pedir('POST', '/auth/sair', {}, portador(corpo.token))).toMatchObject({
    status: 200,
    cookie: 'quorbel_sessao=',
  });
  // The answer is now 401 and no longer the ban code, which shows that logging out really ended
  // the session.
  expect((await eu(portador(corpo.token))).status).toBe(401);
});

test('trocar de endereço dentro da mesma casa não dá mais tentativas', async () => {
  // Two attempts per origin and none regained, so the results depend only on how addresses are
  // grouped.
  const apertada = await subirApi({ LOGIN_BURST: '2', LOGIN_PER_SEC: '0' });
  const tentar = async (de: string) => {
    const headers = { 'content-type': 'application/json', 'x-forwarded-for': de };
    return (await fetch(`${apertada.url}/api/auth/entrar`, { method: 'POST', headers, body: '{}' })).status;
  };
  const status = [];
  // All four share the first four groups, 2001:db8:0:1, and count as one origin: two attempts pass
  // and the other two get 429. They go one at a time because the order decides the result.
  for (const final of ['::1', ':ffff::1', '::3', ':0:0:0:4']) status.push(await tentar(`2001:db8:0:1${final}`));
  for (const de of ['2001:db8:0:2::1', '::ffff:10.0.0.1', '10.0.0.1', '10.0.0.1', '10.0.0.2'])
    status.push(await tentar(de));
  await apertada.fechar();
  expect(status).toEqual([401, 401, 429, 429, 401, 401, 401, 429, 401]);
});

test(
  'a senha de uma conta não se adivinha nem de muitos endereços, e o link por e-mail ainda deixa entrar',
  MUITAS_SENHAS,
  async () => {
    await cadastrar('gil');
    // Gives each attempt its own address, so that only the limit per e-mail can act. For example,
    // n = 999 becomes 3.231 in the last two parts, since 999 = 3 * 256 + 231.
    const tentar = async (email: string, senha: string, n: number) => {
      const de = { 'x-forwarded-for': `10.${email.length}.${n >> 8}.${n & 255}` };
      return pedir('POST', '/auth/entrar', { email, senha }, de);
    };
    // Acertar não gasta nada.
    for (let n = 0; n < 45; n++) expect((await tentar('gil@x.test', SENHA, n)).status).toBe(200);
    // De uma vez só: nenhuma espera a resposta da outra para contar.
    for (const email of [' GIL@x.test ', 'ninguem-assim@x.test']) {
      const erradas = await Promise.all(Array.from({ length: 60 }, (_, n) => tentar(email, 'errada', n)));
      const quantas = (qual: number) => erradas.filter(({ status }) => status === qual).length;
      // At most 41 passwords are checked, and every other request must be a 429. An unregistered
      // e-mail behaves the same way.
      expect([quantas(401) <= 41, quantas(401) + quantas(429)], email).toEqual([true, 60]);
    }
    const certa = await tentar('gil@x.test', SENHA, 999);
    expect([certa.status, certa.corpo.erro]).toEqual([
      429,
      'Muitas tentativas com esse e-mail. Espere um pouco, ou use "Esqueci minha senha".',
    ]);
    const token = api.contas.redefinicao.pedirRedefinicao('gil@x.test')?.token;
    expect(await pedir('POST', '/auth/redefinir', { token, senha: 'outra senha boa' })).toMatchObject({ status: 200 });
  },
);

test(
  'os erros de outros não deixam de fora quem já entrou pelo aparelho, e a prova dele não serve para adivinhar',
  MUITAS_SENHAS,
  async () => {
    const hugo = { email: 'hugo@x.test', senha: SENHA };
    let casa = 0;
    // The address changes with each request, so the limit per address stays out of the way.
    const tentar = (corpo: object, cookie = '') =>
      pedir('POST', '/auth/entrar', corpo, { cookie, 'x-forwarded-for': `10.99.0.${++casa % 250}` });
    const errar = (vezes: number, cookie?: string) =>
      Promise.all(Array.from({ length: vezes }, () => tentar({ ...hugo, senha: 'errada' }, cookie)));
    const { provas: doCelular } = (await cadastrar('hugo')).corpo;
    // Um navegador de duas pessoas.
    const { provas: soDaIsa } = (await cadastrar('isa')).corpo;
    // Logging in while presenting the proof of `isa` returns one that covers both people, as a
    // shared browser would hold.
    const { provas: dosDois } = (await tentar(hugo, `quorbel_provas=${soDaIsa}`)).corpo;

    // Ele também não espera atrás das senhas erradas de todo mundo.
    const estranhos = Array.from({ length: 40 }, (_, n) => tentar({ email: `n${n}@x.test`, senha: 'errada' }));
    // `hugo` sends his request after the 40 strangers, but his proof must get him an answer before
    // all of theirs are done.
    const primeiro = [tentar({ ...hugo, provas: doCelular }).then(() => 'hugo'), Promise.all(estranhos)];
    expect(await Promise.race(primeiro)).toBe('hugo');
    // The remaining attempts must finish here so that they do not run into the counts below.
    await Promise.all(estranhos);

    // Uses up the attempts that everyone without a proof shares for this e-mail.
    await errar(41);
    // All five requests start when the array is built, and the loop only reads the results. The
    // proof works both as a cookie and in the body, but one altered in its last two characters
    // counts as none.
    const casos: [string, Promise<{ status: number }>, number][] = [
      ['sem prova', tentar(hugo), 429],
      ['com a de outra pessoa', tentar(hugo, `quorbel_provas=${soDaIsa}`), 429],
      ['com uma inventada', tentar({ ...hugo, provas: `${doCelular.slice(0, -2)}xx` }), 429],
      ['no navegador', tentar(hugo, `outro=1; quorbel_provas=${dosDois}`), 200],
      ['no aplicativo', tentar({ ...hugo, provas: doCelular }), 200],
    ];
    for (const [caso, resposta, status] of casos) expect((await resposta).status, caso).toBe(status);

    // Quem leva a prova gasta só as tentativas dela, e as dos outros aparelhos continuam.
    const comRoubada = await errar(23, `quorbel_provas=${doCelular}`);
    // Out of 23 wrong passwords fewer than 22 are checked, and the rest get 429. The other proof
    // keeps its own count, so it still gets in afterwards.
    expect(comRoubada.filter(({ status }) => status === 401).length).toBeLessThan(22);
    expect((await tentar({ ...hugo, provas: dosDois })).status).toBe(200);

    const link = api.contas.redefinicao.pedirRedefinicao(hugo.email)?.token;
    const senha = 'outra senha boa';
    const { token, usuario } = (await pedir('POST', '/auth/redefinir', { token: link, senha })).corpo;
    // The reset cancels older proofs. Without a valid one, the request falls back to the shared
    // attempts, which are still used up, so even the new password gets 429.
    expect((await tentar({ ...hugo, senha, provas: dosDois })).status).toBe(429);

    // Excluir a conta também pede a senha, e cada sessão tem as próprias tentativas.
    const excluir = (com: string, de: string) => pedir('DELETE', '/conta', { senha: com }, portador(de));
    // The wrong passwords are spent on a session of their own, so `token` still has attempts left
    // and can delete the account.
    const outra = api.contas.sessoes.criarSessao(usuario.id).token;
    const erradas = await Promise.all(Array.from({ length: 23 }, () => excluir('errada', outra)));
    expect(erradas.filter(({ status }) => status === 403).length).toBeLessThan(22);
    expect((await excluir(senha, token)).status).toBe(200);
  },
);

test('um cache no caminho não guarda a resposta de ninguém; o navegador da pessoa ainda a reaproveita', async () => {
  const ivo = api.pessoa('ivo');
  const eu = await ivo.pedir('GET', '/auth/eu');
  // `private` keeps shared caches from storing the answer, and `no-cache` lets the browser keep it
  // but makes it ask again before each use.
  expect([eu.status, eu.headers.get('cache-control')]).toEqual([200, 'private, no-cache']);
  // When a conditional header is given, `fetch` adds `Cache-Control: no-cache` unless one is
  // already set. That would ask for a full answer and hide the 304, hence the explicit
  // `max-age=0`.
  const conhecida = { 'if-none-match': eu.headers.get('etag') ?? '', 'cache-control': 'max-age=0' };
  const deNovo = await ivo.pedir('GET', '/auth/eu', undefined, conhecida);
  expect([deNovo.status, deNovo.headers.get('cache-control')]).toEqual([304, 'private, no-cache']);
  expect((await ivo.pedir('GET', '/conta/dados')).headers.get('cache-control')).toBe('no-store');
});

test('escritas demais esperam; um pedido sem a marca das nossas páginas não gasta nenhuma', async () => {
  // At 0.001 per second a new write takes about 1000 seconds to come back, so only the initial two
  // matter during the test.
  const apertada = await subirApi({ ESCRITA_BURST: '2', ESCRITA_PER_SEC: '0.001' });
  const gil = apertada.pessoa('gil');
  const bio = async (marca: string) =>
    (await gil.pedir('POST', '/perfil/bio', { bio: 'x' }, { 'x-quorbel': marca })).status;
  const status = [];
  // Only the exact mark `1` is accepted. If the two 403 answers had spent anything, the first
  // valid write would already get 429 instead of the third.
  for (const marca of ['', 'true', '1', '1', '1']) status.push(await bio(marca));
  await apertada.fechar();
  expect(status).toEqual([403, 403, 200, 200, 429]);
});
