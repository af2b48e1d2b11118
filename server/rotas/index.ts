/*
 * Builds the JSON API from its options. One context is created and handed to each family of
 * routes, and the families register themselves on the router held by its quadro. What comes back
 * is that router together with the few things the rest of the server needs from this layer:
 * reading the session token, the cookie name and the donation sync.
 */
import type { Request, Router } from 'express';
import { nomeDoCookie, tokenDaRequisicao } from '../sessao.ts';
import { ligarAmigos } from './amigos.ts';
import { ligarAnexos } from './anexos.ts';
import { ligarAtividades } from './atividades.ts';
import { ligarAuth } from './auth.ts';
import { ligarCanais } from './canais.ts';
import { ligarCargos } from './cargos.ts';
import { ligarComunidade } from './comunidade.ts';
import { ligarConta } from './conta.ts';
import { criarContexto } from './contexto.ts';
import { ligarConvites } from './convites.ts';
import { ligarDoacoes } from './doacoes.ts';
import { ligarEventos } from './eventos.ts';
import { ligarFeedbacks } from './feedbacks.ts';
import { ligarFigurinhas } from './figurinhas.ts';
import { ligarFotosDePost } from './fotos-de-post.ts';
import { ligarImagens } from './imagens.ts';
import { ligarLoja } from './loja.ts';
import { ligarMensagens } from './mensagens.ts';
import { ligarModeracao } from './moderacao.ts';
import { ligarMusica } from './musica.ts';
import type { OpcoesDasRotas } from './opcoes.ts';
import { ligarPerfil } from './perfil.ts';
import { ligarPrevias } from './previas.ts';
import { ligarPush } from './push.ts';
import { ligarSalas } from './salas.ts';
import { ligarSalasAbertas } from './salas-abertas.ts';
import { ligarSons } from './sons.ts';
import { ligarSteam } from './steam.ts';

/** A API JSON: o quadro, e cada família de rotas ligada a ele. */
export function montarRotas(opcoes: OpcoesDasRotas) {
  const contexto = criarContexto(opcoes);
  // Express tries routes in the order they were registered, so this order would decide between two
  // families whose paths overlap.
  const familias = [
    ligarAuth,
    ligarConta,
    ligarPerfil,
    ligarSalas,
    ligarConvites,
    ligarMensagens,
    ligarCanais,
    ligarCargos,
    ligarAmigos,
    ligarAnexos,
    ligarImagens,
    ligarMusica,
    ligarFigurinhas,
    ligarSons,
    ligarPrevias,
    ligarAtividades,
    ligarSteam,
    ligarPush,
    ligarLoja,
    ligarEventos,
    ligarComunidade,
    ligarFotosDePost,
    ligarModeracao,
    ligarSalasAbertas,
    ligarFeedbacks,
  ];
  for (const ligar of familias) ligar(contexto);
  // Kept out of the list because its return value is needed: the loop above discards whatever a
  // family returns.
  const { sincronizarDoacoes } = ligarDoacoes(contexto);

  const router: Router = contexto.quadro.router;
  const { config } = opcoes;
  return {
    router,
    // Fixes the configuration so that callers pass just the request. The inner call reaches the
    // imported function, since a property name does not hide it.
    tokenDaRequisicao: (req: Request) => tokenDaRequisicao(req, config),
    COOKIE: nomeDoCookie(config),
    sincronizarDoacoes,
  };
}
