import type { BrowserWindow, GlobalShortcut } from 'electron';
import type { EstadoDaSobreposicao } from '../desktop/ponte.ts';
import { pilhaDe } from '../shared/log.ts';
import { lerConfig } from '../shared/regras/sobreposicao.ts';
import { cortar } from '../shared/regras/texto.ts';
import { APP_NAME } from './janela.ts';
import { areaDaSobreposicao, type Telas } from './sobreposicao/area.ts';
import { criarJanelaDoJogo, type DaJanela } from './sobreposicao/janela.ts';
import { decidir } from './sobreposicao/regra.ts';
import { tentar } from './tentar.ts';
import type { DetectorDeJogos, JogoNaTela, Sobreposicao } from './tipos.ts';

/** Em milissegundos: de quanto em quanto tempo se olha que programa está na frente. */
const INTERVALO = 1500;
const TITULO_MAX = 120;
const CORPO_MAX = 240;

const SEM_VOZ: EstadoDaSobreposicao = {
  emVoz: false,
  canal: '',
  pessoas: [],
  aparencia: { avatar: 'grande', nomes: 'sempre', pessoas: 'sempre' },
  config: lerConfig(),
};

const oQueDecide = ({ emVoz, config }: EstadoDaSobreposicao): string => JSON.stringify([emVoz, config]);

interface Opcoes extends DaJanela {
  screen: Telas;
  globalShortcut: Pick<GlobalShortcut, 'register' | 'unregister'>;
  jogos: DetectorDeJogos['listar'];
  janelaPrincipal: () => Pick<BrowserWindow, 'isFocused'> | null;
}

/** Quem está na chamada e quem fala, por cima do jogo. Decide quando aparece, e se a pessoa pode mexer nela. */
export function criarSobreposicao(opcoes: Opcoes): Sobreposicao {
  const { screen, globalShortcut, jogos, janelaPrincipal, log } = opcoes;
  let estado = SEM_VOZ;
  let vigia: NodeJS.Timeout | undefined;
  /** A pessoa arruma o painel: o mouse e o teclado são da sobreposição, e não do jogo. */
  let editando = false;
  let atalhoTomado = '';
  let atalhoRecusado = '';
  /** Os processos por cima dos quais ela já se apresentou. */
  const apresentados = new Set<string>();
  let faltaApresentar = false;
  let acabou = false;

  const janela = criarJanelaDoJogo({
    ...opcoes,
    aoCarregar() {
      janela.avisar('aoEstado', estado);
      avisarModo();
      apresentar();
    },
    aoFechar() {
      editando = false;
      soltarAtalho();
    },
  });

  const avisarModo = (): void => janela.avisar('aoModo', { editando, atalho: estado.config.atalho });

  function apresentar(): void {
    if (!faltaApresentar || !janela.carregada()) return;
    faltaApresentar = false;
    janela.avisar('aoBoasVindas', { atalho: estado.config.atalho });
  }

  function soltarAtalho(): void {
    if (atalhoTomado) globalShortcut.unregister(atalhoTomado);
    atalhoTomado = '';
  }

  function tomarAtalho(): void {
    const { atalho } = estado.config;
    if (atalhoTomado === atalho) return;
    soltarAtalho();
    try {
      if (globalShortcut.register(atalho, alternarEdicao)) {
        atalhoTomado = atalho;
        atalhoRecusado = '';
      } else recusar('sobreposição: atalho recusado pelo sistema:', atalho);
    } catch (erro) {
      recusar('sobreposição: atalho inválido:', atalho, erro);
    }
  }

  /** Cada olhada tenta de novo, e uma linha no registro basta. */
  function recusar(porque: string, atalho: string, ...erro: unknown[]): void {
    if (atalhoRecusado !== atalho) log(porque, atalho, ...erro);
    atalhoRecusado = atalho;
  }

  function mostrar(jogo: JogoNaTela | null): void {
    janela.mostrar(areaDaSobreposicao(screen, jogo));
    tomarAtalho();
    const processo = jogo ? `${jogo.pid}|${jogo.exe}` : 'sempre';
    if (apresentados.has(processo)) return;
    apresentados.add(processo);
    faltaApresentar = true;
    apresentar();
  }

  function esconder(): void {
    soltarAtalho();
    if (editando) travar();
    janela.esconder();
  }

  function avaliar(): void {
    const { config, emVoz } = estado;
    const apps = config.ligada && emVoz ? tentar(jogos, []) : [];
    const principalFocada = janelaPrincipal()?.isFocused() ?? false;
    const decisao = decidir({ config, emVoz, apps, principalFocada, editando });
    if (decisao.mostrar) mostrar(decisao.jogo);
    else esconder();
  }

  /** Sem chamada, ou desligada, nada roda. */
  function vigiar(): void {
    if (estado.config.ligada && estado.emVoz) {
      vigia ??= setInterval(olhar, INTERVALO);
    } else {
      clearInterval(vigia);
      vigia = undefined;
    }
  }

  /** Uma exceção num relógio abriria uma caixa de erro atrás da outra. */
  function olhar(): void {
    try {
      avaliar();
    } catch (erro) {
      log('sobreposição:', pilhaDe(erro));
    }
  }

  function travar(): void {
    editando = false;
    janela.devolverFoco();
    avisarModo();
  }

  function sairDaEdicao(): void {
    if (!editando) return;
    travar();
    avaliar();
  }

  function alternarEdicao(): void {
    if (editando) {
      sairDaEdicao();
      return;
    }
    if (!janela.visivel()) return;
    editando = true;
    janela.tomarFoco();
    avisarModo();
  }

  return {
    definirEstado(novo) {
      if (acabou) return;
      const antes = oQueDecide(estado);
      estado = { ...SEM_VOZ, ...novo, emVoz: Boolean(novo?.emVoz), config: lerConfig(novo?.config) };
      if (atalhoTomado) tomarAtalho();
      janela.avisar('aoEstado', estado);
      vigiar();
      // Quem fala muda muitas vezes por segundo, e perguntar ao sistema por todas as janelas não sai de graça.
      if (oQueDecide(estado) !== antes) avaliar();
    },
    alternarEdicao,
    sairDaEdicao,
    notificar({ titulo, corpo }) {
      if (!estado.config.notificacoes || !janela.visivel()) return;
      janela.avisar('aoNotificacao', {
        titulo: cortar(String(titulo || APP_NAME), TITULO_MAX),
        corpo: cortar(String(corpo ?? ''), CORPO_MAX),
      });
    },
    visivel: janela.visivel,
    destruir() {
      // A página principal ainda fala enquanto se fecha, e uma janela nova impediria o aplicativo de sair.
      acabou = true;
      clearInterval(vigia);
      soltarAtalho();
      janela.destruir();
    },
  };
}
