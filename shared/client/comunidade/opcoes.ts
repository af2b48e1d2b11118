/*
 * Provides the options button of a post and the menu it opens: hide the author, report, or delete.
 * The entries depend on meu and possoApagar of the card at the moment of opening. Deleting asks
 * first, then calls the server, and takes the card off the screen once that succeeded.
 */
import { botaoDeIcone } from '../botoes.ts';
import { ICONES } from '../icones.ts';
import { confirmar } from '../ui/index.ts';
import { denunciar } from './denunciar.ts';
import { esconderAutor } from './esconder.ts';
import { BANDEIRA, OLHO_FECHADO, OPCOES } from './icones.ts';
import type { Cartao, Praca } from './praca.ts';

async function apagar(praca: Praca, cartao: Cartao): Promise<void> {
  const { pedir, tentar, pagina } = praca.nucleo;
  const sim = await confirmar({
    titulo: 'Apagar esta publicação?',
    texto: 'As curtidas e os comentários dela vão junto.',
    botao: 'Apagar',
    perigo: true,
  });
  // The order matters: without a yes no request is made, and a falsy result from tentar leaves the
  // card in place.
  if (!sim || !(await tentar(pedir('DELETE', `/comunidade/posts/${cartao.post.id}`)))) return;
  praca.tirar(cartao);
  if (cartao.post.meu) return;
  // Ela podia estar na fila da moderação, que agora tem uma a menos.
  const resumo = await pedir('GET', '/comunidade/resumo').catch(() => null);
  // The state is read after the answer, so changes made during the wait are kept. A failed summary
  // is swallowed and the old count stays.
  if (resumo) pagina.mudar({ comunidade: { ...pagina.estado.comunidade, denuncias: resumo.denuncias } });
}

/** O que se pode fazer com uma publicação além de responder a ela. */
export function botaoDeOpcoes(praca: Praca, deQuem: () => Cartao, rotulo: string): HTMLElement {
  const opcoes = botaoDeIcone('Mais opções', OPCOES, abrir, { 'aria-label': rotulo, 'aria-haspopup': 'menu' });
  function abrir(): void {
    // Asked at each opening, so the menu acts on the card deQuem returns now, not on one from when
    // the button was made.
    const cartao = deQuem();
    const { meu, possoApagar } = cartao.post;
    praca.nucleo.menu.abrir(
      [
        [
          !meu && {
            texto: 'Não me interessa',
            icone: OLHO_FECHADO,
            aoClicar: () => esconderAutor(praca, cartao),
          },
          !meu && { texto: 'Denunciar', icone: BANDEIRA, classe: 'perigo', aoClicar: () => denunciar(praca, cartao) },
          possoApagar && {
            texto: meu ? 'Apagar' : 'Apagar (moderação)',
            icone: ICONES.lixeira,
            classe: 'perigo',
            aoClicar: () => apagar(praca, cartao),
          },
        ],
      ],
      opcoes,
      undefined,
      { alinhar: 'fim', folga: 6, virar: false },
    );
  }
  return opcoes;
}
