import type { Comentario, Publicacao } from '../../protocolo/comunidade.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';

export type Aba = 'mural' | 'salas' | 'atividade' | 'minhas' | 'moderacao';

/** Uma publicação na tela: no mural, entre as da própria pessoa, ou aberta sozinha. */
export interface Cartao {
  elemento: HTMLElement;
  /** O mesmo objeto enquanto o cartão existir: o que chega de novo entra nele. */
  post: Publicacao;
  /** Está na página, ou com a conversa aberta por cima dela. */
  vivo: () => boolean;
  atualizar: (post: Publicacao) => void;
  abrirComentarios: () => void;
  /** Sai da tela. No lugar dele pode ficar uma nota. */
  sair: (nota?: HTMLElement) => void;
}

/** Onde se escreve um comentário, guardada enquanto a conversa está fechada. */
export interface Caixa {
  form: HTMLElement;
  campo: HTMLInputElement;
  /** A quem se responde. Quem não responde a ninguém não a usa. */
  faixa: HTMLElement;
  responder: (comentario: Comentario | null) => void;
  /** Um comentário foi apagado, com as respostas dele: ninguém mais responde a eles. */
  apagado: (comentario: Comentario) => void;
  /** Nada se perde com ela. */
  vazia: () => boolean;
  /** Quem mostra a conversa. Ela se fecha e abre de novo, e a caixa continua a mesma. */
  aoComentar: (comentario: Comentario) => void;
}

/** O que quem liga a comunidade à página põe nas mãos dela. */
export interface Vizinhos {
  abrirPerfil: AbrirPerfil;
  aoEntrarNaSala: (sala: { id: string }) => unknown;
}

/** O que todas as telas da comunidade dividem: quem as ligou, a aba aberta e os cartões à vista. */
export function criarPraca(nucleo: Nucleo, vizinhos: Vizinhos, painel: HTMLElement) {
  let cartoes: Cartao[] = [];
  let aba: Aba = 'mural';
  let largar = () => {};

  /** Os que não estão mais à vista são esquecidos aqui. */
  function aVista(): readonly Cartao[] {
    cartoes = cartoes.filter((cartao) => cartao.vivo());
    return cartoes;
  }

  return {
    ...vizinhos,
    nucleo,
    aba: () => aba,
    irPara(outra: Aba): void {
      aba = outra;
    },
    visivel: () => !painel.hidden,
    /** Os autores que a pessoa escondeu enquanto uma página do mural vinha: ela ainda pode trazê-los. */
    recemEscondidos: new Set<string>(),
    aVista,
    /** Uma publicação está com a conversa aberta por cima de tudo. */
    conversou(fechar: () => void): void {
      largar = fechar;
    },
    largarConversa: () => largar(),
    /** O que se escrevia em cada conversa que se fechou. */
    caixas: new Map<number, Caixa>(),
    acrescentar: (cartao: Cartao) => void cartoes.push(cartao),
    /** A mesma publicação pode estar no mural e aberta sozinha por cima dele. */
    atualizar(post: Publicacao): void {
      for (const cartao of aVista()) if (cartao.post.id === post.id) cartao.atualizar(post);
    },
    /** Leva embora uma publicação de onde quer que ela apareça; a nota fica só no lugar do cartão em que se clicou. */
    tirar(cartao: Cartao, nota?: HTMLElement): void {
      for (const outro of aVista()) if (outro !== cartao && outro.post.id === cartao.post.id) outro.sair();
      cartao.sair(nota);
    },
  };
}

export type Praca = ReturnType<typeof criarPraca>;
