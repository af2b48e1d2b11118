import { el } from './dom.ts';
import { iniciaisDe } from './texto.ts';

const COR_PADRAO = '#7c5cff';

export interface PessoaComFoto {
  id?: string;
  usuarioId?: string;
  usuario: string;
  cor: string;
  avatar: string | null;
}

type EnderecoDe = (usuarioId: string) => string;

/** Preenche um avatar com a foto da pessoa ou, sem ela, com as iniciais na cor dela. */
export function pintarAvatar(elemento: HTMLElement, pessoa: PessoaComFoto, urlDe: EnderecoDe): HTMLElement {
  const id = pessoa.id ?? pessoa.usuarioId;
  if (id) elemento.dataset.uid = id;
  const pintarIniciais = () => {
    elemento.classList.remove('com-foto');
    elemento.style.setProperty('--avatar-cor', pessoa.cor || COR_PADRAO);
    elemento.prepend(el('span', { class: 'avatar-letra' }, iniciaisDe(pessoa.usuario)));
  };
  elemento.replaceChildren();
  if (!pessoa.avatar || !id) {
    pintarIniciais();
    return elemento;
  }
  elemento.classList.add('com-foto');
  elemento.style.removeProperty('--avatar-cor');
  const foto = el('img', { class: 'avatar-img', alt: '', draggable: 'false' });
  foto.addEventListener('error', () => {
    foto.remove();
    pintarIniciais();
  });
  foto.src = `${urlDe(id)}?v=${encodeURIComponent(pessoa.avatar)}`;
  elemento.prepend(foto);
  return elemento;
}

export const criarAvatar = (pessoa: PessoaComFoto, classe = 'avatar', urlDe: EnderecoDe): HTMLElement =>
  pintarAvatar(el('div', { class: classe }), pessoa, urlDe);

/** Repinta cada avatar de uma pessoa na página, com o que estiver pendurado nele. */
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
  elemento.classList.add('com-foto');
  elemento.style.background = 'transparent';
  const imagem = el('img', { alt: '', draggable: 'false', onerror: pintarIniciais });
  imagem.src = `${url}?t=${encodeURIComponent(sala.icone)}`;
  elemento.replaceChildren(imagem);
}
