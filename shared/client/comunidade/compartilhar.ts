/*
 * Opens a modal listing the rooms and direct conversations that can receive a post, with a search
 * that redraws the list on every change. Both kinds are first brought to one shape, so filtering
 * and sending need only salaId and nome. Picking a row posts the share; success closes the modal
 * and shows a notice, while failure leaves it open for another try.
 */
import type { Publicacao } from '../../protocolo/comunidade.ts';
import type { PessoaPublica } from '../../protocolo/registros.ts';
import type { SalaNaTrilha } from '../../protocolo/rotas.ts';
import { dobrar } from '../../regras/texto.ts';
import { pintarIconeSala } from '../avatares.ts';
import { el } from '../dom.ts';
import { busca, modal } from '../ui/index.ts';
import type { Praca } from './praca.ts';

/**
 * Exactly one of sala or pessoa is present, and testing for the pessoa key is what tells a
 * conversation from a room.
 */
type Destino = { salaId: string; nome: string } & ({ sala: SalaNaTrilha } | { pessoa: PessoaPublica });

/** Manda uma publicação para o chat de uma sala ou de uma conversa. */
export function compartilhar({ nucleo }: Praca, post: Publicacao): void {
  const { api, pagina, pedir, tentar, aviso, avatar } = nucleo;
  const { salas, conversas } = pagina.estado;
  // Rooms come first, then conversations. A conversation takes the name of the other person, and
  // conversas may still be missing, which counts as none.
  const destinos: Destino[] = [
    ...salas.map((sala) => ({ salaId: sala.id, nome: sala.nome, sala })),
    ...(conversas ?? []).map(({ salaId, outro }) => ({ salaId, nome: outro.usuario, pessoa: outro })),
  ];

  function figura(destino: Destino): HTMLElement {
    if ('pessoa' in destino) return avatar(destino.pessoa);
    const icone = el('span', { class: 'sala-icone', 'aria-hidden': 'true' });
    pintarIconeSala(icone, destino.sala, api.salaIconeUrl(destino.salaId));
    return icone;
  }

  function desenhar(destino: Destino): HTMLElement {
    const ehPessoa = 'pessoa' in destino;
    const linha = el(
      'button',
      { type: 'button', class: 'pessoa', onclick: enviar },
      figura(destino),
      el(
        'span',
        { class: 'pessoa-texto' },
        el('span', { class: 'pessoa-nome' }, el('b', {}, destino.nome)),
        el('small', {}, ehPessoa ? 'Conversa direta' : 'Sala'),
      ),
      el('span', { class: 'enviar-para' }, 'Enviar'),
    );
    // Each row guards only itself: its button is off while its own request runs.
    async function enviar(): Promise<void> {
      linha.disabled = true;
      const { salaId, nome } = destino;
      const foi = await tentar(pedir('POST', `/comunidade/posts/${post.id}/compartilhar`, { salaId }));
      linha.disabled = false;
      if (!foi) return;
      fechar();
      aviso(`Compartilhado ${ehPessoa ? 'com' : 'em'} ${nome}.`);
    }
    return linha;
  }

  const lista = el('div', { class: 'lista-fixa' });
  function mostrar(procurado: string): void {
    const termo = dobrar(procurado);
    const achados = destinos.filter(({ nome }) => dobrar(nome).includes(termo));
    // An empty result has two causes: there are destinations but none matches, or there is nowhere
    // to send at all.
    const nenhum =
      destinos.length > 0 ? 'Nada com esse nome.' : 'Entre numa sala ou abra uma conversa para compartilhar.';
    lista.replaceChildren(
      ...(achados.length > 0 ? achados.map(desenhar) : [el('p', { class: 'dica', role: 'status' }, nenhum)]),
    );
  }
  mostrar('');
  // enviar closes over this constant before it is assigned, which works because it runs only on a
  // click, after modal has returned.
  const fechar = modal({
    titulo: 'Compartilhar publicação',
    sub: 'Ela chega como um cartão no chat da sala ou da conversa.',
    conteudo: el('div', { class: 'form' }, busca('Buscar sala ou pessoa', mostrar), lista),
    acoes: [{ texto: 'Fechar', aoClicar: () => fechar() }],
  });
}
