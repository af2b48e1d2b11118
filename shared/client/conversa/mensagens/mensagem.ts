import type { Mensagem } from '../../../protocolo/registros.ts';
import { renderAnexo } from '../../anexos/mostrar.ts';
import { botaoDeIcone } from '../../botoes.ts';
import { arrumar, el } from '../../dom.ts';
import { cartaoDaEnquete } from '../../enquetes/cartao.ts';
import { figurinhaDaMensagem } from '../../figurinhas/mensagem.ts';
import { ICONES, icone } from '../../icones.ts';
import { textoComLinks } from '../../links.ts';
import { pintarNome } from '../../nomes.ts';
import type { Nucleo } from '../../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../../perfil/index.ts';
import { linkParaPrevia, vagaDaPrevia } from '../../previas/index.ts';
import { botoesDeReacao } from '../../reacoes.ts';
import { cartaoDeConvite, conviteNoTexto, ehConvite } from '../../salas/cartao-de-convite.ts';
import { selos } from '../../selos.ts';
import type { AcoesDoChat } from './acoes.ts';
import { abrirMenuDaMensagem } from './menu.ts';

/** Quem escreveu, como a mensagem o traz. */
export type Autor = Pick<Mensagem, 'usuario' | 'cor' | 'avatar' | 'fundo' | 'doador'> & { id: string };

/** O cartão de um endereço da própria página escrito num texto, ou nada quando ele não está lá. */
export type CartaoDoTexto = (texto: string) => HTMLElement | null;

export interface OpcoesDaMensagem {
  avatar: (autor: Autor) => HTMLElement;
  hora: (ms: number) => string;
  acoes: AcoesDoChat;
  nucleo: Pick<Nucleo, 'pedir' | 'plataforma' | 'trazer'>;
  /** Muda uma mensagem já na tela sem tirar do lugar o que se lê. */
  crescer: (fazer: () => void) => void;
  abrirPerfil: AbrirPerfil;
  /** A pessoa aceitou um convite numa mensagem. */
  aoEntrar: (sala: { id: string }) => unknown;
  /** O que outros recursos reconhecem num texto. */
  cartoes?: readonly CartaoDoTexto[];
}

function linhaDaResposta({ resposta }: Mensagem, { irPara }: AcoesDoChat): HTMLElement {
  if (!resposta) return el('div', { class: 'msg-resposta apagada' }, 'Mensagem original apagada');
  const { id, usuario, cor, texto, anexo } = resposta;
  return el(
    'button',
    { type: 'button', class: 'msg-resposta', title: 'Ir até a mensagem', onclick: () => irPara(id) },
    pintarNome(el('b', {}, `@${usuario}`), cor),
    el('span', {}, texto || (anexo ? '📎 anexo' : '')),
  );
}

function linhaDeReacoes(m: Mensagem, { euId, reagir, escolherEmoji }: AcoesDoChat): HTMLElement {
  const reacoes = botoesDeReacao(m.reacoes, euId(), (emoji) => reagir(m, emoji));
  const escolher = () => escolherEmoji(mais, (emoji) => reagir(m, emoji));
  const mais = botaoDeIcone('Adicionar reação', ICONES.reagir, escolher, { class: 'reacao reacao-mais' });
  return el('div', { class: 'msg-reacoes' }, ...reacoes, mais);
}

const autorDe = ({ usuario_id: id, usuario, cor, avatar, fundo, doador }: Mensagem): Autor => ({
  id,
  usuario,
  cor,
  avatar,
  fundo,
  doador,
});

/** A foto e o nome de quem escreveu abrem o cartão dele. O teclado chega às pessoas pela coluna delas. */
function comCartao(elemento: HTMLElement, m: Mensagem, { abrirPerfil }: OpcoesDaMensagem): HTMLElement {
  elemento.classList.add('abre-perfil');
  elemento.title = `Ver perfil de ${m.usuario}`;
  elemento.addEventListener('click', () => abrirPerfil(m.usuario_id, elemento, { ...m, ...autorDe(m) }));
  return elemento;
}

function cabecalho(m: Mensagem, opcoes: OpcoesDaMensagem): HTMLElement {
  const marcas = selos(m);
  const criada = new Date(m.criado_em);
  return el(
    'div',
    { class: 'msg-cab' },
    comCartao(pintarNome(el('b', {}, m.usuario), m.cor_cargo ?? m.cor), m, opcoes),
    ' ',
    marcas.length > 0 && el('span', { class: 'msg-selos' }, ...marcas),
    el('time', { datetime: criada.toISOString(), title: criada.toLocaleString('pt-BR') }, opcoes.hora(m.criado_em)),
    m.fixada_em !== null && el('span', { class: 'msg-fixada', title: 'Mensagem fixada' }, '📌'),
  );
}

function texto({ texto: escrito, editado_em: editadoEm }: Mensagem): HTMLElement {
  const paragrafo = el('div', { class: 'msg-texto' }, textoComLinks(escrito));
  if (editadoEm !== null) {
    const quando = new Date(editadoEm).toLocaleString('pt-BR');
    paragrafo.append(el('small', { class: 'msg-editada', title: `Editada ${quando}` }, ' (editada)'));
  }
  return paragrafo;
}

/** O que os endereços do texto mostram: uma sala onde entrar, algo desta página ou, sem nada disso, a prévia do primeiro. */
function cartoesDosLinks({ texto: escrito, enquete }: Mensagem, codigo: string | null, opcoes: OpcoesDaMensagem) {
  const { nucleo, crescer, aoEntrar, cartoes = [] } = opcoes;
  const achados = [
    codigo ? cartaoDeConvite(codigo, nucleo, { aoEntrar }) : null,
    ...cartoes.map((criar) => criar(escrito)),
  ].filter((cartao) => cartao !== null);
  if (achados.length > 0) {
    const juntos = document.createDocumentFragment();
    juntos.append(...achados);
    return juntos;
  }
  const href = enquete ? null : linkParaPrevia(escrito);
  return href !== null && vagaDaPrevia(href, nucleo, crescer);
}

function dosLinks(m: Mensagem, opcoes: OpcoesDaMensagem): Node | false {
  const codigo = m.enquete ? null : conviteNoTexto(m.texto);
  const convite = codigo === null || ehConvite(m.texto, codigo, opcoes.nucleo);
  if (convite === true) return cartoesDosLinks(m, codigo, opcoes);
  const vaga = el('div', { class: 'previa-vaga' });
  convite.then((eh) =>
    opcoes.crescer(() => {
      const cartoes = cartoesDosLinks(m, eh ? codigo : null, opcoes);
      if (cartoes) vaga.append(cartoes);
    }),
  );
  return vaga;
}

/** Um pedaço de uma mensagem, ou nada quando ela não o tem. */
interface Parte {
  desenhar: (m: Mensagem, opcoes: OpcoesDaMensagem) => Node | false;
  /** Enquanto estes campos não mudam, ele fica na página como está: nenhum vídeo para, nenhuma imagem pisca. */
  fica?: readonly (keyof Mensagem)[];
}

const FOTO: Parte = {
  desenhar: (m, opcoes) => comCartao(opcoes.avatar(autorDe(m)), m, opcoes),
  fica: ['usuario', 'cor', 'avatar', 'fundo', 'doador'],
};

/** O corpo inteiro, na ordem em que aparece. O que uma mensagem ganhar de novo entra com uma linha. */
const PARTES: readonly Parte[] = [
  { desenhar: (m, { acoes }) => m.resposta_id !== null && linhaDaResposta(m, acoes) },
  { desenhar: cabecalho },
  {
    desenhar: (m) =>
      m.encaminhada && el('span', { class: 'msg-encaminhada' }, icone(ICONES.encaminhar), ' Encaminhada'),
  },
  {
    desenhar: (m, { acoes }) => (m.enquete ? cartaoDaEnquete(m, m.enquete, acoes) : m.texto !== '' && texto(m)),
    fica: ['texto', 'editado_em', 'enquete'],
  },
  { desenhar: dosLinks, fica: ['texto'] },
  {
    desenhar: (m, { nucleo }) => m.figurinha !== null && figurinhaDaMensagem(m.figurinha, nucleo.plataforma),
    fica: [],
  },
  { desenhar: (m, { nucleo, crescer }) => renderAnexo(m, nucleo, crescer), fica: ['anexo_id', 'anexo_expirado'] },
  { desenhar: (m, { acoes }) => m.reacoes.length > 0 && linhaDeReacoes(m, acoes) },
];

/** O que cada mensagem da tela mostra, e o que cada parte dela pôs lá. */
const desenhadas = new WeakMap<HTMLElement, { m: Mensagem; partes: Map<Parte, Element[]> }>();

function elementosDe(desenho: Node | false): Element[] {
  if (desenho instanceof DocumentFragment) return [...desenho.children];
  return desenho instanceof Element ? [desenho] : [];
}

/**
 * Mostra uma mensagem no elemento dela. A que continua a fala anterior tem as mesmas partes, e o estilo esconde a foto
 * e o nome.
 */
export function pintarMensagem(elemento: HTMLElement, m: Mensagem, agrupada: boolean, opcoes: OpcoesDaMensagem): void {
  const antes = desenhadas.get(elemento);
  const partes = new Map<Parte, Element[]>();
  const elementos = (parte: Parte): Element[] => {
    const fica = antes && parte.fica?.every((campo) => antes.m[campo] === m[campo]);
    // Um cartão sem nada para mostrar já saiu sozinho.
    const postos = fica && antes.partes.get(parte)?.filter(({ isConnected }) => isConnected);
    const atuais = postos || elementosDe(parte.desenhar(m, opcoes));
    partes.set(parte, atuais);
    return atuais;
  };
  const corpo = elemento.querySelector('.msg-corpo');
  const [foto] = elementos(FOTO);
  const doCorpo = PARTES.flatMap(elementos);
  // Uma a uma, as partes de uma mensagem nova custariam mais do que todas juntas.
  if (antes && corpo) arrumar(corpo, doCorpo);
  else corpo?.append(...doCorpo);
  if (foto && foto !== elemento.firstElementChild) {
    if (antes) elemento.firstElementChild?.remove();
    elemento.prepend(foto);
  }
  desenhadas.set(elemento, { m, partes });
  elemento.classList.toggle('agrupada', agrupada);
  elemento.classList.toggle('com-resposta', m.resposta_id !== null);
  elemento.classList.toggle('fixada', m.fixada_em !== null);
}

let contagem = 0;

export function criarMensagem(m: Mensagem, agrupada: boolean, opcoes: OpcoesDaMensagem): HTMLElement {
  const corpo = el('div', { class: 'msg-corpo', id: `msg-corpo-${++contagem}` });
  const abrirMenu = (evento: MouseEvent) => abrirMenuDaMensagem(desenhadas.get(elemento)?.m ?? m, evento, opcoes.acoes);
  const elemento = el('article', { class: 'msg', 'aria-labelledby': corpo.id, oncontextmenu: abrirMenu }, corpo);
  pintarMensagem(elemento, m, agrupada, opcoes);
  return elemento;
}
