/*
 * Opens the crop dialog for one of the account's own images and turns its save and remove actions
 * into requests. Both go through mudar, which puts the account returned by the server into the
 * page state, so whatever observes eu redraws.
 */
import type { RespostaDaRota } from '../../protocolo/rotas.ts';
import { enviarMidia } from '../enviar-arquivo.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { abrirTrocaDeImagem } from '../recorte/index.ts';

const IMAGENS = {
  avatar: {
    formato: 'quadrado',
    titulo: 'Sua foto de perfil',
    sub: 'Escolha uma foto e ajuste o recorte. Todo mundo da sala vê.',
    nome: 'Foto',
  },
  capa: {
    formato: 'capa',
    titulo: 'Capa do perfil',
    sub: 'A imagem no topo do seu cartão de perfil. Escolha uma foto e ajuste o recorte.',
    nome: 'Capa',
  },
} as const;

/** A foto e a capa da própria conta se trocam no mesmo diálogo. Os outros veem pelo anúncio do servidor. */
export function trocarImagemDaConta(nucleo: Nucleo, qual: keyof typeof IMAGENS, doar: () => void): void {
  const { api, pedir, tentar, plataforma, pagina, aviso } = nucleo;
  const { eu } = pagina.estado;
  if (!eu) return;
  // nome stays out of the dialog texts because it only serves the notices, as in "Foto
  // atualizada."
  const { nome, ...textos } = IMAGENS[qual];
  if (qual === 'capa' && !eu.doou) {
    aviso('A capa do perfil é exclusiva para doadores. Apoie o Quorbel para liberar.');
    doar();
    return;
  }

  // The key of IMAGENS is also the route segment: 'capa' gives /perfil/capa. Renaming a key
  // changes the request.
  const caminho = `/perfil/${qual}` as const;
  // The v parameter changes when the stored value does, so the browser does not reuse a cached
  // older image.
  const urls = {
    avatar: eu.avatar && `${api.avatarUrl(eu.id)}?v=${encodeURIComponent(eu.avatar)}`,
    // Quem deixou de ser doador guarda a capa, mas ninguém a vê.
    capa: eu.doou && eu.capa ? `${api.capaUrl(eu.id)}?v=${encodeURIComponent(eu.capa)}` : null,
  };
  async function mudar(pedido: Promise<RespostaDaRota<'POST /perfil/avatar'>>, feito: string): Promise<boolean> {
    const resposta = await tentar(pedido);
    // Without an answer the page state stays as it was, and the dialog gets false.
    if (!resposta) return false;
    pagina.mudar({ eu: resposta.usuario });
    aviso(`${nome} ${feito}.`);
    return true;
  }
  abrirTrocaDeImagem({
    ...textos,
    urlAtual: urls[qual],
    plataforma,
    aviso,
    perfil: { nome: eu.usuario, cor: eu.cor, avatarUrl: urls.avatar, capaUrl: urls.capa },
    aoSalvar: (blob) => mudar(enviarMidia(plataforma, { caminho, blob }), 'atualizada'),
    aoRemover: () => mudar(pedir('DELETE', caminho), 'removida'),
  });
}
