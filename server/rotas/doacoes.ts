/*
 * Takes Pix donations from request to confirmation. With Mercado Pago configured, each donation is
 * tied to a payment there, and the webhook, the donor's page, the cancellations and the sweep go
 * through the same check, which applies what the service reports. Otherwise, or when creating that
 * payment fails, a fixed Pix is offered if a key exists, and the founder confirms by hand. Both
 * kinds of confirmation end in the same thank-you notice. The sweep is returned to the caller,
 * which decides when to run it.
 */
import { toDataURL } from 'qrcode';
import type { Conta } from '../../shared/contas/index.ts';
import { type Aplicado, type Doacao, INDISPONIVEL } from '../../shared/doacoes/index.ts';
import { assinaturaValida, ehDesconhecido, ehDoacao, type MercadoPago } from '../../shared/doacoes/mercado-pago.ts';
import { mensagemDe } from '../../shared/log.ts';
import { ler, texto } from '../../shared/protocolo/campos.ts';
import type { DoacaoPedida, PixDaDoacao } from '../../shared/protocolo/rotas.ts';
import { NIVEIS_DOADOR } from '../../shared/regras/doadores.ts';
import { criado, type Resposta, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

const NAO_CONFERI = 'Não consegui conferir o pagamento agora. Tente de novo daqui a pouco.';
const NO_ENDERECO = { 'data.id': texto, type: texto, topic: texto, id: texto };

/**
 * Copies only these four fields, so the owner's id and the payment id stay out of the answer.
 */
const paraQuemDoou = ({ id, centavos, txid, estado }: Doacao): DoacaoPedida => ({ id, centavos, txid, estado });

/** Doar por Pix. Com o Mercado Pago a doação se confirma sozinha; sem ele, o fundador confere o extrato. */
export function ligarDoacoes(contexto: Contexto) {
  const { contas, doacoes, mercadoPago, config, quadro, limites, ganchos, log, publico } = contexto;
  const { aberta, daConta, doFundador } = quadro;

  /** Quem doou é agradecido na hora, e quem convive com a pessoa vê a tag nova. */
  function avisarConfirmada({ doacao, nivelAntes, nivel, pontos }: Extract<Aplicado, { mudou: 'confirmada' }>): void {
    const { centavos, usuario_id: usuarioId } = doacao;
    const conta = contas.buscarUsuario(usuarioId);
    if (!conta) return;
    // Read after the confirmation is stored, so the totals and the profile sent already include
    // this donation.
    const resumo = doacoes.resumo(usuarioId);
    const usuario = publico(conta);
    ganchos.aoUsuario(usuarioId, 'doacao:confirmada', { centavos, nivelAntes, nivel, pontos, resumo, usuario });
    ganchos.aoMudarPerfil(usuarioId);
  }

  /** Um aviso só diz qual pagamento olhar: vale o que o Mercado Pago responde agora. */
  async function conferirPagamento(servico: MercadoPago, mpId: string): Promise<void> {
    // A failed lookup is not caught here. Each caller decides what it means: the webhook answers
    // 502, a cancellation may be refused, and the page and the sweep log it and go on.
    const pagamento = await servico.buscar(mpId);
    const aplicado = doacoes.aplicarPagamento(pagamento);
    const txid = aplicado.doacao?.txid;
    if (aplicado.mudou === 'confirmada') {
      log('info', 'doação confirmada', { txid, centavos: aplicado.doacao.centavos, por: 'mercadopago' });
      avisarConfirmada(aplicado);
    } else if (aplicado.mudou === 'cancelada') log('info', 'doação expirada', { txid });
    else if (aplicado.motivo === 'valor não bate' || aplicado.motivo === 'referência não bate') {
      log('warn', 'pagamento do Mercado Pago não bate com a doação', { mpId, motivo: aplicado.motivo });
    } else if (pagamento.status === 'approved' && !aplicado.doacao && ehDoacao(pagamento)) {
      log('warn', 'pagamento aprovado de uma doação que se foi com a conta', { mpId });
    }
  }

  const naoConsultei = ({ txid }: Doacao, erro: unknown) =>
    log('warn', 'não consegui consultar o pagamento', { txid, erro: mensagemDe(erro) });

  /** O que acaba de ser pago não pode acabar cancelado: sem saber do pagamento, nada se cancela. */
  async function conferirAntesDeCancelar(doacao: Doacao | null): Promise<Resposta | null> {
    // Null means the cancellation may go on. A direct Pix has no `mp_id`, so there is nothing to
    // ask.
    if (!mercadoPago || doacao?.estado !== 'pendente' || !doacao.mp_id) return null;
    try {
      await conferirPagamento(mercadoPago, doacao.mp_id);
      // Also null when the check has just confirmed the donation: the cancellation that follows
      // finds it resolved and refuses by itself.
      return null;
    } catch (erro) {
      naoConsultei(doacao, erro);
      // If the service does not know the payment, waiting would not help, so cancelling is
      // allowed. After any other error the payment may exist, and the donation stays.
      return ehDesconhecido(erro) ? null : recusar(502, NAO_CONFERI);
    }
  }

  async function pixDinamico(servico: MercadoPago, doacao: Doacao, { usuario, email }: Conta) {
    const { id, centavos, txid } = doacao;
    const { mpId, copiaECola, qrBase64, expiraEm } = await servico.criarPix(doacao, email);
    // Without this link the page, the sweep and the cancellation would have no payment to look up.
    doacoes.vincularMp(id, mpId, expiraEm);
    log('info', 'doação pedida', { usuario, centavos, txid, mp: mpId });
    const pix: PixDaDoacao = {
      copiaECola,
      qr: qrBase64 ? `data:image/png;base64,${qrBase64}` : null,
      automatico: true,
    };
    return criado({ doacao: { ...paraQuemDoou(doacao), expiraEm }, pix });
  }

  async function desenharQr(copiaECola: string): Promise<string | null> {
    try {
      return await toDataURL(copiaECola, { margin: 1, width: 320, errorCorrectionLevel: 'M' });
    } catch (erro) {
      log('warn', 'não consegui desenhar o QR do Pix', { erro: mensagemDe(erro) });
      // The code can still be copied and pasted, so a missing image does not stop the donation.
      return null;
    }
  }

  daConta.post('/doacoes', async ({ conta, dados }) => {
    const cheio = limites.doacao(conta.id);
    if (cheio) return cheio;
    // Tells `pedir` that another Pix may be available, so that a missing fixed key does not refuse
    // the donation at this point.
    const pedida = doacoes.pedir(conta.id, dados.valor, { temOutroPix: mercadoPago !== null });
    if (!pedida.ok) return recusar(400, pedida.erro);
    const { doacao, pix: copiaECola } = pedida;
    const { txid, centavos } = doacao;
    if (mercadoPago) {
      try {
        // The `await` matters: without it a rejection would leave the `try` unhandled here, and
        // the fixed Pix below would never be tried.
        return await pixDinamico(mercadoPago, doacao, conta);
      } catch (erro) {
        log('warn', 'Mercado Pago indisponível, usando o Pix estático', { txid, erro: mensagemDe(erro) });
      }
    }
    if (!copiaECola) {
      // Esperando sem ter como ser paga, ela só trancaria as próximas.
      doacoes.desistir(doacao.id, conta.id);
      return recusar(400, INDISPONIVEL);
    }
    const qr = await desenharQr(copiaECola);
    log('info', 'doação pedida', { usuario: conta.usuario, centavos, txid });
    const { chave, nome } = config.pix;
    const pix: PixDaDoacao = { copiaECola, qr, chave, nome, automatico: false };
    return criado({ doacao: paraQuemDoou(doacao), pix });
  });

  aberta.post('/doacoes/webhook', async ({ dados, ip, req, res }) => {
    if (!mercadoPago) return recusar(404, 'Não encontrado.');
    // Ends the response directly and returns undefined, so there is no result object for the
    // router to send.
    const semCorpo = (status: number) => void res.status(status).end();
    if (limites.avisoDePagamento(ip)) return semCorpo(429);
    // Há dois formatos: o novo diz o pagamento em `data.id`, o antigo em `id`.
    const { 'data.id': assinado, ...pergunta } = ler(NO_ENDERECO, req.query);
    // `||` instead of `??`, so an empty field also gives way to the next source. For
    // `id=55&topic=payment` the type comes from `topic` and the id is 55.
    const tipo = pergunta.type || pergunta.topic || dados.type || dados.topic;
    const id = assinado || texto(dados.data?.id) || pergunta.id || '';
    // Notices about other subjects get a plain ok and cost no lookup. Past this line the id holds
    // digits only.
    if (tipo !== 'payment' || !/^\d+$/.test(id)) return { ok: true };
    const [assinatura, requestId] = [req.get('x-signature'), req.get('x-request-id')];
    // The signature is checked over the same id that is looked up next, whichever format it came
    // from.
    if (!assinaturaValida({ segredo: config.mercadoPago.webhookSecret, assinatura, requestId, dataId: id })) {
      log('warn', 'webhook do Mercado Pago com assinatura inválida', { ip });
      return semCorpo(401);
    }
    try {
      await conferirPagamento(mercadoPago, id);
      return { ok: true };
    } catch (erro) {
      log('warn', 'webhook do Mercado Pago: consulta falhou', { id, erro: mensagemDe(erro) });
      // Assim o aviso volta mais tarde.
      return semCorpo(502);
    }
  });

  daConta.post('/doacoes/agradecidas', ({ conta }) => {
    doacoes.marcarAgradecida(conta.id);
    return { ok: true };
  });
  daConta.get('/doacoes/minhas', ({ conta }) => ({
    doacoes: doacoes.minhas(conta.id),
    resumo: doacoes.resumo(conta.id),
  }));

  daConta.get('/doacoes/:id', async ({ conta, de: { id } }) => {
    // Called twice on purpose, reading the donation anew each time. Another person's donation
    // gives null, like a missing one.
    const minha = () => {
      const doacao = doacoes.buscar(id);
      return doacao?.usuario_id === conta.id ? doacao : null;
    };
    const doacao = minha();
    const esperando = doacao?.estado === 'pendente' && doacao.mp_id;
    // The limit is consulted only when a lookup is due. Over it, the page still gets the stored
    // state instead of a refusal.
    if (esperando && mercadoPago && !limites.consultaDePagamento(conta.id)) {
      await conferirPagamento(mercadoPago, esperando).catch((erro) => naoConsultei(doacao, erro));
    }
    // The check may have just confirmed or cancelled the donation, so the earlier copy could be
    // out of date.
    const agora = doacao && minha();
    return agora ? { doacao: paraQuemDoou(agora) } : recusar(404, 'Doação não encontrada.');
  });

  daConta.delete('/doacoes/:id', async ({ conta, de: { id } }) => {
    const doacao = doacoes.buscar(id);
    // Only the owner's request leads to a lookup. Anyone else goes straight to `desistir`, which
    // receives their own id and refuses.
    const semResposta = doacao?.usuario_id === conta.id ? await conferirAntesDeCancelar(doacao) : null;
    return semResposta ?? responder(doacoes.desistir(id, conta.id), 404, () => ({ ok: true }));
  });

  aberta.get('/doadores', ({ res }) => {
    res.setHeader('Cache-Control', 'public, max-age=60');
    return { doadores: doacoes.doadores() };
  });
  aberta.get('/doadores/ranking', ({ dados, res }) => {
    res.setHeader('Cache-Control', 'public, max-age=30');
    // Anything other than `mes` counts as `geral`, and the answer names the period actually used.
    const periodo = dados.periodo === 'mes' ? 'mes' : 'geral';
    return { periodo, niveis: NIVEIS_DOADOR, ranking: doacoes.ranking(periodo) };
  });

  daConta.post('/perfil/doador', ({ conta, dados }) =>
    responder(doacoes.definirTag(conta.id, dados.tag), 400, () => {
      ganchos.aoMudarPerfil(conta.id);
      return { usuario: publico(contas.buscarUsuario(conta.id) ?? conta) };
    }),
  );

  doFundador.get('/admin/doacoes', ({ dados }) => ({ doacoes: doacoes.listar(dados.estado, dados.depois) }));
  doFundador.post('/admin/doacoes/:id/confirmar', ({ conta, de }) =>
    responder(doacoes.confirmar(de.id, conta.id), 400, (confirmada) => {
      const { txid, centavos } = confirmada.doacao;
      log('info', 'doação confirmada', { txid, centavos, por: conta.usuario });
      // Adding `mudou` gives a manual confirmation the shape of an automatic one, so both use the
      // same notice.
      avisarConfirmada({ ...confirmada, mudou: 'confirmada' });
      return { ok: true };
    }),
  );
  doFundador.post('/admin/doacoes/:id/cancelar', async ({ conta, de }) => {
    const semResposta = await conferirAntesDeCancelar(doacoes.buscar(de.id));
    return semResposta ?? responder(doacoes.cancelar(de.id, conta.id), 400, () => ({ ok: true }));
  });

  return {
    /** Pega o aviso que se perdeu numa reinicialização, e cancela o que venceu sem ser pago. */
    async sincronizarDoacoes(): Promise<void> {
      if (!mercadoPago) return;
      for (const doacao of doacoes.pendentesMp()) {
        // The catch sits inside the loop, so one failed lookup is logged and the next donation is
        // still checked. They run one at a time.
        await conferirPagamento(mercadoPago, doacao.mp_id ?? '').catch((erro) => naoConsultei(doacao, erro));
      }
    },
  };
}
