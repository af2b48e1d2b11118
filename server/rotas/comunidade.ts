/*
 * Connects the community's HTTP routes to its rules and passes the consequences on to the people
 * concerned. A typical write checks the person's limit, lets the community module decide, answers
 * with the result and leaves notices to others for depois. Post owners receive two things: a
 * refreshed copy of the post, which may be grouped when activity is heavy, and a notice with their
 * unread count. Sharing leaves the community and becomes an ordinary chat message.
 */
import { linhaExigida } from '../../shared/protocolo/campos.ts';
import type { AvisoDaComunidade } from '../../shared/protocolo/comunidade.ts';
import type { ResumoDaComunidade } from '../../shared/protocolo/rotas.ts';
import { juntarPorChave } from '../juntar.ts';
import { criado, recusar, responder } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

const POUCAS_REACOES = 50;
const INTERVALO_MS = 1000;

/** O mural e a conversa em volta dele. */
export function ligarComunidade(contexto: Contexto): void {
  const { comunidade, salas, amigos, midia, quadro, limites, ganchos, config, log, baseDosLinks, prazosValem } =
    contexto;
  const { publicacoes, descoberta, conversa, atividade, moderacao, pessoas } = comunidade;
  const { daConta } = quadro;
  const semPublicacao = () => recusar(404, 'Publicação não encontrada.');

  // Someone who does not moderate gets 0 reports without the pending ones being counted.
  const resumo = (eu: string): ResumoDaComunidade => {
    const moderador = comunidade.ehModerador(eu);
    return {
      suspenso: comunidade.banimento(eu) !== null,
      moderador,
      denuncias: moderador ? moderacao.denunciasPendentes() : 0,
      avisos: atividade.avisosNaoLidos(eu),
    };
  };

  // The unread total is read at the moment of sending. A null aviso still carries the new total,
  // which is how a withdrawn notice lowers the number on screen.
  const avisar = (quem: string, aviso: AvisoDaComunidade | null) =>
    ganchos.aoUsuario(quem, 'comunidade:aviso', { naoLidos: atividade.avisosNaoLidos(quem), aviso });

  /** Com cada mudança vão os nomes de todos os que reagiram: numa publicação muito querida, sai uma por segundo. */
  const intervalo = (chave: string): number =>
    publicacoes.quantasReacoes(Number(chave.split(' ')[0])) > POUCAS_REACOES ? INTERVALO_MS : 0;
  // The key holds all the callback needs, as in "12 ana", so an owner id must not contain a space.
  // The post is read again when the callback runs and through the owner's eyes, so grouped changes
  // show the latest state; if it can no longer be read, nothing is sent.
  const mostrarAoDono = juntarPorChave({ onde: 'publicação ao dono', log, intervalo }, (chave) => {
    const [postId, donoId = ''] = chave.split(' ');
    const post = publicacoes.post(Number(postId), donoId);
    if (post) ganchos.aoUsuario(donoId, 'comunidade:post', { post });
  });

  /** Quem publicou vê na hora o que os outros fazem com a publicação. */
  function avisarDono(postId: number, donoId: string, aviso: AvisoDaComunidade | null): void {
    mostrarAoDono(`${postId} ${donoId}`);
    avisar(donoId, aviso);
  }

  daConta.get('/comunidade/posts', ({ conta, dados }) => {
    // Stale pending posts are cleared before the wall is read, and only while prazosValem() holds.
    if (prazosValem()) publicacoes.limparPendentes();
    return { ...descoberta.mural(conta.id, dados), ...resumo(conta.id) };
  });
  daConta.get('/comunidade/resumo', ({ conta }) => resumo(conta.id));
  daConta.get('/comunidade/usuarios/:id/posts', ({ conta, de, dados }) => publicacoes.doAutor(de.id, conta.id, dados));

  daConta.get('/comunidade/avisos', ({ conta }) => ({
    avisos: atividade.avisos(conta.id),
    naoLidos: atividade.avisosNaoLidos(conta.id),
  }));
  daConta.post('/comunidade/avisos/lidos', ({ conta }) => {
    atividade.marcarAvisosLidos(conta.id);
    return { ok: true };
  });

  daConta.get('/comunidade/posts/:id', ({ conta, de }) => {
    const post = publicacoes.post(linhaExigida(de.id), conta.id);
    return post ? { post } : semPublicacao();
  });
  daConta.post('/comunidade/posts', ({ conta, dados: { texto, comFoto } }) => {
    const cheio = limites.post(conta.id);
    if (cheio) return cheio;
    return responder(publicacoes.publicar(conta.id, texto, { comFoto }), 400, ({ post }) => {
      log('info', 'publicação na comunidade', { usuario: conta.usuario, comFoto });
      return criado({ post });
    });
  });
  daConta.delete('/comunidade/posts/:id', ({ conta, de }) =>
    responder(publicacoes.apagarPost(linhaExigida(de.id), conta.id), 403, ({ imagens }) => {
      // Files go only after the deletion was accepted, so a refusal leaves the post with its
      // images intact.
      for (const imagem of imagens) midia.remover(imagem);
      return { ok: true };
    }),
  );

  daConta.post('/comunidade/posts/:id/curtir', ({ conta, de, dados, depois }) => {
    const cheio = limites.interacao(conta.id);
    if (cheio) return cheio;
    return responder(conversa.curtir(linhaExigida(de.id), conta.id, dados.sim), 404, ({ post, donoId, aviso }) => {
      // The reply keeps the post as seen by whoever liked it, while avisarDono reads it again for
      // the owner; curti can differ between the two.
      depois(() => avisarDono(post.id, donoId, aviso));
      return { post };
    });
  });
  daConta.post('/comunidade/posts/:id/reagir', ({ conta, de, dados, depois }) => {
    const cheio = limites.interacao(conta.id);
    if (cheio) return cheio;
    return responder(conversa.reagir(linhaExigida(de.id), conta.id, dados.emoji), 400, ({ post, donoId, aviso }) => {
      depois(() => avisarDono(post.id, donoId, aviso));
      return { post };
    });
  });

  daConta.get('/comunidade/posts/:id/comentarios', ({ conta, de }) => {
    const comentarios = conversa.comentarios(linhaExigida(de.id), conta.id);
    return comentarios ? { comentarios } : semPublicacao();
  });
  daConta.post('/comunidade/posts/:id/comentarios', ({ conta, de, dados: { texto, respostaA }, depois }) => {
    const cheio = limites.interacao(conta.id);
    if (cheio) return cheio;
    const comentado = conversa.comentar(linhaExigida(de.id), conta.id, texto, { respostaA });
    return responder(comentado, 400, ({ comentario, post, donoId, aviso, resposta }) => {
      depois(() => {
        avisarDono(post.id, donoId, aviso);
        // A reply to a comment concerns two people: the post's owner is told above, and the author
        // of the answered comment here.
        if (resposta) avisar(resposta.usuarioId, resposta.aviso);
      });
      return criado({ comentario, post });
    });
  });
  daConta.post('/comunidade/comentarios/:id/reagir', ({ conta, de, dados, depois }) => {
    const cheio = limites.interacao(conta.id);
    if (cheio) return cheio;
    const reagido = conversa.reagirAoComentario(linhaExigida(de.id), conta.id, dados.emoji);
    return responder(reagido, 400, ({ reacoes, autorId, aviso }) => {
      // Reacting to one's own comment produces no notice.
      if (autorId !== conta.id) depois(() => avisar(autorId, aviso));
      return { reacoes };
    });
  });
  daConta.delete('/comunidade/comentarios/:id', ({ conta, de }) =>
    responder(conversa.apagarComentario(linhaExigida(de.id), conta.id), 403, ({ post }) => ({ post })),
  );

  daConta.post('/comunidade/posts/:id/compartilhar', ({ conta, de, dados: { salaId = '', canalId }, req }) => {
    const cheio = limites.compartilhar(conta.id);
    if (cheio) return cheio;
    // The order decides which refusal is seen: first the post must be visible to the caller, then
    // the caller must belong to the room, and last the private conversation must not be blocked.
    const post = publicacoes.post(linhaExigida(de.id), conta.id);
    if (!post) return semPublicacao();
    if (!salas.ehMembro(salaId, conta.id)) return recusar(404, 'Sala não encontrada.');
    if (amigos.dmBloqueada(salaId)) return recusar(400, 'Não é possível falar com essa pessoa.');
    // The address derived from the request comes first; the configured one serves only when there
    // is none.
    const link = `${baseDosLinks(req) ?? config.publicUrl}/app?post=${post.id}`;
    const recado = `Olha essa publicação de ${post.autor.usuario} na Comunidade: ${link}`;
    return responder(salas.mensagens.enviarMensagem(salaId, conta.id, recado, null, canalId), 400, ({ mensagem }) => {
      // Runs only once the message was accepted, so a refused share neither reopens the
      // conversation nor announces anything.
      amigos.reabrirDm(salaId);
      ganchos.aoNovaMensagem(salaId, mensagem);
      return criado({ ok: true });
    });
  });

  daConta.get('/comunidade/ocultos', ({ conta }) => ({ pessoas: pessoas.ocultos(conta.id) }));
  daConta.post('/comunidade/ocultos/:autorId', ({ conta, de, dados }) =>
    responder(pessoas.naoMeInteressa(conta.id, de.autorId, dados.sim), 404, () => ({ ok: true })),
  );
}
