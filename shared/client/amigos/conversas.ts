/*
 * Draws the direct conversations twice from the same state: as rows for the side list, and as
 * bubbles for those with unread messages. Both use `guardadas`, which keeps an element as long as
 * the data given for it reads the same as JSON. What goes into that data therefore decides what
 * rebuilds an element, and `desenhar` shapes it for each list before arranging the results. It
 * runs once at the start and again when the conversations or the requested room change.
 */
import type { PessoaPublica } from '../../protocolo/registros.ts';
import type { ConversaDireta } from '../../protocolo/rotas.ts';
import { botao, botaoDeIcone } from '../botoes.ts';
import type { Conversa } from '../conversa/index.ts';
import { aoSoltar, arrumar, el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { AbrirPerfil } from '../perfil/index.ts';
import { ate, comPorLer } from '../por-ler.ts';
import { bolinha } from '../presenca.ts';
import { guardadas } from './guardadas.ts';
import { fotoComCartao } from './linha.ts';
import type { Listas } from './listas.ts';
import { tagDe } from './relacao.ts';

interface OpcoesDasConversas {
  conversa: Pick<Conversa, 'abrirSala' | 'mostrarInicio'>;
  abrirPerfil: AbrirPerfil;
  listas: Pick<Listas, 'fechada'>;
}

/**
 * `ultimaEm` is left out because the row does not show it, and a new time would rebuild the row
 * for nothing. `ativa` is added so that opening or leaving a conversation does rebuild it.
 */
type Linha = Omit<ConversaDireta, 'ultimaEm'> & { ativa: boolean };

/** As conversas diretas na lateral, e uma bolha na trilha para cada uma que tem algo por ler. */
export function criarConversas(nucleo: Nucleo, { conversa, abrirPerfil, listas }: OpcoesDasConversas) {
  const { pagina, pedir, tentar, avatar } = nucleo;
  const { estado } = pagina;
  const lista = el('div');
  const bolhas = el('div', { class: 'trilha-salas' });

  // A click on the conversation already requested does nothing.
  const abrir = (salaId: string) => {
    if (salaId !== estado.pedida) conversa.abrirSala(salaId);
  };
  // When the request is refused the list stays as it was. Otherwise the conversation leaves the
  // list first, and the page goes to the start only if that conversation was the one requested.
  async function fechar(salaId: string): Promise<void> {
    if (!(await tentar(pedir('DELETE', `/dms/${salaId}`)))) return;
    listas.fechada(salaId);
    if (salaId === estado.pedida) conversa.mostrarInicio();
  }

  const linhas = guardadas<Linha>(({ salaId, outro, naoLidas, ativa }) => {
    const foto = fotoComCartao(nucleo, outro, abrirPerfil, 'avatar avatar-p');
    foto.append(bolinha(outro.status));
    // The button sits inside the row, whose own click would open the conversation being closed.
    const fecharEsta = (evento: Event) => {
      evento.stopPropagation();
      fechar(salaId);
    };
    // The name button has no handler of its own: its click, by pointer or keyboard, rises to the
    // row and opens the conversation from there. The class list drops its false entries before
    // joining.
    return el(
      'div',
      {
        class: ['linha dm', ativa && 'ativa', naoLidas > 0 && 'nao-lida'].filter(Boolean).join(' '),
        title: tagDe(outro),
        'aria-current': ativa && 'true',
        // A linha toda serve ao ponteiro; para o teclado, ela é o botão com o nome.
        onclick: () => abrir(salaId),
      },
      foto,
      botao(outro.usuario, null, {
        class: 'canal-nome',
        'aria-label': comPorLer(outro.usuario, naoLidas),
        'data-id': salaId,
      }),
      naoLidas > 0 && el('span', { class: 'contador' }, ate(99, naoLidas)),
      botaoDeIcone('Fechar conversa', ICONES.fechar, fecharEsta, {
        'aria-label': `Fechar conversa com ${outro.usuario}`,
        'data-id': `${salaId} fechar`,
      }),
    );
  });

  const desenharBolhas = guardadas<{ salaId: string; outro: PessoaPublica }>(({ salaId, outro }) => {
    const foto = avatar({ ...outro, fundo: null });
    // Sem isto, o próximo anúncio da pessoa vestiria a borda dela aqui.
    delete foto.dataset.uid;
    return el(
      'button',
      { type: 'button', class: 'bolha nao-lida com-badge', title: outro.usuario, onclick: () => abrir(salaId) },
      foto,
      el('span', { class: 'bolha-badge bolha-extra' }),
    );
  });

  function desenhar(): void {
    const conversas = estado.conversas ?? [];
    const vazia = el('p', { class: 'vazio' }, 'Suas conversas diretas aparecem aqui.');
    aoSoltar(lista, () => {
      // Going from conversation A to B changes `ativa` in those two items only, so the other rows
      // keep their elements.
      const emOrdem = linhas(
        conversas.map(({ ultimaEm: _, ...dm }) => ({ ...dm, ativa: dm.salaId === estado.pedida })),
        ({ salaId }) => salaId,
      );
      arrumar(lista, emOrdem.length > 0 ? emOrdem : [vazia]);
    });

    const porLer = conversas.filter(({ naoLidas }) => naoLidas > 0);
    // A presença não está na bolha, e não a refaz.
    const semPresenca = porLer.map(({ salaId, outro: { status: _, online: __, ...outro } }) => ({ salaId, outro }));
    // The unread count is not in these items, so going from 3 to 4 keeps the same bubble. The
    // count has to be written by hand in the loop below.
    const emOrdem = desenharBolhas(semPresenca, ({ salaId }) => salaId);
    // `guardadas` gives back one element per item in the order it received them, so the same index
    // finds the bubble of each conversation.
    for (const [lugar, { naoLidas, outro }] of porLer.entries()) {
      const bolha = emOrdem[lugar];
      const numero = bolha?.querySelector('.bolha-badge');
      if (!bolha || !numero) continue;
      numero.textContent = ate(99, naoLidas);
      bolha.ariaLabel = comPorLer(outro.usuario, naoLidas);
    }
    arrumar(bolhas, emOrdem);
  }
  pagina.observar(['conversas', 'pedida'], desenhar);
  desenhar();
  return { lista, bolhas };
}
