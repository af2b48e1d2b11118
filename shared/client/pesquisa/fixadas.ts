/*
 * Shows the pinned messages of the open channel in a dialog. The dialog opens first with a loading
 * line, and the list then gets the cards, an empty notice or the error text. Going to a message
 * closes the dialog, while unpinning keeps it open and removes just that card.
 */
import type { Mensagem } from '../../protocolo/registros.ts';
import { textoDaFalha } from '../api.ts';
import type { Conversa } from '../conversa/index.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal, soToca } from '../ui/index.ts';
import { cartaoDoAchado } from './achado.ts';

const vazio = (texto: string) => el('p', { class: 'busca-vazio', role: 'status' }, texto);

/** As mensagens que alguém prendeu no canal aberto. */
export async function abrirFixadas(
  { pedir, pagina, avatar }: Nucleo,
  { irParaMensagem, fixar }: Conversa,
): Promise<void> {
  // Read once, before the request, so the list belongs to the channel that was open at the time.
  const [salaId, canalId] = [pagina.salaAtual(), pagina.canalAtual()];
  if (!salaId || !canalId) return;
  // The title names the channel only in room mode.
  const canal = pagina.modo() === 'sala' ? pagina.canalAberto() : null;
  const lista = el('div', { class: 'busca-lista' }, vazio('Carregando…'));
  const fechar = modal({
    titulo: `📌 Mensagens fixadas${canal ? ` em #${canal.nome}` : ''}`,
    largo: true,
    conteudo: lista,
    acoes: [{ texto: 'Fechar', aoClicar: () => fechar() }],
  });

  try {
    const { mensagens, podeFixar } = await pedir('GET', `/salas/${salaId}/fixadas?canal=${canalId}`);
    // People who may pin get instructions worded for touch or mouse; others just learn that the
    // list is empty.
    const nenhuma = podeFixar
      ? `Nenhuma mensagem fixada ainda. ${soToca() ? 'Toque numa mensagem e depois' : 'Passe o mouse numa mensagem e clique'} no 📌 para fixar.`
      : 'Nenhuma mensagem fixada neste canal.';

    function desenhar(m: Mensagem): HTMLElement {
      const ir = () => {
        fechar();
        irParaMensagem(m);
      };
      async function desafixar(): Promise<void> {
        // The card stays in place unless fixar reports success.
        if (!(await fixar(m, false))) return;
        cartao.remove();
        // Removing the last card brings back the empty notice, so the dialog is not left blank.
        if (!lista.hasChildNodes()) lista.replaceChildren(vazio(nenhuma));
      }
      // The unpin button depends on the permission that came with the list.
      const acoes = [
        { texto: 'Ir até ela', aoClicar: ir },
        ...(podeFixar ? [{ texto: 'Desafixar', aoClicar: desafixar }] : []),
      ];
      // Assigned after desafixar is defined, which is fine because that function runs only on a
      // click, when the card exists.
      const cartao = cartaoDoAchado(m, { avatar, aoAbrir: ir, acoes });
      return cartao;
    }
    lista.replaceChildren(...(mensagens.length > 0 ? mensagens.map(desenhar) : [vazio(nenhuma)]));
  } catch (erro) {
    lista.replaceChildren(vazio(textoDaFalha(erro)));
  }
}
