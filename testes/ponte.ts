import type { Page } from '@playwright/test';
import type {
  Avisos,
  DesktopStream,
  Pedidos,
  PonteDaAtualizacao,
  PonteDaSobreposicao,
  ProgramaEmTelaCheia,
} from '../desktop/ponte.ts';
import { DA_ATUALIZACAO, DA_PRINCIPAL, DA_SOBREPOSICAO } from '../shell/pontes/canais.ts';
import { TONS } from './tela.ts';

interface Pontes {
  desktopStream: DesktopStream;
  sobreposicao: PonteDaSobreposicao;
  atualizacao: PonteDaAtualizacao;
}

type Dados<Pedido> = Pedido extends (...dados: infer Lista) => unknown ? Lista : never;
type Resposta<Pedido> = Pedido extends (...dados: infer Lista) => infer Volta
  ? Awaited<Volta> | ((...dados: Lista) => Volta | Awaited<Volta>)
  : never;
type Respostas<Ponte> = { [Nome in keyof Pedidos<Ponte>]: Resposta<Pedidos<Ponte>[Nome]> };

/** O que o módulo do Windows vê, e o que se sabe do sistema. */
interface Computador {
  linux: boolean;
  wayland: boolean;
  /** Por que o módulo falta; sem isto ele está aqui. */
  semModulo: string | null;
  /** De quem é cada janela, pela fonte. */
  processos: Record<string, number>;
  telaCheia: ProgramaEmTelaCheia[];
}
const WINDOWS: Computador = { linux: false, wayland: false, semModulo: null, processos: {}, telaCheia: [] };

const SEM_ATALHOS = { registrados: {}, erros: {} };
const SEM_INICIO = { suportado: true, motivo: '', ligado: false, minimizado: true };

/** Um computador em que nada acontece. A lista é inteira: um membro que mude de nome não passa pelos tipos. */
const RESPOSTAS: { [Nome in keyof Pontes]: Respostas<Pontes[Nome]> } = {
  desktopStream: {
    getAppVersion: '0.1.0',
    ociosoSegundos: 0,
    listSources: [],
    listDisplays: [],
    checkForUpdates: undefined,
    abrirExterno: (url) => /^https?:/.test(url),
    escolherImagem: null,
    instalarAtualizacao: true,
    usarToken: undefined,
    'link.pendente': null,
    'janela.minimizar': undefined,
    'janela.maximizar': undefined,
    'janela.fechar': undefined,
    'janela.mostrar': undefined,
    'janela.maximizada': false,
    'saida.sair': undefined,
    'saida.ficar': undefined,
    'notificacoes.mostrar': undefined,
    'notificacoes.naoLidas': undefined,
    'notificacoes.naFrente': true,
    'atalhos.aplicar': (mapa) => ({ registrados: mapa, erros: {} }),
    'atalhos.pausar': SEM_ATALHOS,
    'areaDeTransferencia.imagem': null,
    'areaDeTransferencia.copiarImagem': true,
    'areaDeTransferencia.copiarImagemNaTela': true,
    'musica.baixar': true,
    'musica.cancelar': undefined,
    'sobreposicao.estado': undefined,
    'spotify.atual': { musica: null },
    'jogo.atual': { nome: '' },
    'inicio.obter': SEM_INICIO,
    'inicio.definir': (escolha) => ({ ...SEM_INICIO, ...escolha }),
    'audioLinux.disponivel': true,
    'audioLinux.listar': [],
    'audioLinux.iniciar': 1,
    'audioLinux.parar': undefined,
  },
  sobreposicao: { concluir: undefined },
  atualizacao: {},
};

const CANAIS = { desktopStream: DA_PRINCIPAL, sobreposicao: DA_SOBREPOSICAO, atualizacao: DA_ATUALIZACAO };

/** A casca de mentira de uma página: sobrevive a cada carga dela, como a de verdade. */
export interface CascaDeMentira<Ponte> {
  /** Os dados de cada vez que a página pediu isto, em ordem. */
  pedidos<Nome extends keyof Pedidos<Ponte>>(nome: Nome): Dados<Pedidos<Ponte>[Nome]>[];
  /** O que responder daqui em diante: um valor, ou uma função dos dados do pedido. Uma que lança é um pedido recusado. */
  responder<Nome extends keyof Pedidos<Ponte>>(nome: Nome, resposta: Resposta<Pedidos<Ponte>[Nome]>): void;
  /** Fala pela casca, assim que a página ouvir. */
  avisar<Nome extends keyof Avisos<Ponte>>(
    nome: Nome,
    ...dado: Avisos<Ponte>[Nome] extends void ? [] : [Avisos<Ponte>[Nome]]
  ): Promise<void>;
  /** Os processos de que se captura o som agora. Cada um toca os tons de `separacaoDoSom`. */
  capturas(): Promise<number[]>;
  /** Outra coisa passa a acontecer no computador. */
  mudar(computador: Partial<Computador>): Promise<void>;
}

export interface OpcoesDaPonte<Nome extends keyof Pontes> {
  ponte?: Nome;
  respostas?: Partial<Respostas<Pontes[Nome]>>;
  /** O que um aplicativo mais antigo não teria. */
  sem?: (keyof Pontes[Nome] & string)[];
  computador?: Partial<Computador>;
}

/** O que a casca de mentira guarda na página. */
interface NaPagina {
  ouvintes: Map<string, ((dado: unknown) => void)[]>;
  capturas: Map<string, { pid: number; parar: () => void }>;
  computador: Computador;
}
type ComCasca = Window & {
  cascaDeMentira: NaPagina;
  pedirACasca: (nome: string, dados: unknown[]) => Promise<unknown>;
};

/** Põe na página, antes dos programas dela, uma ponte que responde sozinha e anota o que lhe pedem. */
export async function porPonte<Nome extends keyof Pontes = 'desktopStream'>(
  page: Page,
  { ponte = 'desktopStream' as Nome, respostas = {}, sem = [], computador = {} }: OpcoesDaPonte<Nome> = {},
): Promise<CascaDeMentira<Pontes[Nome]>> {
  const feitos: { nome: string; dados: unknown[] }[] = [];
  const dadas: Record<string, unknown> = { ...RESPOSTAS[ponte], ...respostas };
  await page.exposeFunction('pedirACasca', (nome: string, dados: unknown[]) => {
    feitos.push({ nome, dados });
    const resposta = dadas[nome];
    return typeof resposta === 'function' ? resposta(...dados) : resposta;
  });

  await page.addInitScript(
    ({ ponte, pedidos, avisos, sem, computador, tons }) => {
      const janela = window as unknown as ComCasca;
      const casca: NaPagina = { ouvintes: new Map(), capturas: new Map(), computador };
      janela.cascaDeMentira = casca;

      const objeto: Record<string, unknown> = {};
      function por(caminho: string, membro: unknown): void {
        const [parte = '', nome] = caminho.split('.');
        if (nome) objeto[parte] = Object.assign(objeto[parte] ?? {}, { [nome]: membro });
        else objeto[parte] = membro;
      }
      for (const nome of pedidos) por(nome, (...dados: unknown[]) => janela.pedirACasca(nome, dados));
      for (const nome of avisos) {
        const ouvintes: ((dado: unknown) => void)[] = [];
        casca.ouvintes.set(nome, ouvintes);
        por(nome, (fazer: (dado: unknown) => void) => void ouvintes.push(fazer));
      }

      /** Um tom em cada ouvido, no passo do relógio, até alguém parar. */
      function tocar(entregar: (bloco: Int16Array<ArrayBuffer>) => void): () => void {
        const comeco = performance.now();
        let quadro = 0;
        const relogio = setInterval(() => {
          const faltam = Math.floor((performance.now() - comeco) * 48) - quadro;
          const bloco = new Int16Array(2 * faltam);
          for (let i = 0; i < bloco.length; i++) {
            const tom = tons[i % 2] ?? 0;
            bloco[i] = 10_000 * Math.sin((2 * Math.PI * tom * (quadro + (i >> 1))) / 48_000);
          }
          quadro += faltam;
          entregar(bloco);
        }, 10);
        return () => clearInterval(relogio);
      }

      function capturar(nome: string, pid: number, entregar: (bloco: Int16Array<ArrayBuffer>) => void): void {
        casca.capturas.set(nome, { pid, parar: tocar(entregar) });
      }
      function soltar(nome: string): void {
        casca.capturas.get(nome)?.parar();
        casca.capturas.delete(nome);
      }

      if (ponte === 'desktopStream') {
        const audioLinux = objeto.audioLinux as DesktopStream['audioLinux'];
        const { iniciar, parar } = audioLinux;
        audioLinux.iniciar = async (app) => {
          const id = await iniciar(app);
          if (id === null) return id;
          capturar(`linux ${id}`, app.pid, ({ buffer }) => {
            // Partido no meio de uma amostra, como um gravador de verdade faz.
            const meio = buffer.byteLength > 8 ? 7 : 0;
            for (const parte of [buffer.slice(0, meio), buffer.slice(meio)]) {
              for (const fazer of casca.ouvintes.get('audioLinux.aoDados') ?? []) {
                fazer({ id, dados: new Uint8Array(parte) });
              }
            }
          });
          return id;
        };
        audioLinux.parar = (id) => {
          soltar(`linux ${id}`);
          return parar(id);
        };

        let ultima = 0;
        const { linux, wayland, semModulo } = computador;
        const direto: Pick<DesktopStream, 'plataforma' | 'procAudio'> = {
          plataforma: { linux, wayland },
          procAudio: {
            available: semModulo === null,
            error: semModulo,
            pidForWindowId: (fonte) => casca.computador.processos[fonte] ?? 0,
            fullscreenApps: () => casca.computador.telaCheia,
            start(pid, _, onData) {
              if (semModulo !== null) throw new Error(`procaudio indisponível: ${semModulo}`);
              ultima += 1;
              capturar(`windows ${ultima}`, pid, onData);
              return ultima;
            },
            stop: (captura) => soltar(`windows ${captura}`),
          },
        };
        Object.assign(objeto, direto);
      }
      for (const parte of sem) delete objeto[parte];
      Object.assign(window, { [ponte]: objeto });
    },
    {
      ponte,
      pedidos: Object.keys(RESPOSTAS[ponte]),
      avisos: Object.keys(CANAIS[ponte].avisos),
      sem,
      computador: { ...WINDOWS, ...computador },
      tons: TONS,
    },
  );

  return {
    pedidos: (nome) => feitos.filter((pedido) => pedido.nome === nome).map(({ dados }) => dados) as never,
    responder(nome, resposta) {
      dadas[nome] = resposta;
    },
    async avisar(nome, ...[dado]) {
      await page.waitForFunction(
        (nome) => (window as unknown as ComCasca).cascaDeMentira.ouvintes.get(nome)?.length,
        nome,
      );
      await page.evaluate(
        ({ nome, dado }) => {
          for (const fazer of (window as unknown as ComCasca).cascaDeMentira.ouvintes.get(nome) ?? []) fazer(dado);
        },
        { nome, dado: dado as unknown },
      );
    },
    capturas: () =>
      page.evaluate(() => [...(window as unknown as ComCasca).cascaDeMentira.capturas.values()].map(({ pid }) => pid)),
    async mudar(novo) {
      const aplicar = (novo: Partial<Computador>) =>
        void Object.assign((window as unknown as ComCasca).cascaDeMentira.computador, novo);
      await page.addInitScript(aplicar, novo);
      await page.evaluate(aplicar, novo);
    },
  };
}
