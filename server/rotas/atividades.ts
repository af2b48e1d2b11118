import { cortar } from '../../shared/regras/texto.ts';
import { recusar } from '../resposta.ts';
import type { Contexto } from './contexto.ts';

const JOGO_MAX = 64;
const ARTISTA_MAX = 64;
const TITULO_MAX = 96;

/** O que alguém jogou nos últimos dias, e as imagens do que se joga e ouve. */
export function ligarAtividades({ quadro: { daConta }, amigos, atividades, capas, limites }: Contexto): void {
  daConta.get('/usuarios/:userId/atividades', ({ conta, de: { userId } }) => {
    if (!amigos.podeVerJogos(conta.id, userId)) return recusar(404, 'Pessoa não encontrada.');
    return { recentes: atividades.recentes(userId) };
  });

  daConta.get('/atividades/capa', async ({ conta, dados, res }) => {
    const cheio = limites.capa(conta.id) !== null;
    // Sem ficha a resposta é a de quem não achou nada, e a próxima pergunta não pode ficar com ela.
    res.setHeader('Cache-Control', cheio ? 'no-store' : 'private, max-age=3600');
    const jogo = cortar(dados.jogo ?? '', JOGO_MAX);
    if (jogo) {
      const achada = cheio ? null : await capas.jogoInfo(jogo);
      return { ...(achada ?? { url: null, capa: null, alt: null, nome: null }), logo: capas.logo(jogo) };
    }
    const [artista, titulo] = [cortar(dados.artista ?? '', ARTISTA_MAX), cortar(dados.titulo ?? '', TITULO_MAX)];
    return { url: cheio ? null : await capas.musica(artista, titulo), logo: false };
  });
}
