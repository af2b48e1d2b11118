import { iniciaisDe } from '../regras/texto.ts';
import { el } from './dom.ts';
import { aplicarFundo } from './niveis/borda.ts';

const COR_PADRAO = '#7c5cff';

export interface PessoaComFoto {
  id?: string;
  usuarioId?: string;
  usuario: string;
  cor: string;
  /** O arquivo da foto; muda com ela, e por isso serve de versão no endereço. */
  avatar: string | null;
  capa?: string | null;
  /** `null` é sem fundo; ausente é não saber, e o avatar fica com o que tem. */
  fundo?: string | null;
}

type EnderecoDe = (usuarioId: string) => string;

/** Uma imagem dentro de `elemento`. Se ela não vier, `semImagem` pinta o que houver no lugar. */
function porImagem(elemento: HTMLElement, classe: string, url: string, semImagem: () => void) {
  // De uma conversa longa, só se baixam as fotos que aparecem.
  const imagem = el('img', { class: classe, alt: '', draggable: 'false', loading: 'lazy' });
  imagem.addEventListener('error', () => {
    // Quem já foi repintado não volta a ser o de antes.
    if (imagem.parentNode !== elemento) return;
    imagem.remove();
    semImagem();
  });
  elemento.prepend(imagem);
  imagem.src = url;
}

/** Preenche um avatar com a foto da pessoa ou, sem ela, com as iniciais na cor dela. */
export function pintarAvatar(elemento: HTMLElement, pessoa: PessoaComFoto, urlDe: EnderecoDe): HTMLElement {
  const id = pessoa.id ?? pessoa.usuarioId;
  if (id) elemento.dataset.uid = id;
  if (pessoa.fundo !== undefined) aplicarFundo(elemento, pessoa.fundo);
  const pintarIniciais = () => {
    elemento.classList.remove('com-foto');
    elemento.style.setProperty('--avatar-cor', pessoa.cor || COR_PADRAO);
    elemento.prepend(el('span', { class: 'avatar-letra', 'aria-hidden': 'true' }, iniciaisDe(pessoa.usuario)));
  };
  elemento.replaceChildren();
  if (!pessoa.avatar || !id) {
    pintarIniciais();
    return elemento;
  }
  elemento.classList.add('com-foto');
  elemento.style.removeProperty('--avatar-cor');
  porImagem(elemento, 'avatar-img', `${urlDe(id)}?v=${encodeURIComponent(pessoa.avatar)}`, pintarIniciais);
  return elemento;
}

export const criarAvatar = (pessoa: PessoaComFoto, classe = 'avatar', urlDe: EnderecoDe): HTMLElement =>
  pintarAvatar(el('div', { class: classe }), pessoa, urlDe);

/** Repinta cada avatar de uma pessoa na página, sem perder o que estiver pendurado nele. */
export function atualizarAvataresDe(pessoa: PessoaComFoto & { id: string }, urlDe: EnderecoDe): void {
  for (const elemento of document.querySelectorAll<HTMLElement>(`.avatar[data-uid="${CSS.escape(pessoa.id)}"]`)) {
    const pendurados = [...elemento.children].filter((filho) => !filho.matches('.avatar-img, .avatar-letra'));
    pintarAvatar(elemento, pessoa, urlDe).append(...pendurados);
  }
}

/** Preenche a bolha de uma sala com a imagem dela ou com as iniciais. */
export function pintarIconeSala(
  elemento: HTMLElement,
  sala: { nome: string; cor: string; icone: string | null },
  url: string,
): void {
  const pintarIniciais = () => {
    const extras = [...elemento.children].filter((filho) => filho.matches('.bolha-extra'));
    elemento.classList.remove('com-foto');
    elemento.style.background = sala.cor || COR_PADRAO;
    elemento.replaceChildren(iniciaisDe(sala.nome), ...extras);
  };
  if (!sala.icone) {
    pintarIniciais();
    return;
  }
  elemento.replaceChildren();
  elemento.classList.add('com-foto');
  elemento.style.background = 'transparent';
  porImagem(elemento, '', `${url}?t=${encodeURIComponent(sala.icone)}`, pintarIniciais);
}

/** Preenche a faixa do topo de um perfil: a capa da pessoa sobre a cor dela. */
export function pintarCapa(
  elemento: HTMLElement,
  pessoa: Pick<PessoaComFoto, 'id' | 'usuarioId' | 'cor' | 'capa'>,
  urlDe: EnderecoDe,
): HTMLElement {
  const id = pessoa.id ?? pessoa.usuarioId;
  const cor = pessoa.cor || COR_PADRAO;
  elemento.replaceChildren();
  elemento.style.background = `linear-gradient(135deg, ${cor}, color-mix(in srgb, ${cor} 45%, #0b0c12))`;
  elemento.classList.toggle('com-capa', Boolean(pessoa.capa && id));
  if (!pessoa.capa || !id) return elemento;
  porImagem(elemento, 'capa-img', `${urlDe(id)}?v=${encodeURIComponent(pessoa.capa)}`, () =>
    elemento.classList.remove('com-capa'),
  );
  return elemento;
}
