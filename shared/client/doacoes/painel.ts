import type { DoacaoNoPainel, EstadoDaDoacao } from '../../protocolo/rotas.ts';
import { DOACOES_POR_VEZ, dataHora, reais } from '../../regras/doadores.ts';
import { textoDaFalha } from '../api.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { confirmar, modal } from '../ui/index.ts';
import { criarAbas } from './abas.ts';

/** As doações que o fundador confere no extrato do banco. */
export function abrirPainelDeDoacoes({ pedir, tentar, aviso }: Nucleo): void {
  const lista = el('div', { class: 'painel-lista' });
  const dizer = (texto: string) => lista.replaceChildren(el('p', { class: 'vazio' }, texto));
  let vez = 0;

  function linha(doacao: DoacaoNoPainel): HTMLElement {
    const { id, centavos, txid, estado, usuario, codigo, criado_em: criadoEm, resolvido_em: resolvidoEm } = doacao;
    const valor = reais(centavos);
    const caminho = `/admin/doacoes/${encodeURIComponent(id)}` as const;

    async function resolver(
      pergunta: Parameters<typeof confirmar>[0],
      pedido: () => Promise<unknown>,
      feito: string,
    ): Promise<void> {
      if (!(await confirmar({ ...pergunta, cancelar: 'Voltar' }))) return;
      for (const botao of botoes) botao.disabled = true;
      if (await tentar(pedido())) {
        item.remove();
        if (!lista.hasChildNodes()) dizer('Nada aqui.');
        aviso(feito);
      }
      for (const botao of botoes) botao.disabled = false;
    }

    const botoes =
      estado === 'pendente'
        ? [
            el(
              'button',
              {
                type: 'button',
                class: 'btn btn-primario',
                title: 'O Pix caiu no extrato',
                onclick: () =>
                  resolver(
                    {
                      titulo: 'Confirmar doação?',
                      texto: `Confirmar ${valor} de ${usuario}? Confira no extrato o valor e o identificador ${txid}.`,
                      botao: 'Confirmar',
                    },
                    () => pedir('POST', `${caminho}/confirmar`),
                    `${usuario} agora é doador oficial. 💜`,
                  ),
              },
              'Confirmar',
            ),
            el(
              'button',
              {
                type: 'button',
                class: 'btn btn-fantasma',
                title: 'O Pix não caiu (ou foi engano)',
                onclick: () =>
                  resolver(
                    {
                      titulo: 'Cancelar doação?',
                      texto: `Cancelar a doação de ${usuario} (${valor})?`,
                      botao: 'Cancelar doação',
                      perigo: true,
                    },
                    () => pedir('POST', `${caminho}/cancelar`),
                    'Doação cancelada.',
                  ),
              },
              'Cancelar',
            ),
          ]
        : [];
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
        ),
      ),
      botoes.length > 0 && el('span', { class: 'pessoa-acoes' }, ...botoes),
    );
    return item;
  }

  async function carregar(estado: EstadoDaDoacao): Promise<void> {
    const minha = ++vez;
    dizer('Carregando…');
    try {
      let { doacoes } = await pedir('GET', `/admin/doacoes?estado=${estado}`);
      if (minha !== vez) return;
      if (doacoes.length === 0) dizer('Nada aqui.');
      else lista.replaceChildren(...doacoes.map(linha));
      // As que ninguém pagou ficam na frente: a que acaba de cair no extrato pode ser a última de todas.
      while (estado === 'pendente' && doacoes.length === DOACOES_POR_VEZ) {
        const depois = encodeURIComponent(doacoes.at(-1)?.id ?? '');
        ({ doacoes } = await pedir('GET', `/admin/doacoes?estado=${estado}&depois=${depois}`));
        if (minha !== vez || !lista.isConnected) return;
        lista.append(...doacoes.map(linha));
      }
    } catch (erro) {
      if (minha === vez) dizer(textoDaFalha(erro));
    }
  }
  const abas = criarAbas(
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
      abas.barra,
      lista,
    ),
    acoes: [{ texto: 'Fechar', aoClicar: (fechar) => fechar() }],
  });
  abas.escolher('pendente');
}
