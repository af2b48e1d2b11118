import type { AutorDaComunidade, Publicacao } from '../../protocolo/comunidade.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Praca } from './praca.ts';
import { diaEHora, haQuanto } from './textos.ts';

/** A foto e o nome de alguém: um clique em qualquer um dos dois abre o cartão da pessoa. */
export function quem({ nucleo, abrirPerfil, largarConversa }: Praca, autor: AutorDaComunidade, classe = 'avatar') {
  const dica = `Ver perfil de ${autor.usuario}`;
  const parte = (classeDaParte: string, conteudo: Node | string, rotulo?: string) => {
    const aqui = botao(conteudo, () => abrirPerfil(autor.id, aqui, autor, largarConversa), {
      class: classeDaParte,
      title: dica,
      'aria-label': rotulo,
    });
    return aqui;
  };
  return {
    foto: parte('publicacao-foto', nucleo.avatar(autor, classe), dica),
    nome: parte('publicacao-nome', autor.usuario),
  };
}

/** Quem publicou e quando, com o que se pode fazer ao lado. */
export function cabecaDoPost(praca: Praca, post: Publicacao, ...botoes: HTMLElement[]): HTMLElement {
  const { foto, nome } = quem(praca, post.autor);
  const espera = el(
    'span',
    {
      class: 'etiqueta espera',
      title: 'Esta publicação foi denunciada e está fora do ar até a moderação decidir. Só você a vê.',
    },
    'Em análise',
  );
  return el(
    'header',
    { class: 'publicacao-cabeca' },
    foto,
    el(
      'span',
      { class: 'publicacao-autor' },
      el('span', { class: 'publicacao-linha' }, nome, post.emAnalise && espera),
      el('small', { title: diaEHora(post.criado_em) }, haQuanto(post.criado_em)),
    ),
    ...botoes,
  );
}
