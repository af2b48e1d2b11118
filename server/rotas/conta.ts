import type { Conta } from '../../shared/contas/index.ts';
import { conferirDados } from '../../shared/regras/cadastro.ts';
import type { Contexto } from './index.ts';
import { recusar } from './resposta.ts';
import { COOKIE } from './sessao.ts';

const data = (ms: number): string => new Date(ms).toISOString();
const dataOuNada = (ms: number | null): string | null => (ms === null ? null : data(ms));

/** Os dados cadastrais, tudo o que se guarda de alguém num arquivo só, e o fim da conta. */
export function ligarConta(contexto: Contexto): void {
  const { contas, salas, canais, amigos, anexos, midia, quadro, limites, ganchos, config, log, publico } = contexto;
  const { arquivosDaSala, avisarMembros } = contexto;
  const { daConta } = quadro;

  daConta.post('/conta/cadastro', ({ conta, dados }) => {
    const conferidos = conferirDados(dados);
    if (!conferidos.ok) {
      const menor = conferidos.menor === true;
      return recusar(menor ? 403 : 400, conferidos.erro, { menor });
    }
    const atualizada = contas.atualizarCadastro(conta.id, conferidos);
    return { usuario: publico(atualizada ?? conta) };
  });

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
    atividadesRecentes: [],
    mensagens: salas.mensagensDe(conta.id).map((mensagem) => ({
      ...mensagem,
      criado_em: data(mensagem.criado_em),
      editado_em: dataOuNada(mensagem.editado_em),
    })),
    doacoes: [],
    comunidade: { publicacoes: [], comentarios: [] },
    sessoes: contas.sessoesDe(conta.id).map(({ criado_em: criada, expira_em: expira, agente }) => ({
      criadaEm: data(criada),
      expiraEm: data(expira),
      aparelho: agente,
    })),
  });

  daConta.get('/conta/dados', ({ conta, res }) => {
    const cheio = limites.exportar(conta.id);
    if (cheio) return cheio;
    res.setHeader('Content-Disposition', 'attachment; filename="quorbel-meus-dados.json"');
    res.type('application/json').send(JSON.stringify(exportar(conta), null, 2));
    return undefined;
  });

  daConta.delete('/conta', async ({ conta, dados, ip, res }) => {
    const cheio = limites.login(ip);
    if (cheio) return cheio;
    if (!contas.senhaConfere(conta.id, dados.senha)) return recusar(403, 'Senha incorreta.');
    for (const { id } of salas.donoDe(conta.id)) await salas.esvaziar('sala_id', id);
    await salas.esvaziar('usuario_id', conta.id);

    // Depois de apagada a conta, ninguém mais sabe o que era dela.
    const dela = salas.donoDe(conta.id).map((sala) => ({
      sala,
      membros: salas.idsDosMembros(sala.id),
      canais: canais.listar(sala.id).flatMap(({ id, tipo }) => (tipo === 'voz' ? [id] : [])),
    }));
    const outras = salas.listarDoUsuario(conta.id).filter(({ dono_id: dono }) => dono !== conta.id);
    const conhecidos = amigos.quemTemNaLista(conta.id);
    const enviados = anexos.arquivosDe(conta.id);
    contas.excluir(conta.id);
    // Os arquivos só depois: se a conta não pudesse ser apagada, nada dela se perderia.
    anexos.removerArquivos(enviados);
    for (const { sala } of dela) arquivosDaSala.apagar(sala);
    for (const imagem of [conta.avatar, conta.capa]) midia.remover(imagem);

    for (const { sala, ...de } of dela) ganchos.aoExcluirSala(sala.id, de);
    for (const { id } of outras) {
      avisarMembros(id);
      ganchos.aoSairDaSala(id, conta.id);
    }
    ganchos.aoUsuario(conhecidos, 'amigos:atualizar', {});
    ganchos.aoUsuario(conta.id, 'conta:excluida', {});
    ganchos.aoEncerrarConta(conta.id);
    res.clearCookie(COOKIE, { path: '/' });
    log('info', 'conta excluída a pedido (LGPD)', { salasApagadas: dela.length });
    return { ok: true };
  });
}
