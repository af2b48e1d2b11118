/*
 * Serves the shop: buying and history for accounts, art for anyone, and item upkeep and gifts for
 * the founder. Art is uploaded first, whole or in parts, and the returned path is then sent with
 * the item, so saving checks that the file is really there. A saved or removed item goes through
 * `anunciarCatalogo`, which tells every open page and builds the panel's answer. Old files are
 * deleted only once the shop has accepted the change.
 */
import { existsSync } from 'node:fs';
import { porExtenso } from '../../shared/arquivos.ts';
import { LIMITES, type Midia } from '../../shared/midia.ts';
import type { RespostaDaRota } from '../../shared/protocolo/rotas.ts';
import { PARTE_MAX } from '../arquivos/receber.ts';
import { Resposta, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

/**
 * A single name with one dot and no slash: `x.png` passes, while `../perfil/x.png` and `x.svg` do
 * not. This keeps the public art route inside `loja/`.
 */
const ARQUIVO = /^[\w-]+\.(webp|png|jpg|gif)$/;

/**
 * A path that `caminhoAbsoluto` rejects by throwing counts as a missing file, so the founder gets
 * the ordinary refusal instead of a server error.
 */
function chegou(midia: Midia, arte: string): boolean {
  try {
    return existsSync(midia.caminhoAbsoluto(arte));
  } catch {
    return false;
  }
}

/** A loja de bordas, o painel de quem a cuida, e os presentes do fundador. */
export function ligarLoja(contexto: Contexto): void {
  const { contas, loja, midia, push, config, quadro, limites, recebimento, ganchos, log, publico, entregarMidia } =
    contexto;
  const { aberta, daConta, doFundador } = quadro;

  daConta.get('/loja/itens', () => ({ itens: loja.itens() }));
  daConta.get('/loja/extrato', ({ conta }) => ({ pontos: conta.pontos, extrato: loja.extrato(conta.id) }));

  daConta.post('/loja/comprar', ({ conta, dados: { item, usar, preco } }) => {
    const cheio = limites.loja(conta.id);
    if (cheio) return cheio;
    const compra = loja.comprar(conta.id, item, preco);
    if (!compra.ok) return recusar(400, compra.erro, { faltam: compra.faltam });
    log('info', 'compra na loja', { usuario: conta.usuario, item, saldo: compra.saldo });
    if (usar) {
      contas.perfil.definirFundo(conta.id, item);
      ganchos.aoMudarPerfil(conta.id);
    }
    // `conta` was loaded before the purchase, so the account is read again to show the new balance
    // and background.
    return { ok: true, usuario: publico(contas.buscarUsuario(conta.id) ?? conta) };
  });

  daConta.post('/loja/novidades/vistas', ({ conta }) => {
    loja.marcarNovidadesVistas(conta.id);
    return { ok: true };
  });

  // Todos veem a arte em volta da foto de quem a usa, e uma folha de estilo a pede sem login.
  aberta.get('/loja/arte/:arquivo', ({ de: { arquivo }, res }) => {
    const caminho = ARQUIVO.test(arquivo) ? `loja/${arquivo}` : null;
    return entregarMidia(res, caminho, caminho ?? undefined);
  });

  doFundador.get('/admin/loja', () => ({ itens: loja.painel() }));

  doFundador.post('/admin/loja/arte', async ({ conta, req, res }) => {
    const conteudo = await recebimento.lerCorpo(conta.id, req, res, LIMITES.arteLoja);
    // A `Resposta` here is a refusal made while reading, and must go back before the value is
    // treated as image bytes.
    if (conteudo instanceof Resposta) return conteudo;
    const guardada = midia.guardarArteLoja(conteudo, req.get('content-type'));
    return responder(guardada, 400, ({ caminho }) => ({ arte: caminho }));
  });
  doFundador.postEmPartes('/admin/loja/arte/partes', async ({ conta, req, res }) => {
    const parte = await recebimento.lerCorpo(conta.id, req, res, PARTE_MAX);
    if (parte instanceof Resposta) return parte;
    // `PARTE_MAX` bounds one part, while `LIMITES.arteLoja` bounds the whole file. `concluir`
    // turns the finished upload into stored art and answers with its path, as the single upload
    // does.
    const recebido = await contexto.enviosEmPartes.receber(req, conta.id, parte, {
      chave: 'loja:arte',
      temporario: () => midia.temporario(conta.id),
      lugar: () => ({
        livre: LIMITES.arteLoja,
        cheio: `Arquivo grande demais (máximo ${porExtenso(LIMITES.arteLoja)}).`,
      }),
      cabe: (bytes) => midia.pasta.cabe(bytes),
      concluir: (limpo) =>
        responder(midia.adotarArteLoja(limpo, req.get('content-type')), 400, ({ caminho }) => ({ arte: caminho })),
    });
    return recebido as Resposta | RespostaDaRota<'POST /admin/loja/arte/partes'>;
  });

  /** O que mudou vale na hora em todas as páginas; quem cuida da loja recebe também a lista do painel. */
  function anunciarCatalogo() {
    // Read after the change is stored, so callers must save or remove first.
    const catalogo = loja.itens();
    ganchos.aoTodos('loja:itens', { itens: catalogo });
    return { itens: loja.painel(), catalogo };
  }

  /** Quem está fora também fica sabendo, se pediu para ser avisado. */
  function anunciarNovidade({ id, nome }: { id: string; nome: string }): void {
    ganchos.aoTodos('loja:novidade', { id });
    const aviso = {
      titulo: '✨ Nova borda nas Recompensas!',
      corpo: `${nome} acabou de chegar. Venha ver como fica na sua foto!`,
      url: `${config.publicUrl}/app?loja=1`,
      tag: `loja-${id}`,
    };
    // Checked after the live event, so open pages hear the news even with push turned off.
    if (!push.ativo) return;
    // Connected accounts are skipped because the live event already reached them. The sends are
    // not awaited, so the founder's answer does not wait for them.
    for (const usuarioId of push.inscritos()) if (!ganchos.conectado(usuarioId)) void push.enviar(usuarioId, aviso);
  }

  doFundador.post('/admin/loja/itens', ({ dados }) => {
    // An item without `arte` skips this check and is left for `salvarItem` to judge.
    if (dados.arte && !chegou(midia, dados.arte)) return recusar(400, 'A arte não chegou. Envie a imagem de novo.');
    return responder(loja.salvarItem(dados), 400, ({ id, arteAntiga, novidade }) => {
      // Runs only after a successful save; a refused edit keeps the picture the item still uses.
      midia.remover(arteAntiga);
      log('info', 'loja: item salvo', { item: id });
      // Must come before the novelty, or pages would hear of an id missing from their catalogue.
      const mudada = anunciarCatalogo();
      if (novidade) anunciarNovidade(novidade);
      return { ok: true, id, ...mudada };
    });
  });
  doFundador.delete('/admin/loja/itens/:id', ({ de: { id } }) =>
    responder(loja.removerItem(id), 400, ({ arte }) => {
      midia.remover(arte);
      log('info', 'loja: item apagado', { item: id });
      return { ok: true, ...anunciarCatalogo() };
    }),
  );

  // Missing fields become empty text, so `darPresente` decides on them like on other values.
  doFundador.post('/admin/presentes', ({ conta, dados: { usuarioId = '', fundo = '' } }) =>
    responder(contas.perfil.darPresente(usuarioId, fundo, conta.id), 400, () => {
      log('info', 'presente dado', { para: usuarioId, fundo });
      // Read after the gift is recorded, so the account sent to the page already includes it.
      const quem = contas.buscarUsuario(usuarioId);
      if (quem) {
        const presente = { fundo, de: conta.usuario };
        ganchos.aoUsuario(usuarioId, 'presente:recebido', { presente, usuario: publico(quem) });
      }
      return { ok: true };
    }),
  );
  daConta.post('/presentes/vistos', ({ conta }) => {
    contas.perfil.marcarPresentesVistos(conta.id);
    return { ok: true };
  });
}
