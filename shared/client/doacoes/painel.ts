/*
 * Opens a modal where donations are listed by state and settled by hand. Choosing a tab runs
 * carregar, which shows the first page and, for pending donations, keeps fetching until a page
 * comes back short. Each row gets its buttons from the donation's state and expiry. Both decisions
 * share the same follow-ups: aplicar takes the row off the list, and reler loads the current state
 * again through lista.lerMais.
 */
import type { DoacaoNoPainel, EstadoDaDoacao } from '../../protocolo/rotas.ts';
import { DOACOES_POR_VEZ, dataHora, MERCADO_PAGO, reais } from '../../regras/doadores.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { criarLista, decidir } from '../lista.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { modal, segmentos } from '../ui/index.ts';

/** As doações que o fundador confere no extrato do banco. */
export function abrirPainelDeDoacoes(nucleo: Nucleo): void {
  const { pedir } = nucleo;

  function linha(doacao: DoacaoNoPainel): HTMLElement {
    const { id, centavos, txid, estado, usuario, codigo, criado_em: criadoEm, resolvido_em: resolvidoEm } = doacao;
    // A missing expira_em counts as 0, and so as expired. The comparison is made when the row is
    // built, so a deadline that passes while the panel is open changes nothing until the list is
    // drawn again.
    const valeAte = estado === 'pendente' && (doacao.expira_em ?? 0) > Date.now() ? doacao.expira_em : null;
    // Quem desistiu, ou cancelou, pode não ter visto o pagamento; o Mercado Pago vê.
    const podeTerSidoPaga = estado === 'pendente' || (estado === 'cancelada' && doacao.resolvido_por !== MERCADO_PAGO);
    const valor = reais(centavos);
    const caminho = `/admin/doacoes/${encodeURIComponent(id)}` as const;
    // lista and item are declared further down, so this has to stay a function that runs after the
    // row exists.
    const aplicar = (): void => lista.tirar(item);
    const reler = () => carregar(estado, lista.lerMais);

    const confirmar = decidir(nucleo, {
      pergunta: {
        titulo: 'Confirmar doação?',
        texto: `Confirmar ${valor} de ${usuario}? Confira no extrato o valor e o identificador ${txid}.`,
        botao: 'Confirmar',
        cancelar: 'Voltar',
      },
      pedir: () => pedir('POST', `${caminho}/confirmar`),
      feito: `${usuario} agora é doador oficial. 💜`,
      aplicar,
      reler,
    });
    const cancelar = decidir(nucleo, {
      pergunta: {
        titulo: 'Cancelar doação?',
        texto: `Cancelar a doação de ${usuario} (${valor})?`,
        botao: 'Cancelar doação',
        perigo: true,
        cancelar: 'Voltar',
      },
      pedir: () => pedir('POST', `${caminho}/cancelar`),
      feito: 'Doação cancelada.',
      aplicar,
      reler,
    });
    // A confirmed donation gets no buttons. A pending one with ten minutes left offers Confirmar
    // alone, one past its deadline offers both, and a cancelled one offers Confirmar unless
    // MERCADO_PAGO resolved it.
    const item = el(
      'div',
      { class: 'pessoa painel-linha' },
      el(
        'span',
        { class: 'pessoa-texto' },
        el('span', { class: 'pessoa-nome' }, el('b', {}, valor), ` · ${usuario}#${codigo ?? ''}`),
        el(
          'small',
          {},
          el('code', {}, txid),
          ` · pedido em ${dataHora(criadoEm)}`,
          resolvidoEm !== null && ` · resolvido em ${dataHora(resolvidoEm)}`,
          valeAte !== null && ` · Pix automático, vale até ${dataHora(valeAte)}`,
        ),
      ),
      podeTerSidoPaga &&
        el(
          'span',
          { class: 'pessoa-acoes' },
          botao('Confirmar', confirmar, { class: 'btn btn-primario', title: 'O Pix caiu no extrato' }),
          // Enquanto alguém ainda pode pagá-lo, não há o que cancelar.
          estado === 'pendente' &&
            valeAte === null &&
            botao('Cancelar', cancelar, { title: 'O Pix não caiu (ou foi engano)' }),
        ),
    );
    return item;
  }
  const lista = criarLista({ linha, nada: 'Nada aqui.' });

  async function carregar(estado: EstadoDaDoacao, ler = lista.ler): Promise<void> {
    const caminho = `/admin/doacoes?estado=${estado}` as const;
    // A falsy result skips the drawing and also keeps the loop below from going on, as undefined
    // does not equal the page size.
    let lidas = await ler(pedir('GET', caminho));
    if (lidas) lista.mostrar(lidas.doacoes);
    // As que ninguém pagou ficam na frente: a que acaba de cair no extrato pode ser a última de todas.
    while (estado === 'pendente' && lidas?.doacoes.length === DOACOES_POR_VEZ) {
      // The last id of a page is the cursor for the next. If the total is an exact multiple of the
      // page size, one extra request is made, and its empty page stops the loop.
      const depois = encodeURIComponent(lidas.doacoes.at(-1)?.id ?? '');
      lidas = await lista.lerMais(pedir('GET', `${caminho}&depois=${depois}`));
      if (lidas) lista.elemento.append(...lidas.doacoes.map(linha));
    }
  }
  const estados = segmentos<EstadoDaDoacao>(
    'Quais doações',
    [
      ['pendente', 'Esperando'],
      ['confirmada', 'Confirmadas'],
      ['cancelada', 'Canceladas'],
    ],
    carregar,
  );
  modal({
    titulo: 'Painel de doações',
    largo: true,
    conteudo: el(
      'div',
      { class: 'form' },
      el(
        'p',
        { class: 'dica' },
        'Doações pelo Mercado Pago se confirmam sozinhas. As que ficam aqui esperando são de Pix direto na chave: confira no extrato o valor e o identificador (QB…) e confirme.',
      ),
      estados.faixa,
      lista.elemento,
    ),
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  // Nothing above loads the list, so the panel depends on this choice for its first content.
  estados.escolher('pendente');
}
