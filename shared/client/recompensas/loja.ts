/*
 * Shows the border shop: the balance, a card for each border on sale, and the points statement.
 * `desenhar` rebuilds these from the page state whenever the account or the catalogue changes, so
 * buying and using a border only have to store the account the server returns. The state already
 * at hand is drawn at once and then checked against the server. The observer lives as long as the
 * dialog.
 */
import type { ContaPropria } from '../../protocolo/registros.ts';
import type { MovimentoDePontos } from '../../protocolo/rotas.ts';
import { type Fundo, fundoPorId, itensAVenda } from '../../regras/fundos.ts';
import { numero } from '../../regras/niveis.ts';
import { pontosDaDoacao } from '../../regras/pontos.ts';
import { textoDaFalha } from '../api.ts';
import { criarPalco } from '../bordas.ts';
import { botao } from '../botoes.ts';
import { el, refazer } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { confirmar, modal } from '../ui/index.ts';

const DIA = new Intl.DateTimeFormat('pt-BR', { day: '2-digit', month: '2-digit', year: '2-digit' });

function movimento({ pontos, motivo, ref, criado_em: criadoEm }: MovimentoDePontos): HTMLElement {
  // Any reason other than a donation is shown as a border redeemed, named through `ref`. A null
  // `ref`, or a border no longer known, falls back to 'Resgate'.
  const oQue = motivo === 'doacao' ? '💜 Doação' : `🐉 ${fundoPorId.get(ref ?? '')?.nome ?? 'Resgate'}`;
  return el(
    'li',
    { class: `lancamento${pontos < 0 ? ' gasto' : ''}` },
    el('span', {}, oQue),
    el('span', {}, DIA.format(criadoEm)),
    el('b', {}, `${pontos > 0 ? '+' : ''}${numero(pontos)}`),
  );
}

function criarExtrato({ pedir }: Nucleo): HTMLElement {
  const frase = (texto: string) => el('p', { class: 'dica' }, texto);
  const linhas = el('div', {}, frase('Carregando…'));
  // Numbers the loads so that only the latest may write. Opened, closed and opened again, the
  // statement has two requests out; the first holds 1 while `vez` is 2, and its answer is dropped.
  let vez = 0;
  async function carregar(): Promise<void> {
    // `toggle` also fires on closing, when there is nothing to fetch.
    if (!extrato.open) return;
    const minha = ++vez;
    // Failure becomes a sentence in the list's place, so both outcomes follow the same path below.
    const novas = await pedir('GET', '/loja/extrato').then(
      ({ extrato: movimentos }) =>
        movimentos.length > 0
          ? el('ul', { class: 'lancamentos' }, ...movimentos.map(movimento))
          : frase('Nenhum movimento ainda.'),
      (falha) => frase(textoDaFalha(falha)),
    );
    if (minha !== vez) return;
    linhas.replaceChildren(novas);
    // Fica no fim da loja: aberto fora da vista, pareceria que o clique não fez nada.
    extrato.scrollIntoView({ block: 'nearest' });
  }
  const extrato = el(
    'details',
    { class: 'loja-extrato', ontoggle: carregar },
    el('summary', {}, 'Ver o extrato de pontos'),
    linhas,
  );
  return extrato;
}

interface Caminhos {
  doar: () => void;
  gerenciar: () => void;
  /** Lê a vitrine de novo. */
  recarregar: () => void;
}

/** A vitrine de bordas, cada uma já na foto da pessoa. */
export function abrirLoja(nucleo: Nucleo, { doar, gerenciar, recarregar }: Caminhos): void {
  // Quem vem do anúncio de uma borda nova pode já estar nela.
  if (document.querySelector('.modal-fundo .loja')) return;
  const { pagina, pedir, tentar, aviso } = nucleo;
  const saldo = el('b');
  const grade = el('div', { class: 'loja-grade' });
  const lugarDoExtrato = el('div');
  // Closes the shop before opening the donation screen, so one does not sit on top of the other.
  const ganharPontos = () => {
    fechar();
    doar();
  };

  /** Os pontos podem ter sido gastos noutro aparelho. */
  async function conferirConta(): Promise<void> {
    const antes = pagina.estado.eu;
    const resposta = await pedir('GET', '/auth/eu').catch(() => null);
    // Compares by reference: if a purchase or an event replaced the account while this request was
    // out, its answer may be older and is discarded.
    if (resposta && pagina.estado.eu === antes) pagina.mudar({ eu: resposta.usuario });
  }
  /** Um pedido que muda a própria conta. O botão só volta se não deu certo: com a conta nova vem outro. */
  async function mudarConta(botao: HTMLButtonElement, pedido: () => Promise<{ usuario: ContaPropria }>) {
    botao.disabled = true;
    const resposta = await tentar(pedido());
    // Storing the account triggers `desenhar` through the observer, which replaces the cards and
    // this button with them.
    if (resposta) pagina.mudar({ eu: resposta.usuario });
    else botao.disabled = false;
    return resposta !== null;
  }
  async function comprar(botao: HTMLButtonElement, { id, nome, preco }: Fundo): Promise<void> {
    const sim = await confirmar({
      titulo: `Resgatar o ${nome}?`,
      texto: `${nome} por ${numero(preco)} pontos. Ele já entra na sua foto.`,
      botao: '🪙 Resgatar e usar',
      cancelar: 'Agora não',
    });
    if (!sim) return;
    // Sends the price the person has just confirmed, as it stood when the card was drawn.
    const comprado = await mudarConta(botao, () => pedir('POST', '/loja/comprar', { item: id, usar: true, preco }));
    if (comprado) aviso(`🐉 ${nome} é seu! Todo mundo já vê a sua borda nova.`);
    else {
      // A refusal may come from an outdated catalogue or an outdated balance, so both are read
      // again.
      recarregar();
      conferirConta();
    }
  }
  const usar = (botao: HTMLButtonElement, { id }: Fundo) =>
    mudarConta(botao, () => pedir('POST', '/perfil/fundo', { fundo: id }));

  function cartao(eu: ContaPropria, item: Fundo): HTMLElement {
    const { id, nome, descricao, preco = 0, cor = '#ffb02e' } = item;
    const usando = eu.fundo === id;
    const tenho = eu.especiais.includes(id);
    // Zero or less means the balance is enough. With a price of 5000, a balance of 3200 leaves
    // 1800 missing, and exactly 5000 leaves 0 and offers the redemption.
    const faltam = preco - eu.pontos;
    // Without `aoClicar` the button comes out disabled, which is how 'Em uso' is made.
    const oferta = (
      texto: string,
      aoClicar?: (botao: HTMLButtonElement, item: Fundo) => unknown,
      { classe = 'btn-fantasma', dica }: { classe?: string; dica?: string } = {},
    ) =>
      botao(texto, ({ currentTarget }) => aoClicar?.(currentTarget as HTMLButtonElement, item), {
        class: `btn ${classe}`,
        'data-id': id,
        title: dica,
        // Todos os botões dizem o mesmo: quem não vê o cartão precisa saber de qual se fala.
        'aria-label': `${texto}: ${nome}`,
        disabled: !aoClicar,
      });
    // Order matters: ownership is tested before the price, or someone with enough points would be
    // offered a border they already have.
    const acao = () => {
      if (usando) return oferta('Em uso');
      if (tenho) return oferta('Usar', usar);
      if (faltam <= 0) return oferta('Resgatar', comprar, { classe: 'btn-primario' });
      return oferta(`Faltam ${numero(faltam)}`, ganharPontos, { dica: 'Doe para ganhar pontos' });
    };
    return el(
      'article',
      { class: ['loja-item cartao', tenho && 'tenho', usando && 'usando'].filter(Boolean).join(' ') },
      criarPalco(nucleo, item, cor),
      (usando || tenho) && el('span', { class: 'etiqueta' }, usando ? 'Em uso' : 'Seu'),
      el('b', {}, nome),
      el('small', {}, descricao),
      el('div', { class: 'loja-pe' }, el('span', {}, tenho ? '✓ Na coleção' : `🪙 ${numero(preco)}`), acao()),
    );
  }

  // Fingerprint of what was last drawn. It starts empty, which no serialised list equals, so the
  // first call gets through.
  let desenhada = '';
  function desenhar(): void {
    const { eu } = pagina.estado;
    if (!eu) return;
    // Read from the shared catalogue, not from `itensDaLoja`, whose change only signals a redraw.
    // The catalogue must therefore be registered before that state changes, as `aplicar` does.
    const itens = itensAVenda();
    // A cada minuto em voz muda só o XP: refeitas, as bordas piscariam e o extrato se fecharia.
    const agora = JSON.stringify([eu.pontos, eu.especiais, eu.fundo, eu.usuario, eu.cor, eu.avatar, itens]);
    if (agora === desenhada) return;
    desenhada = agora;
    saldo.textContent = `🪙 ${numero(eu.pontos)}`;
    refazer(
      grade,
      itens.map((item) => cartao(eu, item)),
    );
    // A new, closed statement replaces the old one, so movements listed before the change do not
    // linger; opening it fetches them again.
    lugarDoExtrato.replaceChildren(criarExtrato(nucleo));
    // O botão que tinha o foco se desligou; sem isto, o teclado recomeçaria fora do diálogo.
    if (document.activeElement === document.body) corpo.closest<HTMLElement>('.modal')?.focus({ preventScroll: true });
  }

  const corpo = el(
    'div',
    { class: 'loja' },
    el(
      'div',
      {},
      el('b', {}, 'Bordas lendárias para a sua foto'),
      el(
        'p',
        { class: 'dica' },
        `Quem doa ganha pontos de agradecimento: R$\u00a05 = ${numero(pontosDaDoacao(500))}. Resgate uma borda e todo mundo vê.`,
      ),
    ),
    el(
      'div',
      { class: 'loja-carteira cartao' },
      el('span', { class: 'loja-saldo' }, el('small', {}, 'Seu saldo'), saldo),
      botao('💜 Ganhar pontos', ganharPontos),
      pagina.estado.eu?.fundador && botao('⚙️ Gerenciar', gerenciar, { title: 'Gerenciar Recompensas' }),
    ),
    grade,
    lugarDoExtrato,
  );
  // Observing starts before `conferirConta`, so a corrected balance is redrawn. `parar` goes to
  // the dialog's `aoFechar`; otherwise a closed shop would keep redrawing itself.
  const parar = pagina.observar(['eu', 'itensDaLoja'], desenhar);
  // At this first drawing the body is not in a dialog yet, so the focus step in `desenhar` finds
  // no `.modal` and does nothing.
  desenhar();
  conferirConta();
  const fechar = modal({
    titulo: '🐉 Recompensas Quorbel',
    largo: true,
    conteudo: corpo,
    acoes: [{ texto: 'Fechar', aoClicar: () => fechar() }],
    aoFechar: parar,
  });
}
