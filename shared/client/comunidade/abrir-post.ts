import { ErroApi, textoDaFalha } from '../api.ts';
import { criarCartao } from './cartao.ts';
import type { Praca } from './praca.ts';

/** Abre uma publicação sozinha, com a conversa dela, por cima do que estiver na tela. */
export async function abrirPost(praca: Praca, id: number): Promise<void> {
  try {
    const { post } = await praca.nucleo.pedir('GET', `/comunidade/posts/${id}`);
    // Há quem clique duas vezes em tudo.
    if (!document.querySelector('.comu-folha-fundo')) criarCartao(praca, post).abrirComentarios();
  } catch (erro) {
    const semMotivo = erro instanceof ErroApi && !erro.corpo;
    praca.nucleo.aviso(semMotivo ? 'Essa publicação não existe mais.' : textoDaFalha(erro), true);
  }
}
