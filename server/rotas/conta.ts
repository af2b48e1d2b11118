/*
 * Registers the routes through which people manage their own account: saving registration data,
 * showing or hiding recent activity, downloading everything stored, and deleting the account. Each
 * handler receives the account already resolved by the router and answers with a plain object, a
 * refusal or a written response. The export gathers its parts from several modules and leaves the
 * messages as a lazy sequence. Deletion depends on its order: checks first, then a record of who
 * is affected, then the database change, and the notices last.
 */
import { setImmediate as proximaVolta } from 'node:timers/promises';
import type { Conta } from '../../shared/contas/index.ts';
import { transacao } from '../../shared/db/banco.ts';
import * as fundador from '../../shared/fundador.ts';
import { conferirDados } from '../../shared/regras/cadastro.ts';
import { enviarJson } from '../arquivos/json.ts';
import { recusar } from '../resposta.ts';
import { tirarCookie } from '../sessao.ts';
import type { Contexto } from './contexto.ts';
import { semConta } from './quadro.ts';

const data = (ms: number): string => new Date(ms).toISOString();
/**
 * Null has to stay null: `new Date(null)` is the epoch, so a message never edited would read as
 * edited on 1970-01-01.
 */
const dataOuNada = (ms: number | null): string | null => (ms === null ? null : data(ms));

/** Os dados cadastrais, tudo o que se guarda de alguém num arquivo só, e o fim da conta. */
export function ligarConta(contexto: Contexto): void {
  const {
    contas,
    salas,
    amigos,
    comunidade,
    doacoes,
    atividades,
    exclusoes,
    quadro,
    limites,
    ganchos,
    config,
    log,
    publico,
  } = contexto;
  const { alcanceDaSala, avisarMembro } = contexto;
  const { daConta } = quadro;

  daConta.post('/conta/cadastro', ({ conta, dados }) => {
    const conferidos = conferirDados(dados);
    if (!conferidos.ok) {
      const menor = conferidos.menor === true;
      return recusar(menor ? 403 : 400, conferidos.erro, { menor });
    }
    // If the update returns no row, the answer falls back to the account as it was when the
    // request began.
    const atualizada = contas.registro.atualizarCadastro(conta.id, conferidos);
    return { usuario: publico(atualizada ?? conta) };
  });

  daConta.post('/conta/atividade', ({ conta, dados: { visivel } }) => {
    atividades.definirVisivel(conta.id, visivel);
    log('info', 'atividades recentes', { usuario: conta.usuario, visivel });
    return { usuario: publico(contas.buscarUsuario(conta.id) ?? conta) };
  });

  // Being a generator, it reads no page until someone iterates, so a long history is converted one
  // page at a time instead of being held whole. Each yield is an array of messages, not a single
  // message.
  function* mensagensDe(usuarioId: string) {
    for (const pagina of salas.leituras.mensagensDe(usuarioId)) {
      yield pagina.map((mensagem) => ({
        ...mensagem,
        criado_em: data(mensagem.criado_em),
        editado_em: dataOuNada(mensagem.editado_em),
      }));
    }
  }

  // `mensagens` holds a generator, so this object can be written only once and needs a writer that
  // iterates: plain `JSON.stringify` would turn that field into `{}`.
  const exportar = (conta: Conta) => ({
    geradoEm: data(Date.now()),
    aviso: `Dados da sua conta no Quorbel (${config.publicUrl}/privacidade).`,
    conta: {
      ...publico(conta),
      criadoEm: data(conta.criado_em),
      termosAceitosEm: dataOuNada(conta.termosAceitosEm),
    },
    salas: salas.listarDoUsuario(conta.id).map(({ id, nome, papel }) => ({ id, nome, tipo: 'sala', papel })),
    amizades: amigos.listar(conta.id),
    atividadesRecentes: atividades.exportar(conta.id),
    mensagens: mensagensDe(conta.id),
    doacoes: doacoes.minhas(conta.id),
    comunidade: comunidade.pessoas.dadosDe(conta.id),
    sessoes: contas.sessoes.sessoesDe(conta.id).map(({ criado_em: criada, expira_em: expira, agente }) => ({
      criadaEm: data(criada),
      expiraEm: data(expira),
      aparelho: agente,
    })),
  });

  daConta.get('/conta/dados', ({ conta, res }) => {
    // The limit comes before the headers, so a refusal does not go out marked as a file to
    // download.
    const cheio = limites.exportar(conta.id);
    if (cheio) return cheio;
    res.setHeader('Content-Disposition', 'attachment; filename="quorbel-meus-dados.json"');
    res.setHeader('Cache-Control', 'no-store');
    return enviarJson(res, exportar(conta));
  });

  daConta.delete('/conta', async ({ conta, token, dados, res, depois }) => {
    // Counted per session and before the password check, so an attempt over the limit never
    // reaches that check.
    const cheio = limites.senhaConhecida(contas.sessoes.nomeDaSessao(token));
    if (cheio) return cheio;
    if (!(await contas.sessoes.senhaConfere(conta.id, dados.senha, 'da casa'))) return recusar(403, 'Senha incorreta.');
    // Uma conta banida durante o cálculo deixaria o e-mail livre para outra.
    if (!contas.sessoes.usuarioPorToken(token)) return semConta();
    // O e-mail ficaria livre, e quem se cadastrasse com ele passaria a cuidar do serviço.
    if (fundador.eh(conta.id)) {
      return recusar(409, 'Esta conta cuida do serviço. Troque FUNDADOR_EMAIL antes de excluí-la.');
    }

    // Depois de excluída a conta, ninguém mais sabe onde ela estava.
    const dela = salas.donoDe(conta.id).map(({ id }) => ({ id, de: alcanceDaSala(id) }));
    // Owned rooms are left out because they close whole and are announced by `aoExcluirSala`. Only
    // in rooms owned by others does the person leave as a member.
    const outras = salas.listarDoUsuario(conta.id).filter(({ dono_id: dono }) => dono !== conta.id);
    const conhecidos = amigos.quemTemNaLista(conta.id);
    // Rooms and account go together, and the hooks run only afterwards, so nobody hears of a
    // deletion that failed halfway.
    transacao(salas.db, () => {
      for (const { id } of dela) salas.fechar(id);
      contas.registro.excluir(conta.id);
    });
    for (const { id, de } of dela) ganchos.aoExcluirSala(id, de);
    for (const { id } of outras) {
      avisarMembro(id, conta.id);
      ganchos.aoSairDaSala(id, conta.id);
      // Achar quem saiu numa sala cheia demora: entre uma sala e outra, os outros são atendidos.
      await proximaVolta();
    }
    ganchos.aoUsuario(conhecidos, 'amigos:atualizar', {});
    ganchos.aoUsuario(conta.id, 'conta:excluida', {});
    ganchos.aoEncerrarConta(conta.id);
    tirarCookie(res, config);
    depois(() => exclusoes.continuar());
    log('info', 'conta excluída a pedido (LGPD)', { salasApagadas: dela.length });
    return { ok: true };
  });
}
