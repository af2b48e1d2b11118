import type { Conta } from '../../shared/contas/index.ts';
import { mensagemDe } from '../../shared/log.ts';
import { linhaExigida } from '../../shared/protocolo/campos.ts';
import { type Resposta, recusar } from '../resposta.ts';
import type { Contexto } from './contexto.ts';
import { semConta } from './quadro.ts';

/** A conta da Steam de cada pessoa, e o que ela deixa ver a quem convive com ela. */
export function ligarSteam({
  quadro: { daConta },
  contas,
  amigos,
  steam,
  limites,
  ganchos,
  publico,
  log,
}: Contexto): void {
  /** Cada pergunta à Steam gasta da cota da chave, que é de todos. */
  const fechada = (conta: Conta): Resposta | null =>
    steam.configurado
      ? limites.steam(conta.id)
      : recusar(503, 'A integração com a Steam ainda não foi ligada no servidor.');

  /** O que a Steam respondeu, ou a recusa de quando ela não responde. */
  async function perguntar<T>(pergunta: Promise<T>): Promise<T | Resposta> {
    try {
      return await pergunta;
    } catch (falha) {
      log('warn', 'steam falhou', { err: mensagemDe(falha) });
      return recusar(502, 'A Steam não respondeu agora. Tente de novo em instantes.');
    }
  }

  function anunciar(usuario: Conta | undefined) {
    if (!usuario) return semConta();
    ganchos.aoMudarPerfil(usuario.id);
    return { usuario: publico(usuario) };
  }

  daConta.post('/perfil/steam', async ({ conta, token, dados: { perfil = '' } }) => {
    const recusa = fechada(conta);
    if (recusa) return recusa;
    const achado = await perguntar(steam.resolver(perfil));
    if (!('ok' in achado)) return achado;
    if (!achado.ok) return recusar(400, achado.erro);
    // A Steam demora, e enquanto isso a sessão pode ter acabado.
    const agora = contas.sessoes.usuarioPorToken(token);
    if (!agora) return semConta();
    for (const id of [agora.steamId, achado.steamId]) if (id) steam.esquecer(id);
    log('info', 'steam conectada', { usuario: conta.usuario });
    return anunciar(contas.perfil.definirSteam(conta.id, achado.steamId, achado.nome));
  });

  daConta.delete('/perfil/steam', ({ conta }) => {
    if (conta.steamId) steam.esquecer(conta.steamId);
    return anunciar(contas.perfil.definirSteam(conta.id, null));
  });

  daConta.post('/perfil/steam/tag', ({ conta, dados: { tag } }) => {
    const mudanca = contas.perfil.definirTagSteam(conta.id, tag);
    return mudanca.ok ? anunciar(mudanca.usuario) : recusar(400, mudanca.erro);
  });

  /** A conta da Steam de alguém que a pessoa pode ver. De quem ela não pode, a resposta é a de quem não tem. */
  function steamDe(conta: Conta, userId: string): string | Resposta {
    const steamId = amigos.podeVerSteam(conta.id, userId) && contas.buscarUsuario(userId)?.steamId;
    return steamId || recusar(404, 'Essa pessoa não conectou a Steam.');
  }

  daConta.get('/usuarios/:userId/steam', async ({ conta, de: { userId } }) => {
    const steamId = steamDe(conta, userId);
    if (typeof steamId !== 'string') return steamId;
    const recusa = fechada(conta);
    if (recusa) return recusa;
    const perfil = await perguntar(steam.perfil(steamId));
    if (!perfil) return recusar(404, 'Esse perfil não existe mais na Steam.');
    return 'steamId' in perfil ? { perfil } : perfil;
  });

  daConta.get('/usuarios/:userId/steam/conquistas/:appid', async ({ conta, de: { userId, appid } }) => {
    const jogo = linhaExigida(appid);
    if (jogo < 0) return recusar(400, 'Jogo inválido.');
    const steamId = steamDe(conta, userId);
    if (typeof steamId !== 'string') return steamId;
    const recusa = fechada(conta);
    if (recusa) return recusa;
    const conquistas = await perguntar(steam.conquistas(steamId, jogo));
    if (!('ok' in conquistas)) return conquistas;
    return conquistas.ok ? conquistas : recusar(404, conquistas.erro);
  });
}
