import { LISTA } from '../../regras/permissoes.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Aba } from './edicao.ts';
import { interruptor } from './pecas.ts';

/** O que quem tem o cargo pode fazer. Cada um só dá o que também tem. */
export const abaPermissoes: Aba = (area, { tela, escrito, mudar, pode }) => {
  const linhas = LISTA.map(({ chave, bit, nome, descricao }) => {
    const { marca, linha } = interruptor(nome, descricao, (ligado) => {
      const { permissoes } = escrito();
      mudar({ permissoes: ligado ? permissoes | bit : permissoes & ~bit });
    });
    linha.classList.toggle('cuidado', chave === 'administrador');
    return { chave, bit, marca, linha };
  });
  const aoLimpar = () => {
    mudar({ permissoes: 0 });
    acompanhar();
  };
  const limpar = botao('Limpar permissões', aoLimpar, { class: 'btn-link' });
  area.append(
    el(
      'p',
      { class: 'dica' },
      'Ligue o que quem tem este cargo pode fazer na sala. Você só dá o que você também tem. ',
      limpar,
    ),
    ...linhas.map(({ linha }) => linha),
  );

  function acompanhar(): void {
    const { posso } = tela.direitos();
    limpar.hidden = !pode();
    for (const { chave, bit, marca, linha } of linhas) {
      const falta = !posso(chave);
      marca.checked = (escrito().permissoes & bit) !== 0;
      marca.disabled = !pode() || falta;
      linha.title = pode() && falta ? 'Você não tem esta permissão, então não pode dá-la.' : '';
    }
  }
  acompanhar();
  return acompanhar;
};
