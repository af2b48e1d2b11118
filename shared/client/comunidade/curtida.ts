import type { Publicacao } from '../../protocolo/comunidade.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { icone } from '../icones.ts';
import { CORACAO } from './icones.ts';
import type { Praca } from './praca.ts';

const PULSO_MS = 400;

/**
 * A curtida aparece na hora, e o servidor fica sabendo depois. Quem muda de ideia antes da resposta é ouvido: vale o
 * último clique, e os pedidos vão um depois do outro.
 */
export function criarCurtida({ nucleo, atualizar }: Praca, post: Publicacao, pintar: () => void) {
  const { pedir, aviso } = nucleo;
  let enviando = false;
  let desejo = post.curti;

  function por(curti: boolean): void {
    if (post.curti === curti) return;
    post.curti = curti;
    post.curtidas = Math.max(0, post.curtidas + (curti ? 1 : -1));
  }

  async function enviar(): Promise<void> {
    enviando = true;
    let pedido = desejo;
    try {
      let resposta: Publicacao;
      do {
        pedido = desejo;
        resposta = (await pedir('POST', `/comunidade/posts/${post.id}/curtir`, { sim: pedido })).post;
      } while (pedido !== desejo);
      enviando = false;
      atualizar(resposta);
    } catch (erro) {
      enviando = false;
      por(!pedido);
      pintar();
      aviso(textoDaFalha(erro), true);
    }
  }

  return {
    curtir(sim: boolean): void {
      desejo = sim;
      por(sim);
      pintar();
      if (!enviando) enviar();
    },
    /** O que chegou do servidor ainda não conta com a curtida que está a caminho. */
    chegou(): void {
      if (enviando) por(desejo);
    },
  };
}

/** O coração do cartão e o da conversa, que é o mesmo sem o número ao lado. */
export function botaoDeCurtir(post: Publicacao, curtir: (sim: boolean) => void, { comNumero = false } = {}) {
  const quantas = comNumero && el('span', { class: 'quantas' });
  const coracao = botao([icone(CORACAO), quantas], aoClicar, { class: 'publicacao-acao curtir' });
  function aoClicar(): void {
    const sim = !post.curti;
    if (sim) {
      coracao.classList.add('pulsa');
      setTimeout(() => coracao.classList.remove('pulsa'), PULSO_MS);
    }
    curtir(sim);
  }
  function pintar(): void {
    coracao.classList.toggle('ativa', post.curti);
    coracao.ariaPressed = String(post.curti);
    coracao.title = post.curti ? 'Descurtir' : 'Curtir';
    coracao.ariaLabel = comNumero && post.curtidas > 0 ? `Curtir: ${post.curtidas}` : 'Curtir';
    if (quantas) quantas.textContent = post.curtidas > 0 ? String(post.curtidas) : '';
  }
  return { botao: coracao, pintar };
}
