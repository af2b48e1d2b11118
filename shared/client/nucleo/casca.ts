import { botaoDeIcone, dizerNoBotao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { camadaAberta, cederTambem, entrar } from '../ui/index.ts';
import type { EstadoDaPagina } from './estado.ts';

type Gaveta = 'lateral' | 'membros';

/** Quando cada coluna tem lugar ao lado da conversa; antes disso entra por cima dela. A folha de estilo diz o mesmo. */
const COM_LUGAR: Record<Gaveta, string> = { lateral: '(width >= 900px)', membros: '(width > 1100px)' };

/**
 * Os lugares da página, vazios: cada recurso põe neles o que é seu, na ordem em que é ligado. Um elemento com
 * `data-modos` só aparece neles, e `hidden` é de quem o criou.
 */
export function criarCasca({ estado, observar, observarJa, modo, salaAtual }: EstadoDaPagina) {
  const bolhas = el('div', { class: 'trilha-rolagem' });
  const trilha = el('nav', { class: 'trilha', 'aria-label': 'Salas' }, bolhas);
  const recados = el('div', { class: 'recados' });
  const acoesDoTopo = el('div', { class: 'topo-acoes' });
  const topo = el('header', { class: 'topo' }, el('span', { class: 'topo-marca' }, 'quorbel'), recados, acoesDoTopo);
  const cabecaDaLateral = el('div', { class: 'lateral-cabeca' });
  const corpoDaLateral = el('div', { class: 'lateral-corpo' });
  const colunas = {
    lateral: el('aside', { class: 'lateral', tabindex: -1, 'aria-label': 'Canais' }, cabecaDaLateral, corpoDaLateral),
    membros: el('aside', { class: 'membros', tabindex: -1, 'aria-label': 'Membros', 'data-modos': 'sala' }),
  };
  const cabecalho = el('header', { class: 'cabecalho' }, botaoDaGaveta('lateral'));
  const cena = el('div', { class: 'cena' });
  const conversa = el('main', { class: 'conversa', 'data-modos': 'sala dm' }, cabecalho, cena);
  const inicio = el('main', { class: 'inicio', 'data-modos': 'inicio' });
  // Um botão, para quem navega pelo toque sem ver a tela; no teclado há o Esc.
  const veu = el('button', {
    type: 'button',
    class: 'veu',
    tabindex: -1,
    'aria-label': 'Voltar à conversa',
    onclick: () => fecharGaveta(),
  });
  const app = el('div', { class: 'app' }, veu, trilha, topo, colunas.lateral, conversa, inicio, colunas.membros);
  const torradas = el('div', { class: 'torradas' });
  document.body.append(app, torradas);

  let aberta: { gaveta: Gaveta; quemAbriu: HTMLElement; atras: HTMLElement[] } | null = null;

  /** Falso quando não havia nenhuma aberta. */
  function fecharGaveta(): boolean {
    if (!aberta) return false;
    const { quemAbriu, atras } = aberta;
    aberta = null;
    app.classList.remove('lateral-aberta', 'membros-abertos');
    for (const elemento of atras) elemento.inert = false;
    quemAbriu.focus({ preventScroll: true });
    return true;
  }

  function abrirGaveta(gaveta: Gaveta, quemAbriu: HTMLElement): void {
    const nela = gaveta === 'lateral' ? [veu, trilha, topo, colunas.lateral] : [veu, colunas.membros];
    // Da barra do topo, só os botões vêm com a gaveta.
    const atras = [...(app.children as Iterable<HTMLElement>), recados].filter((um) => !nela.includes(um));
    aberta = { gaveta, quemAbriu, atras };
    app.classList.add(gaveta === 'lateral' ? 'lateral-aberta' : 'membros-abertos');
    for (const elemento of atras) elemento.inert = true;
    colunas[gaveta].focus();
  }

  function botaoDaGaveta(gaveta: Gaveta): HTMLButtonElement {
    const [dica, classe, desenho] =
      gaveta === 'lateral' ? ['Menu', 'so-gaveta', ICONES.menu] : ['Membros', 'so-gaveta-membros', ICONES.amigos];
    const puxador = botaoDeIcone(dica, desenho, () => abrirGaveta(gaveta, puxador), { class: `btn-icone ${classe}` });
    if (gaveta === 'lateral') marcarNovidade(puxador, dica);
    return puxador;
  }

  /** Fechada, a gaveta esconde os números que estão nela. */
  function marcarNovidade(puxador: HTMLElement, dica: string): void {
    function pintar(): void {
      const { naoLidas, amizades, comunidade } = estado;
      const haNova = naoLidas + (amizades?.recebidos.length ?? 0) + comunidade.avisos + comunidade.denuncias > 0;
      puxador.classList.toggle('tem-novidade', haNova);
      dizerNoBotao(puxador, haNova ? `${dica}: há algo novo para você` : dica);
    }
    pintar();
    observar(['naoLidas', 'amizades', 'comunidade'], pintar);
  }

  // Quem toca no que já está aberto quer voltar a ele.
  for (const parte of [colunas.lateral, acoesDoTopo]) {
    parte.addEventListener('click', ({ target }) => {
      if (target instanceof Element && target.closest('[aria-current]')) fecharGaveta();
    });
  }
  cederTambem(fecharGaveta);
  // Um toque entre duas salas tira o foco da gaveta; o que se abriu por cima dela fecha antes.
  document.addEventListener('keydown', (evento) => {
    if (evento.key === 'Escape' && !camadaAberta() && fecharGaveta()) evento.stopImmediatePropagation();
  });
  // Com espaço para a coluna não há gaveta, e nada pode continuar atrás dela.
  for (const [gaveta, comLugar] of Object.entries(COM_LUGAR)) {
    matchMedia(comLugar).addEventListener('change', ({ matches }) => {
      if (matches && aberta?.gaveta === gaveta) fecharGaveta();
    });
  }

  let antes = { tela: '', sala: salaAtual(), canal: estado.canalAtual };
  observarJa(['detalhe', 'canalAtual', 'abaDoInicio'], () => {
    const tela = modo() === 'inicio' ? `inicio ${estado.abaDoInicio}` : modo();
    const agora = { tela, sala: salaAtual(), canal: estado.canalAtual };
    const [outraTela, outraSala] = [agora.tela !== antes.tela, agora.sala !== antes.sala];
    const outroCanal = agora.canal !== antes.canal;
    antes = agora;
    if (outraTela || outraSala || outroCanal) fecharGaveta();
    if (!outraTela && !outraSala) return;
    app.dataset.modo = modo();
    if (outraTela) entrar(modo() === 'inicio' ? inicio : conversa);
    if (outraTela || tela === 'sala') entrar(corpoDaLateral);
  });

  return {
    app,
    /** A coluna das salas: o que fica sempre à vista entra nela, e o que rola, nas bolhas. */
    trilha,
    bolhas,
    topo,
    /** Os recados que esperam resposta, um por vez. */
    recados,
    acoesDoTopo,
    lateral: colunas.lateral,
    cabecaDaLateral,
    corpoDaLateral,
    cabecalho,
    /** As transmissões, acima da conversa. Uma chamada direta fica antes dela. */
    cena,
    conversa,
    /** Cada aba traz a própria cabeça, com o botão da gaveta. */
    inicio,
    membros: colunas.membros,
    torradas,
    botaoDaGaveta,
    /** Para quem, numa gaveta, pede o que já está atrás dela. */
    fecharGaveta,
  };
}

export type Casca = ReturnType<typeof criarCasca>;
