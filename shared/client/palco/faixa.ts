import type { Transmissao } from '../../protocolo/registros.ts';
import { el, refazer } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

const COR_PADRAO = '#7c5cff';

/** Quem está ao vivo na sala, para telas estreitas: as largas, e as ligações, mostram isso ao lado de cada pessoa. */
export function criarFaixa({ pagina, avatar, aviso }: Nucleo, assistir: (escolhida: Transmissao) => void): HTMLElement {
  const { estado } = pagina;
  const faixa = el('div', {
    class: 'faixa-live transmissoes',
    id: 'faixa-live',
    'data-modos': 'sala',
    role: 'group',
    'aria-label': 'Ao vivo',
  });

  function cartao(transmissao: Transmissao): HTMLElement {
    const { id, usuarioId, fonte, titulo, espectadores } = transmissao;
    const minha = usuarioId === pagina.euId();
    const dona = estado.detalhe?.membros.find((membro) => membro.id === usuarioId) ?? {
      id: usuarioId,
      usuario: 'alguém',
      cor: COR_PADRAO,
      avatar: null,
    };
    return el(
      'button',
      {
        type: 'button',
        class: estado.assistindo.has(id) ? 'cartao-live assistindo' : 'cartao-live',
        'data-id': id,
        onclick(evento: MouseEvent) {
          if (minha) aviso('Você é quem está transmitindo.');
          // O segundo clique de um duplo destacaria a janela que o primeiro abriu.
          else if (evento.detail < 2) assistir(transmissao);
        },
      },
      avatar(dona),
      el('b', {}, minha ? 'Você está transmitindo' : `${dona.usuario} está ao vivo`),
      el('small', {}, `${fonte || titulo} · ${espectadores} assistindo`),
    );
  }
  pagina.observar(['transmissoes', 'assistindo', 'detalhe', 'eu'], () => {
    refazer(faixa, estado.transmissoes.filter(({ tipo }) => tipo !== 'camera').map(cartao));
  });
  return faixa;
}
