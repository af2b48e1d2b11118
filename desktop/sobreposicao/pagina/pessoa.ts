import { el } from '../../../shared/client/dom.ts';
import { ICONES, icone } from '../../../shared/client/icones.ts';
import { iniciaisDe } from '../../../shared/regras/texto.ts';
import type { PessoaNaSobreposicao } from '../../ponte.ts';

type Cara = Pick<PessoaNaSobreposicao, 'nome' | 'cor' | 'avatar'>;

/** Do primeiro e do último nome, e não dos dois primeiros como nas outras páginas. */
function iniciais(nome: string): string {
  const partes = nome.trim().split(/\s+/);
  return iniciaisDe(partes.filter((_, n) => n === 0 || n === partes.length - 1).join(' '));
}

function retrato({ nome, cor, avatar }: Cara): HTMLElement {
  if (typeof avatar === 'string' && avatar.startsWith('data:image/')) {
    return el('img', { class: 'foto', src: avatar, alt: '', draggable: 'false' });
  }
  const letras = el('span', { class: 'foto', 'aria-hidden': 'true' }, iniciais(nome));
  // A política da página não deixa passar um atributo `style`. Uma cor que não existe deixa a da folha.
  if (/^#[0-9a-f]{3,8}$/i.test(cor)) letras.style.backgroundColor = cor;
  return letras;
}

/** Uma linha do painel. O retrato só se troca quando a pessoa muda de cara. */
export function criarPessoa() {
  const linha = el('li', { class: 'pessoa' }, el('i'));
  let antes = '';

  return {
    pintar({ nome, cor, avatar, falando, mudo, surdo }: PessoaNaSobreposicao, comNome: boolean): HTMLElement {
      linha.classList.toggle('falando', falando);
      const cara = JSON.stringify([nome, cor, avatar]);
      if (cara !== antes) linha.firstElementChild?.replaceWith(retrato({ nome, cor, avatar }));
      antes = cara;
      const marca = surdo ? ICONES.foneMudo : mudo && ICONES.micMudo;
      linha.querySelector('.placa')?.remove();
      if (comNome || marca) {
        linha.append(el('span', { class: 'placa' }, comNome && el('span', {}, nome), marca && icone(marca)));
      }
      return linha;
    },
  };
}
