/*
 * Draws a person's row on the start page, with a status text and buttons that depend on the
 * relation between the two. `criarLinha` receives the actions once and returns the function that
 * draws a row from a person and a relation. The buttons hand the work to those actions and do not
 * change the row themselves. Only a friend's row shows presence and opens the conversation when
 * clicked. The photo that opens the profile card is built apart, so that other lists can use it.
 */
import type { PessoaPublica } from '../../protocolo/registros.ts';
import type { Presenca } from '../../protocolo/rotas.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { bolinha, de, rotulo } from '../presenca.ts';
import { comoBotao } from '../ui/index.ts';
import type { AcoesDeAmizade } from './acoes.ts';
import type { RelacaoNaPagina } from './relacao.ts';

export interface PessoaNaLista {
  pessoa: PessoaPublica & Partial<Presenca>;
  relacao: RelacaoNaPagina;
}

export interface OpcoesDaLinha {
  acoes: AcoesDeAmizade;
  abrirDmCom: (usuarioId: string) => unknown;
  abrirPerfil: AbrirPerfil;
  chamar?: (usuarioId: string) => void;
}

/** A foto de alguém, que abre o cartão da pessoa sem tocar no que está em volta. */
export function fotoComCartao(
  { avatar }: Nucleo,
  pessoa: PessoaPublica & Partial<Presenca>,
  abrirPerfil: AbrirPerfil,
  classe?: string,
): HTMLElement {
  const foto = avatar(pessoa, classe);
  foto.classList.add('abre-perfil');
  // The suffix sets the photo apart from the person's other controls, which follow the same
  // pattern: for id 7, "7 foto" and "7 Mensagem".
  foto.dataset.id = `${pessoa.id} foto`;
  comoBotao(foto, `Ver perfil de ${pessoa.usuario}`, () => abrirPerfil(pessoa.id, foto));
  return foto;
}

/** Uma pessoa no Início, com o que se faz com ela: depende do que há entre as duas. */
export function criarLinha(nucleo: Nucleo, { acoes, abrirDmCom, abrirPerfil, chamar }: OpcoesDaLinha) {
  return function desenharLinha({ pessoa, relacao }: PessoaNaLista): HTMLElement {
    const { id, usuario, codigo } = pessoa;
    // `dica` serves three ends: the button's hint, the start of its label and the end of its
    // `data-id`. Two buttons in one row therefore need different texts, and changing a text
    // changes the id too.
    const acao = (dica: string, desenho: string, aoClicar: () => unknown, classe = '') =>
      botaoDeIcone(dica, desenho, aoClicar, {
        class: `btn-icone ${classe}`.trim(),
        'aria-label': `${dica}: ${usuario}`,
        'data-id': `${id} ${dica}`,
      });
    const conversar = () => abrirDmCom(id);

    // `mais` is declared after this function but read only on a click, when it already exists. It
    // anchors both the menu and the profile card opened from it.
    function abrirMenu(): void {
      const itens = [
        { texto: 'Mensagem', aoClicar: conversar },
        { texto: 'Ver perfil', aoClicar: () => abrirPerfil(id, mais) },
        { texto: 'Remover amizade', classe: 'perigo', aoClicar: () => acoes.remover(pessoa) },
        { texto: 'Bloquear', classe: 'perigo', aoClicar: () => acoes.bloquear(pessoa) },
      ];
      nucleo.menu.abrir([itens], mais, 'aj-pop', { alinhar: 'fim', folga: 6 });
    }
    const mais = acao('Mais opções', ICONES.mais, abrirMenu);
    mais.ariaHasPopup = 'menu';

    // The entries are functions so that only the buttons of the person's own relation are built.
    const porRelacao = {
      // Without `chamar` the call button is left out and the other two stay.
      amigo: () => ({
        texto: rotulo(de(pessoa)),
        botoes: [
          acao('Mensagem', ICONES.mensagem, conversar),
          chamar && acao('Ligar', ICONES.telefone, () => chamar(id)),
          mais,
        ],
      }),
      // Refusing asks for no confirmation, unlike removing a friend, and goes through the same
      // `desfazer` as cancelling a sent request.
      recebido: () => ({
        texto: 'Pedido de amizade recebido',
        botoes: [
          acao('Aceitar', ICONES.check, () => acoes.aceitar(pessoa), 'sim'),
          acao('Recusar', ICONES.fechar, () => acoes.desfazer(pessoa), 'nao'),
        ],
      }),
      enviado: () => ({
        texto: 'Pedido de amizade enviado',
        botoes: [acao('Cancelar pedido', ICONES.fechar, () => acoes.desfazer(pessoa), 'nao')],
      }),
      bloqueado: () => ({
        texto: 'Bloqueado',
        botoes: [botao('Desbloquear', () => acoes.desbloquear(pessoa), { 'data-id': `${id} Desbloquear` })],
      }),
    };
    const { texto, botoes } = porRelacao[relacao]();
    const foto = fotoComCartao(nucleo, pessoa, abrirPerfil);
    const linha = el(
      'div',
      { class: 'pessoa', role: 'listitem' },
      foto,
      el(
        'span',
        { class: 'pessoa-texto' },
        el(
          'span',
          { class: 'pessoa-nome' },
          el('b', {}, usuario),
          codigo !== null && el('span', { class: 'pessoa-codigo' }, `#${codigo}`),
        ),
        el('small', {}, texto),
      ),
      el('span', { class: 'pessoa-acoes' }, ...botoes),
    );
    // From here on it concerns friends only: the presence dot, the offline look and the click on
    // the whole row.
    if (relacao !== 'amigo') return linha;
    foto.append(bolinha(de(pessoa)));
    linha.classList.add('clicavel');
    linha.classList.toggle('offline', de(pessoa) === 'offline');
    // Clicks on the row's buttons rise up to here as well. `closest` also catches a click on an
    // icon inside a button, so choosing "Ligar" does not open the conversation too.
    linha.addEventListener('click', ({ target }) => {
      if (!(target instanceof Element && target.closest('button'))) conversar();
    });
    return linha;
  };
}
