/*
 * Registers the routes for sign-up, login, logout and password recovery on the routers that the
 * context brings. Sign-up, login and recovery ask a rate limit first, then check the data and call
 * the account stores, returning early with the first refusal they meet. Sign-up, login and a
 * finished reset all end in entrarNa, which opens the session, joins the proofs the device already
 * held with the account's, and hands out both by cookie and in the body. Those proofs count again
 * at the next login, where one known for the e-mail is measured by a limit of its own.
 */
import type { Request, Response } from 'express';
import { type Conta, EMAIL_MAX, emailValido, limparEmail, REDEFINICAO_MS } from '../../shared/contas/index.ts';
import { emailRedefinirSenha, emailSenhaAlterada } from '../../shared/correio/index.ts';
import { conferirDados } from '../../shared/regras/cadastro.ts';
import { criado, recusar } from '../resposta.ts';
import { darCookie, darProvas, provasDoCookie, tirarCookie } from '../sessao.ts';
import type { Contexto } from './contexto.ts';

const RESPOSTA_ESQUECI =
  'Se existir uma conta com esse e-mail, enviamos um link para criar uma senha nova. Confira também a caixa de spam.';

/** Criar conta, entrar, sair e recuperar a senha. */
export function ligarAuth(contexto: Contexto): void {
  const { quadro, contas, config, log, correio, limites, ganchos, publico, baseDosLinks } = contexto;
  const { registro, sessoes, redefinicao, provas } = contas;
  const { aberta, nossa, daConta, banida } = quadro;

  /** As do aplicativo vêm no corpo, e as do navegador no cookie. */
  const provasDe = (req: Request, doCorpo?: string): string =>
    doCorpo ?? provasDoCookie(req.headers.cookie, config) ?? '';

  /** Abre a sessão deste aparelho; a resposta também leva o que o aplicativo guarda. */
  function entrarNa(conta: Conta, req: Request, res: Response, guardadas = provasDe(req)) {
    const { token } = sessoes.criarSessao(conta.id, req.get('user-agent'));
    const novas = provas.juntar(conta.id, guardadas);
    darCookie(res, config, token);
    darProvas(res, config, novas);
    return { usuario: publico(conta), token, provas: novas };
  }

  aberta.post('/auth/cadastrar', async ({ dados, ip, req, res }) => {
    // A limit answers with a ready refusal, or with something falsy when there is still room, so
    // the handler returns it as it came.
    const cheio = limites.cadastro(ip);
    if (cheio) return cheio;
    const conferidos = conferirDados(dados);
    if (!conferidos.ok) return recusar(400, conferidos.erro, { menor: conferidos.menor === true });
    const { nomeCompleto, nascimento } = conferidos;
    // The order of the spread matters: nomeCompleto and nascimento come after dados, so the
    // checked values replace the raw ones. The time of acceptance comes last and from the server's
    // clock, so a value in the body cannot stand in for it.
    const criada = await registro.criarUsuario({ ...dados, nomeCompleto, nascimento, termosAceitosEm: Date.now() });
    if (!criada.ok) return recusar(400, criada.erro, 'erros' in criada ? { erros: criada.erros } : {});
    log('info', 'conta criada', { usuario: criada.usuario.usuario });
    return criado(entrarNa(criada.usuario, req, res, provasDe(req, dados.provas)));
  });

  aberta.post('/auth/entrar', async ({ dados, ip, req, res }) => {
    // Um e-mail que não é de ninguém conta do mesmo jeito: a recusa não pode dizer qual é.
    const dono = limparEmail(dados.email).slice(0, EMAIL_MAX);
    const guardadas = provasDe(req, dados.provas);
    const conhecida = provas.doEmail(dono, guardadas);
    // A proof known for this e-mail opens a separate way in, as long as its own limit has not
    // refused. Once it has, the login falls back to the common limits below.
    const pelaProva = conhecida !== undefined && !limites.senhaConhecida(conhecida);
    // The address is asked before the e-mail, and ?? stops at the first refusal: an address that
    // is already over its limit does not use up attempts of the e-mail it types.
    const cheio = pelaProva ? null : (limites.login(ip) ?? limites.senha(dono));
    if (cheio) return cheio;
    const entrada = await sessoes.autenticar(dados.email, dados.senha, pelaProva ? 'da casa' : 'qualquer um');
    if (!entrada.ok) return recusar(401, entrada.erro);
    // A right password gives back the attempt taken from the e-mail's limit above; the one counted
    // for the address stays. Through a proof that limit was not asked, so there is nothing to
    // return.
    if (!pelaProva) limites.devolver('senha', dono);
    // Asked only after the password was accepted, so someone without it cannot learn from this
    // answer that the account is banned.
    const recusa = banida(entrada.usuario);
    if (recusa) return recusa;
    contas.marcarVisto(entrada.usuario.id);
    return entrarNa(entrada.usuario, req, res, guardadas);
  });

  daConta.postParaSair('/auth/sair', ({ conta, token, dados: { sessao }, res }) => {
    // A logout may name the session it means. If the token now belongs to another one, nothing is
    // closed and the answer is still ok, so a late repeat does no harm to the newer session.
    if (sessao && sessao !== sessoes.nomeDaSessao(token)) return { ok: true };
    sessoes.encerrarSessao(token);
    ganchos.aoEncerrarSessao(conta.id);
    // Uma saída repetida pode responder depois de outra pessoa entrar, e levaria o cookie dela.
    if (!sessao) tirarCookie(res, config);
    return { ok: true };
  });

  daConta.get('/auth/eu', ({ conta, token }) => ({ usuario: publico(conta), sessao: sessoes.nomeDaSessao(token) }));

  nossa.post('/auth/esqueci', ({ dados, ip, req, depois }) => {
    const cheio = limites.esqueci(ip);
    if (cheio) return cheio;
    // This refusal depends only on the text that was typed, not on whether an account exists, so
    // it can be given openly before the answer.
    if (!emailValido(dados.email)) return recusar(400, 'Digite um e-mail válido.');
    const base = baseDosLinks(req);
    if (!base) {
      log('error', 'PUBLIC_URL não configurado: não há como montar o link de redefinição');
      return recusar(503, 'A recuperação de senha está indisponível no momento.');
    }
    // Tudo o que depende de haver uma conta vem depois da resposta: nem a demora pode contar.
    depois(async () => {
      const pedido = redefinicao.pedirRedefinicao(dados.email);
      if (!pedido) return;
      const { usuario, token } = pedido;
      // The token goes after the #, a part of the address that browsers do not send in the
      // request, so opening the link does not put it in the server's request path.
      const link = `${base}/redefinir-senha#token=${token}`;
      // Milliseconds to whole minutes for the text of the e-mail: 1_800_000 would become 30.
      const minutos = Math.round(REDEFINICAO_MS / 60_000);
      const enviado = await correio.enviar({
        para: usuario.email,
        ...emailRedefinirSenha({ usuario: usuario.usuario, link, minutos }),
      });
      if (enviado) log('info', 'link de redefinição enviado', { usuario: usuario.usuario });
    });
    return { ok: true, mensagem: RESPOSTA_ESQUECI };
  });

  nossa.post(
    '/auth/redefinir/conferir',
    ({ dados, ip }) => limites.login(ip) ?? { valido: redefinicao.tokenRedefinicaoValido(dados.token) },
  );

  nossa.post('/auth/redefinir', async ({ dados, ip, req, res, depois }) => {
    const cheio = limites.login(ip);
    if (cheio) return cheio;
    const trocada = await redefinicao.redefinirSenha(dados.token, dados.senha);
    if (!trocada.ok) return recusar(400, trocada.erro);
    const { usuario } = trocada;
    // Runs before entrarNa, so the session opened at the end does not exist yet when the hook
    // acts. It also comes before the ban check, so a banned account that changes its password goes
    // through it too.
    ganchos.aoEncerrarConta(usuario.id);
    const recusa = banida(usuario);
    if (recusa) return recusa;
    contas.marcarVisto(usuario.id);
    log('info', 'senha redefinida', { usuario: usuario.usuario });
    const base = baseDosLinks(req);
    // Without a base for links only the notice is skipped. The password has already changed, so
    // this is no reason to refuse, unlike in the request for a link.
    if (base) {
      const modelo = emailSenhaAlterada({ usuario: usuario.usuario, link: `${base}/esqueci-senha` });
      depois(() => correio.enviar({ para: usuario.email, ...modelo }));
    }
    return entrarNa(usuario, req, res);
  });
}
