import type { Transmissao } from '../../protocolo/registros.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { sons } from '../sons.ts';
import type { TransmissaoDaPagina } from '../transmissao/index.ts';
import { createMural } from '../transmissao/mural.ts';
import { criarSelos } from '../transmissao/selos.ts';
import { camadaAberta, cederTambem } from '../ui/index.ts';
import type { VozDaPagina } from '../voz/index.ts';
import { criarDivisor } from './altura.ts';
import { criarFaixa } from './faixa.ts';
import { criarMinhaTela } from './minha.ts';

interface Vizinhos {
  voz: VozDaPagina;
  transmissao: TransmissaoDaPagina;
}

function acao(id: string, desenho: string, texto: string, aoClicar: () => void) {
  const rotulo = el('span', { class: 'rotulo' }, texto);
  const atributos = { class: 'palco-acao', id, title: texto, 'aria-label': texto };
  return { botao: botao([icone(desenho), rotulo], aoClicar, atributos), rotulo };
}

/** Tudo o que está fora deste elemento espera, menos os avisos. Devolve como soltar. */
function prenderEm(elemento: HTMLElement): () => void {
  const presos: HTMLElement[] = [];
  let dentro = elemento;
  // O que está direto no corpo da página é dos diálogos, que abrem por cima.
  while (dentro.parentElement && dentro.parentElement !== document.body) {
    const pai = dentro.parentElement;
    for (const vizinho of pai.children) {
      if (vizinho === dentro || !(vizinho instanceof HTMLElement) || vizinho.inert) continue;
      vizinho.inert = true;
      presos.push(vizinho);
    }
    dentro = pai;
  }
  return () => {
    for (const preso of presos) preso.inert = false;
  };
}

/** As transmissões acima da conversa: as que a pessoa vê e a dela. */
export function ligarPalco(nucleo: Nucleo, { voz, transmissao }: Vizinhos) {
  const { plataforma, pagina, ligacao, casca, aviso } = nucleo;
  const { estado } = pagina;

  const grade = el('div', { class: 'mural', id: 'mural' });
  const titulo = el('span', { id: 'palco-titulo' });
  const compartilhar = acao(
    'btn-palco-transmitir',
    ICONES.tela,
    'Compartilhar tela',
    transmissao.tela.abrirSeletorDeTela,
  );
  const expandir = acao('btn-palco-expandir', ICONES.telaCheia, 'Expandir na janela', alternarExpandido);
  const fecharTodas = acao('btn-fechar-palco', ICONES.fechar, 'Fechar todas', () => mural.fecharTodas());
  const palco = el(
    'section',
    { class: 'palco', id: 'palco', 'aria-label': 'Transmissões' },
    grade,
    el(
      'div',
      { class: 'palco-barra' },
      el('span', { class: 'ao-vivo' }, 'ao vivo'),
      titulo,
      el('span', { class: 'palco-dica' }, 'Esc sai da tela cheia'),
      compartilhar.botao,
      expandir.botao,
      fecharTodas.botao,
    ),
  );
  const minha = criarMinhaTela(nucleo, transmissao.tela);
  const altura = criarDivisor({
    coluna: casca.conversa,
    videos: [grade, minha.video],
    aVista() {
      if (palco.classList.contains('aberto')) return grade;
      // Pausada, a prévia guarda o lugar dela.
      return minha.painel.hidden ? null : minha.video;
    },
    medida: plataforma.medidaDoPalco,
  });
  const faixa = criarFaixa(nucleo, assistir);
  casca.cena.append(palco, minha.painel);
  casca.cena.after(altura.divisor, faixa);

  const mural = createMural({
    ligacao,
    gradeEl: grade,
    getRtcConfig: voz.obterIce,
    nomeDe: (usuarioId) => estado.detalhe?.membros.find(({ id }) => id === usuarioId)?.usuario ?? 'alguém',
    aviso,
    porSaida(video) {
      const { volume } = video;
      voz.aplicarSaida(video, volume);
      // O volume de cada janela é só o da régua dela.
      video.volume = volume;
    },
    aoSair: sons.saiDaTransmissao,
    onMudou: () => pagina.mudar({ assistindo: new Set(mural.ids()) }),
  });

  /** A chamada é de um canal da sala que está na tela. */
  const naSalaDaChamada = () => estado.chamada.canalId !== null && estado.chamada.salaId === pagina.salaAtual();

  function desenhar(): void {
    const { quantidade } = mural;
    const aberto = quantidade > 0 && naSalaDaChamada();
    palco.classList.toggle('aberto', aberto);
    if (!aberto) {
      recolher();
      // Um aviso do sistema leva a outra sala também de uma tela cheia, e ela ficaria preta.
      if (palco.contains(document.fullscreenElement)) document.exitFullscreen().catch(() => {});
    }
    titulo.textContent = quantidade === 1 ? '1 transmissão' : `${quantidade} transmissões ao mesmo tempo`;
    compartilhar.botao.hidden = !transmissao.tela.podeCompartilhar || estado.minhaTransmissao !== null;
    minha.desenhar();
    altura.divisor.hidden = !aberto && minha.painel.hidden;
    if (!palco.classList.contains('expandido')) altura.aplicar();
  }

  function pintarExpandir(): void {
    const expandido = palco.classList.contains('expandido');
    const texto = expandido ? 'Voltar ao normal' : 'Expandir na janela';
    expandir.botao.firstElementChild?.replaceWith(icone(expandido ? ICONES.contrair : ICONES.telaCheia));
    expandir.rotulo.textContent = texto;
    expandir.botao.ariaLabel = texto;
    expandir.botao.title = expandido
      ? 'Voltar ao tamanho normal (Esc)'
      : `A transmissão ocupa a janela do ${plataforma.programa ?? 'navegador'}`;
    expandir.botao.classList.toggle('ativo', expandido);
  }
  let soltar = () => {};
  /** Verdadeiro quando o palco ocupava a janela inteira. */
  function recolher(): boolean {
    if (!palco.classList.contains('expandido')) return false;
    palco.classList.remove('expandido');
    soltar();
    altura.aplicar();
    pintarExpandir();
    return true;
  }
  function alternarExpandido(): void {
    if (recolher()) return;
    palco.classList.add('expandido');
    // Atrás dele o teclado se perderia.
    soltar = prenderEm(palco);
    altura.soltar();
    pintarExpandir();
  }
  pintarExpandir();
  cederTambem(recolher);
  // Na captura, antes de a conversa levar este Esc ao Início.
  document.addEventListener(
    'keydown',
    (evento) => {
      if (evento.key !== 'Escape' || camadaAberta() || !recolher()) return;
      evento.preventDefault();
      evento.stopPropagation();
    },
    { capture: true },
  );

  let escolhendo = false;
  async function assistir(escolhida: Transmissao): Promise<void> {
    // As câmeras do canal abrem com a entrada nele, e encheriam o palco antes da que a pessoa escolheu.
    escolhendo = true;
    const noCanal = !escolhida.canalId || (await voz.garantirNoCanal(escolhida.canalId));
    escolhendo = false;
    if (!noCanal) return;
    const resposta = await mural.abrir(escolhida);
    if (!resposta.ok) aviso(resposta.erro, true);
    else if (!resposta.jaAberta) sons.entreiParaAssistir();
  }

  voz.aoMudarAjustes(mural.acertarSaida);
  const selos = criarSelos(pagina, (escolhida) => {
    // Num celular, o selo está na gaveta, e o palco atrás dela.
    casca.fecharGaveta();
    assistir(escolhida);
  });
  voz.selos.push(selos.aoVivo, selos.camera);

  ligacao.ouvir('signal', ({ de, dados }) => transmissao.handleSignal(de, dados) || mural.handleSignal(de, dados));
  ligacao.ouvir('stream:host-caiu', mural.handleHostCaiu);
  ligacao.ouvir('stream:host-voltou', mural.handleHostVoltou);
  ligacao.ouvir('stream:encerrada', ({ id }) => mural.handleEncerrada(id));
  ligacao.ouvir('stream:espectador-saiu', ({ id, socketEspectador }) => {
    // O servidor tirou esta página da transmissão.
    if (socketEspectador === ligacao.id()) mural.fechar(id, { avisarServidor: false });
  });

  let antes = estado.chamada;
  pagina.observarJa(['chamada'], () => {
    const { chamada } = estado;
    if (chamada.canalId !== antes.canalId) mural.fecharForaDe(chamada.canalId);
    else if (antes.reconectando && !chamada.reconectando) mural.voltar();
    antes = chamada;
  });
  function abrirCameras(): void {
    const { eu, chamada, transmissoes } = estado;
    if (eu && !escolhendo) mural.sincronizarCameras(transmissoes, naSalaDaChamada() ? chamada.canalId : null, eu.id);
  }
  pagina.observarJa(['chamada', 'transmissoes', 'eu'], abrirCameras);
  // A janela que se fecha dá lugar à câmera que não coube.
  pagina.observar(['assistindo'], abrirCameras);
  /** Numa ligação a tela da outra pessoa abre sozinha, uma vez: fechada, ela não volta. */
  const abertasNaLigacao = new Set<string>();
  pagina.observarJa(['chamada', 'transmissoes', 'detalhe'], () => {
    if (pagina.modo() !== 'dm' || !naSalaDaChamada()) return;
    for (const cada of estado.transmissoes) {
      const deOutra = cada.tipo === 'tela' && cada.usuarioId !== pagina.euId();
      if (!deOutra || cada.canalId !== estado.chamada.canalId || abertasNaLigacao.has(cada.id)) continue;
      abertasNaLigacao.add(cada.id);
      if (!mural.assistindo(cada.id)) assistir(cada);
    }
  });
  let cameraAberta: string | null = null;
  pagina.observarJa(['minhaCamera'], () => {
    const { minhaCamera } = estado;
    const captura = transmissao.capturaDaCamera();
    if (cameraAberta && cameraAberta !== minhaCamera?.id) mural.fechar(cameraAberta, { avisarServidor: false });
    if (minhaCamera && captura) mural.abrirLocal(minhaCamera, captura);
    cameraAberta = minhaCamera?.id ?? null;
  });
  pagina.observar(['assistindo', 'chamada', 'detalhe', 'minhaTransmissao'], desenhar);
  pagina.observar(['detalhe'], mural.atualizarRotulos);
}
