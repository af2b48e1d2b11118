/*
 * Changes the name, status, bio and background of the logged-in account. Name, bio and background
 * share `anunciar`, which turns a failed change into a 400 and otherwise notifies others before
 * answering. Status takes its own path, with a separate hook.
 */
import { type Conta, STATUS } from '../../shared/contas/index.ts';
import type { Resultado } from '../../shared/protocolo/resultado.ts';
import { recusar } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/** O que cada pessoa muda no próprio perfil. */
export function ligarPerfil({ quadro: { daConta }, contas, log, ganchos, publico }: Contexto): void {
  /** Quem convive com a pessoa vê a mudança na hora. */
  function anunciar(mudanca: Resultado<{ usuario: Conta }>) {
    if (!mudanca.ok) return recusar(400, mudanca.erro);
    ganchos.aoMudarPerfil(mudanca.usuario.id);
    return { usuario: publico(mudanca.usuario) };
  }

  daConta.get('/perfil/nome/disponivel', ({ conta, dados }) => {
    const { ok, disponivel, erro, usuario } = contas.registro.nomeDisponivel(dados.nome, conta.id);
    // Someone's own name is reported as current, not as free: if `ana` asks for `ana`, `atual` is
    // true and `disponivel` is false.
    const atual = usuario === conta.usuario;
    return { ok, disponivel: disponivel && !atual, atual, erro: erro ?? null, usuario };
  });

  daConta.post('/perfil/nome', ({ conta, dados }) => {
    const mudanca = contas.registro.trocarNome(conta.id, dados.usuario);
    // `conta` was read before the change, so it still gives the old name for the log.
    if (mudanca.ok) log('info', 'nome alterado', { de: conta.usuario, para: mudanca.usuario.usuario });
    return anunciar(mudanca);
  });

  daConta.post('/perfil/status', ({ conta, dados }) => {
    const mudanca = contas.perfil.definirStatus(conta.id, dados.status ?? '');
    // The refusal carries the accepted values, so the page can offer a valid choice.
    if (!mudanca.ok) return recusar(400, mudanca.erro, { status: STATUS });
    const { usuario, status } = mudanca.usuario;
    ganchos.aoTrocarStatus(conta.id, status);
    log('info', 'status alterado', { usuario, status });
    return { usuario: publico(mudanca.usuario) };
  });

  daConta.post('/perfil/bio', ({ conta, dados }) => anunciar(contas.perfil.definirBio(conta.id, dados.bio)));

  daConta.post('/perfil/fundo', ({ conta, dados }) => anunciar(contas.perfil.definirFundo(conta.id, dados.fundo)));
}
