/*
 * Builds the side navigation with text and voice channels and redraws both lists whole from the
 * page state. Changes to the room detail, the current channel or the unread counts trigger a
 * redraw; call changes do so only when the call's channel differs. A channel list sent by the
 * server is handed to conversa.trocarDetalhe rather than drawn directly.
 */
import type { Canal } from '../../protocolo/registros.ts';
import type { Conversa } from '../conversa/index.ts';
import { aoSoltar, el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { ate, comPorLer } from '../por-ler.ts';
import type { Trilha } from '../trilha/index.ts';
import type { VozDaPagina } from '../voz/index.ts';
import { marcarCanal, prepararCategorias } from './categorias.ts';
import { ligarArrastoNaVoz } from './mover.ts';
import { ligarOpcoes } from './opcoes.ts';
import { excluirTopico, itemDoTopico } from './topicos.ts';

/** Os canais da sala aberta, na lateral. */
export function ligarCanais(
  nucleo: Nucleo,
  { conversa, trilha, voz }: { conversa: Conversa; trilha: Trilha; voz: VozDaPagina },
): void {
  const { pagina, ligacao, casca, aviso } = nucleo;
  const { estado } = pagina;
  const textoEl = el('div');
  const mexer = ligarOpcoes(nucleo, conversa);
  const vozEl = el('div');
  const lugar = el(
    'nav',
    { 'data-modos': 'sala', 'aria-label': 'Canais' },
    el('h2', { class: 'grupo' }, 'Canais de texto', mexer.criarCanal('texto')),
    textoEl,
    el('h2', { class: 'grupo' }, 'Canais de voz', mexer.criarCanal('voz')),
    vozEl,
  );
  casca.corpoDaLateral.append(lugar);
  ligarArrastoNaVoz(nucleo, lugar);

  const porLer = ({ sala_id: salaId, id }: Canal) => trilha.naoLidasDoCanal(salaId, id);

  const desenharTopico = (topico: Canal) =>
    itemDoTopico(topico, {
      ativo: topico.id === estado.canalAtual,
      porLer: porLer(topico),
      aoAbrir: () => conversa.abrirCanal(topico.id),
      aoExcluir: () => excluirTopico(nucleo, topico),
    });

  function desenharCanal(canal: Canal): HTMLElement {
    const deVoz = canal.tipo === 'voz';
    const aberto = canal.id === estado.canalAtual;
    // Voice channels count as zero here, so they get neither the unread class nor the counter.
    const naoLidas = deVoz ? 0 : porLer(canal);
    const abrir = () => {
      // A blocked channel stays clickable, and this check comes first so that neither voice nor
      // text is opened.
      if (canal.bloqueado) aviso('Você não tem acesso a este canal.', true);
      else if (deVoz) voz.entrar(canal);
      else conversa.abrirCanal(canal.id);
    };
    const linha = el(
      'button',
      {
        type: 'button',
        class: ['linha canal', aberto && 'ativa', naoLidas > 0 && 'nao-lida'].filter(Boolean).join(' '),
        'data-id': canal.id,
        'data-canal-de-voz': deVoz && canal.id,
        // Um Enter a mais ao excluir um canal abriria o microfone no de voz que ficou no lugar dele.
        'data-so-escolhida': deVoz,
        'aria-current': aberto && 'true',
        onclick: abrir,
      },
      el('span', { class: 'canal-simbolo', 'aria-hidden': 'true' }, deVoz ? icone(ICONES.volume) : '#'),
      el('span', { class: 'canal-nome', title: canal.nome }, canal.nome),
    );
    // The label below is gathered from the images inside the row, so the marks must be in place
    // before it is read.
    marcarCanal(linha, canal);
    // Só pelo desenho não se ouve que este botão abre o microfone.
    const marcas = [...linha.querySelectorAll('[role="img"]')].map(({ ariaLabel }) => ariaLabel);
    // A voice channel called Geral with no marks gives "Geral, canal de voz" as the first
    // argument; filter drops the false that a text channel leaves there.
    linha.ariaLabel = comPorLer([canal.nome, deVoz && 'canal de voz', ...marcas].filter(Boolean).join(', '), naoLidas);
    if (naoLidas > 0) linha.append(el('span', { class: 'contador' }, ate(99, naoLidas)));
    return mexer.comOpcoes(linha, canal);
  }

  function desenhar(): void {
    const { detalhe } = estado;
    // With no detail, or with dm set, the rows drawn before are left as they are.
    if (!detalhe || detalhe.dm) return;
    // Topics carry their parent's id in topico_de; they are left out here and drawn beneath that
    // parent further down.
    const canais = detalhe.canais.filter(({ topico_de: topicoDe }) => topicoDe === null);
    aoSoltar(lugar, () => {
      textoEl.replaceChildren();
      vozEl.replaceChildren();
      const lugarDe = prepararCategorias({
        textoEl,
        vozEl,
        canais,
        categorias: detalhe.categorias,
        // The call's channel counts as active too, which is why a change of chamada.canalId needs
        // a redraw.
        ativo: ({ id }) => id === estado.canalAtual || id === estado.chamada.canalId,
        aoRedesenhar: desenhar,
        botoesDe: mexer.botoesDaCategoria,
      });
      for (const canal of canais) {
        const topicos = detalhe.canais.filter(({ topico_de: topicoDe }) => topicoDe === canal.id);
        const embaixo = canal.tipo === 'voz' ? [voz.listaDe(canal.id)] : topicos.map(desenharTopico);
        lugarDe(canal)?.append(desenharCanal(canal), ...embaixo);
      }
    });
  }
  pagina.observar(['detalhe', 'canalAtual', 'naoLidas'], desenhar);
  let canalDaChamada: string | null = null;
  pagina.observar(['chamada'], () => {
    // O microfone e as pessoas da chamada mudam a toda hora, e não mexem nos canais.
    if (estado.chamada.canalId !== canalDaChamada) desenhar();
    // Updated after the comparison; set before it, the two would always match and no call change
    // would redraw.
    canalDaChamada = estado.chamada.canalId;
  });

  ligacao.ouvir('sala:canais', ({ salaId, canais, categorias, excluido }) => {
    const { detalhe } = estado;
    // A list for another room would otherwise overwrite the channels of the open one.
    if (salaId !== pagina.salaAtual() || !detalhe) return;
    // The excluded id is filtered out in case the list still carries it.
    conversa.trocarDetalhe({ ...detalhe, canais: canais.filter(({ id }) => id !== excluido), categorias });
  });
}
